import { inSeconds } from "../kit/formats";
import { createLifetime } from "../kit/lifetime";
import type { AuthCall } from "./auth-request";
import { createAuthRetryCountdown } from "./auth-retry-countdown";
import type { AuthRetryStorage } from "./auth-retry-storage";
import { createVerifiedAuthWait } from "./verified-auth-wait";

export interface LoginWaitsOptions {
  call: AuthCall;
  storage: AuthRetryStorage;
  /** The name under which the device stores the pauses. */
  name?: "auth" | "reserve";
  /** The line for the texts of both pauses. */
  line: HTMLElement;
  /** The shown contact, and the challenge whose code is being entered. */
  getContext: () => { key: string; challenge: string | null };
  /** Called on every change and every second, to update the buttons and the remaining time of a code. */
  onChange: () => void;
  requestText?: (seconds: number) => string;
}

/**
 * The two pauses of a contact: before a new code can be requested, and after wrong codes. They stop while the page
 * is hidden, and are updated when it becomes visible.
 */
export function createLoginWaits({
  call,
  storage,
  name = "auth",
  line,
  getContext,
  onChange,
  requestText = (seconds) => `Повторный код можно запросить через ${inSeconds(seconds)}`,
}: LoginWaitsOptions) {
  const life = createLifetime();
  let shownKey = "";
  let wasWaiting = false;
  let lastMessage = "";

  const request = createAuthRetryCountdown({
    storage,
    storageKey: `quilba-${name}-request-wait-v1`,
    onTick(seconds) {
      // said at the beginning and at the end, not every second
      line.ariaLive = wasWaiting && seconds > 0 ? "off" : "polite";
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
      // written once, because repeating it every second would cover other texts in this line
      if (message && message !== lastMessage) line.textContent = message;
      // a line that was heard may end with a sign that can't be seen
      else if (!message && lastMessage && line.textContent.startsWith(lastMessage)) line.textContent = "";
      lastMessage = message;
      onChange();
    },
  });

  /** Shows the pauses of the current contact. */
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

  /** Updates the pauses when the page becomes visible. */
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
    /** Whether a new code can't be requested yet. */
    isPaused: (key: string): boolean => request.remaining(key) > 0 || code.remaining(key) > 0,
    /** Whether entering a code is blocked, too. */
    pausesCode: (key: string): boolean => code.remaining(key) > 0,
    /**
     * Both functions take a refusal of the server. They answer false when it names no pause; then the caller shows
     * its text.
     */
    takeRequestRefusal(key: string, error: unknown): boolean {
      shownKey = key;
      return request.block(key, error);
    },
    takeCodeRefusal: code.block,
    dispose: life.end,
  };
}
