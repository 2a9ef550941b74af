import { joinPhone } from "./native-calls";
import { type CallPage, openPageCalls } from "./page-calls";

/** The calls of a page inside the Android shell. */
export const openSection = (page: CallPage) =>
  openPageCalls(page, (engine) => joinPhone(window.QuilbaDevice ?? {}, engine));
