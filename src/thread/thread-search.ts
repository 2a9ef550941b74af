/*
 * Connects the search field and the star of an open conversation to its history. Each input or
 * press saves the reading place, writes the new wish into the shared history and, after a pause,
 * calls `refresh`, which reads the wish from there. `leave` puts everything back and draws before
 * it loads.
 */
import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { messageOf } from "../kit/records";
import { sayFound } from "../kit/say";
import { everything, historyOf, isSearch } from "./shown-history";
import type { DrawThread } from "./thread-drawing";
import type { ThreadRefresh } from "./thread-refresh";
import type { ThreadWindowControl } from "./thread-window";

export interface ThreadSearchOptions {
  app: App;
  draw: DrawThread;
  history: ThreadRefresh;
  savePlace: ThreadWindowControl["savePlace"];
  pauseMs?: number;
}

function showStar(thread: OpenThread, isOn: boolean): void {
  const star = thread.part("starFilter");
  star.classList.toggle("active", isOn);
  star.setAttribute("aria-pressed", String(isOn));
}

/** Makes the search field of a conversation and the star beside it work. */
export function createThreadSearch({ app, draw, history: { refresh }, savePlace, pauseMs = 300 }: ThreadSearchOptions) {
  function bind(thread: OpenThread): void {
    const field = thread.part<HTMLInputElement>("threadSearch");
    const star = thread.part("starFilter");
    // Numbers the requests, so that one which has waited can tell whether a newer one has replaced
    // it.
    let wishes = 0;
    let pause: ReturnType<typeof setTimeout> | undefined;
    thread.life.own(() => clearTimeout(pause));

    async function searchSoon(pauseMs: number): Promise<void> {
      const number = ++wishes;
      // the search replaces the messages, so the reading place is saved first
      await savePlace(thread);
      // Several keystrokes can wait for `savePlace` at once. Only the last goes on, so the wish is
      // written once, with the field's current text.
      if (!thread.isOpen() || number !== wishes) return;
      historyOf(thread).wish = { search: field.value, starredOnly: star.ariaPressed === "true" };
      clearTimeout(pause);
      thread.part("syncStatus").textContent = "Ищем…";
      pause = setTimeout(async () => {
        try {
          await refresh(thread);
          // Results are announced only for the newest request, and not if the search was ended
          // while it loaded.
          if (thread.isOpen() && number === wishes && isSearch(historyOf(thread).wish))
            sayFound(thread.part("messages").querySelectorAll("[data-message-id]").length);
        } catch (error) {
          if (thread.isOpen()) app.notice(messageOf(error, "Поиск в переписке не удался. Повторите."));
        }
      }, pauseMs);
    }

    field.oninput = () => searchSoon(pauseMs);
    star.onclick = () => {
      // The pressed state lives in the attribute, from which `searchSoon` takes `starredOnly`, so
      // it must change first.
      showStar(thread, star.ariaPressed !== "true");
      return searchSoon(0);
    };
  }

  return {
    bind,

    /** Ends the search, and shows all messages again. */
    async leave(thread: OpenThread): Promise<void> {
      const history = historyOf(thread);
      if (!isSearch(history.wish)) return;
      // The wish is reset before drawing and refreshing, because `refresh` chooses by it between
      // search pages and the reading window.
      history.wish = everything;
      thread.part<HTMLInputElement>("threadSearch").value = "";
      showStar(thread, false);
      draw(thread);
      await refresh(thread);
    },
  };
}

export type ThreadSearch = ReturnType<typeof createThreadSearch>;
