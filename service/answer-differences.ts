import { createHash } from "node:crypto";
import { type AnswerDifference, rowsOf } from "../src/kit/answer-difference";
import { isRecord } from "../src/kit/records";

/**
 * Compares answers with those that the service has given before. Of these it remembers only a digest of each row. Who
 * names an answer that is no longer among them gets the whole new one.
 */

const digestBytes = 9;
/** What an answer takes beside its digests. */
const answerBytes = 250;
const mostBytes = 32 * 1024 * 1024;

const digestOf = (row: unknown): string =>
  createHash("sha256").update(JSON.stringify(row)).digest("binary").slice(0, digestBytes);

export function createAnswerDifferences(most = mostBytes) {
  /** The digests of all rows in one text, by the tag of the answer. */
  const known = new Map<string, string>();
  let held = 0;

  function forget(tag: string): void {
    const digests = known.get(tag);
    if (digests === undefined) return;
    known.delete(tag);
    held -= answerBytes + digests.length;
  }

  function remember(tag: string, digests: string): void {
    forget(tag);
    known.set(tag, digests);
    held += answerBytes + digests.length;
    for (const oldest of known.keys()) {
      if (held <= most) break;
      forget(oldest);
    }
  }

  /** Remembers this answer, and says what is new in it since the answer `base`; null when that isn't known. */
  return function compare(answer: unknown, tag: string, base: string | undefined): AnswerDifference | null {
    const rows = rowsOf(answer);
    if (!rows?.every(isRecord)) return null;
    const digests = rows.map(digestOf);
    const before = base === undefined ? undefined : known.get(base);
    remember(tag, digests.join(""));
    if (before === undefined) return null;

    const places = new Map<string, number>();
    for (let place = 0; place * digestBytes < before.length; place += 1)
      places.set(before.slice(place * digestBytes, (place + 1) * digestBytes), place);
    const parts: AnswerDifference["rows"] = [];
    let run: [first: number, count: number] | null = null;
    for (const [index, row] of rows.entries()) {
      const place = places.get(digests[index] ?? "");
      if (run && place === run[0] + run[1]) run[1] += 1;
      else {
        run = place === undefined ? null : [place, 1];
        parts.push(run ?? row);
      }
    }
    if (!isRecord(answer)) return { rows: parts };
    const { messages, ...rest } = answer;
    return { rows: parts, rest };
  };
}
