/*
 * Joins the feed screens to the actions of their buttons. `pages` opens a page for a route and
 * hands the current one to the actions that need it; with no page open, those do nothing. The
 * pages share `place` and, as long as the account stays the same, `done.own`, so the chosen
 * recommendations and the user's changes outlast a single screen.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createOwnChanges } from "../forms/server-list";
import { createStandingScreens } from "../forms/standing-screens";
import type { FeedMode } from "../model/publication";
import { createDemoHeaderContext, openStoryAudience } from "./demo-header-context";
import { createPostActions } from "./feed-actions";
import { cardId } from "./feed-card";
import type { ReadingPlace } from "./feed-cards";
import { openInterests } from "./feed-interests";
import { openFeedPage, type ShownPosts } from "./feed-page";
import type { FeedPlace, FeedRoute } from "./feed-screens";

/** The feed screens. One of them is open at a time. */
export function openSection(app: App) {
  const { state, getOwner } = app;
  const act = createPostActions(app);
  const followRoute = createDemoHeaderContext({ getOwner, openAudience: (owner) => openStoryAudience(app, owner) });
  const place: FeedPlace = { mode: "for_you", offset: 0 };
  /** The account's own changes: a like given on one screen shows on the next one, too. */
  let done = { owner: "", own: createOwnChanges<ShownPosts>() };

  const pages = createStandingScreens(app, {
    open(readingPlace: ReadingPlace | null = null, route: FeedRoute) {
      const owner = needOwner(app);
      // Another account gets a fresh set, so one person's changes are not laid over the next one's
      // lists.
      if (done.owner !== owner) done = { owner, own: createOwnChanges() };
      const page = openFeedPage(app, { ...done, route, place, readingPlace });
      followRoute(route);
      // The route is read when the page's life ends, not when it opens, because `state.route` may
      // name another screen by then.
      page.life.own(() => followRoute(state.route));
      return page;
    },
    placeOf: (page) => page.readingPlace(),
  });

  return {
    screens: {
      vb: pages.screen("vb"),
      feed: pages.screen("feed"),
      reels: pages.screen("reels"),
      stories: pages.screen("stories"),
      saved: pages.screen("saved"),
      myposts: pages.screen("myposts"),
    },
    actions: {
      postAction: async (action: string, { dataset }: HTMLButtonElement) => {
        const page = pages.current();
        if (page) await act(page, action, dataset.postId ?? "");
      },
      scrollPost(id: string): void {
        document.getElementById(cardId(id))?.scrollIntoView({ behavior: "smooth" });
      },
      // A new mode starts at offset 0, since an offset of 30 counts posts in the old mode's list.
      feedMode: async (mode: string) => pages.current()?.turn({ mode: mode as FeedMode, offset: 0 }),
      feedPage: async (way: string) => pages.current()?.turnPage(way === "back"),
      async feedInterests(): Promise<void> {
        const page = pages.current();
        if (page) await openInterests(app, page);
      },
    },
  };
}
