import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { readPreparedHistory } from "../chats/prepared-histories";
import { orElse } from "../kit/faults";
import { messageOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import type { ThreadPage } from "../model/chat-records";
import { showPlainButton } from "./history-buttons";
import { createPlainHistory, historyOf, isSameWish, isSearch, type PlainHistory } from "./shown-history";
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
  /** Updates everything else after a page was loaded, such as receipts and the queue. */
  follow: (thread: OpenThread, page: ThreadPage, isCurrent: () => boolean) => Promise<void>;
  /** Called with each older page, in which the queue may find sent messages. */
  onOlderPage: (thread: OpenThread, page: ThreadPage) => Promise<void>;
}

/** Loads the messages of the open conversation: a page around the reading place, or plain pages for a search. */
export function createThreadRefresh({ app, window, draw, follow, onOlderPage }: ThreadRefreshOptions) {
  const { state, api } = app;

  /**
   * The numbers of the last refresh that was started and shown. Overlapping refreshes that finish too late are dropped.
   */
  const refreshes = byOpening(() => ({ started: 0, applied: 0 }));

  /** Whether these pages still belong to the current search. */
  function isWanted(thread: OpenThread, plain: PlainHistory): boolean {
    const history = historyOf(thread);
    return thread.isOpen() && history.plain === plain && isSameWish(history.wish, plain);
  }

  /** Searches the whole history for what the server can't search for, and shows matches as they are found. */
  async function collect(thread: OpenThread, before?: string): Promise<ThreadPage | null> {
    const { owner, address } = thread;
    const { plain, wish, loaded: known } = historyOf(thread);
    const { search, starredOnly } = wish;
    const fetchPage = (cursor?: string) => readPlain(api, thread, threadServerQuery(search), cursor);
    plain.collected = true;
    // matches among the loaded messages are shown at once
    draw(thread);
    try {
      // the newest page comes from the server; older messages are read from the device if it has them all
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
    const history = historyOf(thread);
    if (history.session) window.stop(thread);
    const { plain, wish } = history;
    if (plain.collected) return null;
    const page = needsWholeHistory(wish) ? await collect(thread) : await readPlain(api, thread, wish.search);
    if (!page || !isCurrent()) return null;
    markApplied();
    if (plain.loaded) plain.older = preserveEarlier(plain.older, history.loaded, page.messages);
    else plain.nextCursor = page.nextCursor ?? null;
    const loaded = mergeHistory(plain.older, page.messages);
    const isNew = !plain.drawn || !sameData(loaded, history.loaded);
    plain.drawn = true;
    if (isNew) draw(thread, { loaded });
    showPlainButton(thread);
    return page;
  }

  /** Loads the newest state. Fails if a plain page can't be loaded; other failures are shown in the status line. */
  async function refresh(thread: OpenThread): Promise<void> {
    if (!thread.isOpen()) return;
    const history = historyOf(thread);
    const { wish, changes } = history;
    if (!isSameWish(history.plain, wish)) history.plain = createPlainHistory(wish);
    const { plain } = history;
    const order = refreshes(thread);
    order.started += 1;
    const number = order.started;
    const isCurrent = () => isWanted(thread, plain) && number >= order.applied;
    const markApplied = () => {
      order.applied = number;
    };

    const isPlain = () => isSearch(history.wish) || history.plainOnly;
    let page = isPlain() ? null : await window.refresh(thread);
    if (!isCurrent()) return;
    if (page) markApplied();
    else if (isPlain()) page = await refreshPlain(thread, isCurrent, markApplied);
    if (!isCurrent()) return;
    // draws again if the page contains changes that were pending until now
    if (history.changes !== changes) draw(thread);
    if (page) await follow(thread, page, isCurrent);
  }

  async function loadOlder(thread: OpenThread): Promise<void> {
    const history = historyOf(thread);
    if (history.session && !isSearch(history.wish)) return window.move(thread, "before");
    const { plain } = history;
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
      draw(thread, { loaded: mergeHistory(plain.older, history.loaded) });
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
