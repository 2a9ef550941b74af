import type { Context } from "hono";
import { isRecord } from "../src/kit/records";
import { Refusal } from "./refusal";

const wrong = () => new Refusal(400, "Неверный запрос.");

/**
 * Whether a form is plain data: not nested deeply, because a text of a million brackets would overflow the stack,
 * and without fields that would keep a record from being converted to text or a number.
 */
const isPlain = (value: unknown, levels = 20): boolean =>
  typeof value !== "object" ||
  value === null ||
  (levels > 0 && !Object.hasOwn(value, "toString") && Object.values(value).every((part) => isPlain(part, levels - 1)));

/** An address book with many numbers has some 25,000. To parse a megabyte of brackets would hold up everybody else. */
const mostValues = 30_000;

const [quote, backslash, comma, bracket, brace] = Buffer.from('"\\,[{');

/** Whether the JSON contains too many values to be parsed. */
function hasTooMany(json: Uint8Array): boolean {
  let values = 0;
  let isInText = false;
  for (let at = 0; at < json.length && values <= mostValues; at += 1) {
    const sign = json[at];
    if (sign === backslash) at += 1;
    else if (sign === quote) isInText = !isInText;
    else if (!isInText && (sign === comma || sign === bracket || sign === brace)) values += 1;
  }
  return values > mostValues;
}

function parse(json: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(json));
  } catch {
    return undefined;
  }
}

/** Reads the JSON object in the request's body. */
export async function readBody(context: Context, mostBytes = Infinity): Promise<Record<string, unknown>> {
  const json = new Uint8Array(await context.req.arrayBuffer());
  if (json.length > mostBytes || hasTooMany(json)) throw new Refusal(413, "Запрос слишком большой.");
  const body = parse(json);
  if (!isRecord(body) || !isPlain(body)) throw wrong();
  return body;
}

/** A text field of at most `most` characters; "" when it is missing. */
export function textOf(value: unknown, most: number, refusal: () => Error = wrong): string {
  if (value === undefined || value === null) return "";
  if (typeof value !== "string" || value.length > most) throw refusal();
  return value;
}

/** A text that must not be empty, without surrounding white space. */
export function neededText(value: unknown, most: number, name: string): string {
  const text = textOf(value, most, () => new Refusal(400, `${name}: не больше ${most} знаков.`)).trim();
  if (!text) throw new Refusal(400, `Заполните поле «${name}».`);
  return text;
}

/** An id that must be given. */
export function idOf(value: unknown, refusal: () => Error = wrong): string {
  if (typeof value !== "string" || !/^[A-Za-z0-9_-]{1,100}$/.test(value)) throw refusal();
  return value;
}

/** One of the allowed words or numbers. */
export function choiceOf<Choice extends string | number>(value: unknown, choices: readonly Choice[]): Choice {
  const choice = choices.find((one) => one === value);
  if (choice === undefined) throw wrong();
  return choice;
}

/** The values of choices that the page shows with their names. */
export const idsIn = (choices: readonly (readonly [id: string, name: string])[]): string[] => choices.map(([id]) => id);

export function numberOf(value: unknown, least: number, most: number): number {
  if (typeof value !== "number" || !(value >= least && value <= most)) throw wrong();
  return value;
}

export function listOf<Item>(value: unknown, most: number, read: (item: unknown) => Item): Item[] {
  if (!Array.isArray(value) || value.length > most) throw wrong();
  return value.map((item) => read(item));
}

/** A point on the map, or null coordinates. */
export function pointOf({ lat, lng }: Record<string, unknown>): { lat: number | null; lng: number | null } {
  if ((lat ?? null) === null && (lng ?? null) === null) return { lat: null, lng: null };
  return { lat: numberOf(lat, -90, 90), lng: numberOf(lng, -180, 180) };
}

/** The last moment that a JavaScript date can represent, in ms. */
export const lastTime = 8.64e15;

/** A whole number from the user. */
export function wholeOf(value: unknown, least: number, most: number, refusal: string): number {
  if (!Number.isInteger(value) || Number(value) < least || Number(value) > most) throw new Refusal(400, refusal);
  return Number(value);
}

/** A day as YYYY-MM-DD. */
export function dayOf(value: unknown, refusal: string): string {
  const day = typeof value === "string" ? value : "";
  const time = /^\d{4}-\d\d-\d\d$/.test(day) ? Date.parse(day) : Number.NaN;
  // JavaScript turns the 30th of February into a day in March
  if (Number.isNaN(time) || new Date(time).toISOString().slice(0, 10) !== day) throw new Refusal(400, refusal);
  return day;
}
