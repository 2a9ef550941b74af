import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { historyPages } from "../kit/history-pages";
import { createTickets } from "../kit/ticket";
import { historyOf } from "./shown-history";
import type { ThreadRefresh } from "./thread-refresh";
import type { ThreadSearch } from "./thread-search";
import type { ThreadWindowControl } from "./thread-window";

export interface MessageJumpOptions {
  app: App;
  search: Pick<ThreadSearch, "leave">;
  window: Pick<ThreadWindowControl, "beginWith">;
  loadOlder: ThreadRefresh["loadOlder"];
}

const pagesPerJump = 10;
const isCalm = () => matchMedia("(prefers-reduced-motion: reduce)").matches;

/** Brings a message of the open conversation into view, loading what lies between. */
export function createMessageJump({ app, search, window, loadOlder }: MessageJumpOptions) {
  const tickets = createTickets();

  const findRow = (thread: OpenThread, id: string): HTMLElement | null =>
    thread.part("messages").querySelector<HTMLElement>(`[data-message-id="${CSS.escape(id)}"]`);

  /** Looks for a message in plain pages, which can only be read from the newest backwards. */
  async function searchOlder(thread: OpenThread, id: string, isCurrent: () => boolean): Promise<HTMLElement | null> {
    const history = historyOf(thread);
    const { nextCursor } = history.plain;
    if (!nextCursor) return null;
    let pages = 0;
    async function readOlder() {
      await loadOlder(thread);
      pages += 1;
      return isCurrent() ? history.plain : null;
    }
    for await (const _page of historyPages(readOlder, nextCursor)) {
      const row = findRow(thread, id);
      if (row || pages >= pagesPerJump) return row;
    }
    return null;
  }

  function highlight(row: HTMLElement): void {
    row.scrollIntoView({ behavior: isCalm() ? "instant" : "smooth", block: "center" });
    const found = getComputedStyle(row).getPropertyValue("--found") || "#fff1a8";
    row.animate([{ backgroundColor: found }, {}], 1800);
  }

  return async (thread: OpenThread, id: string): Promise<void> => {
    if (!thread.isOpen()) return;
    const ticket = tickets.take();
    const isCurrent = () => ticket.isCurrent() && thread.isOpen();
    // without this, the end of a search would first show the last reading place
    await window.beginWith(thread, id, () => search.leave(thread));
    if (!isCurrent()) return;
    const history = historyOf(thread);
    let row = findRow(thread, id);
    if (!row && history.session) {
      const isLoaded = await history.session.goAround(id);
      if (!isCurrent()) return;
      row = findRow(thread, id);
      if (!isLoaded || !row) {
        app.notice("Исходное сообщение сейчас недоступно.");
        // after a search there is no page to return to, so this opens the last reading place
        if (!history.session.snapshot()) await history.session.open();
        return;
      }
    }
    if (!row) {
      if (history.plain.busy) return app.notice("История загружается. Повторите переход после загрузки.");
      row = await searchOlder(thread, id, isCurrent);
      if (!isCurrent()) return;
    }
    if (row) return highlight(row);
    app.notice(
      history.plain.nextCursor
        ? "Загружена часть истории. Нажмите на цитату ещё раз для продолжения."
        : "Исходное сообщение недоступно в загруженной истории.",
    );
  };
}

export type JumpToMessage = ReturnType<typeof createMessageJump>;
