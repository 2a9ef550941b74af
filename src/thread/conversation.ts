import { createOpenThread, type OpenThread } from "../chats/open-thread";
import { ownRow } from "../chats/own-row";
import { unheard } from "../kit/faults";
import { createTickets } from "../kit/ticket";
import type { MessageChange } from "../messages/message-changes";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import type { createThreadParts, ThreadPartsOptions } from "./thread-parts";

export interface ConversationOptions
  extends Omit<ThreadPartsOptions, "publish" | "leave" | "getOpened" | "closeConversation" | "openChat"> {
  /**
   * Leaves the current screen, after saving the reading place. Returns false if a newer departure has replaced this
   * one.
   */
  depart: () => Promise<boolean>;
  saveScreen: () => void;
  rememberNavigationHistory: () => void;
  /** Returns false, and opens the profile, if the user has to fill it in first. */
  needProfile: (wish?: () => Promise<void>) => boolean;
}

/** The heading of what the page's dialog shows. Each content has its own. */
const dialogTitle = () => document.querySelector("#modal[open] h2");

/**
 * Opens and closes conversations. Everything inside an open one is done by `thread-parts`, whose code is loaded after
 * the chat list.
 */
export function createConversation(options: ConversationOptions) {
  const { app, depart, saveScreen, rememberNavigationHistory, needProfile } = options;
  const { state } = app;
  const starts = createTickets(() => JSON.stringify([app.getOwner(), state.route, state.chat]));
  let parts: ReturnType<typeof createThreadParts> | undefined;
  /** The conversation on the screen. */
  let opened: OpenThread | null = null;
  /**
   * A conversation that is still reading its draft. Until then the screen shows the one before, so nothing may be
   * drawn.
   */
  let opening: OpenThread | null = null;

  async function loadParts(): Promise<ReturnType<typeof createThreadParts>> {
    const code = await import("./thread-parts").catch(() => {
      // browsers may remember a failed import, so that only a reload can try again
      throw new Error("Переписка не загрузилась. Проверьте интернет и обновите страницу.");
    });
    parts ??= code.createThreadParts({
      ...options,
      leave,
      publish,
      getOpened: () => opened,
      closeConversation,
      openChat,
    });
    return parts;
  }

  /** Sets the messages that the whole page can read. Nothing else may write them. */
  function publish(messages: ChatMessage[]): void {
    state.messages = messages;
  }

  const currentChat = (): InboxRow | undefined => ownRow(state.chats, state.chat);

  /** Saves the reading place, without waiting long for it. */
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

  /** Opens a conversation, at `message` if that is given. Showing the newest messages first would mark them as read. */
  async function openChat(id: string, message: string | null = null): Promise<void> {
    const parts = await loadParts();
    if (!(await depart())) return;
    closeConversation();
    state.chat = id;
    saveScreen();
    if (state.route !== "chats") return app.route("chats");
    rememberNavigationHistory();
    const pane = document.querySelector<HTMLElement>("#chatSpace");
    // the chat list isn't drawn yet, and opens the conversation itself when it is
    if (!pane) return;
    const row = currentChat();
    const owner = app.getOwner();
    if (!row || !owner) {
      state.chat = null;
      saveScreen();
      // replaces the screen of the conversation that was just closed, so that the user doesn't write into it
      return pane.querySelector("#sendForm") ? app.route("chats", { openList: true }) : undefined;
    }
    const thread = createOpenThread(app, owner, row, pane);
    opening = thread;
    // text that is typed into the old conversation now would be lost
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
    /** Loads the code before the user needs it. Ends also when that fails. */
    prepare: async (): Promise<unknown> => loadParts().catch(unheard),
    currentChat,
    openChat,
    closeConversation,
    flushThreadPosition,

    /** Whether the text and the file in the composer are saved on this device. */
    draftSaved: async () => (opened && (await parts?.isSaved(opened))) ?? true,

    /** The address of the open conversation; null when none is on the screen. */
    openAddress: (): ChatAddress | null => (opened?.isOpen() ? opened.address : null),

    /** Draws the messages again, after a change of something between them, such as missed calls. */
    redraw(): void {
      if (opened?.isOpen()) parts?.redraw(opened);
    },
    /** The ids of the missed calls in view. */
    seenMissedCalls(): string[] {
      return (opened?.isOpen() && parts?.seenMissedCalls(opened)) || [];
    },

    /** Watches whether the user still has access to a group. To be called with each page of it. */
    watchGroup: (owner: string, group: string): void => parts?.groupAccess.ensureGroupThreadAccess(owner, group),
    /** Learns from the chat list whether a group is back whose access has ended. */
    followRows: (owner: string, rows: readonly unknown[]): void => parts?.groupAccess.followRows(owner, rows),

    async refreshMessages(): Promise<void> {
      if (!opened) {
        await parts?.groupAccess.reopen();
        return;
      }
      // the theme may have been changed on another device of this account
      if (opened.isOpen()) drawTheme(opened.pane);
      await parts?.refresh(opened);
    },
    /** Shows the newest messages, after the user has added one without the composer. */
    async showNewest(): Promise<void> {
      if (opened?.isOpen()) await parts?.showNewest(opened);
    },
    /** Shows a change of a message while `save` runs. If `save` fails, this takes the change back and fails, too. */
    async changeMessage(id: string, change: MessageChange, save: () => Promise<unknown>): Promise<void> {
      if (opened) await parts?.change(opened, [id], change, save);
    },
    async refreshQueuedMessages(): Promise<void> {
      if (opened?.isOpen()) await parts?.refreshQueued(opened);
    },
    beginMessageReply(message: ChatMessage | undefined): void {
      if (opened) parts?.reply(opened, message);
    },
    /** Lets the user select messages, beginning with `id` if that is given. */
    async selectMessages(id?: string): Promise<void> {
      if (opened) await parts?.select(opened, id);
    },
    /** Runs the action with this name from the menu of the conversation; opens the menu for any other name. */
    async openSettings(action: string): Promise<void> {
      if (opened?.isOpen()) await parts?.openSettings(opened, action);
    },
    async forwardMessage(id: string): Promise<void> {
      if (opened) await parts?.forward(opened, id);
    },
    async jumpToReplyOriginal(id: string): Promise<void> {
      if (opened) await parts?.jump(opened, id);
    },

    /**
     * Opens the personal chat with a person, and creates it if necessary. What the dialog shows stays until the chat is
     * there.
     */
    async startChat(peer: string, context = "", listing: string | null = null): Promise<void> {
      if (!needProfile(() => app.press({ peer, about: context, aboutListing: listing ?? "" }))) return;
      const ticket = starts.take();
      const title = dialogTitle();
      const parts = await loadParts();
      const chat = await parts.findChat(peer, { context, listing });
      // the user has opened or closed something else meanwhile
      if (!ticket.isCurrent() || title !== dialogTitle()) return;
      title?.closest("dialog")?.close();
      state.chat = chat;
      await app.route("chats");
    },
  };
}

export type Conversation = ReturnType<typeof createConversation>;
