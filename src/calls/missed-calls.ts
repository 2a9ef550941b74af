import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { bindMissedCallCallbacks } from "./missed-call-callbacks";
import { createMissedCallState, type MissedCall, type MissedCallSnapshot, refreshMs } from "./missed-call-state";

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

/** What the account has missed: on the page's bar, on the app's icon, and among the messages until it is seen there. */
export function createMissedCalls({ app, getVisible, onChange }: MissedCallsOptions) {
  const { api, getOwner } = app;
  let openPeer: string | null = null;
  let isMarking = false;
  let frame = 0;

  const calls = createMissedCallState({
    load: (owner, peer) => api(`calls/missed${peer ? `?peer=${encodeURIComponent(peer)}` : ""}`, undefined, owner),
    acknowledge: (owner, seen) => api("calls/missed", { action: "read", ...seen }, owner),
    onChange(snapshot) {
      showCount(snapshot);
      onChange();
    },
  });

  /** What fails here is tried again with the next refresh. */
  async function markVisibleMissedCalls(): Promise<void> {
    const isUnread = ({ peer, read_at }: MissedCall) => peer === openPeer && !read_at;
    if (isMarking || document.hidden || app.state.route !== "chats" || !calls.get().items.some(isUnread)) return;
    const ids = getVisible();
    if (ids.length === 0) return;
    isMarking = true;
    try {
      await calls.markVisibleRead(openPeer, ids);
    } catch {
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
    await calls.refresh().catch(() => undefined);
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
  for (const event of ["online", "focus", "quilba-account-context-changed"])
    window.addEventListener(event, refreshMissedCalls);
  document.addEventListener("visibilitychange", refreshMissedCalls);
  document.addEventListener("scroll", look, { capture: true, passive: true });
  void refreshMissedCalls();

  return {
    get: calls.get,
    refresh: refreshMissedCalls,

    /** The calls to show in the conversation that is just being drawn; `peer` is null when it has several members. */
    inConversation(peer: string | null): readonly MissedCall[] {
      openPeer = peer;
      if (calls.setPeer(peer)) calls.refreshPeer().catch(() => undefined);
      look();
      const { owner, items } = calls.get();
      return owner === getOwner() ? items : [];
    },
  };
}

export type MissedCalls = ReturnType<typeof createMissedCalls>;
