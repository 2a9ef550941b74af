import type { App } from "../app/app";
import { orElse, unheard } from "../kit/faults";
import { elementOf, fill, html } from "../kit/html";
import { messageTextHtml } from "../kit/message-text";
import { isRecord } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { createProfileAvatarNetwork } from "./profile-avatar-network";

/** The reader's own photo and information line in the header menu. They are read when he opens it. */
export function openSection({ api, getOwner }: App): object {
  const menu = document.querySelector<HTMLDetailsElement>(".header-actions");
  const line = document.querySelector(".own-line");
  const photoEntry = document.querySelector("#quilbaAvatar");
  const image = elementOf(html`<img alt="Моя аватарка">`) as HTMLImageElement;
  // where the file is no picture, the sign of a camera stays
  image.onerror = () => image.remove();
  const tickets = createTickets(getOwner);
  let shownCaption = "";

  function showCaption(caption: unknown): void {
    const text = typeof caption === "string" ? caption : "";
    if (!line || text === shownCaption) return;
    fill(line, messageTextHtml(text));
    shownCaption = text;
  }

  async function showPhoto(owner: string, isCurrent: () => boolean): Promise<void> {
    const photo = await createProfileAvatarNetwork({ owner, isCurrent }).read();
    if (!isCurrent()) return;
    URL.revokeObjectURL(image.src);
    image.src = URL.createObjectURL(photo);
    photoEntry?.append(image);
  }

  /** Without an answer the menu keeps what it showed until it is opened again. */
  async function refreshMenu({ isNewPhoto }: { isNewPhoto: boolean }): Promise<void> {
    const owner = getOwner();
    if (!owner) return;
    const { isCurrent } = tickets.take();
    const details = await api("account-details", undefined, owner).catch(orElse(null));
    if (!isRecord(details) || !isCurrent()) return;
    showCaption(details.caption);
    if (details.avatar === true && (isNewPhoto || !image.isConnected)) await showPhoto(owner, isCurrent).catch(unheard);
  }

  menu?.addEventListener("toggle", () => {
    if (menu.open) void refreshMenu({ isNewPhoto: false });
  });
  if (menu?.open) void refreshMenu({ isNewPhoto: false });
  window.addEventListener("quilba-own-profile-updated", ({ detail: { owner, kind } }) => {
    if (owner === getOwner()) void refreshMenu({ isNewPhoto: kind === "avatar" });
  });
  return {};
}
