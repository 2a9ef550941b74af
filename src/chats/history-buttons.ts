import type { ThreadWindow } from "./chat-records";
import type { OpenThread } from "./open-thread";

/** The buttons above the history: which way there is more to read. */

export function showWindowButtons(thread: OpenThread, window: ThreadWindow | null): void {
  thread.part("loadOlder").hidden = !window?.beforeCursor;
  thread.part("loadNewer").hidden = !window?.afterCursor;
  thread.part("latestMessages").hidden = !window || window.atNewest;
}

export function showPlainButton(thread: OpenThread): void {
  const button = thread.part<HTMLButtonElement>("loadOlder");
  const { nextCursor, busy } = thread.plain;
  button.hidden = !nextCursor;
  button.disabled = busy;
  button.textContent = busy ? "Загружаем…" : "Предыдущие сообщения";
}

export function markBusy(thread: OpenThread, busy: boolean): void {
  for (const button of thread.pane.querySelectorAll<HTMLButtonElement>(".history-tools button")) {
    button.disabled = busy;
    button.setAttribute("aria-busy", String(busy));
  }
}
