/** Finds web addresses in texts that people write. */

export interface FoundLink {
  /** The index of its first character in the text. */
  at: number;
  /** The address as written, perhaps without "https://". */
  address: string;
  /** The full address to open. */
  target: string;
}

const linkLimit = 32;
const addressLimit = 4096;
const candidates = /https?:\/\/[^\s<>"']+/gi;
const brackets = ["()", "[]", "{}", "«»"] as const;

const count = (text: string, sign: string): number => text.split(sign).length - 1;

/** Removes the punctuation after an address. A closing bracket stays if the address contains the opening one. */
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

/** Returns the address to open; null if it contains a name or a password, which can make it look like another site. */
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
