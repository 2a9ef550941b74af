/**
 * The sections that have work without being opened, in one file: a phone on a slow line waits for each request longer than
 * for their few bytes.
 */
export * as accountTools from "../account/account-tools";
export * as photoViewer from "../account/demo-avatar-viewer";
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
