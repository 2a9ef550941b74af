import type { MissedCall } from "../calls/missed-call-state";
import type { OpenThread } from "../chats/open-thread";
import type { ThreadWindow } from "../model/chat-records";

type Shown = Pick<OpenThread, "search" | "starredOnly" | "plainOnly" | "plain" | "page" | "loaded">;

/**
 * The missed calls that belong to the shown part of the history. A call of today would else stand below a page of March,
 * and count as seen there.
 */
export function callsOnPage(thread: Shown, calls: readonly MissedCall[]): MissedCall[] {
  const { search, starredOnly, plainOnly, plain, page, loaded } = thread;
  const isPlain = plainOnly || search !== "";
  if (starredOnly || (!isPlain && !page)) return [];
  const window: Partial<ThreadWindow> = isPlain ? { atOldest: !plain.nextCursor } : (page?.window ?? {});
  const { atOldest = true, atNewest = true, previousCreated = (loaded[0]?.created ?? 0) - 1 } = window;
  const after = atOldest ? Number.NEGATIVE_INFINITY : previousCreated;
  const until = atNewest ? Number.POSITIVE_INFINITY : (loaded.at(-1)?.created ?? 0);
  return calls.filter(({ finished }) => finished > after && finished <= until);
}
