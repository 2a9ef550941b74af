import { isMuted } from "../chats/chat-row";
import { displayChatName } from "../chats/display-name";
import { keepFocus } from "../kit/keep-focus";
import { say } from "../kit/say";
import type { ChatAddress } from "../model/chat-address";
import type { InboxRow } from "../model/chat-records";

/** What somebody who doesn't see the screen needs everywhere: the focus stays, and new messages are named. */
export function openByEar(getOpen: () => ChatAddress | null): void {
  keepFocus();
  window.addEventListener("quilba-inbox-changed", ({ detail: { before, after } }) => {
    const known = new Map(before.map((row) => [row.id, row.unread]));
    const open = getOpen()?.target;
    const isNews = (row: InboxRow) => row.unread > (known.get(row.id) ?? 0) && row.id !== open && !isMuted(row);
    const names = after.filter(isNews).map(displayChatName);
    if (names.length > 0) say(`Новое сообщение: ${names.join(", ")}`);
  });
}
