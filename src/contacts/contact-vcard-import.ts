import { reportFault } from "../kit/faults";
import type { AddressBookContact } from "./address-book";

/**
 * Reads vCards that a phone has exported. It takes only text: no link is opened and no attachment read. A broken
 * card gives empty fields instead of an error.
 */

/** A card as an entry to import. Missing fields are empty. */
export type ImportRow = Omit<AddressBookContact, "id">;

const isQuotedPrintable = (line: string): boolean => /^[^:]*;(?:ENCODING=)?QUOTED-PRINTABLE(?:;[^:]*)?:/i.test(line);

/** Joins lines that were folded because of their length. The versions of the format fold in different ways. */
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

function decoderFor(parameters: string, usual = "utf-8"): TextDecoder {
  try {
    return new TextDecoder(/;CHARSET="?([^;:"]+)/i.exec(parameters)?.[1] ?? usual);
  } catch (error) {
    reportFault(error);
    return new TextDecoder();
  }
}

/** Decodes quoted-printable text: "=D0=98" is И. */
function decode(value: string, parameters: string): string {
  const decoder = decoderFor(parameters);
  // a truncated card may end in the middle of a line
  return value
    .replace(/=$/, "")
    .replace(/(?:=[0-9a-f]{2})+/gi, (codes) =>
      decoder.decode(Uint8Array.from(codes.slice(1).split("="), (code) => Number.parseInt(code, 16))),
    );
}

const plain = (value: string): string =>
  value.replace(/\\([nN,;\\])/g, (_, sign: string) => (sign.toLowerCase() === "n" ? "\n" : sign));

/** The first property of this name, decoded but still with its escape characters. */
function propertyOf(lines: readonly string[], name: string): string {
  const pattern = new RegExp(`^(?:item\\d+\\.)?${name}(;[^:]*)?:(.*)$`, "is");
  for (const line of lines) {
    const [, parameters = "", value = ""] = pattern.exec(line) ?? [];
    if (value) return isQuotedPrintable(line) ? decode(value, parameters) : value;
  }
  return "";
}

/** Some cards have the name only in parts: family name, given name, middle name, prefix, suffix. */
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

/**
 * The text of a file of cards. Some programs write their own charset into it as it is, and name it in the cards or not
 * at all.
 */
export function readVcardText(file: BufferSource): string {
  try {
    // as a stream, because a truncated file may end in the middle of a letter
    return new TextDecoder("utf-8", { fatal: true }).decode(file, { stream: true });
  } catch (error) {
    reportFault(error);
    return decoderFor(new TextDecoder("latin1").decode(file), "windows-1251").decode(file);
  }
}

/** One row for each card, in the order of the file. */
export const parseContactVcards = (text: unknown): ImportRow[] =>
  String(text ?? "")
    .split(/BEGIN:VCARD[^\S\r\n]*\r?\n/i)
    .slice(1)
    .map(readCard);
