import { orElse } from "../kit/faults";
import { statusOf } from "../kit/records";
import { ApiError, unconfirmedAccess } from "../kit/request-json";
import { createTickets } from "../kit/ticket";
import type { ThreadPage, ThreadWindow } from "../model/chat-records";
import { createReadingPlace } from "./reading-place";
import { type ChatViewport, latestPage, type ThreadPageRequest } from "./reading-position";
import { isSamePage, isWindowed, type ShownPage, servedRequest, withAppended } from "./thread-page";
import type { ThreadTarget, ThreadViewStore } from "./thread-view-store";

/**
 * Shows the history of an open conversation, one page at a time, and remembers the reading place in it. Pages are
 * replaced and never joined, so no message between them can be missing unnoticed.
 */

/** With `restoring`, the session itself scrolls to the right place afterwards. */
export type RenderReason = { request: ThreadPageRequest; restoring: true } | { denied: true };

export interface ThreadHistoryOptions {
  owner: string;
  target: ThreadTarget;
  bookmarks: ThreadViewStore;
  fetchPage: (owner: string, target: ThreadTarget, request: ThreadPageRequest) => Promise<ThreadPage>;
  /** Returns whether this conversation is still shown. */
  current: (owner: string, target: ThreadTarget) => boolean;
  /** Draws the page; null if the account may no longer read the conversation. */
  render: (page: ThreadPage | null, reason: RenderReason) => void | Promise<void>;
  capture: () => ChatViewport;
  restore: (position: ChatViewport, page: ThreadPage) => void;
  onError: (error: unknown) => void;
  onBusy: (busy: boolean) => void;
  /** Whether the server lists the conversation. What it has closed opens again when it does. */
  isListed?: () => boolean;
  /** Called instead of `render` if the messages are the same, since other data of the page may have changed. */
  onMetadata?: (page: ThreadPage) => void | Promise<void>;
}

interface Load {
  request: ThreadPageRequest;
  /** The place to scroll to; "keep" leaves the rows in view where they are. */
  place: ChatViewport | "keep";
  /** The page to request if the first request fails. */
  fallback?: ThreadPageRequest;
  /** Whether this is the page before or after the shown one. An empty answer then means the end of the history. */
  adjacent?: boolean;
  /** Whether the shown page stays usable if this one can't be loaded. */
  preserve?: boolean;
}

interface Draw {
  /** Whether the reading place could be saved before drawing began. */
  savable: boolean;
  done: Promise<boolean>;
}

export type ThreadHistorySession = ReturnType<typeof createThreadHistorySession>;

const atEnd: ChatViewport = { top: 0, atBottom: true, anchors: [] };

/** Whether the server refuses the request. No other page is tried then. */
const isRefusal = (error: unknown) => statusOf(error) >= 400 && statusOf(error) < 500;

export function createThreadHistorySession(options: ThreadHistoryOptions) {
  const { owner, target, bookmarks, fetchPage, current, render, capture, restore, onError, onBusy, onMetadata } =
    options;
  const { isListed = () => false } = options;
  const tickets = createTickets();
  let stopped = false;
  let shown: ShownPage | null = null;
  /** Whether the shown page is complete: its messages can count as read, and the user can load its neighbours. */
  let ready = false;
  /** Whether the page is drawn and scrolled to its place. */
  let settled = false;
  let draw: Draw | null = null;
  let gestures = 0;
  /** The load that failed while no usable page was shown. The next refresh repeats it. */
  let missed: Load | null = null;
  /** Whether the server has refused the last load. */
  let isRefused = false;

  const isAlive = () => !stopped && current(owner, target);
  const canAcknowledge = () => ready && shown !== null && isAlive();
  const place = createReadingPlace({ owner, target, bookmarks, isAlive, onError });

  async function fetchAny({ request, fallback, place: wanted }: Load) {
    try {
      return { request, page: await fetchPage(owner, target, request) };
    } catch (error) {
      const next =
        statusOf(error) === 404 && wanted === "keep" ? neighbourOf(request) : isRefusal(error) ? null : fallback;
      if (!next || !isAlive()) throw error;
      return { request: next, page: await fetchPage(owner, target, next) };
    }
  }

  /** A request around a message in view, to be used after the message of the first request was deleted. */
  function neighbourOf({ mode, value }: ThreadPageRequest): ThreadPageRequest | null {
    if (mode !== "around") return null;
    const anchor = anchorsOnPage(capture()).find(({ id }) => id !== value);
    return anchor ? { mode, value: anchor.id } : null;
  }

  /** The anchors that the server knows, without rows that are only on this device, such as waiting messages. */
  const anchorsOnPage = (view: ChatViewport) =>
    view.anchors.filter(({ id }) => shown?.page.messages.some((message) => message.id === id));

  /** Notes that the history ends here, because the page in this direction is empty. */
  async function markEnd({ page, request }: ShownPage, direction: ThreadPageRequest["mode"]): Promise<void> {
    const end = direction === "before" ? { beforeCursor: null, atOldest: true } : { afterCursor: null, atNewest: true };
    shown = { page: { ...page, window: { ...page.window, ...end } }, request };
    await onMetadata?.(shown.page);
  }

  async function drawAt(view: ChatViewport, { page, request }: ShownPage, isCurrent: () => boolean): Promise<void> {
    const gesturesBefore = gestures;
    await render(page, { request, restoring: true });
    if (!isCurrent()) return;
    // if the user has scrolled meanwhile, the place isn't restored
    if (gestures === gesturesBefore) restore(view, page);
    settled = true;
  }

  async function showPage(next: ShownPage, view: ChatViewport, isCurrent: () => boolean): Promise<void> {
    const savable = settled;
    ready = false;
    settled = false;
    shown = next;
    const work = drawAt(view, next, isCurrent);
    const isDrawn = () => settled && isCurrent();
    const own: Draw = { savable, done: work.then(isDrawn, orElse(false)) };
    draw = own;
    try {
      await work;
    } finally {
      if (draw === own) draw = null;
    }
  }

  async function receive(wanted: Load, isCurrent: () => boolean): Promise<void> {
    const { page, request: asked } = await fetchAny(wanted);
    if (!isCurrent()) return;
    if (!isWindowed(page)) {
      ready = false;
      settled = false;
      throw Object.assign(new Error("Сервер не поддерживает восстановление истории"), { status: 426 });
    }
    if (wanted.adjacent && shown && page.messages.length === 0) return markEnd(shown, asked.mode);

    const next = { page, request: servedRequest(page, asked) };
    if (wanted.place !== "keep") return showPage(next, wanted.place, isCurrent);
    if (settled && shown && isSamePage(shown, next) && (onMetadata || shown.page.offlineCache === page.offlineCache)) {
      shown = next;
      return onMetadata?.(page);
    }
    const view = withAppended(capture(), next.request, shown?.page ?? null, page);
    const anchor = outrunBy(next, view);
    if (anchor) return receive({ ...wanted, request: { mode: "around", value: anchor } }, isCurrent);
    return showPage(next, view, isCurrent);
  }

  /** The message to load around if the user reads further up, and the newest page no longer contains that place. */
  function outrunBy({ page, request }: ShownPage, view: ChatViewport): string | undefined {
    if (view.atBottom || request.mode !== "latest") return undefined;
    const [anchor] = anchorsOnPage(view);
    const row = shown?.page.messages.find(({ id }) => id === anchor?.id);
    const oldest = page.messages[0];
    return row && oldest && row.created < oldest.created ? row.id : undefined;
  }

  async function load(wanted: Load): Promise<boolean> {
    const ticket = tickets.take();
    const isCurrent = () => ticket.isCurrent() && isAlive();
    // a refresh leaves the shown page usable
    const isQuiet = wanted.place === "keep" && canAcknowledge();
    ready = isQuiet;
    missed = null;
    isRefused = false;
    onBusy(!isQuiet);
    try {
      await receive(wanted, isCurrent);
      if (!isCurrent()) return false;
      ready = true;
      return true;
    } catch (error) {
      if (!isCurrent()) return false;
      if (statusOf(error) === 401 || statusOf(error) === 403) {
        shown = null;
        settled = false;
        // if the server itself hasn't confirmed the refusal, the next refresh tries again
        if (error instanceof ApiError && error.code === unconfirmedAccess) missed = wanted;
        else isRefused = true;
        await render(null, { denied: true });
      } else if (wanted.preserve && settled && shown) ready = true;
      else if (!isRefusal(error)) missed = wanted;
      onError(error);
      return false;
    } finally {
      if (ticket.isCurrent()) onBusy(false);
    }
  }

  async function move(direction: "before" | "after"): Promise<boolean> {
    const cursor = direction === "before" ? shown?.page.window.beforeCursor : shown?.page.window.afterCursor;
    if (!canAcknowledge() || !cursor) return false;
    const view = { top: 0, atBottom: direction === "before", anchors: [] };
    return load({ request: { mode: direction, value: cursor }, place: view, adjacent: true, preserve: true });
  }

  async function goAround(id: string): Promise<boolean> {
    if (!isAlive() || id.length === 0 || id.length > 100) return false;
    const view = { top: 0, atBottom: false, anchors: [{ id, offset: 0 }] };
    return load({ request: { mode: "around", value: id }, place: view, preserve: true });
  }

  /** Shows the page with the last reading place, or the one with the message `wanted`. */
  async function open(wanted: string | null = null): Promise<boolean> {
    const ticket = tickets.take();
    ready = false;
    try {
      const saved = await place.read();
      if (!ticket.isCurrent() || !isAlive()) return false;
      if (wanted !== null) return goAround(wanted);
      if (!saved || saved.atBottom) return load({ request: latestPage, place: saved ?? atEnd });
      const [anchor] = saved.anchors;
      if (!anchor) return load({ request: saved.request, place: saved });
      return load({ request: { mode: "around", value: anchor.id }, place: saved, fallback: saved.request });
    } catch (error) {
      if (!ticket.isCurrent() || !isAlive()) return false;
      onError(error);
      return load({ request: latestPage, place: atEnd });
    }
  }

  return {
    canAcknowledge,

    open,

    async refresh(): Promise<boolean> {
      if (missed && isAlive()) return load(missed);
      if (isRefused && isAlive() && isListed()) return open();
      if (!canAcknowledge() || !shown) return false;
      // At the end of the history this loads the newest page, because a page around an older message has limited room.
      const follows = shown.page.window.atNewest && capture().atBottom;
      return load({ request: follows ? latestPage : shown.request, place: "keep", preserve: true });
    },

    move,
    goAround,

    async goLatest(): Promise<boolean> {
      return isAlive() && load({ request: latestPage, place: atEnd, preserve: true });
    },

    /** Saves the reading place, unless the page is still being drawn. */
    async save(): Promise<boolean> {
      if (draw && !(draw.savable && (await draw.done))) return false;
      if (!isAlive() || !settled || !shown || !place.isKnown) return false;
      const view = capture();
      const { page, request } = shown;
      // only the end of the newest page is the end of the history
      const atBottom = view.atBottom && page.window.atNewest;
      return place.save({ top: view.top, atBottom, anchors: anchorsOnPage(view), request: { ...request } });
    },

    /** Notes that the user scrolls, so that a page that is being drawn doesn't move the view. */
    interact(): void {
      gestures += 1;
    },

    /** The shown page, with its newest data. */
    page: (): ThreadPage | null => shown?.page ?? null,

    snapshot(): { request: ThreadPageRequest; window: ThreadWindow; ready: boolean } | null {
      return shown && { request: { ...shown.request }, window: { ...shown.page.window }, ready };
    },

    stop(): void {
      stopped = true;
    },
  };
}
