import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import { openFormDraft } from "../forms/form-draft";
import { type Chain, createChain } from "../kit/chain";
import { ask } from "../kit/dialogs";
import { orElse } from "../kit/faults";
import { date } from "../kit/formats";
import { isId, uuid } from "../kit/ids";
import { RecentMap } from "../kit/recent-map";
import { isRecord } from "../kit/records";
import { failureText } from "../kit/request-json";
import { openComments } from "./feed-comments";
import type { FeedPage } from "./feed-page";
import type { FeedPost } from "./feed-post";

/** The actions of a publication's buttons: like, save, repost, delete and the rest. */

type Posts = readonly FeedPost[];

const changed = (id: string, change: (post: FeedPost) => FeedPost) => (posts: Posts) =>
  posts.map((post) => (post.id === id ? change(post) : post));
const without = (isGone: (post: FeedPost) => boolean) => (posts: Posts) => posts.filter((post) => !isGone(post));

const like = (active: boolean) => (post: FeedPost) =>
  Boolean(post.liked) === active ? post : { ...post, liked: active, likes: (post.likes ?? 0) + (active ? 1 : -1) };

/** What the question before a deletion says about the folders that keep the status. */
function folderLoss(folders: unknown): string {
  if (!Array.isArray(folders) || folders.length === 0) return "";
  const titles = new Intl.ListFormat("ru-RU").format(folders.map((title) => `«${title}»`));
  return `Статус исчезнет и из ${folders.length === 1 ? "папки" : "папок"} ${titles}. `;
}

export function createPostActions(app: App) {
  const { api, notice } = app;
  const { needProfile } = createProfileNeed(app);
  const chains = new RecentMap<Chain>(100);
  /** Presses on the same thing reach the server in their order. Different things don't wait for each other. */
  function inTurn(name: string, work: () => Promise<unknown>): Promise<unknown> {
    const chain = chains.get(name) ?? createChain();
    chains.set(name, chain);
    return chain(work);
  }

  /** The device keeps the request's id: a repeat after a lost answer or a reload makes no second repost. */
  async function repost({ id }: FeedPost, owner: string): Promise<void> {
    const renew = () => ({ requestId: uuid() });
    const send = (request: { requestId: string }) => api("posts/repost", { post: id, ...request }, owner);
    const draft = await openFormDraft<{ requestId: string }>({
      owner,
      scope: "chat",
      target: `repost:${id}`,
      maxLength: 200,
      renew,
      read: (value) => (isRecord(value) && isId(value.requestId) ? { requestId: value.requestId } : renew()),
    }).catch(orElse(null));
    await (draft ? draft.submit(draft.value ?? renew(), send) : send(renew()));
    notice("Репост добавлен в ленту");
  }

  async function remove(page: FeedPage, { id, folders, body, created }: FeedPost): Promise<void> {
    const isSure = await ask({
      title: "Удалить публикацию?",
      about: body || date(created),
      text: `${folderLoss(folders)}Текст и комментарии будут удалены без возможности восстановления через приложение. Ссылки в сохранённом и репостах перестанут показывать исходный текст. Сохранённые другими людьми снимки экрана удалить невозможно.`,
      yes: "Удалить публикацию",
      isHarmful: true,
    });
    if (!isSure) return;
    await page.change(
      without((post) => post.id === id),
      () => api("posts/delete", { post: id }, page.owner),
    );
  }

  /** Actions whose effect is shown before the server has answered. */
  const marks: Record<string, (page: FeedPage, post: FeedPost) => Promise<void>> = {
    like(page, { id, liked }) {
      const active = !liked;
      return page.change(changed(id, like(active)), () =>
        inTurn(`like ${id}`, () => api("posts/react", { post: id, kind: "like", active }, page.owner)),
      );
    },
    save(page, post) {
      const { id } = post;
      const active = !post.saved;
      const mark = changed(id, (one) => ({ ...one, saved: active }));
      return page.change(
        // the list of saved posts may be opened right away, and must have this one
        (posts, route) =>
          active && route === "saved" && !posts.some((one) => one.id === id)
            ? [{ ...post, saved: true }, ...posts]
            : mark(posts),
        () => inTurn(`save ${id}`, () => api("posts/react", { post: id, kind: "save", active }, page.owner)),
      );
    },
    pin(page, { id, pinned }) {
      const active = !pinned;
      return page.change(
        changed(id, (post) => ({ ...post, pinned: active })),
        // all pins share one turn: the limit is three, so taking one off must arrive before the next pin
        () => inTurn("pin", () => api("post-pin", { post: id, active }, page.owner)),
      );
    },
    follow(page, { author, following }) {
      const active = !following;
      return page.change(
        (posts) => posts.map((post) => (post.author === author ? { ...post, following: active } : post)),
        () => inTurn(`follow ${author}`, () => api("feed/follow", { peer: author, active }, page.owner)),
      );
    },
    async hide(page, { id }) {
      await page.change(
        without((post) => post.id === id),
        () => api("feed/feedback", { post: id, action: "hide" }, page.owner),
      );
      // the server fills the gap with other posts
      await page.refresh();
    },
    async mute(page, { id, author }) {
      await page.change(
        without((post) => post.author === author),
        () => api("feed/feedback", { post: id, action: "mute" }, page.owner),
      );
      await page.refresh();
    },
  };

  const works: Record<string, (page: FeedPage, post: FeedPost) => Promise<void>> = {
    repost: (page, post) => repost(post, page.owner),
    delete: remove,
    comments: (page, post) => openComments(app, page, post),
  };

  return async function act(page: FeedPage, action: string, id: string): Promise<void> {
    const post = page.find(id);
    if (!post) return;
    if (action === "highlight") return location.assign(`/storage.html?save=${encodeURIComponent(id)}`);
    if (!needProfile(() => act(page, action, id))) return;
    const tellFailure = (error: unknown) => {
      notice(failureText(error));
      page.followRefusal(error);
    };
    const mark = marks[action];
    // drawing during the click would replace the button, which then loses the focus
    if (mark) setTimeout(() => mark(page, post).catch(tellFailure));
    else await works[action]?.(page, post).catch(tellFailure);
  };
}
