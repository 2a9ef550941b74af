import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import type { OpenThread } from "./open-thread";
import type { DrawThread } from "./thread-drawing";
import type { ThreadRefresh } from "./thread-refresh";

export interface ThreadSearchOptions {
  app: App;
  draw: DrawThread;
  history: ThreadRefresh;
  flushThreadPosition: () => Promise<unknown>;
  pauseMs?: number;
}

/** The search field of a conversation and the star beside it. */
export function createThreadSearch({ app, draw, history, flushThreadPosition, pauseMs = 300 }: ThreadSearchOptions) {
  return (thread: OpenThread): void => {
    const field = thread.part<HTMLInputElement>("threadSearch");
    const star = thread.part("starFilter");
    let keystrokes = 0;
    let pause: ReturnType<typeof setTimeout> | undefined;
    thread.life.own(() => clearTimeout(pause));

    field.oninput = async () => {
      const number = ++keystrokes;
      await flushThreadPosition();
      if (!thread.isOpen() || number !== keystrokes) return;
      thread.search = field.value;
      clearTimeout(pause);
      thread.part("syncStatus").textContent = "Ищем…";
      pause = setTimeout(() => {
        history.refresh(thread).catch((error) => {
          if (thread.isOpen()) app.notice(messageOf(error, "Поиск в переписке не удался. Повторите."));
        });
      }, pauseMs);
    };

    star.onclick = () => {
      if (!thread.isOpen()) return;
      thread.starredOnly = !thread.starredOnly;
      star.classList.toggle("active", thread.starredOnly);
      star.setAttribute("aria-pressed", String(thread.starredOnly));
      draw(thread);
    };
  };
}
