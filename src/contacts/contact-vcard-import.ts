import { reportFault } from "../kit/faults";
import type { AddressBookContact } from "./address-book";

/**
 * Reads the vCards that a phone has exported. Only words: no link is followed, no attachment taken over. A broken card
 * gives empty fields, never an error.
 */

/** A card as an entry that can be imported; what it lacks is empty. */
export type ImportRow = Omit<AddressBookContact, "id">;

const isQuotedPrintable = (line: string): boolean => /^[^:]*;(?:ENCODING=)?QUOTED-PRINTABLE(?:;[^:]*)?:/i.test(line);

/** The lines of a card as they were before they were cut to fit: the two versions of the format cut in different ways. */
function joinLines(card: string): string[] {
  const lines: string[] = [];
  for (const line of card.split(/\r?\n/)) {
    const last = lines.at(-1);
    if (last?.endsWith("=") && isQuotedPrintable(last) && !/^END:VCARD/i.test(line))
      lines[lines.length - 1] = last.slice(0, -1) + line;
    else if (last !== undefined && /^[ \t]/.test(line)) lines[lines.length - 1] = last + line.slice(1);
    else lines.push(line);
  }
  return lines;
}

function decoderFor(parameters: string): TextDecoder {
  try {
    return new TextDecoder(/;CHARSET="?([^;:"]+)/i.exec(parameters)?.[1] ?? "utf-8");
  } catch (error) {
    reportFault(error);
    return new TextDecoder();
  }
}

/** "=D0=98" is И. */
function decode(value: string, parameters: string): string {
  const decoder = decoderFor(parameters);
  // a card that breaks off ends in the middle of a line
  return value
    .replace(/=$/, "")
    .replace(/(?:=[0-9a-f]{2})+/gi, (codes) =>
      decoder.decode(Uint8Array.from(codes.slice(1).split("="), (code) => Number.parseInt(code, 16))),
    );
}

const plain = (value: string): string =>
  value.replace(/\\([nN,;\\])/g, (_, sign: string) => (sign.toLowerCase() === "n" ? "\n" : sign));

/** The first property of this name, decoded but still escaped. */
function propertyOf(lines: readonly string[], name: string): string {
  const pattern = new RegExp(`^(?:item\\d+\\.)?${name}(;[^:]*)?:(.*)$`, "is");
  for (const line of lines) {
    const [, parameters = "", value = ""] = pattern.exec(line) ?? [];
    if (value) return isQuotedPrintable(line) ? decode(value, parameters) : value;
  }
  return "";
}

/** A card may have the parts of a name alone: family, given, middle, before, after. */
function joinName(parts: string): string {
  const [family, given, middle, before, after] = parts.split(/(?<!\\);/).map((part) => plain(part).trim());
  return [before, given, middle, family, after].filter(Boolean).join(" ");
}

function readCard(card: string): ImportRow {
  const lines = joinLines(card);
  const text = (name: string) => plain(propertyOf(lines, name));
  return {
    name: text("FN").trim() || joinName(propertyOf(lines, "N")),
    phone: text("TEL"),
    email: text("EMAIL"),
    comment: text("NOTE").slice(0, 500),
    info: text("URL").slice(0, 500),
  };
}

/** A row for each card of the file, in its order. */
export const parseContactVcards = (text: unknown): ImportRow[] =>
  String(text ?? "")
    .split(/BEGIN:VCARD[^\S\r\n]*\r?\n/i)
    .slice(1)
    .map(readCard);
