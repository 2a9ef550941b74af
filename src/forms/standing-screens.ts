import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";

/** The page of a route, for as long as the reader stays there. */
export interface StandingPage {
  life: Lifetime;
  /** The page is still on the screen, for the same account. */
  isCurrent(): boolean;
  /** Brings the page up to date. */
  refresh(): Promise<unknown>;
}

export interface StandingScreensOptions<Route, Page, Place> {
  /** `place`: the one that the reader has left, if he comes back. */
  open: (place: Place | undefined, route: Route) => Page;
  /** The state that a returning reader finds again: how far he had scrolled, what he had chosen. */
  placeOf: (page: Page) => Place;
}

/** Runs when the user goes on to another route; a screen that is only drawn anew stays. */
export function whenLeft({ state }: Pick<App, "state">, route: string, visit: Lifetime, act: () => void): void {
  // the router names the next screen right after it has ended this one
  visit.own(() => queueMicrotask(() => state.route !== route && act()));
}

/**
 * The screens of a section: one of them stands at a time. Drawn anew, or when the connection is back, it is only brought up to
 * date; whoever comes back to it finds his place.
 */
export function createStandingScreens<Route extends string, Page extends StandingPage, Place>(
  app: Pick<App, "state" | "main" | "notice" | "getOwner">,
  { open, placeOf }: StandingScreensOptions<Route, Page, Place>,
) {
  const places = new Map<string, Place>();
  let standing: { route: Route; page: Page } | null = null;

  const placeName = (route: Route) => `${app.getOwner()} ${route}`;
  const current = () => (standing?.page.isCurrent() ? standing.page : null);

  function begin(route: Route, place?: Place): Page {
    standing?.page.life.end();
    // after the browser's Back the scroll position is that of the screen before
    app.main.scrollTop = 0;
    const page = open(place, route);
    page.life.listen(window, "quilba-online", () => {
      if (page.isCurrent()) page.refresh().catch(unheard);
    });
    standing = { route, page };
    return page;
  }

  return {
    current,
    /** Opens the page of a route anew, at this place. */
    begin,

    screen:
      (route: Route) =>
      async (visit: Lifetime, isReturn = false): Promise<void> => {
        whenLeft(app, route, visit, () => standing?.route === route && standing.page.life.end());
        visit.own(() => {
          const left = current();
          if (left) places.set(placeName(route), placeOf(left));
        });
        const page =
          (standing?.route === route && current()) || begin(route, isReturn ? places.get(placeName(route)) : undefined);
        await page.refresh().catch((error: unknown) => {
          // without a page, the router shows the failure in its place
          if (!page.isCurrent()) throw error;
          app.notice(messageOf(error));
        });
      },
  };
}
