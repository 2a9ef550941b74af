import type { Context } from "hono";
import { Refusal } from "./refusal";

const wrong = () => new Refusal(400, "Неверный запрос.");

/** The request's JSON record. */
export async function readBody(context: Context): Promise<Record<string, unknown>> {
  const body: unknown = await context.req.json().catch(() => undefined);
  if (typeof body !== "object" || body === null || Array.isArray(body)) throw wrong();
  return body as Record<string, unknown>;
}

/** A text field of at most `most` characters; "" when it is absent. */
export function textOf(value: unknown, most: number, refusal: () => Error = wrong): string {
  if (value === undefined || value === null) return "";
  if (typeof value !== "string" || value.length > most) throw refusal();
  return value;
}

/** An id that is needed. */
export function idOf(value: unknown): string {
  if (typeof value !== "string" || !/^[A-Za-z0-9_-]{1,100}$/.test(value)) throw wrong();
  return value;
}
