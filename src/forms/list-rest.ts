import { fill, html, type Markup } from "../kit/html";
import { showListFailure } from "./list-failure";

export interface ListRestOptions {
  place: HTMLElement;
  loading: Markup;
  /** Reads the list and shows it. */
  read: () => Promise<unknown>;
  isCurrent: () => boolean;
}

/** Stands in the place of a list while there is none: that it loads, that it is empty, or why it can't be shown. */
export function createListRest({ place, loading, read, isCurrent }: ListRestOptions) {
  let told: string | null = null;
  let hasList = false;

  function fillPlace(markup: Markup): void {
    if (markup.text !== told) fill(place, markup);
    told = markup.text;
    place.toggleAttribute("data-awaited", markup === loading);
  }
  fillPlace(loading);

  /** False: there is no list, and its place says why. */
  async function refresh(): Promise<boolean> {
    try {
      await read();
      return true;
    } catch (error) {
      // the older list can still be read
      if (hasList || !isCurrent()) throw error;
      told = null;
      place.removeAttribute("data-awaited");
      showListFailure(place, error, () => {
        fillPlace(loading);
        void refresh();
      });
      return false;
    }
  }

  return {
    refresh,
    /** Says that there is a list now. `nothing` stands in its place while that is empty. */
    show(nothing: Markup | false): void {
      hasList = true;
      fillPlace(html`${nothing}`);
    },
  };
}
