import type { App } from "../app/app";
import { reportFault, unheard } from "../kit/faults";
import { messageOf } from "../kit/records";
import { bindMissedCallCallbacks } from "./missed-call-callbacks";
import { createMissedCallState, type MissedCall, type MissedCallSnapshot, refreshMs } from "./missed-call-state";

// comes in the same file
export { createLastCalls } from "./last-calls";

export interface MissedCallsOptions {
  app: App;
  /** The missed calls that somebody has in view in the open conversation. */
  getVisible: () => string[];
  /** There are others now: the conversation shows them, and the app's icon their number. */
  onChange: () => void;
}

/** The number on the button that leads to the calls. */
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

/** Nobody lets it ring for longer. */
const ringMs = 70_000;

/** The call stands in view on the page of calls, where only its begin is known. */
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

/** What the account has missed: on the page's bar, on the app's icon, and among the messages until it is seen there. */
export function createMissedCalls({ app, getVisible, onChange }: MissedCallsOptions) {
  const { api, getOwner } = app;
  let openPeer: string | null = null;
  let isMarking = false;
  let frame = 0;

  const calls = createMissedCallState({
    // on a slow line the device would answer with what was missed a while ago
    load: (owner, peer) =>
      api(`calls/missed${peer ? `?peer=${encodeURIComponent(peer)}` : ""}`, undefined, owner, { serverFirst: true }),
    acknowledge: (owner, seen) => api("calls/missed", { action: "read", ...seen }, owner),
    onChange(snapshot) {
      showCount(snapshot);
      onChange();
      window.dispatchEvent(new Event("quilba-missed-calls"));
    },
  });

  /** What fails here is tried again with the next refresh. */
  async function markVisibleMissedCalls(): Promise<void> {
    const { route } = app.state;
    const unread = calls.get().items.filter(({ read_at }) => !read_at);
    if (isMarking || document.hidden || unread.length === 0) return;
    isMarking = true;
    try {
      if (route === "chats" && unread.some(({ peer }) => peer === openPeer))
        await calls.markVisibleRead(openPeer, getVisible());
      // who has called may have no conversation yet
      const listed = route === "calls" ? unread.filter(isInHistory) : [];
      for (const person of new Set(listed.map(({ peer }) => peer))) {
        const ids = listed.filter(({ peer }) => peer === person).map(({ id }) => id);
        await calls.markVisibleRead(person, ids);
      }
    } catch (error) {
      reportFault(error);
      // the server still counts them as unread
    } finally {
      isMarking = false;
    }
  }

  /** Once what is being drawn stands. */
  function look(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => void markVisibleMissedCalls());
  }

  async function refreshMissedCalls(): Promise<void> {
    calls.setOwner(getOwner());
    if (document.hidden || !getOwner()) return;
    await calls.refresh().catch(unheard);
    look();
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
  window.addEventListener("quilba-call-history", look);
  document.addEventListener("scroll", look, { capture: true, passive: true });
  void refreshMissedCalls();

  return {
    get: calls.get,
    refresh: refreshMissedCalls,

    /** The calls to show in the conversation that is just being drawn; `peer` is null when it has several members. */
    inConversation(peer: string | null): readonly MissedCall[] {
      openPeer = peer;
      if (calls.setPeer(peer)) calls.refreshPeer().catch(unheard);
      look();
      const { owner, items } = calls.get();
      return owner === getOwner() ? items : [];
    },
  };
}

export type MissedCalls = ReturnType<typeof createMissedCalls>;
