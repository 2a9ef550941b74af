/*
 * Builds the markup of message reactions and recognizes the press that opens a message. Both
 * markup functions return null for a deleted or queued message. The gesture keeps two pieces of
 * state, the hold in progress and the row that it opened last: a press starts a timer, movement,
 * release or scrolling cancels it, and a context menu opens the row at once unless the hold has
 * just done so.
 */
import { html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import type { ChatMessage } from "../model/chat-records";
import { MESSAGE_REACTIONS } from "../model/reactions";

type Reacted = Pick<ChatMessage, "deleted" | "reactions"> & { queued?: boolean };

export function reactionPickerHtml(message: Reacted): Markup | null {
  if (message.deleted || message.queued) return null;
  const own = message.reactions?.find(({ mine }) => mine)?.emoji;
  const button = ([emoji, name]: [string, string]): Markup =>
    html`<button type="button" data-reaction="${emoji}" aria-label="${name}" aria-pressed="${String(emoji === own)}">${emoji}</button>`;
  return html`<div class="message-reaction-picker" role="group" aria-label="Реакция на сообщение">${[...MESSAGE_REACTIONS].map(button)}</div>`;
}

/** The reactions under the text of a message, with their counts. */
export function reactionBarHtml(message: Reacted): Markup | null {
  if (!message.reactions?.length || message.deleted || message.queued) return null;
  // Unknown emoji and counts that are zero, negative or fractional are dropped. If nothing
  // remains, no empty group is drawn.
  const known = message.reactions.filter(
    ({ emoji, count }) => MESSAGE_REACTIONS.has(emoji) && Number.isSafeInteger(count) && count > 0,
  );
  if (known.length === 0) return null;
  const chips = known.map(
    ({ emoji, count, mine }) => html`<span${mine ? html` class="mine"` : ""}>${emoji} ${count}</span>`,
  );
  return html`<div class="message-reaction-summary" role="group" aria-label="Реакции">${chips}</div>`;
}

/**
 * `schedule` and `cancel` belong together: the handle that one returns is passed to the other, so
 * replace both or neither.
 */
export interface MessageHoldOptions<Timer = ReturnType<typeof setTimeout>> {
  document?: Document;
  open: (row: HTMLElement) => void;
  schedule?: (work: () => void, ms: number) => Timer;
  cancel?: (timer: Timer) => void;
}

const holdMs = 500;
const tolerancePx = 10;

/**
 * Calls `open` when a message is held or its context menu is opened; clicks are left alone. Returns a function that
 * ends this.
 */
export function installMessageHold<Timer = ReturnType<typeof setTimeout>>({
  document: page = document,
  open,
  schedule = (work, ms) => setTimeout(work, ms) as Timer,
  cancel = (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
}: MessageHoldOptions<Timer>): () => void {
  const life = createLifetime();
  let hold: { x: number; y: number; timer: Timer } | null = null;
  /** The message that the last hold has opened. The context menu of the same long press must not open it again. */
  let opened: HTMLElement | null = null;

  const rowOf = ({ target }: Event) =>
    target instanceof Element ? target.closest<HTMLElement>("#messages .bubble") : null;

  function release(): void {
    if (hold) cancel(hold.timer);
    hold = null;
  }

  life.listen(page, "pointerdown", (event) => {
    // Runs before the test of the pointer, so a second finger also ends the hold of the first.
    release();
    opened = null;
    const row = event.isPrimary && event.button === 0 ? rowOf(event) : null;
    if (!row) return;
    const timer = schedule(() => {
      // The timer has fired and there is nothing left to cancel. The row may have left the page
      // during the wait, and then it is not opened.
      hold = null;
      if (!row.isConnected) return;
      opened = row;
      open(row);
    }, holdMs);
    hold = { x: event.clientX, y: event.clientY, timer };
  });
  life.listen(page, "pointermove", ({ clientX, clientY }) => {
    // Straight distance from the start: 6 px across and 8 px down make exactly 10 and keep the
    // hold.
    if (hold && Math.hypot(clientX - hold.x, clientY - hold.y) > tolerancePx) release();
  });
  // The scroll event of an element does not bubble, so the page hears a scrolling list only while
  // capturing.
  life.listen(page, ["pointerup", "pointercancel", "scroll"], release, { capture: true });
  life.listen(page, "contextmenu", (event) => {
    const row = rowOf(event);
    if (!row) return;
    event.preventDefault();
    // When the context menu comes before the 500 ms are over, the timer would otherwise open the
    // message a second time.
    release();
    if (row !== opened) open(row);
    // The mark holds for one context menu. The next one on the same row opens it, even without a
    // new press.
    opened = null;
  });
  life.own(release);
  return life.end;
}
