import { createLifetime } from "../kit/lifetime";

export interface MessageGestureOptions<Timer = ReturnType<typeof setTimeout>> {
  root?: EventTarget;
  /** Tells what is on the screen: a hold that began over something else picks nothing. */
  getContext: () => string;
  onSelect: (id: string) => void | Promise<void>;
  onError?: (error: unknown) => void;
  schedule?: (work: () => void, ms: number) => Timer;
  cancel?: (timer: Timer) => void;
  clock?: () => number;
}

const holdMs = 500;
const tolerancePx = 10;
/** A long press also raises a context menu, and its release a click: within this time they belong to it. */
const echoMs = 800;

const interactive = 'button, a, input, textarea, select, audio, video, [contenteditable="true"]';

function rowOf({ target }: Event): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>("#messages [data-message-id]") : null;
}

/** A row to act on, unless something in it has a meaning of its own. */
function freeRowOf(event: Event): HTMLElement | null {
  return event.target instanceof Element && event.target.closest(interactive) ? null : rowOf(event);
}

/** Picks a message of the open conversation by a hold or by its context menu. Answers how to end that. */
export function bindMessageSelectionGesture<Timer = ReturnType<typeof setTimeout>>({
  root = document,
  getContext,
  onSelect,
  onError = () => undefined,
  schedule = (work, ms) => setTimeout(work, ms) as Timer,
  cancel = (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
  clock = Date.now,
}: MessageGestureOptions<Timer>): () => void {
  const life = createLifetime();
  let hold: { pointer: number; x: number; y: number; timer: Timer } | null = null;
  let picked = { id: "", until: 0 };

  const isEcho = (row: HTMLElement) => row.dataset.messageId === picked.id && clock() < picked.until;

  function release(): void {
    if (hold) cancel(hold.timer);
    hold = null;
  }

  async function pick({ dataset: { messageId: id = "" } }: HTMLElement): Promise<void> {
    picked = { id, until: clock() + echoMs };
    try {
      await onSelect(id);
    } catch (error) {
      onError(error);
    }
  }

  const listen = (type: string, handler: (event: never) => void) => life.listen(root, type, handler, { capture: true });

  listen("pointerdown", (event: PointerEvent) => {
    release();
    const row = event.button === 0 ? freeRowOf(event) : null;
    if (!row) return;
    const context = getContext();
    const timer = schedule(() => {
      hold = null;
      if (row.isConnected && context === getContext()) void pick(row);
    }, holdMs);
    hold = { pointer: event.pointerId, x: event.clientX, y: event.clientY, timer };
  });
  listen("pointermove", (event: PointerEvent) => {
    if (!hold) return;
    const distance = Math.hypot(event.clientX - hold.x, event.clientY - hold.y);
    if (event.pointerId !== hold.pointer || distance > tolerancePx) release();
  });
  for (const type of ["pointerup", "pointercancel", "scroll"]) listen(type, release);
  listen("contextmenu", (event: MouseEvent) => {
    const row = freeRowOf(event);
    if (!row) return;
    event.preventDefault();
    release();
    if (!isEcho(row)) void pick(row);
  });
  listen("click", (event: MouseEvent) => {
    const row = rowOf(event);
    if (!row || !isEcho(row)) return;
    event.preventDefault();
    event.stopPropagation();
  });
  life.own(release);
  return life.end;
}
