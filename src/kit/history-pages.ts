/** One page of a message history, and what follows it. */
export interface HistoryStep<Page> {
  page: Page;
  /** The cursor of the next older page; null after the last one. */
  next: string | null;
  /** The cursor repeats an earlier one. Reading ends here, and older messages stay unread. */
  isLost: boolean;
}

const longestCursor = 3000;

/** How many histories may be read at a time. Browsers open six connections, and some must stay free for the user. */
export const historiesAtOnce = 4;

/**
 * Reads a history page by page, from the newest to the oldest, on the server or on the device. It ends when `read`
 * returns null or the caller stops.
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
