import type { AuthCall } from "./auth-request";
import { createAuthRetryCountdown } from "./auth-retry-countdown";
import type { AuthRetryStorage } from "./auth-retry-storage";
import { createVerifiedAuthWait } from "./verified-auth-wait";

export interface LoginWaitsOptions {
  call: AuthCall;
  storage: AuthRetryStorage;
  /** The error line of the page. */
  line: HTMLElement;
  /** The contact on display, and the challenge whose code is being entered. */
  getContext: () => { key: string; challenge: string | null };
  /** Buttons hang on the waits. */
  onChange: () => void;
}

const wrongCodes = "Слишком много неверных попыток. Повторите через ";

/** The two pauses of a contact on the login page: before a new code, and after wrong ones. Both speak in the error line. */
export function createLoginWaits({ call, storage, line, getContext, onChange }: LoginWaitsOptions) {
  let shownKey = "";
  let wasWaiting = false;
  let lastMessage = "";

  const request = createAuthRetryCountdown({
    storage,
    storageKey: "quilba-auth-request-wait-v1",
    onTick(seconds) {
      if (seconds > 0) line.textContent = `Повторный код можно запросить через ${seconds} секунд`;
      else if (wasWaiting) line.textContent = "Можно запросить код снова.";
      wasWaiting = seconds > 0;
      onChange();
    },
  });
  const code = createVerifiedAuthWait({
    storage,
    storageKey: "quilba-auth-verification-wait-v1",
    statusTarget: line,
    getContext,
    readStatus: (body) => call("pause-status", body),
    onTick(_, { message }) {
      // said once: the same words every second would cover whatever else the line has to say
      if (message && message !== lastMessage) line.textContent = message;
      else if (!message && line.textContent.startsWith(wrongCodes)) line.textContent = "";
      lastMessage = message;
      onChange();
    },
  });

  /** Puts the pauses of this contact on display. */
  function follow(key: string): void {
    if (key !== shownKey && wasWaiting) {
      wasWaiting = false;
      line.textContent = "";
    }
    shownKey = key;
    request.refresh(key);
    code.refresh(key);
  }

  return {
    follow,
    forRequest: request.remaining,
    forCode: code.remaining,
    /** Both take a refusal of the server; false when it names no pause, so that its text is to be shown. */
    takeRequestRefusal(key: string, error: unknown): boolean {
      shownKey = key;
      return request.block(key, error);
    },
    takeCodeRefusal: code.block,
    dispose(): void {
      request.dispose();
      code.dispose();
    },
  };
}
