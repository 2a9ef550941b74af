import type { App } from "../app/app";
import { initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { sameData } from "../kit/same-data";
import { createTickets } from "../kit/ticket";
import { unnamedAttachment } from "../model/attachment-names";
import { isWaiting, type QueuedMessage } from "../outbox/queued-message";

export interface WaitingChatsOptions {
  app: App;
  main: HTMLElement;
  /** The messages that this device hasn't seen in their conversation yet, in their order. */
  readQueue: (owner: string) => Promise<QueuedMessage[]>;
}

function waitingChatRow({ scope, target, chatName, status, body }: QueuedMessage): Markup {
  const name = chatName || "Переписка";
  const kind = `avatar${scope === "group" ? " group-avatar" : ""}`;
  const isPending = status === "pending";
  return html`<button class="chat-row${isPending && " has-action"}" type="button" data-waiting-chat="${target}"><span class="${kind}" aria-hidden="true">${initials(name)}</span><strong dir="auto">${name}</strong><small dir="auto"><em>${isPending ? "Не отправлено:" : "Отмена ожидает связи:"}</em> ${body || unnamedAttachment}</small>${
    isPending && html`<span class="row-action">Отменить отправку</span>`
  }</button>`;
}

/**
 * Above the chat list: conversations that the server lists no longer, because one of the two has blocked the other or the
 * group is closed to the writer, while messages for them wait here. Nothing else would show those.
 */
export function createWaitingChats({ app, main, readQueue }: WaitingChatsOptions): () => Promise<void> {
  const reads = createTickets(app.getOwner);
  return async () => {
    const owner = app.getOwner();
    const area = main.querySelector("#waitingChats");
    if (!owner || !area) return;
    const ticket = reads.take();
    const waiting = (await readQueue(owner)).filter(isWaiting);
    if (!ticket.isCurrent()) return;
    const isListed = (target: string) => app.state.chats.some(({ id }) => id === target);
    const lost = new Map<string, QueuedMessage>();
    for (const entry of waiting)
      if ((entry.status === "pending" || !lost.has(entry.target)) && !isListed(entry.target))
        lost.set(entry.target, entry);
    patchList(area, [...lost.values()], "data-waiting-chat", ({ target }) => target, waitingChatRow, sameData);
  };
}
