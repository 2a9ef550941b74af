import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import { openLoadedPanel } from "../forms/loaded-panel";
import { createServerList } from "../forms/server-list";
import { createChain } from "../kit/chain";
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { fill } from "../kit/html";
import { awaitPhotos } from "../kit/late-photos";
import { messageOf } from "../kit/records";
import { say } from "../kit/say";
import type { Listing } from "../model/listing";
import { bindAnswerForm, forgetAnswer } from "./answer-form";
import { aboutListing, drawAnswers } from "./detail-markup";
import { type ListingActivity, type ListingReply, readActivity } from "./listing-activity";
import { decorateMarketDetail } from "./market-detail";
import { mountListingReviews } from "./market-reviews";
import { bindPresses } from "./panel-presses";
import { mountPhotoGallery } from "./photo-gallery";
import { readListing, shownListings } from "./shown-listings";

/** A listing in the dialog of the page, with all that people say and do about it. */

/** Screens whose listings open with a gallery and their seller. */
const markets = ["market", "beauty"];

/** One thing isn't promised to two people by mistake. Work, though, may be shared. */
const agreesToSecond = ({ name }: ListingReply): Promise<boolean> =>
  ask({
    title: "Выбрать ещё одного?",
    text: `По этому объявлению уже выбран отклик: ${name}. Он останется выбранным.`,
    yes: "Выбрать ещё одного",
  });

/** The status of a reply after each decision. */
const decided: Record<string, string> = {
  select: "selected",
  decline: "declined",
  complete: "completed",
  withdraw: "withdrawn",
};

/**
 * Reads the listing from the server. The screen behind the dialog may be hours old: it is refreshed when it shows another
 * price or title.
 */
async function findListing({ api }: App, owner: string, id: string): Promise<Listing> {
  const screen = shownListings(owner);
  const known = screen?.listings().find((listing) => listing.id === id);
  const found = await readListing(api, owner, id);
  if (known && (known.price !== found?.price || known.title !== found.title)) void screen?.refresh().catch(unheard);
  if (!found) throw new Error("Объявление снято с публикации или недоступно");
  return found;
}

/** `isSent`: its link was sent to the reader, and it opens on whatever screen he is. */
export async function listingDetail(app: App, id: string, { isSent = false } = {}): Promise<void> {
  const { api, notice, state } = app;
  const owner = app.getOwner() ?? "";
  if (!owner) return;
  let isCurrent = () => true;
  const views: ((activity: ListingActivity) => void)[] = [];
  let shown: ListingActivity | null = null;
  const activity = createServerList<ListingActivity>({
    api,
    owner,
    read: readActivity,
    path: () => `listing-activity?${new URLSearchParams({ listing: id })}`,
    isCurrent: () => isCurrent(),
    show(next) {
      shown = next;
      for (const view of views) view(next);
    },
  });
  const { route } = state;
  const isThere = () => isSent || state.route === route;
  const opened = await openLoadedPanel(app, { title: "Объявление", owner, isThere }, async () => {
    const [listing] = await Promise.all([findListing(app, owner, id), activity.refresh()]);
    return listing;
  });
  if (!opened || !shown) return;
  const { panel } = opened;
  isCurrent = panel.isCurrent;
  const { root } = panel;
  const listing = opened.data;
  const isOwner = listing.owner === owner;
  const isMarket = isSent || markets.includes(state.route);
  panel.dialog.querySelector("h2")?.replaceChildren(listing.title);
  root.classList.add("listing-detail");
  awaitPhotos(root, panel.life);
  fill(root, aboutListing(listing, { isOwner, isMarket }));
  const strip = root.querySelector<HTMLElement>(".photo-strip");
  if (strip) mountPhotoGallery(strip);

  /** Reads what others have done meanwhile. A failure is no failure of what was done here. */
  const refresh = () => activity.refresh().catch(unheard);
  const showChange = (apply: (old: ListingActivity) => ListingActivity) =>
    activity.change(apply, async () => undefined);
  const { needProfile } = createProfileNeed(app);
  /** Sends what somebody says about the listing. */
  async function sendAnswer(path: string, answer: object): Promise<void> {
    // the text waits on the device, and stands in the listing that opens again
    if (!needProfile(() => app.press({ listing: id }))) throw new Error("Сначала заполните профиль и город");
    await api(path, { ...answer, listing: id }, owner);
  }
  const bound = new WeakSet<HTMLFormElement>();
  const replyTarget = `listing-reply:${id}`;

  function bindForms(): void {
    for (const form of root.querySelectorAll<HTMLFormElement>("#replyForm, #commentForm")) {
      if (bound.has(form)) continue;
      bound.add(form);
      const isReply = form.id === "replyForm";
      const name = state.me?.profile?.name ?? "";
      bindAnswerForm({
        panel,
        notice,
        form,
        target: isReply ? replyTarget : `listing-comment:${id}`,
        next: { body: "" },
        send: (answer) => sendAnswer(isReply ? "listing-reply" : "listing-comment", answer),
        async onSent({ body = "", price = "" }) {
          const reply: ListingReply = { id: "", author: owner, name, price: Number(price), body, status: "pending" };
          await showChange((old) =>
            isReply
              ? { ...old, replies: old.replies.length > 0 ? old.replies : [reply] }
              : { ...old, comments: [...old.comments, { name, body, created: Date.now() }] },
          );
          say(isReply ? "Отклик отправлен" : "Комментарий опубликован");
          // the next answer can be typed before that is read
          void refresh();
        },
      });
    }
  }

  views.push((next) => {
    drawAnswers(root, listing, next, { isOwner, isMarket });
    bindForms();
  });
  views.push(
    mountListingReviews({ panel, listing, notice, send: (review) => sendAnswer("listing-review", review), refresh }),
  );
  if (isMarket) {
    const reopen = async () => {
      if (app.getOwner() !== owner) return;
      void shownListings(owner)?.refresh().catch(unheard);
      // the edit form closes, whether the listing can be read again or not
      panel.dialog.close();
      await listingDetail(app, id, { isSent }).catch((error: unknown) => notice(messageOf(error)));
    };
    const items = shownListings(owner)?.listings() ?? [];
    views.push(decorateMarketDetail({ app, panel, listing, items, reopen }));
  }
  for (const view of views) view(shown);
  const [reply] = isOwner ? [] : (shown as ListingActivity).replies;
  if (reply) void forgetAnswer(owner, replyTarget, reply).catch(unheard);

  /** Writes a change of the listing, and shows it on the card behind the dialog. */
  async function changeListing(change: Partial<Listing>, write: () => Promise<unknown>): Promise<void> {
    const screen = shownListings(owner);
    const apply = (rows: readonly Listing[]) => rows.map((row) => (row.id === id ? { ...row, ...change } : row));
    try {
      await (screen ? screen.change(apply, write) : write());
    } catch (error) {
      // the change may have arrived all the same
      void screen?.refresh().catch(unheard);
      throw error;
    }
  }

  // one press after the other: on a slow line each refers to what its button shows
  const inTurn = createChain();
  bindPresses(panel, notice, {
    listingLike: () =>
      inTurn(async () => {
        const liked = !shown?.liked;
        try {
          await activity.change(
            (old) => (old.liked === liked ? old : { ...old, liked, likes: old.likes + (liked ? 1 : -1) }),
            () => changeListing({ liked }, () => api("listing-like", { listing: id, active: liked }, owner)),
          );
        } finally {
          void refresh();
        }
      }),
    listingClose: () =>
      inTurn(async () => {
        try {
          await changeListing({ status: "closed" }, () => api("listings/close", { id }, owner));
        } catch (error) {
          void refresh();
          throw error;
        }
        panel.close();
        say("Объявление снято с публикации");
        await shownListings(owner)?.refresh().catch(unheard);
      }),
    replyAction: (action, { dataset: { reply } }) =>
      inTurn(async () => {
        const chosen = shown?.replies.find((one) => one.status === "selected");
        if (action === "select" && chosen && !(await agreesToSecond(chosen))) return;
        const status = decided[action] ?? "";
        const decide = (one: ListingReply) => (one.id === reply ? { ...one, status } : one);
        try {
          await activity.change(
            (old) => ({ ...old, replies: old.replies.map(decide) }),
            () => api("listing-reply", { listing: id, reply, action }, owner),
          );
          say("Готово");
        } finally {
          // after a refusal, too: the other side may have been faster
          void refresh();
        }
      }),
  });
}

export const openSection = (app: App) => ({
  actions: { listing: (id: string): Promise<void> => listingDetail(app, id) },
});
