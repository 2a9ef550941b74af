import { unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";

export interface PhonebookWatchOptions {
  events?: EventTarget;
  document?: Document;
  plugin: QuilbaPhoneContacts;
  onChange: () => void;
  intervalMs?: number;
}

/** Several events about the same change are handled together. */
const settleMs = 250;

/**
 * Calls `onChange` when the phone's address book may have changed and the page is visible: after an event from the
 * phone, after the user's return, or after some minutes. Returns a function that ends this.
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
  // without the phone's event, the other two occasions are enough
  listenToPhone().catch(unheard);
  return life.end;
}
