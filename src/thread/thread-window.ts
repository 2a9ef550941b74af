import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { fill, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { ApiError } from "../kit/request-json";
import { createRounds } from "../kit/rounds";
import type { ThreadPage } from "../model/chat-records";
import { captureChatViewport, restoreChatViewport } from "./chat-viewport";
import { savePositionBeforeLeave } from "./demo-position-departure";
import { markBusy, showWindowButtons } from "./history-buttons";
import { isConflict } from "./reading-place";
import { historyOf, isSearch } from "./shown-history";
import type { DrawThread } from "./thread-drawing";
import { createThreadHistorySession, type ThreadHistorySession } from "./thread-history-session";
import { readWindow } from "./thread-requests";
import type { ThreadViewStore } from "./thread-view-store";

export interface ThreadWindowOptions {
  app: App;
  bookmarks: ThreadViewStore;
  draw: DrawThread;
}

interface Opening {
  /** The message with which the next session begins; null for the last reading place. */
  wanted: string | null;
  /** The running poll of the session. */
  polling: Promise<unknown> | null;
}

/** Shows one page around the reading place. Buttons load the next page in either direction. */
export function createThreadWindow({ app, bookmarks, draw }: ThreadWindowOptions) {
  const openings = byOpening((): Opening => ({ wanted: null, polling: null }));

  /** Updates the buttons, which depend on the page and on the messages in view. */
  function showButtons(thread: OpenThread): void {
    const { session, window } = historyOf(thread);
    if (session) showWindowButtons(thread, window, app.state.messages);
  }

  function startSession(thread: OpenThread): ThreadHistorySession {
    const { owner, address } = thread;
    const history = historyOf(thread);
    const opening = openings(thread);
    const list = thread.part("messages");
    const isCurrent = () => thread.isOpen() && !isSearch(history.wish);

    function showPage(page: ThreadPage | null, restoring: boolean): void {
      history.window = page?.window ?? null;
      history.refusal = "";
      draw(thread, { loaded: page?.messages ?? [], keepPlace: !restoring });
      if (!restoring) showButtons(thread);
    }

    const session = createThreadHistorySession({
      owner,
      target: { scope: address.scope, id: address.target },
      bookmarks,
      current: isCurrent,
      isListed: () => app.state.chats.some(({ id }) => id === address.target),
      async fetchPage(_owner, _target, request) {
        const page = await readWindow(app.api, thread, request);
        if (page.capabilities?.windowedHistory === 1) return page;
        if (isCurrent()) history.plainOnly = true;
        throw new ApiError("Сервер пока не поддерживает восстановление места чтения.", 426);
      },
      capture: () => captureChatViewport(list),
      restore(place) {
        restoreChatViewport(list, place);
        showButtons(thread);
        // the buttons may have moved the history, so a stored place is restored a second time
        if (place.toEnd === undefined) restoreChatViewport(list, place);
      },
      render: (page, reason) => showPage(page, "restoring" in reason && reason.restoring),
      onMetadata(page) {
        history.window = page.window ?? null;
        showButtons(thread);
      },
      onBusy(busy) {
        // a poll doesn't disable the buttons, because that would ignore a press and take away the focus
        if (!thread.isOpen() || (busy && opening.polling)) return;
        markBusy(thread, busy);
      },
      onError(error) {
        // a conflict means that another window has saved its own place, which the user need not know
        if (!thread.isOpen() || history.plainOnly || isConflict(error)) return;
        const status = error instanceof ApiError ? error.status : 0;
        const text =
          status === 404
            ? "Сохранённое место чтения недоступно. Можно перейти к новым сообщениям."
            : messageOf(error, "Не удалось загрузить сообщения.");
        thread.part("syncStatus").textContent = text;
        if (status === 401 || status === 403) {
          history.refusal = text;
          draw(thread);
        }
        if (!list.hasChildNodes()) fill(list, html`<div class="empty" role="alert"><p>${text}</p></div>`);
        const isThere = history.session?.snapshot()?.window.atNewest;
        if (!isThere && status !== 401 && status !== 403) thread.part("latestMessages").hidden = false;
      },
    });
    // a refresh that is requested during a poll needs a page that is read afterwards
    const refresh = createRounds(async () => {
      // `polling` must be set before the session begins to load
      const polling = Promise.resolve().then(session.refresh);
      opening.polling = polling;
      return polling.finally(() => {
        opening.polling = null;
      });
    });
    return { ...session, refresh };
  }

  return {
    showButtons,

    /** Saves the reading place, without waiting long for it. */
    async savePlace(thread: OpenThread): Promise<void> {
      const history = historyOf(thread);
      const { session } = history;
      await savePositionBeforeLeave(session, {
        onFailure() {
          if (document.visibilityState === "visible" && !thread.life.ended && session === history.session)
            app.notice("Не удалось сохранить место чтения. Возврат доступен; переписка и черновики не удаляются.");
        },
      });
    },

    /** Runs `work`; a session that opens meanwhile begins with `message`. */
    async beginWith(thread: OpenThread, message: string | null, work: () => Promise<void>): Promise<void> {
      const opening = openings(thread);
      opening.wanted = message;
      try {
        await work();
      } finally {
        opening.wanted = null;
      }
    },

    /** Returns the newest state of the shown page; null if its messages can't count as read yet. */
    async refresh(thread: OpenThread): Promise<ThreadPage | null> {
      const history = historyOf(thread);
      const session = history.session ?? startSession(thread);
      if (history.session) await session.refresh();
      else {
        history.session = session;
        await session.open(openings(thread).wanted);
        if (history.plainOnly) this.stop(thread);
      }
      return session.canAcknowledge() ? session.page() : null;
    },

    async move(thread: OpenThread, direction: "before" | "after"): Promise<void> {
      // the session can move only from a page that isn't being loaded
      await openings(thread).polling;
      await historyOf(thread).session?.move(direction);
    },

    /** Scrolls to the end of the conversation, and loads the newest page if necessary. */
    showNewest(thread: OpenThread): void {
      const { session } = historyOf(thread);
      const list = thread.part("messages");
      if (session && !session.snapshot()?.window.atNewest) session.goLatest();
      else list.scrollTop = list.scrollHeight;
    },

    stop(thread: OpenThread): void {
      const history = historyOf(thread);
      history.session?.stop();
      history.session = null;
      showWindowButtons(thread, null);
    },
  };
}

export type ThreadWindowControl = ReturnType<typeof createThreadWindow>;
