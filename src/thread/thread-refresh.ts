import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { readPreparedHistory } from "../chats/prepared-histories";
import { orElse } from "../kit/faults";
import { messageOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import type { ThreadPage } from "../model/chat-records";
import { showPlainButton } from "./history-buttons";
import { createPlainHistory, isSameWish, type PlainHistory } from "./plain-history";
import { collectThreadDate, needsWholeHistory, threadServerQuery } from "./thread-date-search";
import type { DrawThread } from "./thread-drawing";
import { compareMessage, mergeHistory, preserveEarlier } from "./thread-history";
import { readPlain } from "./thread-requests";
import { showReached, showStatus } from "./thread-status";
import type { ThreadWindowControl } from "./thread-window";

export interface ThreadRefreshOptions {
  app: App;
  window: ThreadWindowControl;
  draw: DrawThread;
  /** What a fresh page means for the rest: receipts, the queue, the reading place. */
  follow: (thread: OpenThread, page: ThreadPage, isCurrent: () => boolean) => Promise<void>;
  /** An older page is on the screen; the device may find sent messages in it. */
  onOlderPage: (thread: OpenThread, page: ThreadPage) => Promise<void>;
}

/** Loads the history of the open conversation: around the reading place, or plain pages for a search. */
export function createThreadRefresh({ app, window, draw, follow, onOlderPage }: ThreadRefreshOptions) {
  const { state, api } = app;

  /** These pages still answer what somebody looks for. */
  const isWanted = (thread: OpenThread, plain: PlainHistory): boolean =>
    thread.isOpen() && thread.plain === plain && isSameWish(thread, plain);

  /** Goes through the whole history for what the server can't search for, and shows it as it is found. */
  async function collect(thread: OpenThread, before?: string): Promise<ThreadPage | null> {
    const { owner, address, plain, search, starredOnly, loaded: known } = thread;
    const fetchPage = (cursor?: string) => readPlain(api, thread, threadServerQuery(search), cursor);
    plain.collected = true;
    // what is here already needs no wait
    draw(thread);
    try {
      // the server gives the newest page in any case: the rest may lie on the device as it is there
      const reading = before ? null : readPreparedHistory(app, owner, address).catch(orElse(null));
      const initial = await fetchPage(before);
      const [first] = initial.messages;
      const prepared = first && (await reading)?.filter((message) => compareMessage(message, first) < 0);
      return await collectThreadDate({
        initial,
        query: search,
        starredOnly,
        fetchPage: prepared ? async () => ({ messages: prepared }) : fetchPage,
        isCurrent: () => isWanted(thread, plain),
        onFound: (found) => draw(thread, { loaded: mergeHistory(known, found) }),
        onReached: (created) => showReached(thread, created),
      });
    } catch (error) {
      plain.collected = before !== undefined;
      throw error;
    }
  }

  async function refreshPlain(
    thread: OpenThread,
    isCurrent: () => boolean,
    markApplied: () => void,
  ): Promise<ThreadPage | null> {
    if (thread.session) window.stop(thread);
    const { plain } = thread;
    if (plain.collected) return null;
    const page = needsWholeHistory(thread) ? await collect(thread) : await readPlain(api, thread, thread.search);
    if (!page || !isCurrent()) return null;
    markApplied();
    if (plain.loaded) plain.older = preserveEarlier(plain.older, thread.loaded, page.messages);
    else plain.nextCursor = page.nextCursor ?? null;
    const loaded = mergeHistory(plain.older, page.messages);
    const isNew = !plain.drawn || !sameData(loaded, thread.loaded);
    plain.drawn = true;
    if (isNew) draw(thread, { loaded });
    showPlainButton(thread);
    return page;
  }

  /** Fails when a plain page does not come; the other way reports in the status line. */
  async function refresh(thread: OpenThread): Promise<void> {
    if (!thread.isOpen()) return;
    const { refreshes, changes } = thread;
    if (!isSameWish(thread.plain, thread)) thread.plain = createPlainHistory(thread);
    const { plain } = thread;
    refreshes.started += 1;
    const number = refreshes.started;
    const isCurrent = () => isWanted(thread, plain) && number >= refreshes.applied;
    const markApplied = () => {
      refreshes.applied = number;
    };

    const isPlain = () => thread.isSearching() || thread.plainOnly;
    let page = isPlain() ? null : await window.refresh(thread);
    if (!isCurrent()) return;
    if (page) markApplied();
    else if (isPlain()) page = await refreshPlain(thread, isCurrent, markApplied);
    if (!isCurrent()) return;
    // what the history shows by now needs no help any more
    if (thread.changes !== changes) draw(thread);
    if (page) await follow(thread, page, isCurrent);
  }

  async function loadOlder(thread: OpenThread): Promise<void> {
    if (thread.session && !thread.isSearching()) return window.move(thread, "before");
    const { plain } = thread;
    const cursor = plain.nextCursor;
    if (!thread.isOpen() || !cursor || plain.busy) return;
    const isCurrent = () => isWanted(thread, plain);
    plain.busy = true;
    showPlainButton(thread);
    try {
      const page = needsWholeHistory(plain)
        ? await collect(thread, cursor)
        : await readPlain(api, thread, plain.search, cursor);
      if (!page || !isCurrent()) return;
      await onOlderPage(thread, page);
      if (!isCurrent()) return;
      plain.older = mergeHistory(page.messages, plain.older);
      plain.nextCursor = page.nextCursor ?? null;
      plain.loaded = true;
      draw(thread, { loaded: mergeHistory(plain.older, thread.loaded) });
      showStatus(thread, page, state.messages.length);
    } catch (error) {
      if (isCurrent()) app.notice(messageOf(error, "Не удалось загрузить предыдущие сообщения."));
    } finally {
      plain.busy = false;
      if (isCurrent()) showPlainButton(thread);
    }
  }

  return { refresh, loadOlder };
}

export type ThreadRefresh = ReturnType<typeof createThreadRefresh>;
