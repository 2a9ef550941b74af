/**
 * The sections that do something before they are opened. They are bundled into one file, because on a slow connection
 * each request costs more time than these few bytes.
 */
export * as accountTools from "../account/account-tools";
export * as calendarNotice from "../calendar/calendar-notice";
export * as liveLocations from "../groups/live-locations";
export * as appUpdates from "../install/app-updates";
export * as chatOffers from "../market/chat-offers";
export * as noteQueueSync from "../notes/note-queue-sync";
export * as pushUi from "../notify/push-ui";
export * as pageSounds from "../sounds/page-sounds";
export * as storyResumption from "../stories/story-resumption";
export * as fixedChrome from "./demo-fixed-chrome";
export * as swipeNavigation from "./swipe-navigation";
