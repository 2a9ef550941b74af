import { isNativeApp, putAway } from "./native-app";

// the sign-in page offers the app to those who come with a browser
if (isNativeApp()) for (const card of document.querySelectorAll<HTMLElement>("[data-browser-install]")) putAway(card);
