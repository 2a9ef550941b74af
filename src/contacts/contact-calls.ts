import { onDemand } from "../kit/on-demand";
import type { CallMode } from "../model/call-records";
import type { ContactsPage } from "./contacts-page";
import { createPageMessages, type PageMessages } from "./page-messages";

/** Makes and receives calls on the page of contacts. */
export function createContactCalls(
  { owner, api, tell }: Pick<ContactsPage, "owner" | "api" | "tell">,
  queue: PageMessages = createPageMessages(owner),
) {
  let opening: ReturnType<typeof openCalls> | undefined;

  async function openCalls() {
    const [{ openSection }, { createAccountSounds }] = await onDemand(
      Promise.all([
        window.QuilbaDevice ? import("../calls/phone-calls") : import("../calls/page-calls"),
        import("../sounds/account-sounds"),
      ]),
    );
    // incoming calls ring with the same melodies as in the app
    const sounds = createAccountSounds();
    sounds.setOwner(owner);
    // loads a melody of the user's own, so that it can play after the first press on the page
    sounds.forSection("chats");
    window.quilbaSectionSounds = sounds;
    const state = { me: { id: owner, profile: null }, route: "contacts", chat: null, chats: [] };
    return openSection({ api, state, queue, notice: tell, getOwner: () => owner });
  }

  /** Loads the code for calls, once. */
  async function ready() {
    opening ??= openCalls();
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
