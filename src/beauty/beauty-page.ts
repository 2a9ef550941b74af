import { type OwnPage, type OwnPageOptions, startOwnPage } from "../frame/own-page";

/** The pages of the beauty business share the frame of pages beside the app, and the drafts of their forms. */

export type { FormAction } from "../frame/own-page";
export type BeautyPage = OwnPage;

export const startBeautyPage = (options: Omit<OwnPageOptions, "room">): void =>
  startOwnPage({ ...options, room: "beauty" });

/** Sets these parts of the query in the address of the page; an empty one goes. */
export function changeAddress(parts: Record<string, string>): void {
  const url = new URL(location.href);
  for (const [name, value] of Object.entries(parts))
    if (value) url.searchParams.set(name, value);
    else url.searchParams.delete(name);
  history.replaceState(history.state, "", url);
}
