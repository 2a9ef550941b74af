import type { CallMode } from "../calls/call-records";
import type { CallPage } from "../calls/page-calls";
import { onDemand } from "../kit/on-demand";

/** The calls of the page of contacts: those that begin here, and those that ring while it is open. */
export function createContactCalls({ getOwner, ...page }: Omit<CallPage, "state">) {
  let opening: ReturnType<typeof open> | undefined;

  async function open() {
    const { openSection } = await onDemand(
      window.QuilbaDevice ? import("../calls/phone-calls") : import("../calls/page-calls"),
    );
    const id = getOwner();
    const me = id === null ? null : { id, profile: null };
    return openSection({ ...page, getOwner, state: { me, route: "contacts", chat: null, chats: [] } });
  }

  /** Makes the page ready for calls, once. */
  async function ready() {
    opening ??= open();
    opening.catch(() => {
      opening = undefined;
    });
    return opening;
  }

  return {
    ready,
    async call(peer: string, name: string, mode: CallMode): Promise<void> {
      const { call } = await ready();
      await call(peer, name, mode);
    },
  };
}
