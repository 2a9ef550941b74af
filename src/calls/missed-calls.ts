import type { App } from "../app/app";
import { announce } from "../kit/announce";
import { reportFault, unheard } from "../kit/faults";
import { messageOf } from "../kit/records";
import type { CallMode } from "../model/call-records";
import { longestRingMs } from "../model/call-times";
import { createMissedCallState, type MissedCall, type MissedCallSnapshot, refreshMs } from "./missed-call-state";

interface MissedCallCallbackOptions {
  root: EventTarget;
  getEvents: () => MissedCallSnapshot;
  getOwner: () => string | null;
  call: (peer: string, name: string, mode: CallMode) => unknown;
  onError: (error: unknown) => void;
}

/**
 * Lets a press on a missed call return it. The person to call comes from the account's list and never from the page.
 * Returns a function that ends this.
 */
function bindMissedCallCallbacks({ root, getEvents, getOwner, call, onError }: MissedCallCallbackOptions) {
  async function callBack({ target }: Event): Promise<void> {
    const button = target instanceof Element ? target.closest<HTMLElement>("[data-missed-call]") : null;
    const owner = getOwner();
    const isOwn = () => owner !== null && getOwner() === owner && getEvents().owner === owner;
    if (!button || !isOwn()) return;
    const item = getEvents().items.find(({ id }) => id === button.dataset.missedCall);
    if (item?.mode !== "audio" && item?.mode !== "video") return;
    // other listeners for the same press run first
    await Promise.resolve();
    if (isOwn()) await call(item.peer, item.name || "Собеседник", item.mode);
  }

  const listener = (event: Event) => void callBack(event).catch(onError);
  root.addEventListener("click", listener);
  return () => root.removeEventListener("click", listener);
}

export interface MissedCallsOptions {
  app: App;
  /** The missed calls that are visible in the open conversation. */
  getVisible: () => string[];
  /** Called when the missed calls have changed: the conversation and the badge of the app follow. */
  onChange: () => void;
}

/** Shows the number of missed calls on the button that opens the page of calls. */
function showCount({ unread }: MissedCallSnapshot): void {
  const button = document.querySelector('.bottom [data-route="calls"]');
  if (!button) return;
  let badge = button.querySelector<HTMLElement>("[data-missed-count]");
  if (!badge) {
    badge = document.createElement("i");
    badge.dataset.missedCount = "";
    badge.role = "img";
    button.append(badge);
  }
  badge.hidden = unread === 0;
  badge.textContent = String(unread);
  badge.ariaLabel = `Пропущенных звонков: ${unread}`;
}

/** Longer than any call can ring. */
const ringMs = longestRingMs + 5000;

/**
 * Whether the page of calls shows this call right now. That page knows only when a call began, so the times are
 * compared roughly.
 */
function isInHistory({ peer, finished }: MissedCall): boolean {
  const rows = document.querySelectorAll<HTMLElement>('[data-call-history] [data-call-status="missed"]');
  return [...rows].some((row) => {
    const { audioCall, videoCall, callCreated } = row.dataset;
    const rangMs = finished - Number(callCreated);
    if ((audioCall || videoCall) !== peer || rangMs < 0 || rangMs > ringMs || !document.hasFocus()) return false;
    const { left, top, width, height } = row.getBoundingClientRect();
    return row.contains(document.elementFromPoint(left + width / 2, top + height / 2));
  });
}

/** Shows missed calls on the navigation bar, on the app's icon and in the conversation, until they have been seen. */
export function createMissedCalls({ app, getVisible, onChange }: MissedCallsOptions) {
  const { api, getOwner } = app;
  let openPeer: string | null = null;
  let isMarking = false;
  let frame = 0;

  const calls = createMissedCallState({
    // without this a slow line would answer with an old copy
    load: (owner, peer) =>
      api(`calls/missed${peer ? `?peer=${encodeURIComponent(peer)}` : ""}`, undefined, owner, { serverFirst: true }),
    acknowledge: (owner, seen) => api("calls/missed", { action: "read", ...seen }, owner),
    onChange(snapshot) {
      showCount(snapshot);
      onChange();
      announce(window, "quilba-missed-calls");
    },
  });

  /** A failure here is repaired by the next refresh. */
  async function markVisibleMissedCalls(): Promise<void> {
    const { route } = app.state;
    const unread = calls.get().items.filter(({ read_at }) => !read_at);
    if (isMarking || document.hidden || unread.length === 0) return;
    isMarking = true;
    try {
      if (route === "chats" && unread.some(({ peer }) => peer === openPeer))
        await calls.markVisibleRead(openPeer, getVisible());
      // a caller may have no conversation yet, so the page of calls counts as well
      const listed = route === "calls" ? unread.filter(isInHistory) : [];
      for (const person of new Set(listed.map(({ peer }) => peer))) {
        const ids = listed.filter(({ peer }) => peer === person).map(({ id }) => id);
        await calls.markVisibleRead(person, ids);
      }
    } catch (error) {
      reportFault(error);
      // after a failure too, the number shows what the server still counts as unread
    } finally {
      isMarking = false;
    }
  }

  /** Runs after the current drawing has finished. */
  function markAfterDrawing(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => void markVisibleMissedCalls());
  }

  async function refreshMissedCalls(): Promise<void> {
    calls.setOwner(getOwner());
    if (document.hidden || !getOwner()) return;
    await calls.refresh().catch(unheard);
    markAfterDrawing();
  }

  bindMissedCallCallbacks({
    root: document,
    getEvents: calls.get,
    getOwner,
    call: (peer, callName, mode) => app.press({ [`${mode}Call`]: peer, callName }),
    onError: (error) => app.notice(messageOf(error)),
  });
  setInterval(refreshMissedCalls, refreshMs);
  for (const event of ["online", "focus", "quilba-account-context-changed", "quilba-call-over"])
    window.addEventListener(event, refreshMissedCalls);
  document.addEventListener("visibilitychange", refreshMissedCalls);
  window.addEventListener("quilba-call-history", markAfterDrawing);
  document.addEventListener("scroll", markAfterDrawing, { capture: true, passive: true });
  void refreshMissedCalls();

  return {
    get: calls.get,
    refresh: refreshMissedCalls,

    /** The missed calls to show in the conversation that is being drawn; `peer` is null for a group. */
    inConversation(peer: string | null): readonly MissedCall[] {
      openPeer = peer;
      if (calls.setPeer(peer)) calls.refreshPeer().catch(unheard);
      markAfterDrawing();
      const { owner, items } = calls.get();
      return owner === getOwner() ? items : [];
    },
  };
}

export type MissedCalls = ReturnType<typeof createMissedCalls>;
