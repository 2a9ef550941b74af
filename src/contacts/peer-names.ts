import type { App } from "../app/app";
import { displayChatName, namePeersBy } from "../chats/display-name";
import { initials } from "../kit/formats";

/** Inside the Android app, people appear under their names in the phone's address book. */
export async function openPeerNames({ state, getOwner, main }: App, renderChatList: () => void): Promise<void> {
  const { createDeviceContactNameStore } = await import("./device-contact-names");

  /** Changes only the name in the head of the open conversation, which isn't redrawn. */
  function renameOpenChat(): void {
    const row = state.chats.find(({ id }) => id === state.chat);
    const titles = [...main.querySelectorAll<HTMLElement>("#chatSpace [data-device-contact-name]")];
    const { deviceContactName: peer, deviceContactOwner: reader } = titles[0]?.dataset ?? {};
    if (!row || peer !== row.peer || reader !== getOwner()) return;
    const name = displayChatName(row);
    for (const title of titles) title.textContent = name;
    const head = main.querySelector(".chat-head");
    for (const button of head?.querySelectorAll<HTMLElement>("[data-call-name]") ?? []) button.dataset.callName = name;
    head?.querySelector("[data-peer-avatar] > span")?.replaceChildren(initials(name));
  }

  const names = createDeviceContactNameStore({
    getOwner,
    onChange() {
      renderChatList();
      renameOpenChat();
    },
  });
  namePeersBy(names.name);
  await names.refresh();
}
