import { type OwnPage, type OwnPageOptions, startOwnPage } from "../frame/own-page";

/** The pages of the beauty business share the frame of pages beside the app, and the drafts of their forms. */

export type { FormAction } from "../frame/own-page";
export type BeautyPage = OwnPage;

export const startBeautyPage = (options: Omit<OwnPageOptions, "room">): void =>
  startOwnPage({ ...options, room: "beauty" });
