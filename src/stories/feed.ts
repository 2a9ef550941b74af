import { needOwner } from "../account/need-owner";
import { createOwnChanges } from "../forms/server-list";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { createDemoHeaderContext } from "./demo-header-context";
import { createPostActions } from "./feed-actions";
import { cardId } from "./feed-card";
import type { ReadingPlace } from "./feed-cards";
import { openInterests } from "./feed-interests";
import { type FeedPage, openFeedPage, type ShownPosts } from "./feed-page";
import type { FeedMode, FeedPlace, FeedRoute } from "./feed-screens";
import { openStoryAudience } from "./story-audience-dialog";

/** The screens of publications. One of them stands at a time. */
export function openSection(app: App) {
  const { state, notice, getOwner } = app;
  const act = createPostActions(app);
  const followRoute = createDemoHeaderContext({ getOwner, openAudience: (owner) => openStoryAudience(app, owner) });
  const place: FeedPlace = { mode: "for_you", offset: 0 };
  let page: FeedPage | null = null;
  /** What this account has done: whoever likes something finds it liked on the next screen. */
  let own = createOwnChanges<ShownPosts>();

  const left = new Map<FeedRoute, ReadingPlace | null>();

  function leave(route: FeedRoute): void {
    if (page?.route !== route || !page.isCurrent()) return;
    left.set(route, page.readingPlace());
    // the router names the next screen right after it has ended this one
    queueMicrotask(() => state.route !== route && page?.route === route && page.life.end());
  }

  const screen =
    (route: FeedRoute) =>
    async (life: Lifetime, isReturn = false) => {
      const owner = needOwner(app);
      life.own(() => leave(route));
      const standing = page?.isCurrent() && page.route === route && page.owner === owner ? page : null;
      if (!standing) {
        page?.life.end();
        if (page?.owner !== owner) own = createOwnChanges();
        page = openFeedPage(app, { owner, route, place, own, readingPlace: isReturn ? left.get(route) : null });
        followRoute(route);
        page.life.own(() => followRoute(state.route));
      }
      // what stands there can still be read
      await page?.refresh().catch((error: unknown) => notice(messageOf(error)));
    };

  return {
    screens: {
      vb: screen("vb"),
      feed: screen("feed"),
      reels: screen("reels"),
      stories: screen("stories"),
      saved: screen("saved"),
      myposts: screen("myposts"),
    },
    actions: {
      postAction: async (action: string, { dataset }: HTMLButtonElement) => {
        if (page?.isCurrent()) await act(page, action, dataset.postId ?? "");
      },
      scrollPost(id: string): void {
        document.getElementById(cardId(id))?.scrollIntoView({ behavior: "smooth" });
      },
      feedMode: async (mode: string) => page?.turn({ mode: mode as FeedMode, offset: 0 }),
      feedPage: async (way: string) => page?.turnPage(way === "back"),
      async feedInterests(): Promise<void> {
        if (page) await openInterests(app, page);
      },
    },
  };
}
