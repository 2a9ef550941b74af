/*
 * Builds the parts that a conversation screen consists of and connects them through callbacks. The
 * parts are made once and shared by the conversations; what belongs to a single opening travels in
 * the `OpenThread` that is passed along. `restore` reads the draft, `show` draws the screen with
 * the draft text held at that moment and binds the controls, and `load` then fills in messages,
 * files and the queue. Selecting, forwarding and jumping bring their code with the first use.
 * Since many steps wait, the code asks `isOpen` again before it touches a screen that may have
 * been left meanwhile.
 */
import type { App } from "../app/app";
import { type ChatSettingsOptions, createChatSettings } from "../chat-menu/chat-settings";
import { applyChannelComposePolicy } from "../chats/channel-compose-policy";
import type { OpenThread } from "../chats/open-thread";
import { ownRow } from "../chats/own-row";
import type { AttachmentPartsOptions } from "../composer/attachment-parts";
import { createComposer } from "../composer/composer";
import { createComposerAttachments } from "../composer/composer-attachment";
import { createDraftVersionsChoice } from "../composer/draft-versions-choice";
import { createMessageReplies } from "../composer/message-replies";
import { createMessageSending, type MessageSendingOptions } from "../composer/message-sending";
import { createPendingSends } from "../composer/pending-send";
import { createThreadDrafts, type ThreadDraftStore } from "../composer/thread-drafts";
import { type ChatSubject, findMemberChat } from "../contacts/member-chat";
import { orElse, reportFault, unheard } from "../kit/faults";
import { fill } from "../kit/html";
import { during } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { bindFileDownloads } from "../media/file-download";
import { offerUnseenPhoto } from "../media/message-media";
import type { ForwardAttemptStoreOptions } from "../messages/forward-attempt-store";
import { visibleMissedCallIds } from "../messages/missed-call-card";
import type { SelectionMode } from "../messages/selection-mode";
import type { ChatAddress } from "../model/chat-address";
import type { InboxRow } from "../model/chat-records";
import { createMessageOutbox, type MessageOutbox } from "../outbox/message-outbox";
import * as draftStore from "../store/draft-store";
import type { WritersDevice } from "../store/draft-writers";
import * as offlineStore from "../store/offline-store";
import { bindChatContentZoom } from "./chat-content-zoom";
import { chatScreen } from "./chat-screen";
import { installDemoAvatarViewer } from "./demo-avatar-viewer";
import { createGroupThreadAccess, type GroupThreadAccessOptions } from "./group-thread-access";
import type { JumpToMessage } from "./message-jump";
import { createPageFollowUp, type PageFollowUpOptions } from "./page-follow-up";
import { historyOf, isElsewhere } from "./shown-history";
import { createCardsFollowing, type ThreadCards } from "./thread-cards";
import { createThreadChanges } from "./thread-changes";
import { createThreadDrawing, type ThreadDrawingOptions } from "./thread-drawing";
import { createThreadReceipts } from "./thread-receipts";
import { createThreadRefresh } from "./thread-refresh";
import { watchScrolling } from "./thread-scrolling";
import { createThreadSearch } from "./thread-search";
import { createThreadViewStore, type ThreadViewStore } from "./thread-view-store";
import { createThreadWindow } from "./thread-window";
import { type HasUnfinishedPublication, offerUnfinishedPublication } from "./unfinished-publication";
import { createWaitingMessages, type WaitingMessagesOptions } from "./waiting-messages";

/**
 * Most options are picked from the types of the parts that use them, so a changed signature there
 * shows up here as a type error. The whole object is spread into several parts, which makes the
 * names part of the contract with them.
 */
export interface ThreadPartsOptions
  extends Pick<MessageSendingOptions, "enqueue" | "getLargeFiles" | "renderChatList" | "syncQueue">,
    Pick<PageFollowUpOptions, "reconcile">,
    Pick<ThreadDrawingOptions, "uploadLabel" | "queuedControls" | "queuedMedia" | "getMissedCalls" | "publish">,
    Pick<WaitingMessagesOptions, "readQueued">,
    Pick<ChatSettingsOptions, "changeRow">,
    GroupThreadAccessOptions {
  app: App;
  /** Removes drafts that the queue is already sending. */
  clearQueuedDrafts: (owner: string, address: ChatAddress) => Promise<void>;
  /** Loads the code for polls, events and live places, with the first conversation that has some. */
  loadCards: () => Promise<ThreadCards>;
  hasUnfinishedPublication?: HasUnfinishedPublication;
  /** Back to the chat list. */
  leave: () => Promise<void>;
  /** The conversation on the screen. */
  getOpened: () => OpenThread | null;
  receipts?: PageFollowUpOptions["receipts"];
  outbox?: MessageOutbox;
  bookmarks?: ThreadViewStore;
  /**
   * One store has to serve attachments, the journal of forwarding and the writers of drafts, hence
   * the joined type.
   */
  device?: AttachmentPartsOptions["device"] & ForwardAttemptStoreOptions["store"] & WritersDevice;
  drafts?: ThreadDraftStore;
  attachmentStores?: AttachmentPartsOptions["stores"];
}

/**
 * Puts together the parts of a conversation, in the order in which they need each other. Each part works on the opening
 * that is passed to it.
 */
export function createThreadParts(options: ThreadPartsOptions) {
  // The defaults apply only to these local names; `options` itself keeps its undefined fields.
  // Where a part gets `...options`, a defaulted value it needs must therefore be named again after
  // the spread, as with `receipts` and `device` below.
  const {
    app,
    receipts = createThreadReceipts(options.app, options.getOpened),
    outbox = createMessageOutbox(),
    bookmarks = createThreadViewStore(),
    device = offlineStore,
    drafts: stored = draftStore,
  } = options;
  // Looks the row up on each call, so the parts work with the present chat list and not with the
  // row from the time of opening.
  const getRow = ({ address }: OpenThread) => ownRow(app.state.chats, address.target);

  const drafts = createThreadDrafts({ app, drafts: stored, device, getRow, getOpened: options.getOpened });
  // Without an owner nothing is prepared here, and `restore` prepares the drafts for the owner of
  // the thread.
  const reader = app.getOwner();
  // this code mostly comes a while before the first conversation is opened, which then needn't wait
  if (reader) void drafts.prepare(reader);
  const attachments = createComposerAttachments({
    app,
    drafts,
    device,
    getLargeFiles: options.getLargeFiles,
    // `pendingSends` is created further down and itself needs `attachments`. The arrow function
    // breaks this circle, but it must not be called before that line has run, or reading the
    // constant throws.
    getPendingSend: (thread) => pendingSends.inComposer(thread),
    stores: options.attachmentStores,
  });
  // Until the selection code has been loaded, `selection` is undefined and there is no mode to
  // leave.
  const replies = createMessageReplies({ app, drafts, onBegin: (thread) => selection?.leave(thread) });
  const cards = createCardsFollowing(options.loadCards);
  // Selection is passed as a function because it is assigned much later, if at all; passing the
  // value would fix it at undefined.
  const draw = createThreadDrawing({ ...options, drawReply: replies.draw, cards, getSelection: () => selection });
  const pendingSends = createPendingSends({ app, outbox, device, drafts, attachments, sentDraft: stored.sentDraft });
  const waiting = createWaitingMessages({ ...options, draw, readPage: (thread) => history.refresh(thread) });
  const threadWindow = createThreadWindow({ app, bookmarks, draw });
  // `followDraft` can be handed over before its text because function declarations are hoisted. It
  // uses `drafts`, `replies` and `attachments`, which exist by now.
  const { follow, tellSeen } = createPageFollowUp({
    ...options,
    receipts,
    getRow,
    refreshQueued: waiting.refresh,
    followDraft,
    cards,
    reconcilePendingSend: pendingSends.reconcile,
  });
  const history = createThreadRefresh({
    app,
    window: threadWindow,
    draw,
    follow,
    // Reconciling uses the owner of the thread that loaded the page. A failure goes to `unheard`.
    onOlderPage: async ({ owner }, page) => {
      await options.reconcile(owner, page.localHistoryPath).catch(unheard);
    },
  });
  const search = createThreadSearch({ app, draw, history, savePlace: threadWindow.savePlace });
  const { send, prepare } = createMessageSending({
    ...options,
    device,
    drafts,
    attachments,
    showLeaving: waiting.showLeaving,
    drawReply: replies.draw,
    showPendingSend: pendingSends.show,
    refreshQueued: waiting.refresh,
    showNewest,
    async readSent(thread) {
      // The mark is set before the refresh starts, so the refresh already finds it.
      historyOf(thread).isAhead = true;
      await history.refresh(thread);
    },
  });
  const openSettings = createChatSettings({
    app,
    changeRow: options.changeRow,
    selectMessages: select,
    attachments,
    refresh: history.refresh,
  });
  const bindComposer = createComposer({ app, drafts, attachments, send });
  const change = createThreadChanges({ draw, refresh: history.refresh });
  // Both are filled on first use and then kept for later conversations, which is why their methods
  // take the thread as an argument.
  let jump: JumpToMessage | undefined;
  let selection: SelectionMode | undefined;
  const chooseVersion = createDraftVersionsChoice(app, drafts, replies.draw);

  async function loadSelection(): Promise<SelectionMode> {
    const { createSelectionMode } = await onDemand(import("../messages/selection-mode"));
    // Two calls can wait for the import at the same time. The first to continue creates the mode
    // and the second finds it, so both share one selection. An await between the check and the
    // assignment would break this.
    selection ??= createSelectionMode({
      app,
      draw,
      refresh: history.refresh,
      reply: replies.begin,
      // the server has made the change already, so there is nothing to save
      changeMessages: (thread, ids, done) => change(thread, ids, done, async () => undefined),
      journal: { store: device, epoch: device.offlineEpoch },
    });
    return selection;
  }

  /** Lets the user select messages, beginning with `id` if that is given. */
  async function select(thread: OpenThread, id?: string): Promise<void> {
    const mode = await loadSelection();
    // Loading the code can take a while, and the user may have left the conversation by then.
    if (thread.isOpen()) mode.select(thread, id);
  }

  // Search is left first, and only then does the window go to the newest page. Nothing is
  // refreshed here; the method of the same name below adds that.
  async function showNewest(thread: OpenThread): Promise<void> {
    await search.leave(thread);
    if (thread.isOpen()) threadWindow.showNewest(thread);
  }

  async function followDraft(thread: OpenThread): Promise<void> {
    // without the device store there is nothing to follow
    if (await drafts.follow(thread).catch(orElse(false))) replies.draw(thread);
    // `parts` can still be missing, and then there is no file to follow. The text comes first, so
    // its reply is redrawn without waiting for the file.
    await attachments.parts?.follow(thread).catch(unheard);
  }

  // A failed first load is reported and shown in the status line, but not thrown. Otherwise it
  // would reject the `Promise.all` in `load`, although the queue and the files may have loaded
  // well.
  async function loadFirst(thread: OpenThread): Promise<void> {
    try {
      await history.refresh(thread);
    } catch (error) {
      reportFault(error);
      if (thread.isOpen()) thread.part("syncStatus").textContent = "Без связи · сообщения сохранены на устройстве";
    }
  }

  return {
    groupAccess: createGroupThreadAccess(options),
    /** Keeps what the user has seen, before he goes. */
    async savePlace(thread: OpenThread): Promise<void> {
      // Telling what was seen is started but not awaited, so a slow answer doesn't delay saving
      // the place.
      tellSeen(thread).catch(unheard);
      await threadWindow.savePlace(thread);
    },
    refresh: history.refresh,
    refreshQueued: waiting.refresh,
    /** Draws the messages again, unless none have been loaded yet. */
    redraw(thread: OpenThread): void {
      const { window, plain } = historyOf(thread);
      // Either kind of history counts: a window, or plain pages that have been drawn.
      if (window || plain.drawn) draw(thread);
    },
    async showNewest(thread: OpenThread): Promise<void> {
      // This calls the inner function and not the method itself, since a method name isn't a
      // variable in its own body.
      await showNewest(thread);
      await history.refresh(thread);
    },
    change,
    reply: replies.begin,
    select,
    openSettings,
    // For a history without a window the list is empty.
    seenMissedCalls: (thread: OpenThread): string[] =>
      historyOf(thread).window
        ? visibleMissedCallIds({ element: thread.part("messages"), searching: isElsewhere(thread) })
        : [],
    async forward(thread: OpenThread, id: string): Promise<void> {
      const mode = await loadSelection();
      if (thread.isOpen()) await mode.forward(thread, id);
    },
    async jump(thread: OpenThread, id: string): Promise<void> {
      const { createMessageJump } = await onDemand(import("./message-jump"));
      jump ??= createMessageJump({ app, search, window: threadWindow, loadOlder: history.loadOlder });
      await jump(thread, id);
    },

    findChat: (peer: string, about: ChatSubject) => findMemberChat(app, peer, about),

    /** Whether the text and the file in the composer are saved on this device. */
    async isSaved(thread: OpenThread): Promise<boolean> {
      // `saved` is a promise that stands for one state of the text. Suppose it is p1 here and the
      // user types during the wait, so that the drafts now hold p2: p1 differs from p2, the result
      // for p1 is dropped, and the check starts again with the text and file of that moment. It
      // needs `this`, so the method must be called on the returned object.
      const { saved } = drafts.get(thread);
      const file = attachments.parts?.selected(thread);
      // A composer without a file counts as saved. If the text isn't saved, the answer is false
      // without waiting for the file.
      const isSafe = (await saved) && ((await file?.saved) ?? true);
      // if the user has typed meanwhile, the newer text counts
      return saved === drafts.get(thread).saved ? isSafe : this.isSaved(thread);
    },

    /** Reads the draft of the conversation. */
    async restore(thread: OpenThread, row: InboxRow): Promise<void> {
      // Preparing starts now and is awaited at the end, so it runs alongside the reading.
      const prepared = drafts.prepare(thread.owner);
      try {
        // Clearing comes before reading; the other way round, a draft that the queue is already
        // sending could return to the composer. If clearing fails, the draft is read all the same.
        await options.clearQueuedDrafts(thread.owner, thread.address).catch(unheard);
        await drafts.restore(thread, row, await pendingSends.read(thread));
      } catch (error) {
        // An unreadable draft doesn't stop the conversation from opening; the user gets a notice
        // instead.
        reportFault(error);
        if (thread.isOpen()) app.notice("Локальное сохранение временно недоступно");
      }
      await prepared;
    },

    /** Draws the screen of the conversation, and makes its buttons and fields work. */
    show(thread: OpenThread, row: InboxRow): void {
      // The screen must be drawn first, because the lines below look up its elements with
      // `thread.part`.
      fill(thread.pane, chatScreen(row, thread.owner, drafts.get(thread).text));
      applyChannelComposePolicy({ root: thread.pane, chat: row, owner: thread.owner });
      drafts.showVersions(thread);
      replies.draw(thread);
      thread.part("chatBack").onclick = options.leave;
      thread.part("chatSettings").onclick = () => openSettings(thread);
      thread.part("draftVersions").onclick = () => chooseVersion(thread);
      thread.part("loadOlder").onclick = () => history.loadOlder(thread);
      thread.part("loadNewer").onclick = () => threadWindow.move(thread, "after");
      thread.part("latestMessages").onclick = () => threadWindow.showNewest(thread);
      // Without this option the answer is that nothing is unfinished.
      offerUnfinishedPublication(thread, options.hasUnfinishedPublication ?? (async () => false));
      search.bind(thread);
      watchScrolling(thread, () => threadWindow.showButtons(thread));
      bindComposer(thread);
      attachments.bind(thread);
      thread.life.own(bindChatContentZoom());
      bindFileDownloads(thread.life, app.notice);
      thread.life.own(installDemoAvatarViewer({ getOwner: app.getOwner, notice: app.notice, root: thread.pane }));
      // `window` outlives the pane, so its listeners are registered through `thread.life` and not
      // directly.
      thread.life.listen(window, ["focus", "quilba-draft-kept"], () => followDraft(thread));
      // The page may be gone right after this event, so the draft is handed over here without
      // waiting for a result.
      thread.life.listen(window, "pagehide", () => drafts.entrust(thread));
      prepare(thread);
      // Error events of images and other media don't bubble. Capturing lets one listener on the
      // list hear them, also for messages that are drawn later.
      thread.life.listen(thread.part("messages"), "error", offerUnseenPhoto, { capture: true });
    },

    /** Loads messages, files and the queue. The history begins with `message` if that is given. */
    async load(thread: OpenThread, message: string | null): Promise<void> {
      // The four loads run side by side, and none waits for another. It is a function so that
      // `beginWith` decides when they start, after it has been given the message to begin with.
      const load = () =>
        Promise.all([
          pendingSends.show(thread),
          waiting.refresh(thread),
          attachments.restore(thread),
          loadFirst(thread),
        ]);
      await threadWindow.beginWith(thread, message, () => during(thread.life, load));
    },
  };
}
