import type { App } from "../app/app";
import { isMuted } from "../chats/chat-row";
import { displayChatName } from "../chats/display-name";
import { followTimeZone } from "../chats/time-zone-change";
import { serveByEar } from "../forms/by-ear";
import { followChangedPreviews } from "../inbox/changed-previews";
import { unheard } from "../kit/faults";
import { createVoice, say } from "../kit/say";
import { type InboxRow, unreadIn } from "../model/chat-records";
import type { Conversation } from "../thread/conversation";

/** Names the conversations with new messages to somebody who doesn't see the chat list. */
function sayNewMessages(isOpen: (chat: string) => boolean): void {
  window.addEventListener("quilba-inbox-changed", ({ detail: { before, after } }) => {
    const known = new Map(before.map((row) => [row.id, unreadIn(row)]));
    const isNews = (row: InboxRow) => unreadIn(row) > (known.get(row.id) ?? 0) && !isOpen(row.id) && !isMuted(row);
    const names = after.filter(isNews).map(displayChatName);
    if (names.length > 0) say(`Новое сообщение: ${names.join(", ")}`);
  });
}

/** Says what the toast shows. It stands above an open dialog, where it is seen, but not heard. */
function sayNotices(toast: HTMLElement): void {
  const sayNotice = createVoice();
  const tell = () => toast.matches(".visible") && sayNotice(toast.textContent);
  // the class is set with each text, also with the same one again
  new MutationObserver(tell).observe(toast, { attributeFilter: ["class"] });
  tell();
}

/** Gives the page the title of its screen, which is what somebody hears of a window or a tab. */
function followTitle(main: HTMLElement): void {
  const headings = main.getElementsByTagName("h1");
  const conversation = "#chatSpace > h1";
  const app = document.title;
  const write = () => {
    // long words have soft hyphens
    const name = (main.querySelector(conversation) ?? headings[0])?.textContent?.replaceAll("\u00AD", "");
    const title = name ? `${name} — Квилба` : app;
    if (document.title !== title) document.title = title;
  };
  new MutationObserver(write).observe(main, { childList: true, subtree: true });
  write();
}

/** Everything that the whole app needs, but not before its first screen. */
export function openAfterStart(app: App, conversation: Conversation, renderChatList: () => void): void {
  const isOpen = (chat: string) => conversation.openAddress()?.target === chat;
  serveByEar();
  sayNewMessages(isOpen);
  sayNotices(document.getElementById("notice") as HTMLElement);
  followTitle(app.main);
  followChangedPreviews(app, isOpen);
  // shows people under the names that they have in the phone's contacts
  if (window.QuilbaPlugins?.PhoneContacts)
    import("../contacts/peer-names").then(({ openPeerNames }) => openPeerNames(app, renderChatList)).catch(unheard);
  followTimeZone(app.main, () => {
    conversation.redraw();
    renderChatList();
  });
}
