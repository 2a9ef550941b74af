/** One page of a history, as every reader of it gets it. */
export interface HistoryStep<Page> {
  page: Page;
  /** Names the next older page; null when this one is the last that can be read. */
  next: string | null;
  /** The answer leads back to where the reading has been: what is older stays unknown. */
  isLost: boolean;
}

const longestCursor = 3000;

/** For who reads many histories. The browser opens six connections: whoever opens a conversation meanwhile must not wait. */
export const historiesAtOnce = 4;

/**
 * Goes through a history from page to page, back in time: each names the next older one. Everything that needs more than
 * one page reads through here, from the server as well as from the device. `read` gives null to end it. Which messages
 * count, and how far to go, is the reader's matter.
 */
export async function* historyPages<Page extends { nextCursor?: unknown }>(
  read: (before?: string) => Promise<Page | null>,
  before?: string,
): AsyncGenerator<HistoryStep<Page>, void> {
  const met = new Set<unknown>();
  let next: string | null | undefined = before;
  while (next !== null) {
    met.add(next);
    const page: Page | null = await read(next);
    if (!page) return;
    const { nextCursor } = page;
    const isSound = typeof nextCursor === "string" && nextCursor.length <= longestCursor && !met.has(nextCursor);
    next = nextCursor && isSound ? nextCursor : null;
    yield { page, next, isLost: Boolean(nextCursor) && !isSound };
  }
}
