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
 * The history of one open conversation: exactly one page that the server gave, and the place in it where somebody reads.
 * Pages are replaced, never joined across a stretch that was not loaded.
 */

/** After `restoring` the session itself brings the view to its place. */
export type RenderReason = { request: ThreadPageRequest; restoring: true } | { denied: true };

export interface ThreadHistoryOptions {
  owner: string;
  target: ThreadTarget;
  bookmarks: ThreadViewStore;
  fetchPage: (owner: string, target: ThreadTarget, request: ThreadPageRequest) => Promise<ThreadPage>;
  /** The conversation is still the one shown. */
  current: (owner: string, target: ThreadTarget) => boolean;
  /** Draws the page; null when this account may not read it any more. */
  render: (page: ThreadPage | null, reason: RenderReason) => void | Promise<void>;
  capture: () => ChatViewport;
  restore: (position: ChatViewport, page: ThreadPage) => void;
  onError: (error: unknown) => void;
  onBusy: (busy: boolean) => void;
  /** The page on the screen is still right; what stands beside its messages may have changed. */
  onMetadata?: (page: ThreadPage) => void | Promise<void>;
}

interface Load {
  request: ThreadPageRequest;
  /** Where the view goes; "keep" leaves the rows where they are at that moment. */
  place: ChatViewport | "keep";
  /** Asked for when the first request gets no answer. */
  fallback?: ThreadPageRequest;
  /** A neighbour of the page shown, which may turn out to be empty. */
  adjacent?: boolean;
  /** The page shown stays when this one does not come. */
  preserve?: boolean;
}

interface Draw {
  /** The place could be saved before it began. */
  savable: boolean;
  done: Promise<boolean>;
}

export type ThreadHistorySession = ReturnType<typeof createThreadHistorySession>;

const atEnd: ChatViewport = { top: 0, atBottom: true, anchors: [] };

/** The server's word is final: it never reopens older data. */
const isRefusal = (error: unknown) => statusOf(error) >= 400 && statusOf(error) < 500;

export function createThreadHistorySession(options: ThreadHistoryOptions) {
  const { owner, target, bookmarks, fetchPage, current, render, capture, restore, onError, onBusy, onMetadata } =
    options;
  const tickets = createTickets();
  let stopped = false;
  let shown: ShownPage | null = null;
  /** The page may be paged from and acknowledged. */
  let ready = false;
  /** The page is drawn and stands at its place. */
  let settled = false;
  let draw: Draw | null = null;
  let gestures = 0;
  /** What the network failed to bring while nothing usable is shown. */
  let missed: Load | null = null;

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

  /** The message that the page was asked around is gone: a row in view takes its part, so that the page stays alive. */
  function neighbourOf({ mode, value }: ThreadPageRequest): ThreadPageRequest | null {
    if (mode !== "around") return null;
    const anchor = anchorsOnPage(capture()).find(({ id }) => id !== value);
    return anchor ? { mode, value: anchor.id } : null;
  }

  /** Rows that are only on this device, such as waiting messages, are no place that the server knows. */
  const anchorsOnPage = (view: ChatViewport) =>
    view.anchors.filter(({ id }) => shown?.page.messages.some((message) => message.id === id));

  /** An empty neighbour is the end of the history, never an empty conversation. */
  async function markEnd({ page, request }: ShownPage, direction: ThreadPageRequest["mode"]): Promise<void> {
    const end = direction === "before" ? { beforeCursor: null, atOldest: true } : { afterCursor: null, atNewest: true };
    shown = { page: { ...page, window: { ...page.window, ...end } }, request };
    await onMetadata?.(shown.page);
  }

  async function drawAt(view: ChatViewport, { page, request }: ShownPage, isCurrent: () => boolean): Promise<void> {
    const gesturesBefore = gestures;
    await render(page, { request, restoring: true });
    if (!isCurrent()) return;
    // whoever scrolls meanwhile knows better where to be
    if (gestures === gesturesBefore) restore(view, page);
    settled = true;
  }

  async function show(next: ShownPage, view: ChatViewport, isCurrent: () => boolean): Promise<void> {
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
    if (wanted.place !== "keep") return show(next, wanted.place, isCurrent);
    if (settled && shown && isSamePage(shown, next) && (onMetadata || shown.page.offlineCache === page.offlineCache)) {
      shown = next;
      return onMetadata?.(page);
    }
    const view = withAppended(capture(), next.request, shown?.page ?? null, page);
    const anchor = outrunBy(next, view);
    if (anchor) return receive({ ...wanted, request: { mode: "around", value: anchor } }, isCurrent);
    return show(next, view, isCurrent);
  }

  /** The newest page has moved on and left behind a reader who is further up: his row is the one to ask around. */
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
    // the page on the screen stays usable while its own newer state is on the way
    const isQuiet = wanted.place === "keep" && canAcknowledge();
    ready = isQuiet;
    missed = null;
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
        // only the server's own word is final
        if (error instanceof ApiError && error.code === unconfirmedAccess) missed = wanted;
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

  return {
    canAcknowledge,

    /** Shows the page where reading stopped, or the one of a message that somebody wants to see. */
    async open(wanted: string | null = null): Promise<boolean> {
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
    },

    async refresh(): Promise<boolean> {
      if (missed && isAlive()) return load(missed);
      if (!canAcknowledge() || !shown) return false;
      // Who has read down to the newest message goes on with the newest page: the old one would fill up and stand still.
      const follows = shown.page.window.atNewest && capture().atBottom;
      return load({ request: follows ? latestPage : shown.request, place: "keep", preserve: true });
    },

    move,
    goAround,

    async goLatest(): Promise<boolean> {
      return isAlive() && load({ request: latestPage, place: atEnd, preserve: true });
    },

    /** Stores the place on the screen; never one of a page that is not settled yet. */
    async save(): Promise<boolean> {
      if (draw && !(draw.savable && (await draw.done))) return false;
      if (!isAlive() || !settled || !shown || !place.isKnown) return false;
      const view = capture();
      const { page, request } = shown;
      // the end of an older page is a place like any other
      const atBottom = view.atBottom && page.window.atNewest;
      return place.save({ top: view.top, atBottom, anchors: anchorsOnPage(view), request: { ...request } });
    },

    /** A hand scrolls: the place being restored gives way. */
    interact(): void {
      gestures += 1;
    },

    snapshot(): { request: ThreadPageRequest; window: ThreadWindow; ready: boolean } | null {
      return shown && { request: { ...shown.request }, window: { ...shown.page.window }, ready };
    },

    stop(): void {
      stopped = true;
    },
  };
}
