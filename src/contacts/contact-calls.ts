import type { CallMode } from "../calls/call-records";
import { onDemand } from "../kit/on-demand";
import type { ContactsPage } from "./contacts-page";
import { createPageMessages, type PageMessages } from "./page-messages";

/** The calls of the page of contacts: those that begin here, and those that ring while it is open. */
export function createContactCalls(
  { owner, api, tell }: Pick<ContactsPage, "owner" | "api" | "tell">,
  queue: PageMessages = createPageMessages(owner),
) {
  let opening: ReturnType<typeof open> | undefined;

  async function open() {
    const [{ openSection }, { createAccountSounds }] = await onDemand(
      Promise.all([
        window.QuilbaDevice ? import("../calls/phone-calls") : import("../calls/page-calls"),
        import("../sounds/account-sounds"),
      ]),
    );
    // it rings here as in the app
    const sounds = createAccountSounds();
    sounds.setOwner(owner);
    // an own file is made ready with the first press on the page
    sounds.forSection("chats");
    window.quilbaSectionSounds = sounds;
    const state = { me: { id: owner, profile: null }, route: "contacts", chat: null, chats: [] };
    return openSection({ api, state, queue, notice: tell, getOwner: () => owner });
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
