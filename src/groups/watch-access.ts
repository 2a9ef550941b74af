import { orElse } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";

export interface AccessWatchOptions {
  /** Whether access still holds. A failure counts as no. */
  check: () => Promise<boolean>;
  /** Called once, when access has ended. */
  revoke: () => void;
  /** The watched screen is still open. */
  isCurrent?: () => boolean;
  events?: EventTarget | null;
  document?: Document | null;
  repeat?: (work: () => void, periodMs: number) => unknown;
  cancel?: (timer: never) => void;
}

const periodMs = 1000;

/** Asks every second, on focus and on return to the page whether access still holds, and says once when it has ended. */
export function watchTopicAccess({
  check,
  revoke,
  isCurrent = () => true,
  events = window,
  document: page = document,
  repeat = (work, period) => setInterval(work, period),
  cancel = clearInterval,
}: AccessWatchOptions) {
  const life = createLifetime();
  let isChecking = false;

  async function refresh(): Promise<void> {
    if (life.ended || isChecking) return;
    if (!isCurrent()) return close();
    isChecking = true;
    const isAllowed = await Promise.resolve().then(check).catch(orElse(false));
    isChecking = false;
    if (life.ended) return;
    if (!isCurrent()) return close();
    if (isAllowed) return;
    close();
    revoke();
  }

  const close = () => life.end();

  const timer = repeat(refresh, periodMs);
  life.own(() => cancel(timer as never));
  if (events) life.listen(events, "focus", refresh);
  if (page) life.listen(page, "visibilitychange", () => !page.hidden && refresh());
  void refresh();

  return { refresh, close };
}
