import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";

/** For whom new statuses are on this device, and the entry of the header menu that leads to that choice. */

export type StoryAudience = "all" | "contacts";

const keyOf = (owner: string) => `quilba-demo-story-audience:${owner}`;

export function storyAudience(owner: string, storage?: Pick<Storage, "getItem">): StoryAudience {
  try {
    return (storage ?? localStorage).getItem(keyOf(owner)) === "contacts" ? "contacts" : "all";
  } catch (error) {
    reportFault(error);
    return "all";
  }
}

/** Fails when the browser keeps nothing. */
export function saveStoryAudience(owner: string, audience: StoryAudience): void {
  localStorage.setItem(keyOf(owner), audience);
}

export interface HeaderContextOptions {
  getOwner: () => string | null;
  openAudience: (owner: string | null) => void;
  document?: Document;
}

/** Answers what to call with each route: the entry stands in the menu on the screen of statuses alone. */
export function createDemoHeaderContext({ getOwner, openAudience, document: page = document }: HeaderContextOptions) {
  const menu = page.querySelector(".header-menu");
  const disclosure = menu?.closest("details");
  if (!menu || !disclosure) return () => undefined;

  const entry = elementOf(
    html`<div data-demo-context-menu="1" hidden><button type="button" data-icon="stories">Конфиденциальность Stories</button></div>`,
  );
  entry.querySelector("button")?.addEventListener("click", () => {
    disclosure.open = false;
    // whoever closes the dialog is where he was: this entry is hidden by then
    disclosure.querySelector("summary")?.focus();
    openAudience(getOwner());
  });
  // beside the entry for the privacy of everything else
  const neighbour = menu.querySelector('[data-route="privacy"]');
  if (neighbour) neighbour.after(entry);
  else menu.append(entry);

  let shown = "chats";
  return (route: string): void => {
    // a screen that is only drawn again closes no menu
    if (route !== shown) disclosure.open = false;
    shown = route;
    entry.hidden = route !== "stories";
  };
}
