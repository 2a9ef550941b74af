/** The one finder of web addresses in what people write. */

export interface FoundLink {
  /** Where it begins in the text. */
  at: number;
  /** As it was written. */
  address: string;
  /** What to open. */
  target: string;
}

const linkLimit = 32;
const addressLimit = 4096;
const candidates = /https?:\/\/[^\s<>"']+/gi;
const brackets = ["()", "[]", "{}", "«»"] as const;

const count = (text: string, sign: string): number => text.split(sign).length - 1;

/** Leaves out the punctuation of the sentence round the address. A bracket that the address has opened belongs to it. */
function trimAddress(text: string): string {
  const foreign = new Map(
    brackets.map(([opener = "", closer = ""]) => [closer, count(text, closer) - count(text, opener)]),
  );
  let end = text.length;
  for (; end > 0; end -= 1) {
    const sign = text.charAt(end - 1);
    const surplus = foreign.get(sign) ?? 0;
    if (surplus > 0) foreign.set(sign, surplus - 1);
    else if (!".!?,;:…".includes(sign)) break;
  }
  return text.slice(0, end);
}

/** The address to open; none for one that carries a name or password, which could pass for another site. */
function readAddress(text: string): string | null {
  if (text.length > addressLimit || !URL.canParse(text)) return null;
  const url = new URL(text);
  return url.hostname && !url.username && !url.password ? url.href : null;
}

export function* findLinks(text: string): Generator<FoundLink, void> {
  if (!text.includes("://")) return;
  let examined = 0;
  for (const match of text.matchAll(candidates)) {
    if (++examined > linkLimit) return;
    const address = trimAddress(match[0]);
    const target = readAddress(address);
    if (target) yield { at: match.index, address, target };
  }
}
