/*
 * Shows statuses in a full-screen dialog, one at a time, and moves on by itself when the playback
 * of one ends. `showPost` does the work for each status: it rebuilds the changing parts of the
 * dialog and starts the playback, whose end leads through `end` and `move` back to `showPost`.
 * `shown` and `life` always belong to the status on screen, and whatever is bound to that status
 * must hang on `life` so that it stops at the next one. Expired statuses are skipped while moving,
 * not removed from the list.
 */
import { openDialog } from "../kit/dialogs";
import { orElse, unheard } from "../kit/faults";
import { elementOf, fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { say } from "../kit/say";
import { serverNow } from "../kit/server-time";
import { type FeedPost, isVideo, mediaAddress } from "./feed-post";
import { type AuthorStatuses, lineOf } from "./status-entries";
import { playStatus } from "./status-playback";
import { appendStoryCaption } from "./story-caption";

export interface StatusViewerOptions {
  owner: string;
  /**
   * Their order is the order of showing: all statuses of one author, then those of the next.
   */
  authors: readonly AuthorStatuses[];
  isCurrent: () => boolean;
  /** Called when a status has loaded in front of the viewer. */
  onSeen: (post: FeedPost) => void;
  /** Null when the status can't be answered. `life` ends when the next status is shown. */
  createReplyForm?: (post: FeedPost, life: Lifetime) => HTMLElement | null;
  /**
   * How long a photo stays, in milliseconds; 5000 if left out.
   */
  photoDurationMs?: number;
}

/**
 * The element with the class `viewer-content` is replaced for every status. Each replacement must
 * carry that class again, or the next lookup finds nothing to replace.
 */
const viewer = html`<dialog class="stage viewer" data-theme="night" aria-label="Просмотр статуса">
  <div class="viewer-progress" role="group" aria-label="Статусы автора"></div>
  <button class="viewer-close icon-only" type="button" data-icon="close" data-close>Закрыть</button>
  <span class="viewer-position"></span>
  <h2></h2>
  <div class="viewer-content"></div>
  <p class="viewer-caption" dir="auto"></p>
  <button class="viewer-sound" type="button" data-icon="sound" hidden>Включить звук</button>
  <button class="viewer-pause icon-only" type="button" data-icon="pause"></button>
  <button class="viewer-previous icon-only" type="button" data-icon="back">Предыдущий статус</button>
  <button class="viewer-next icon-only" type="button" data-icon="back">Следующий статус</button>
  <div class="viewer-actions"></div></dialog>`;

/** Says why a photo or film isn't shown. Its element doesn't tell what the server has answered. */
async function whyUnseen(post: FeedPost): Promise<Markup> {
  const signal = AbortSignal.timeout(8000);
  // A network failure or the timeout gives null, which leads to the general advice below. Only a
  // 404 is told as a removed or closed status.
  const answer = await fetch(mediaAddress(post.media ?? ""), { signal }).catch(orElse(null));
  // Only the status code matters, so the rest of a possibly large film isn't downloaded.
  answer?.body?.cancel().catch(unheard);
  const reason =
    answer?.status === 404
      ? "Этого статуса больше нет: автор удалил его или закрыл доступ."
      : "Не удалось загрузить. Проверьте интернет и откройте статус ещё раз.";
  return html`<p class="viewer-content" role="status">${reason}</p>`;
}

/** Their `data-` attributes start the same actions as the buttons of the feed. */
function actions({ id, author, allow_messages, liked = false }: FeedPost, owner: string): Markup {
  const action = (name: string, icon: string, text: string) =>
    html`<button type="button" data-post-action="${name}" data-post-id="${id}" data-icon="${icon}"${name === "like" && html` aria-pressed="${String(liked)}"`}>${text}</button>`;
  const own = () => [action("delete", "trash", "Удалить статус"), action("highlight", "star", "В Актуальное")];
  // The button needs an explicit `true`; a missing permission counts as a refusal.
  const foreign = () =>
    allow_messages === true &&
    html`<button type="button" data-peer="${author}" data-icon="edit">Написать автору</button>`;
  return html`${action("like", "heart", "Нравится")}${action("comments", "chats", "Ответы к статусу")}${author === owner ? own() : foreign()}`;
}

function material(post: FeedPost): Markup {
  // The paragraph stays empty here. `showPost` looks for it and puts the text there, while a photo
  // or film has none and its text goes to the caption.
  if (!post.media) return html`<div class="viewer-content"><p dir="auto"></p></div>`;
  const source = mediaAddress(post.media);
  return isVideo(post)
    ? html`<video class="viewer-content" src="${source}" controls playsinline></video>`
    : html`<img class="viewer-content" src="${source}" aria-busy="true" draggable="false" alt="Фото статуса">`;
}

const heading = (post: FeedPost): Markup =>
  html`${post.name && html`<b dir="auto">${post.name}</b><span class="glyph"> · </span>`}${lineOf(post)}`;

/** Shows the statuses of all authors one after another in full screen, beginning with `first`. */
export function openStatusViewer(first: FeedPost, options: StatusViewerOptions): HTMLDialogElement {
  const { owner, authors, isCurrent, onSeen, createReplyForm, photoDurationMs = 5000 } = options;
  const all = authors.flatMap(({ posts }) => posts);
  const dialog = openDialog(viewer);
  const part = <Kind extends HTMLElement>(name: string) => dialog.querySelector(`.viewer-${name}`) as Kind;
  const [previous, next] = [part<HTMLButtonElement>("previous"), part<HTMLButtonElement>("next")];
  let shown = first;
  let life = createLifetime();

  /** The status before or after this one, without those that have expired since the viewer was opened. */
  function beside(step: number): FeedPost | undefined {
    // Found by object identity, so `first` has to be one of the very objects in `authors`, not a
    // copy. With the third of five shown, a step forward tries the fourth and fifth, a step back
    // the second and then the first.
    const at = all.indexOf(shown);
    const others = step > 0 ? all.slice(at + 1) : all.slice(0, at).reverse();
    // A status without an end time never counts as expired.
    return others.find(({ expires }) => !expires || expires > serverNow());
  }

  function move(step: number): void {
    const post = beside(step);
    if (post && isCurrent()) showPost(post);
  }

  // Serves both the end of playback and the button for the next status. Where `move` would do
  // nothing, for want of a next status or because the account has changed, this closes the viewer.
  function end(): void {
    if (!beside(1) || !isCurrent()) dialog.close();
    else move(1);
  }

  /** Loads the next photo in advance, so that nobody has to wait for it. */
  function loadNext(): void {
    const post = beside(1);
    if (post?.media && !isVideo(post)) new Image().src = mediaAddress(post.media);
  }

  function showPost(post: FeedPost, isMoved = true): void {
    // Must come first: it ends what the previous status started before its elements are replaced,
    // and the new playback and form get a lifetime of their own.
    life.end();
    life = createLifetime();
    shown = post;
    const own: readonly FeedPost[] = authors.find(({ id }) => id === post.author)?.posts ?? [];
    const place = own.indexOf(post);
    // One bar for each status of this author. With the third of four shown, they start at 100,
    // 100, 0 and 0.
    fill(
      part("progress"),
      html`${own.map((_, index) => html`<progress max="100" value="${index < place ? 100 : 0}" aria-label="Статус ${index + 1} из ${own.length}"${index === place && html` aria-current="step"`}></progress>`)}`,
    );
    // Kept for this status, so its progress is written to its own bar and never to that of a later
    // one.
    const bar = dialog.querySelector<HTMLProgressElement>("[aria-current]");
    part("position").textContent = `${place + 1} / ${own.length}`;
    fill(dialog.querySelector("h2") as HTMLElement, heading(post));
    // the dialog itself is read when it opens
    if (isMoved) say(`${dialog.querySelector("h2")?.textContent}. Статус ${place + 1} из ${own.length}. ${post.body}`);
    const content = elementOf(material(post));
    part("content").replaceWith(content);
    const caption = part("caption");
    // A status without media shows its text as the content, so the caption would only be an empty
    // box.
    caption.hidden = !post.media || !post.body;
    caption.replaceChildren();
    caption.scrollTop = 0;
    appendStoryCaption(content.querySelector("p") ?? caption, post.body);
    previous.hidden = !beside(-1);
    next.hidden = !beside(1);
    fill(part("actions"), actions(post, owner));
    // The form of the previous status would otherwise stay beside the new one.
    dialog.querySelector("form")?.remove();
    const form = createReplyForm?.(post, life);
    // The focus may have been on something just removed or hidden, such as the old form or the
    // button for the next status.
    if (form) dialog.append(form);
    // the arrow keys only work while the focus is in the dialog
    if (!dialog.contains(document.activeElement)) part("close").focus();
    // Error events of media don't bubble, so the listener sits on the element itself. The answer
    // may take seconds; if another status is shown by then, `content` is out of the document and
    // replacing it does nothing.
    life.listen(content, "error", async () => content.replaceWith(elementOf(await whyUnseen(post))));
    playStatus({
      dialog,
      content,
      life,
      durationMs: photoDurationMs,
      onEnd: end,
      onProgress: (percent) => {
        if (bar) bar.value = percent;
      },
      onLoaded: () => {
        content.ariaBusy = null;
        // A status that loads while the page is in the background hasn't been watched, so it isn't
        // reported.
        if (!document.hidden && isCurrent()) onSeen(post);
        loadNext();
      },
    });
  }

  previous.onclick = () => move(-1);
  next.onclick = end;
  // these actions need the screen behind the viewer
  part("actions").onclick = ({ target }) => (target as Element).closest("button") && dialog.close();
  dialog.addEventListener("keydown", (event) => {
    const { key, target, altKey, ctrlKey, metaKey, shiftKey } = event;
    // Other keys give undefined here and are left alone by the check below.
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    const isMeant = !event.defaultPrevented && !event.isComposing && !(altKey || ctrlKey || metaKey || shiftKey);
    // Text fields, lists and the film's own controls use the arrow keys themselves.
    if (step && isMeant && !(target as Element).closest("input, textarea, select, video, [contenteditable]"))
      move(step);
  });
  // Covers every way of closing, the Escape key included, so no playback or timer of the last
  // status runs on.
  dialog.addEventListener("close", () => life.end());
  showPost(first, false);
  return dialog;
}
