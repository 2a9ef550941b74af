import { createOpenThread, type OpenThread } from "../chats/open-thread";
import { ownRow } from "../chats/own-row";
import { unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import { createTickets } from "../kit/ticket";
import type { MessageChange } from "../messages/message-changes";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import type { createThreadParts, ThreadPartsOptions } from "./thread-parts";

export interface ConversationOptions extends Omit<ThreadPartsOptions, "publish" | "leave"> {
  /** Of overlapping departures only the newest goes on; each saves the reading place first. */
  depart: () => Promise<boolean>;
  saveScreen: () => void;
  rememberNavigationHistory: () => void;
  /** False sends the user to his profile first. */
  needProfile: () => boolean;
}

/**
 * Which conversation is open: found, opened and left. What happens in it is the matter of its parts, whose code comes
 * right behind the chat list.
 */
export function createConversation(options: ConversationOptions) {
  const { app, depart, saveScreen, rememberNavigationHistory, needProfile } = options;
  const { state } = app;
  const starts = createTickets(() => JSON.stringify([app.getOwner(), state.route, state.chat]));
  let parts: ReturnType<typeof createThreadParts> | undefined;
  /** Its screen stands. */
  let opened: OpenThread | null = null;
  /** Still looks for its draft; until then the screen of the one before is there, and nothing may be drawn into it. */
  let opening: OpenThread | null = null;

  async function loadParts(): Promise<ReturnType<typeof createThreadParts>> {
    const code = await import("./thread-parts").catch(() => {
      // the browser may remember that the file didn't come: then only a new page can try again
      throw new Error("Переписка не загрузилась. Проверьте интернет и обновите страницу.");
    });
    parts ??= code.createThreadParts({ ...options, leave, publish });
    return parts;
  }

  /** What the whole page knows of the open conversation is written here alone. */
  function publish(messages: ChatMessage[]): void {
    state.messages = messages;
  }

  const currentChat = (): InboxRow | undefined => ownRow(state.chats, state.chat);

  /** Stores the place where somebody reads; nobody waits long for it. */
  async function flushThreadPosition(): Promise<true> {
    if (opened) await parts?.savePlace(opened);
    return true;
  }

  function closeConversation(): void {
    opened?.life.end();
    opening?.life.end();
    opened = null;
    opening = null;
    publish([]);
  }

  async function leave(): Promise<void> {
    if (!(await depart())) return;
    closeConversation();
    document.querySelector(".messenger")?.classList.remove("open");
    await app.route("chats", { openList: true });
  }

  function drawTheme(pane: HTMLElement): void {
    const theme = currentChat()?.theme || "mint";
    if (pane.dataset.theme !== theme) pane.dataset.theme = theme;
  }

  /** With a message: whoever comes for it isn't shown the newest ones first, which would count as read. */
  async function openChat(id: string, message: string | null = null): Promise<void> {
    const parts = await loadParts();
    if (!(await depart())) return;
    closeConversation();
    state.chat = id;
    saveScreen();
    if (state.route !== "chats") return app.route("chats");
    rememberNavigationHistory();
    const pane = document.querySelector<HTMLElement>("#chatSpace");
    // the chat list is still on its way and opens the conversation itself
    if (!pane) return;
    const row = currentChat();
    const owner = app.getOwner();
    if (!row || !owner) {
      state.chat = null;
      saveScreen();
      // the conversation that stood here is closed: nobody shall write into it
      return pane.querySelector("#sendForm") ? app.route("chats", { openList: true }) : undefined;
    }
    const thread = createOpenThread(app, owner, row, pane);
    opening = thread;
    // what is typed into the old conversation now would be lost
    pane.inert = true;
    await parts.restore(thread, row);
    if (!thread.isOpen()) return;
    pane.closest(".messenger")?.classList.add("open");
    drawTheme(pane);
    pane.inert = false;
    opening = null;
    opened = thread;
    parts.show(thread, row);
    options.renderChatList();
    await parts.load(thread, message);
    options.syncQueue();
  }

  return {
    /** Brings the code before somebody waits for it. */
    prepare: (): void => void loadParts().catch(unheard),
    currentChat,
    openChat,
    closeConversation,
    flushThreadPosition,

    /** True when what stands in the composer is safe on this device. */
    draftSaved: async () => (opened && (await parts?.isSaved(opened))) ?? true,

    /** Where the open conversation is; null when none is on the screen. */
    openAddress: (): ChatAddress | null => (opened?.isOpen() ? opened.address : null),

    /** What is on the screen says nothing of how far somebody has read. */
    isSearching: (): boolean => opened !== null && parts?.isElsewhere(opened) === true,

    /** Something that stands among the messages has changed. */
    redraw(): void {
      if (opened?.isOpen()) parts?.redraw(opened);
    },
    /** The missed calls that somebody has in view. */
    seenMissedCalls(): string[] {
      return (opened?.isOpen() && parts?.seenMissedCalls(opened)) || [];
    },

    async refreshMessages(): Promise<void> {
      if (!opened) return;
      // another device of this account may have changed it
      if (opened.isOpen()) drawTheme(opened.pane);
      await parts?.refresh(opened);
    },
    /** Something of the person's own has come into it past the composer. */
    async showNewest(): Promise<void> {
      if (opened?.isOpen()) await parts?.showNewest(opened);
    },
    /** Shows what is being done to a message. Fails as `save` fails; then the message is again as it was. */
    async changeMessage(id: string, change: MessageChange, save: () => Promise<unknown>): Promise<void> {
      if (opened) await parts?.change(opened, [id], change, save);
    },
    async refreshQueuedMessages(): Promise<void> {
      if (opened?.isOpen()) await parts?.refreshQueued(opened);
    },
    beginMessageReply(message: ChatMessage | undefined): void {
      if (opened) parts?.reply(opened, message);
    },
    /** Messages are picked for one action, beginning with this one if it is named. */
    async selectMessages(id?: string): Promise<void> {
      if (opened) await parts?.select(opened, id);
    },
    /** What the menu of the conversation does under this name; the menu itself for any other. */
    async openSettings(action: string): Promise<void> {
      if (opened?.isOpen()) await parts?.openSettings(opened, action);
    },
    async forwardMessage(id: string): Promise<void> {
      if (opened) await parts?.forward(opened, id);
    },
    async jumpToReplyOriginal(id: string): Promise<void> {
      if (opened) await parts?.jump(opened, id);
    },

    /** Opens the personal chat with somebody; makes it when there is none. */
    async startChat(peer: string, context = "", listing: string | null = null): Promise<void> {
      if (!needProfile()) return;
      const ticket = starts.take();
      const reply = await app.api("chats", { peer, context, listing });
      if (!isRecord(reply) || typeof reply.id !== "string") throw new Error("Не удалось загрузить данные");
      // somebody who did not wait for it is reading something else
      if (!ticket.isCurrent()) return;
      state.chat = reply.id;
      await app.route("chats");
    },
  };
}

export type Conversation = ReturnType<typeof createConversation>;
