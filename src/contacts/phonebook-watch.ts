import { unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";

export interface PhonebookWatchOptions {
  events?: EventTarget;
  document?: Document;
  plugin: QuilbaPhoneContacts;
  onChange: () => void;
  intervalMs?: number;
}

/** Several signs of one change come together. */
const settleMs = 250;

/**
 * Calls `onChange` whenever the phone's book may have changed and somebody sees the page: the phone says so, the person
 * is back, or some minutes have gone. Answers what ends it.
 */
export function watchPhonebookChanges({
  events = window,
  document = window.document,
  plugin,
  onChange,
  intervalMs = 300_000,
}: PhonebookWatchOptions): () => void {
  const life = createLifetime();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function schedule(): void {
    if (life.ended || document.hidden) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (!document.hidden) onChange();
    }, settleMs);
  }

  async function listenToPhone(): Promise<void> {
    const listener = await plugin.addListener?.("contactsChanged", schedule);
    life.own(() => void listener?.remove().catch(unheard));
  }

  life.listen(events, "focus", schedule);
  life.listen(document, "visibilitychange", schedule);
  const interval = setInterval(schedule, intervalMs);
  life.own(() => {
    clearInterval(interval);
    clearTimeout(timer);
  });
  // the other signs are enough
  listenToPhone().catch(unheard);
  return life.end;
}
