import type { App } from "../shell/app";
import { joinPhone } from "./native-calls";
import { openPageCalls } from "./page-calls";

/** The calls of the app page inside the Android shell. */
export const openSection = (app: App) => openPageCalls(app, (engine) => joinPhone(window.QuilbaDevice ?? {}, engine));
