import type { MissedCall } from "../calls/missed-call-state";
import type { ThreadWindow } from "../model/chat-records";
import type { ShownHistory } from "./shown-history";

type Shown = Pick<ShownHistory, "wish" | "plainOnly" | "plain" | "page" | "loaded">;

/**
 * The missed calls that belong to the shown part of the history. A call of today would else stand below a page of March,
 * and count as seen there.
 */
export function callsOnPage(history: Shown, calls: readonly MissedCall[]): MissedCall[] {
  const { wish, plainOnly, plain, page, loaded } = history;
  const isPlain = plainOnly || wish.search !== "";
  if (wish.starredOnly || (!isPlain && !page)) return [];
  const window: Partial<ThreadWindow> = isPlain ? { atOldest: !plain.nextCursor } : (page?.window ?? {});
  const { atOldest = true, atNewest = true, previousCreated = (loaded[0]?.created ?? 0) - 1 } = window;
  const after = atOldest ? Number.NEGATIVE_INFINITY : previousCreated;
  const until = atNewest ? Number.POSITIVE_INFINITY : (loaded.at(-1)?.created ?? 0);
  return calls.filter(({ finished }) => finished > after && finished <= until);
}
