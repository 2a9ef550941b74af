/*
 * Builds the controllers of the messenger once per page load and joins them. They share one
 * `state` object and ask `getOwner` for the signed-in account. Controllers that need each other
 * are tied by arrow functions, which look up their target only when they run, after all constants
 * have been set. The API reports inbox rows to the conversation and the chat list, one table sends
 * button presses to the controllers, and `boot` chooses the first route and then starts what can
 * wait.
 */
import { createPeerPhotos } from "../account/peer-photos";
import { createProfileNeed } from "../account/profile-need";
import type { App, State } from "../app/app";
import { bindButtonActions } from "../app/button-actions";
import { createLastCalls } from "../calls/last-calls";
import type { MissedCalls } from "../calls/missed-calls";
import { createChatList } from "../inbox/chat-list";
import { dismiss } from "../kit/dialogs";
import { mayClose, watchEditedForms } from "../kit/edited-forms";
import { orElse, unheard } from "../kit/faults";
import { loadStyle } from "../kit/load-style";
import { onDemand } from "../kit/on-demand";
import { partsOf } from "../kit/parts";
import { bindScreenLifecycle, createScreenResume } from "../kit/screen-resume";
import { createLargeAttachmentSupport } from "../large-files/large-attachment-support";
import { createMessageMenu } from "../messages/message-menu";
import { createPendingNotification } from "../notify/pending-notification";
import { createAccountDeparture } from "../offline/account-departure";
import { createOutbox } from "../outbox/outbox";
import { parseMessageNotificationRoute } from "../push/message-notification-route";
import * as offlineStore from "../store/offline-store";
import { setLocationOwner } from "../territory/location-owner";
import { loadSearchPreferences } from "../territory/search-preferences";
import { createConversation } from "../thread/conversation";
import { rememberMessageAction } from "../worker/offline-message-marks";
import { createThreadOfflineAccess } from "../worker/thread-offline-access";
import { createApi } from "./api";
import { createBoot } from "./boot";
import { createModal } from "./modal";
import { createNotice } from "./notice";
import { createRouter } from "./router";
import { createSections } from "./section";
import { sections as sectionList } from "./sections";

/**
 * Connects all parts of the app and does nothing else. First come the controllers, in the order in which they need each
 * other; then the listeners and timers of the page, in the order in which they run; then the start.
 */

const $ = partsOf(document);
const main = $("#main");
const dialog = $<HTMLDialogElement>("#modal");

/* ---------- Controllers ---------- */

const state: State = { me: null, route: "chats", chat: null, group: null, chats: [], messages: [], busy: false };
/**
 * Null while nobody is signed in. The controllers get the function and not the id, so they see a
 * change of account at their next call.
 */
const getOwner = () => state.me?.id ?? null;
const notice = createNotice($("#notice"));
const modal = createModal(dialog, $("#modalBody"));
const showPhotos = createPeerPhotos(getOwner);
const access = createThreadOfflineAccess(offlineStore, { trustMs: 5000 });
const departure = createAccountDeparture({ getOwner });
const api = createApi({
  getOwner,
  access,
  offlineEpoch: offlineStore.offlineEpoch,
  rememberAction: (mark) => rememberMessageAction(offlineStore, mark),
  // Removes the copies of a deleted message from the device. The code for this is loaded only at
  // the first deletion. `message` is split off, because the cleaner takes a list of messages,
  // while the other fields pass through unchanged.
  async clearCopies({ message, ...conversation }) {
    const [{ withLargeCopies }, { clearDeletedMessageCaches }] = await onDemand(
      Promise.all([import("../large-files/large-copies"), import("../worker/deleted-message-cache")]),
    );
    const store = withLargeCopies(offlineStore);
    await clearDeletedMessageCaches({ ...conversation, store, messages: [message], confirmed: true });
  },
  notice,
  // `conversation` is declared further down. Passing `conversation.watchGroup` itself would read
  // it now and throw, so the arrow has to stay. The same holds for the other arrows that name
  // later constants.
  watchGroup: (owner, target) => conversation.watchGroup(owner, target),
  onInbox(owner, rows, invitations) {
    conversation.followRows(owner, rows);
    chatList.followInvitations(invitations);
    // photos can wait until the list is shown
    setTimeout(showPhotos, 0, owner, rows);
  },
  onSignedOut: departure.signedOut,
  onOtherAccount: departure.otherAccount,
});
/**
 * What is done before a screen is left: edited forms in `main` are asked whether they may close,
 * and the reading position is written. The router and `app` are given the same array.
 */
const departures = [() => mayClose(main), () => conversation.flushThreadPosition()];
const sections = createSections(sectionList, { getApp: () => app, sharedStyle: "parts" });
/**
 * Screens marked `isPassing` are left out of the routes that can be resumed. A section without the
 * mark stays in, because `undefined` counts as false.
 */
const screenResume = createScreenResume({
  getOwner,
  getScreen: () => state,
  routes: new Set(["chats", ...Object.keys(sections.screens).filter((name) => !sections.screens[name]?.isPassing)]),
});
/**
 * The sections are spread after `chats`, so a section of that name would replace the chat list.
 */
const router = createRouter({
  state,
  main,
  bar: $(".bottom"),
  getOwner,
  notice,
  departures,
  saveScreen: screenResume.save,
  screens: {
    chats: {
      draw(life) {
        // ends everything in the conversation, such as a recording
        life.own(() => conversation.closeConversation());
        return chatList.chats();
      },
      busyTitle: "Чаты",
    },
    ...sections.screens,
  },
  fallback: "more",
});
/**
 * What the sections and most later controllers get instead of single parts. It needs the finished
 * router, while the outbox and the large files, which come later, are reached through arrows.
 */
const app: App = {
  state,
  api,
  route: router.route,
  notice,
  modal,
  getOwner,
  takeTicket: router.takeTicket,
  departures,
  main,
  hasScreen: router.hasScreen,
  queue: {
    enqueue: (message) => largeFiles.controller.take(message),
    sendNow: () => outbox.sendNow(),
  },
  // `press` is set only when the listeners are bound. A controller that called this while it is
  // being created would throw.
  press: (data) => press(data),
};
const pendingNotification = createPendingNotification();
const { needProfile, greetNewAccount } = createProfileNeed(app);
/**
 * Comes before the outbox, which needs `controller` at once. The way back, from a changed or
 * progressing upload to the outbox, goes through arrows.
 */
const largeFiles = createLargeAttachmentSupport({
  getOwner,
  onChange: (change) => outbox.onChange(change),
  onProgress: (progress) => outbox.showProgress(progress),
});
const outbox = createOutbox({
  controller: largeFiles.controller,
  cancelLarge: async (owner, entry) => (await largeFiles.forOwner(owner)).cancelMessage(entry, { confirm: true }),
  getOwner,
  notice,
  modal,
  getChat: () => conversation.openAddress(),
  refreshMessages: () => conversation.refreshMessages(),
  // Both refreshes run side by side. A failure in the list of waiting chats is swallowed, but one
  // in the conversation reaches the caller.
  refreshQueuedMessages: async () => {
    await Promise.all([conversation.refreshQueuedMessages(), chatList.showWaitingChats().catch(unheard)]);
  },
});
/** Undefined until their code is loaded, after the chat list. */
let missedCalls: MissedCalls | undefined;
const lastCalls = createLastCalls({ api, getOwner, onChange: () => chatList.renderChatList() });
/**
 * The fields of the outbox come first, so a field of the same name below wins.
 */
const conversation = createConversation({
  ...outbox.conversation,
  getLargeFiles: largeFiles.forOwner,
  // A function, because the value is still undefined now and is set once `settle` has loaded the
  // code.
  getMissedCalls: () => missedCalls,
  async hasUnfinishedPublication(owner, channel) {
    const { createUnfinishedPublications } = await import("../groups/publication-entries");
    return createUnfinishedPublications().isIn(owner, channel);
  },
  // The cards open only when both the code and the style sheet are there, so they don't appear
  // without their styles.
  async loadCards() {
    const [{ openChatCards }] = await Promise.all([import("../groups/chat-cards"), loadStyle("chat-cards")]);
    return openChatCards(app);
  },
  app,
  access,
  depart: router.depart,
  saveScreen: screenResume.save,
  rememberNavigationHistory: router.rememberNavigationHistory,
  needProfile,
  renderChatList: () => chatList.renderChatList(),
  changeRow: (id, fields) => chatList.changeRow(id, fields),
});
/**
 * Created after the conversation, whose methods it takes directly. The conversation refers to the
 * list through arrows, so the two can't simply change places.
 */
const chatList = createChatList({
  app,
  main,
  openChat: conversation.openChat,
  needProfile,
  refreshMessages: conversation.refreshMessages,
  hasScreen: router.hasScreen,
  readQueue: outbox.readQueue,
  getMissedCalls: () => missedCalls?.get() ?? null,
  lastCalls,
});
const messageMenu = createMessageMenu({
  app,
  dialog,
  conversation,
  // Takes the same path as a button with `data-block`, so blocking has one implementation.
  blockPerson: (peer) => app.press({ block: peer }),
});
let greeted: Promise<void> | undefined;
/** Loads the early sections, after what the user presses first, which on a slow line would otherwise wait for them. */
async function openEarly(): Promise<void> {
  // Undefined before `settle` has run, and then the wait ends at once. The steps follow one
  // another, so a rejected one keeps the later ones from starting. The function is called several
  // times: by `settle`, after the start and when the connection returns.
  await greeted;
  await conversation.prepare();
  await sections.openEarly();
}
/**
 * Can run more than once: the brand, the route buttons and the return of the connection call it
 * again while nobody is signed in.
 */
const boot = createBoot({
  app,
  main,
  async prepare({ id }, worker) {
    loadSearchPreferences(id);
    // The service worker opens the device store for the signed-in account. On the first visit there is none yet.
    if (!worker) await offlineStore.activateOfflineOwner(id, undefined, true).catch(orElse(null));
  },
  // A waiting notification comes first, then the fragment of the address, then the saved route.
  // With `#people` in the address the result is `people`, whatever was saved; with no fragment it
  // is the saved route. `peek` leaves the notification in place for `openMessageNotifications`.
  // For `groups` the forum comes from the history entry, because the address doesn't name it.
  firstRoute() {
    // the conversation of the notification opens after the chat list
    if (parseMessageNotificationRoute(pendingNotification.peek())) return ["chats"];
    const fragment = location.hash.slice(1);
    const saved = screenResume.read(fragment, { resumeSameRoute: true });
    state.chat = saved.chat;
    if (saved.chat) void conversation.prepare();
    const route = fragment || saved.route;
    return route === "groups" ? [route, { chat: router.forumHere() }] : [route];
  },
  // Starts what the first screen can do without. The imports aren't awaited, and each has its own
  // handler for failure, so a module that doesn't load doesn't hold up the others.
  settle() {
    void conversation.prepare();
    queueTriggers.resume();
    import("../territory/nearby-location").then(({ setupNearbyLocation, startLocation }) => {
      setupNearbyLocation(getOwner);
      startLocation();
    }, unheard);
    // Must be set before `openEarly` is called, which waits for it.
    greeted = greetNewAccount();
    void openEarly();
    void showPhotos(getOwner() ?? "", state.chats);
    lastCalls.follow();
    import("../calls/missed-calls").then(({ createMissedCalls }) => {
      // `??=` keeps the first instance if the start runs again. A second one would lose what the
      // first has gathered.
      missedCalls ??= createMissedCalls({
        app,
        getVisible: () => conversation.seenMissedCalls(),
        onChange() {
          conversation.redraw();
          void chatList.updateUnreadBadge(state.chats);
        },
      });
    }, unheard);
    import("../notify/message-notifications").then(
      ({ openMessageNotifications }) =>
        openMessageNotifications({ app, pending: pendingNotification, conversation, loadRows: chatList.loadRows }),
      unheard,
    );
  },
});

/* ---------- Listeners and timers ---------- */

const queueTriggers = outbox.bind();
setLocationOwner(getOwner);
// Once the departure from an account has begun, its screen is no longer saved.
bindScreenLifecycle({ document, events: window, save: () => departure.hasBegun() || screenResume.save() });
router.bindHistory();
$("#brand").onclick = () => (getOwner() ? router.route("chats") : boot());
/**
 * The keys match the data attributes of the buttons, such as `data-route` for `route`. In the
 * spreads at the end a later key replaces an equal earlier one.
 */
const press = bindButtonActions(
  document,
  {
    close: () => dismiss(dialog),
    route: (name) => (getOwner() ? router.route(name, { openList: name === "chats" }) : boot()),
    // Suppose the row with this id has the format "Форум". A plain press opens `groups` with the
    // id, but with `data-reply-jump` on the button the conversation opens at that message.
    chat(id, { dataset }) {
      const message = dataset.replyJump ?? dataset.historyJump;
      // a forum has a page of its own; a certain message, though, is in its conversation
      return !message && state.chats.some((row) => row.id === id && row.format === "Форум")
        ? router.route("groups", { chat: id })
        : conversation.openChat(id, message);
    },
    // `about` names the subject of the conversation, such as a listing
    peer: (peer, { dataset }) => conversation.startChat(peer, dataset.about, dataset.aboutListing),
    messageMenu: messageMenu.messageMenu,
    replyJump: conversation.jumpToReplyOriginal,
    historyJump: conversation.jumpToReplyOriginal,
    contactAction: conversation.openSettings,
    newestMessages: conversation.showNewest,
    ...chatList.actions,
    ...outbox.actions,
    ...sections.actions,
  },
  notice,
);
messageMenu.bindGesture();
chatList.bindGesture();

// The initial is the first whole character of the trimmed name, so " анна" gives "А" and an emoji
// isn't cut in half. A name of spaces alone gives "Я".
window.addEventListener("quilba-account-context-changed", () => {
  const name = state.me?.profile?.name || "Заполнить профиль";
  const button = $("#profileButton");
  button.textContent = name;
  button.ariaLabel = `${button.title}: ${name}`;
  button.dataset.initial = ([...name.trim()][0] ?? "Я").toLocaleUpperCase("ru");
});
/**
 * Runs on hiding as well as on `pagehide`, because a phone may end a hidden page without any
 * further event.
 */
const leavePage = () => conversation.flushThreadPosition();
document.addEventListener("visibilitychange", departure.check);
document.addEventListener("visibilitychange", () => document.hidden && leavePage());
window.addEventListener("pagehide", leavePage);
// `pageshow` also fires when the browser brings the page back from its cache, where no timer ran
// in the meantime.
for (const event of ["focus", "pageshow"]) {
  window.addEventListener(event, departure.check);
  window.addEventListener(event, chatList.followMarks);
}
setInterval(chatList.pollInbox, 3000);

watchEditedForms();
window.addEventListener("quilba-online", () => {
  if (!getOwner()) return boot();
  void openEarly();
});

/* ---------- Start ---------- */

window.quilbaBack = router.quilbaBack;
// Kept on `window`, so that code outside this module can wait for the start.
window.__quilbaBootReady = boot();
// also after a failed start: the menu then has the check of the connection
window.__quilbaBootReady
  .then(openEarly)
  .then(() => {
    // Set only when the early sections have loaded too; after a failure the mark is absent.
    document.documentElement.dataset.quilbaSettled = "";
  })
  .catch(unheard);
// A chain of its own, so this module neither waits for the early sections nor depends on their
// success.
window.__quilbaBootReady
  .then(() => import("./after-start"))
  .then(({ openAfterStart }) => openAfterStart(app, conversation, chatList.renderChatList))
  .catch(unheard);
