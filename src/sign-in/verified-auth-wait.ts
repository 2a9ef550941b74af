import { createLifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { createAuthRetryCountdown } from "./auth-retry-countdown";
import {
  type AuthRetryStorage,
  challengeReader,
  mergeChallenges,
  type PauseStore,
  readPauseRows,
} from "./auth-retry-storage";
import { createAuthVerificationPause, type VerificationPauseState } from "./auth-verification-pause";
import { cancelTimer, scheduleTimer, type TimerOptions } from "./server-pause";

export interface VerifiedAuthWaitOptions extends TimerOptions {
  storage: PauseStore & Partial<Pick<AuthRetryStorage, "pauseContexts">>;
  storageKey: string;
  /** The contact in the form, and the challenge whose code is being entered. */
  getContext: () => { key: string; challenge: string | null };
  readStatus: (body: { challenge: string }) => Promise<unknown>;
  /** Called on every change and every second. */
  onTick: (seconds: number, state: VerificationPauseState) => void;
  documentTarget?: Document;
  windowTarget?: Window;
  /** The button that asks the server is inserted after this element. */
  statusTarget?: Element | null;
}

interface Followed {
  key: string;
  challenge: string | null;
  /** The challenge was stored by an earlier page, so the server may have forgotten it. */
  restored: boolean;
}

const forgottenStatuses: readonly unknown[] = [400, 401, 403, 404];

/**
 * The pause after wrong codes. It survives a reload, because the device stores the challenge to which it belongs.
 * Whenever the page becomes visible again, the server confirms it anew.
 */
export function createVerifiedAuthWait({
  storage,
  storageKey,
  getContext,
  readStatus,
  onTick,
  schedule = scheduleTimer,
  cancel = cancelTimer,
  documentTarget = document,
  windowTarget = window,
  statusTarget = documentTarget.getElementById("error"),
}: VerifiedAuthWaitOptions) {
  const life = createLifetime();
  const contextStore = storage.pauseContexts ?? storage;
  const contextKey = `${storageKey}-contexts-v1`;
  const deadlines = createAuthRetryCountdown({ storage, storageKey, schedule: () => 0, cancel: () => {} });
  const challenges = new Map(readPauseRows(contextStore.getItem(contextKey), challengeReader));
  let followed: Followed = { key: "", challenge: null, restored: false };
  let latest: VerificationPauseState | null = null;
  let timer: number | null = null;

  const button = documentTarget.createElement("button");
  button.type = "button";
  button.className = "secondary";
  button.textContent = "Проверить паузу";
  button.hidden = true;
  button.onclick = async () => {
    button.disabled = true;
    await pause.check();
    button.disabled = false;
  };
  statusTarget?.after(button);

  const pause = createAuthVerificationPause({
    async readStatus(body) {
      const asked = followed;
      try {
        return await readStatus(body);
      } catch (error) {
        const isForgotten = isRecord(error) && forgottenStatuses.includes(error.status);
        if (isForgotten && asked.restored && asked === followed) {
          forget(asked.key);
          followed = { key: "", challenge: null, restored: false };
          followContact(asked.key);
        }
        throw error;
      }
    },
    onState(state) {
      latest = state;
      // forgets the pause only once, because another tab may have started the next one
      if (state.seconds === 0 && isRemembered(followed.key)) forget(followed.key);
      button.hidden = !state.canCheck || state.confirmed;
      button.disabled = false;
      onTick(state.seconds ?? 0, state);
    },
  });

  const isRemembered = (key: string) => challenges.has(key) || deadlines.remaining(key) > 0;

  function forget(key: string): void {
    deadlines.clear(key);
    challenges.delete(key);
    contextStore.deleteEntry?.(contextKey, key);
  }

  function remember(key: string, challenge: string): void {
    const rows = mergeChallenges([...challenges, [key, challenge]]).slice(-20);
    challenges.clear();
    for (const [contact, its] of rows) challenges.set(contact, its);
    contextStore.setItem(contextKey, JSON.stringify(rows));
  }

  /**
   * Switches to the pause of this contact, and asks the server if there is one. Answers false when nothing has
   * changed.
   */
  function followContact(key: string): boolean {
    const context = getContext();
    const live = context.key === key ? context.challenge : null;
    const challenge = live ?? challenges.get(key) ?? null;
    if (key === followed.key && challenge === followed.challenge) return false;
    followed = { key, challenge, restored: live === null };
    pause.select(key, challenge, { savedPause: isRemembered(key) });
    pause.check();
    return true;
  }

  function tickEachSecond(): void {
    stopTimer();
    timer = schedule(() => {
      tickEachSecond();
      pause.tick();
    }, 1000);
  }

  function stopTimer(): void {
    if (timer !== null) cancel(timer);
    timer = null;
  }

  function suspend(): void {
    stopTimer();
    pause.invalidate();
  }

  function resume(): void {
    if (documentTarget.hidden) return;
    tickEachSecond();
    if (!followContact(getContext().key || followed.key)) pause.resume();
  }

  life.own(() => button.remove());
  life.own(deadlines.dispose);
  life.own(pause.dispose);
  life.own(stopTimer);
  life.listen(documentTarget, "visibilitychange", () => (documentTarget.hidden ? suspend() : resume()));
  life.listen(windowTarget, "pageshow", resume);
  life.listen(windowTarget, "pagehide", (event) => {
    suspend();
    if (!event.persisted) life.end();
  });
  tickEachSecond();

  return {
    /** The seconds for which this contact can't enter a code; 1 while the server hasn't confirmed the number. */
    remaining: (key: string): number => (key === followed.key && latest?.blocked ? (latest.seconds ?? 1) : 0),
    refresh(key: string): void {
      followContact(key);
      pause.tick();
    },
    /** Takes over the pause in a refusal. Answers false when there is none; then the caller shows its text. */
    block(key: string, error: unknown): boolean {
      if (!deadlines.block(key, error)) return false;
      const context = getContext();
      const challenge = context.key === key ? challengeReader(key, context.challenge) : null;
      if (challenge !== null) remember(key, challenge);
      followContact(key);
      return pause.block(key, error);
    },
    dispose: life.end,
  };
}
