/*
 * Builds one array whose entries pair routes, actions, a style name and flags with a `load`
 * function that imports the code behind them. The imports sit inside these functions, so building
 * the array does not by itself request a section's module. An entry loads either a module of its
 * own or, through `fromEarly`, one export of a module that several entries share.
 * `window.QuilbaDevice` is read at two different times: once for the keyboard entry, while the
 * array is built, and again inside the calls entry, when its `load` runs.
 */
import { section } from "./section";

/**
 * Makes a loader for one export of the shared module. `typeof import(...)` exists only as a type,
 * so it fetches nothing, yet a name that the module does not export fails to compile. The promise
 * gives the export itself and not the module around it, so that export has to fit `load` just as a
 * whole module does elsewhere. Repeated `import()` calls get the same module instance, so its
 * top-level code runs once for all these entries.
 */
const fromEarly =
  <Name extends keyof typeof import("./early-sections")>(name: Name) =>
  async () =>
    (await import("./early-sections"))[name];

/**
 * All sections except the chats. The page knows their routes and actions from the start, and loads their code and
 * styles at the first use. Then it calls `openSection(app)`, which returns the functions for these routes and actions.
 */
export const sections = [
  section({
    routes: { more: {}, features: {} },
    style: "information",
    load: () => import("../information/information"),
  }),
  section({
    routes: { suggestions: { isPassing: true } },
    style: "information",
    load: () => import("../information/suggestions"),
  }),
  section({
    routes: { about: { isPassing: true }, tariffs: {} },
    style: "information",
    // Flags belong to a route and not to the section: `about` is passing, while `tariffs` from the
    // same module is not.
    load: () => import("../information/company"),
  }),
  section({ routes: { places: {} }, style: "information", load: () => import("../information/places") }),
  section({ routes: { clinics: {} }, style: "information", load: () => import("../information/clinics") }),
  section({
    routes: { people: {}, couriers: {}, beauty: {} },
    style: "people-directory",
    // Three routes lead to one module, so whichever opens first brings the code for the other two.
    load: () => import("./people"),
  }),
  section({
    routes: { groups: {} },
    actions: ["group", "replyTopic", "groupInfo", "groupRequests"],
    style: "groups",
    load: () => import("../groups/groups"),
  }),
  section({
    routes: { vb: {}, feed: {}, reels: {}, stories: {}, saved: {}, myposts: {} },
    actions: ["postAction", "scrollPost", "feedMode", "feedPage", "feedInterests"],
    style: "stories",
    // The style is named apart from the module: `composePost` below uses "stories" as well, with
    // different code.
    load: () => import("../stories/feed"),
  }),
  section({
    routes: { market: {}, jobs: {}, suppliers: {}, deals: {} },
    style: "market",
    load: () => import("../market/market"),
  }),
  section({
    routes: { bookings: { busyTitle: "Мои бронирования" } },
    actions: ["rental", "rentalAction"],
    style: "rentals",
    load: () => import("../market/rentals"),
  }),
  section({ routes: { dating: { isPassing: true } }, style: "dating", load: () => import("../dating/dating") }),
  section({
    routes: { calendar: { busyTitle: "Личный календарь" } },
    actions: ["newEvent"],
    style: "calendar",
    load: () => import("../calendar/calendar"),
  }),
  section({ early: true, load: fromEarly("swipeNavigation") }),
  section({ early: true, load: fromEarly("calendarNotice") }),
  section({
    actions: ["calendarChatEvent"],
    style: "chat-cards",
    // "chat-cards" is also the style of the poll and event forms below, so a rename has to reach
    // both entries.
    load: () => import("../groups/calendar-chat-event"),
  }),
  section({
    routes: { notebook: {} },
    actions: ["noteAction", "openNote", "important"],
    style: "notebook",
    load: () => import("../notes/notebook"),
  }),
  section({
    opensHere: true,
    actions: ["listing"],
    style: "listing-detail",
    // The entries with `opensHere` have actions and no routes of their own.
    load: () => import("../market/listing-detail"),
  }),
  section({
    opensHere: true,
    actions: ["composePost"],
    style: "stories",
    load: () => import("../stories/story-composer"),
  }),
  section({ early: true, load: fromEarly("storyResumption") }),
  section({ actions: ["shareApp"], load: () => import("../contacts/demo-contact-invite") }),
  section({
    opensHere: true,
    actions: ["contactCard"],
    style: "contact-card",
    load: () => import("../contacts/contact-card"),
  }),
  section({
    actions: ["channelPublication"],
    style: "channel-posts",
    load: () => import("../groups/channel-post-opener"),
  }),
  section({
    routes: { privacy: {} },
    actions: ["contact", "block", "privacyRemove"],
    // The one entry with a route but no style; `style` can be left out.
    load: () => import("../account/privacy-lists"),
  }),
  section({ actions: ["channelPublisher"], load: () => import("../groups/channel-publication-opener") }),
  section({
    opensHere: true,
    actions: ["createListing"],
    style: "listing-form",
    load: () => import("../market/listing-form"),
  }),
  section({ actions: ["groupTerms"], load: () => import("../groups/group-access-panel") }),
  section({ actions: ["groupReminders"], load: () => import("../groups/group-reminder-panel") }),
  section({ actions: ["createGroup"], load: () => import("../groups/group-create") }),
  section({ actions: ["attach"], style: "attach-dialog", load: () => import("../media/message-attachments") }),
  section({
    actions: ["createPoll", "createEvent"],
    style: "chat-cards",
    load: () => import("../groups/chat-card-forms"),
  }),
  section({ early: true, actions: ["shareLiveLocation"], load: fromEarly("liveLocations") }),
  section({
    early: true,
    actions: ["audioCall", "videoCall"],
    style: "call-screen",
    // The choice is made when `load` runs, and only the chosen module is fetched. Both modules
    // have to serve `audioCall` and `videoCall`, since the entry promises these actions in either
    // case.
    load: () => (window.QuilbaDevice ? import("../calls/phone-calls") : import("../calls/page-calls")),
  }),
  section({ routes: { calls: {} }, style: "calls-page", load: () => import("../calls/calls-page") }),
  section({ early: true, style: "app-updates", load: fromEarly("appUpdates") }),
  section({
    actions: ["callDeviceTest"],
    style: "call-device-test",
    load: () => import("../calls/call-device-test"),
  }),
  section({ early: true, style: "notifications", load: fromEarly("pushUi") }),
  section({ early: true, style: "section-sounds", load: fromEarly("pageSounds") }),
  section({
    opensHere: true,
    actions: ["publicProfile"],
    style: "public-profile",
    load: () => import("../account/demo-public-profile"),
  }),
  section({
    actions: ["offlineStorage"],
    style: "storage-settings",
    load: () => import("../offline/offline-storage-settings"),
  }),
  section({ actions: ["groupTopics"], style: "group-topics", load: () => import("../groups/group-topics-panel") }),
  section({ actions: ["communicationPeer"], load: () => import("../chat-menu/communication-settings") }),
  section({ early: true, style: "chat-offers", load: fromEarly("chatOffers") }),
  section({ early: true, load: fromEarly("accountTools") }),
  section({ early: true, load: fromEarly("noteQueueSync") }),
  section({ early: true, load: fromEarly("fixedChrome") }),
  // phones have a keyboard of their own
  ...(window.QuilbaDevice || navigator.maxTouchPoints > 0
    ? []
    : [section({ early: true, style: "demo-keyboard-preview", load: () => import("./demo-keyboard-preview") })]),
  section({ actions: ["quickNote"], style: "quick-note", load: () => import("../notes/quick-note") }),
  section({
    actions: ["editProfile", "ownPhoto"],
    style: "profile-form",
    load: () => import("../account/profile-editor"),
  }),
  section({
    actions: ["ownInformation", "birthDate"],
    style: "profile-form",
    // Shares its style with the profile editor above but not its code, so `editProfile` does not
    // request these forms.
    load: () => import("../account/account-details-forms"),
  }),
];
