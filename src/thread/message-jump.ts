import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { historyPages } from "../kit/history-pages";
import { createTickets } from "../kit/ticket";
import type { ThreadRefresh } from "./thread-refresh";
import type { ThreadSearch } from "./thread-search";

export interface MessageJumpOptions {
  app: App;
  search: Pick<ThreadSearch, "leave">;
  history: ThreadRefresh;
}

const pagesPerJump = 10;
const isCalm = () => matchMedia("(prefers-reduced-motion: reduce)").matches;

/** Brings a message of the open conversation into view, loading what lies between. */
export function createMessageJump({ app, search, history }: MessageJumpOptions) {
  const tickets = createTickets();

  const find = (thread: OpenThread, id: string): HTMLElement | null =>
    thread.part("messages").querySelector<HTMLElement>(`[data-message-id="${CSS.escape(id)}"]`);

  /** Plain pages have no way to a message but through all the newer ones. */
  async function searchOlder(thread: OpenThread, id: string, isCurrent: () => boolean): Promise<HTMLElement | null> {
    const { nextCursor } = thread.plain;
    if (!nextCursor) return null;
    let pages = 0;
    async function read() {
      await history.loadOlder(thread);
      pages += 1;
      return isCurrent() ? thread.plain : null;
    }
    for await (const _page of historyPages(read, nextCursor)) {
      const row = find(thread, id);
      if (row || pages >= pagesPerJump) return row;
    }
    return null;
  }

  function show(row: HTMLElement): void {
    row.scrollIntoView({ behavior: isCalm() ? "instant" : "smooth", block: "center" });
    const found = getComputedStyle(row).getPropertyValue("--found") || "#fff1a8";
    row.animate([{ backgroundColor: found }, {}], 1800);
  }

  return async (thread: OpenThread, id: string): Promise<void> => {
    if (!thread.isOpen()) return;
    const ticket = tickets.take();
    const isCurrent = () => ticket.isCurrent() && thread.isOpen();
    // whoever comes from a search sees nothing of the place where he was reading before
    thread.wanted = id;
    await search.leave(thread).finally(() => {
      thread.wanted = null;
    });
    if (!isCurrent()) return;
    let row = find(thread, id);
    if (!row && thread.session) {
      const isLoaded = await thread.session.goAround(id);
      if (!isCurrent()) return;
      row = find(thread, id);
      if (!isLoaded || !row) {
        app.notice("Исходное сообщение сейчас недоступно.");
        // a search that has ended leaves no page to stay on
        if (!thread.session.snapshot()) await thread.session.open();
        return;
      }
    }
    if (!row) {
      if (thread.plain.busy) return app.notice("История загружается. Повторите переход после загрузки.");
      row = await searchOlder(thread, id, isCurrent);
      if (!isCurrent()) return;
    }
    if (row) return show(row);
    app.notice(
      thread.plain.nextCursor
        ? "Загружена часть истории. Нажмите на цитату ещё раз для продолжения."
        : "Исходное сообщение недоступно в загруженной истории.",
    );
  };
}

export type JumpToMessage = ReturnType<typeof createMessageJump>;
