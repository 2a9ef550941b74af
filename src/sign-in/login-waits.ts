import { createLifetime } from "../kit/lifetime";
import type { AuthCall } from "./auth-request";
import { createAuthRetryCountdown } from "./auth-retry-countdown";
import type { AuthRetryStorage } from "./auth-retry-storage";
import { createVerifiedAuthWait } from "./verified-auth-wait";

export interface LoginWaitsOptions {
  call: AuthCall;
  storage: AuthRetryStorage;
  /** Whose pauses these are: the device keeps them under this name. */
  name?: "auth" | "reserve";
  /** Both pauses speak here. */
  line: HTMLElement;
  /** The contact on display, and the challenge whose code is being entered. */
  getContext: () => { key: string; challenge: string | null };
  /** On every change and every second: buttons hang on the pauses, and the time of a code runs down. */
  onChange: () => void;
  requestText?: (seconds: number) => string;
}

/**
 * The two pauses of a contact, before a new code and after wrong ones, and with them the clock of a page that asks for
 * codes: it stands still while nobody looks, and catches up as soon as somebody does.
 */
export function createLoginWaits({
  call,
  storage,
  name = "auth",
  line,
  getContext,
  onChange,
  requestText = (seconds) => `Повторный код можно запросить через ${seconds} секунд`,
}: LoginWaitsOptions) {
  const life = createLifetime();
  let shownKey = "";
  let wasWaiting = false;
  let lastMessage = "";

  const request = createAuthRetryCountdown({
    storage,
    storageKey: `quilba-${name}-request-wait-v1`,
    onTick(seconds) {
      if (seconds > 0) line.textContent = requestText(seconds);
      else if (wasWaiting) line.textContent = "Можно запросить код снова.";
      wasWaiting = seconds > 0;
      onChange();
    },
  });
  const code = createVerifiedAuthWait({
    storage,
    storageKey: `quilba-${name}-verification-wait-v1`,
    statusTarget: line,
    getContext,
    readStatus: (body) => call("pause-status", body),
    onTick(_, { message }) {
      // said once: the same words every second would cover whatever else the line has to say
      if (message && message !== lastMessage) line.textContent = message;
      else if (!message && lastMessage && line.textContent === lastMessage) line.textContent = "";
      lastMessage = message;
      onChange();
    },
  });

  /** Puts the pauses of the contact on display. */
  function follow(): void {
    const { key } = getContext();
    if (key !== shownKey && wasWaiting) {
      wasWaiting = false;
      line.textContent = "";
    }
    shownKey = key;
    request.refresh(key);
    code.refresh(key);
  }

  /** Time may have passed unseen. */
  function catchUp(): void {
    if (!document.hidden) follow();
  }

  life.own(request.dispose);
  life.own(code.dispose);
  life.listen(window, "focus", catchUp);
  life.listen(document, "visibilitychange", catchUp);
  life.listen(window, "pagehide", (event) => {
    if (!event.persisted) life.end();
  });

  return {
    follow,
    /** No new code can be asked for. */
    isPaused: (key: string): boolean => request.remaining(key) > 0 || code.remaining(key) > 0,
    /** No code can be entered either. */
    pausesCode: (key: string): boolean => code.remaining(key) > 0,
    /** Both take a refusal of the server; false when it names no pause, so that its text is to be shown. */
    takeRequestRefusal(key: string, error: unknown): boolean {
      shownKey = key;
      return request.block(key, error);
    },
    takeCodeRefusal: code.block,
    dispose: life.end,
  };
}
