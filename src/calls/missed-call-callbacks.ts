import type { CallMode } from "./call-records";
import type { MissedCallSnapshot } from "./missed-call-state";

export interface MissedCallCallbackOptions {
  root: EventTarget;
  getEvents: () => MissedCallSnapshot;
  getOwner: () => string | null;
  call: (peer: string, name: string, mode: CallMode) => unknown;
  onError: (error: unknown) => void;
}

/** A press on a missed call calls back. Whom, the list of the account says and never the page. Answers how to end that. */
export function bindMissedCallCallbacks({ root, getEvents, getOwner, call, onError }: MissedCallCallbackOptions) {
  async function callBack({ target }: Event): Promise<void> {
    const button = target instanceof Element ? target.closest<HTMLElement>("[data-missed-call]") : null;
    const owner = getOwner();
    const isOwn = () => owner !== null && getOwner() === owner && getEvents().owner === owner;
    if (!button || !isOwn()) return;
    const item = getEvents().items.find(({ id }) => id === button.dataset.missedCall);
    if (item?.mode !== "audio" && item?.mode !== "video") return;
    // what else this press does comes first
    await Promise.resolve();
    if (isOwn()) await call(item.peer, item.name || "Собеседник", item.mode);
  }

  const listener = (event: Event) => void callBack(event).catch(onError);
  root.addEventListener("click", listener);
  return () => root.removeEventListener("click", listener);
}
