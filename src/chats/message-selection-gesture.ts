import { createLifetime } from "../kit/lifetime";

export interface MessageGestureOptions<Timer = ReturnType<typeof setTimeout>> {
  root?: EventTarget;
  /** The selector of the elements that can be held; messages by default. Their id is in the data attribute `idName`. */
  rows?: string;
  idName?: string;
  /** A long press also causes a context menu and a click. Both are ignored until this time after the finger left. */
  echoMs?: number;
  /** Identifies what is on the screen. If that changes during a hold, the hold picks nothing. */
  getContext: () => string;
  onSelect: (id: string) => void | Promise<void>;
  onError?: (error: unknown) => void;
  schedule?: (work: () => void, ms: number) => Timer;
  cancel?: (timer: Timer) => void;
  clock?: () => number;
}

const holdMs = 500;
const tolerancePx = 10;

const interactive = 'button, a, input, textarea, select, audio, video, [contenteditable="true"]';

/** Picks a message or a chat when it is held or its context menu is opened. Returns a function that ends this. */
export function bindMessageSelectionGesture<Timer = ReturnType<typeof setTimeout>>({
  root = document,
  rows = "#messages [data-message-id]",
  idName = "messageId",
  echoMs = 800,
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

  const idOf = ({ dataset }: HTMLElement) => dataset[idName] ?? "";
  const isEcho = (row: HTMLElement) => idOf(row) === picked.id && clock() < picked.until;
  const rowOf = ({ target }: Event) => (target instanceof Element ? target.closest<HTMLElement>(rows) : null);

  /** The row of the event; null if the event belongs to a button, link or player inside the row. */
  function freeRowOf(event: Event): HTMLElement | null {
    const row = rowOf(event);
    const nearest = event.target instanceof Element ? event.target.closest(interactive) : null;
    return nearest && nearest !== row ? null : row;
  }

  function release(): void {
    if (hold) cancel(hold.timer);
    hold = null;
  }

  async function pick(row: HTMLElement): Promise<void> {
    const id = idOf(row);
    picked = { id, until: clock() + echoMs };
    try {
      await onSelect(id);
    } catch (error) {
      onError(error);
    }
  }

  const listen = <Name extends keyof DocumentEventMap>(
    names: Name | readonly Name[],
    handler: (event: DocumentEventMap[Name]) => void,
  ) => life.listen(root, names, handler, { capture: true });

  listen("pointerdown", (event) => {
    release();
    // a new press has a context menu and a click of its own
    picked.until = 0;
    const row = event.button === 0 ? freeRowOf(event) : null;
    if (!row) return;
    const context = getContext();
    const timer = schedule(() => {
      hold = null;
      if (row.isConnected && context === getContext()) void pick(row);
    }, holdMs);
    hold = { pointer: event.pointerId, x: event.clientX, y: event.clientY, timer };
  });
  listen("pointermove", (event) => {
    if (!hold) return;
    const distance = Math.hypot(event.clientX - hold.x, event.clientY - hold.y);
    if (event.pointerId !== hold.pointer || distance > tolerancePx) release();
  });
  listen(["pointerup", "pointercancel", "scroll"], release);
  listen("pointerup", () => {
    if (picked.until) picked.until = clock() + echoMs;
  });
  listen("contextmenu", (event) => {
    const row = freeRowOf(event);
    if (!row) return;
    event.preventDefault();
    release();
    if (!isEcho(row)) void pick(row);
  });
  listen("click", (event) => {
    const row = rowOf(event);
    // the finger may have left over what the hold has opened; a click with `detail` 0 comes from a key
    const isRelease = event.detail > 0 && clock() < picked.until;
    if (!isRelease && !(row && isEcho(row))) return;
    event.preventDefault();
    event.stopPropagation();
  });
  life.own(release);
  return life.end;
}
