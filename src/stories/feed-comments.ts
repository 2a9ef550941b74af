/*
 * Shows the comments on a publication in a panel and sends new ones. The list is loaded before
 * anything is drawn, and the form is wired only when the author allows comments. The text and its
 * request id live in a kept draft, and sending goes through that draft. After a successful send
 * the form is emptied, the list is read again, and the number on the card behind the panel is
 * brought into line with it.
 */
import type { App } from "../app/app";
import { createFormRun } from "../forms/form-run";
import { keepRequest } from "../forms/kept-fields";
import { openLoadedPanel } from "../forms/loaded-panel";
import { bindWritingLine } from "../forms/writing-line";
import { orElse } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { messageTextHtml } from "../kit/message-text";
import { isRecord, messageOf, recordsOf, textOf } from "../kit/records";
import { memberName } from "../model/person";
import type { FeedPage } from "./feed-page";
import type { FeedPost } from "./feed-post";

/** The panel with the comments on a publication, and the field for a new one. */

interface FeedComment {
  name: string;
  body: string;
}

interface CommentForm {
  requestId: string;
  body: string;
}

const mostCharacters = 2000;

const readComments = (reply: unknown): FeedComment[] =>
  recordsOf(reply).map(({ name, body }) => ({ name: memberName(name), body: textOf(body) }));

const entries = (comments: FeedComment[]): Markup =>
  comments.length === 0
    ? html`<p class="hint">Здесь пока никто не написал.</p>`
    : html`${comments.map(({ name, body }) => html`<div class="entry"><b class="sender-name" dir="auto">${name}</b><p dir="auto">${messageTextHtml(body)}</p></div>`)}`;

/**
 * Reads back a kept comment. An empty id gets a fresh one, and the text is cut to 2000 characters
 * because the field's maxlength doesn't limit a value set by script. Anything that isn't a record
 * is refused with an error.
 */
function readForm(value: unknown): CommentForm {
  if (!isRecord(value)) throw new Error("Сохранённый комментарий требует проверки");
  return { requestId: textOf(value.requestId) || uuid(), body: textOf(value.body).slice(0, mostCharacters) };
}

export async function openComments(app: App, page: FeedPage, { id, allow_comments }: FeedPost): Promise<void> {
  const { owner } = page;
  const path = `posts/comments?${new URLSearchParams({ post: id })}`;
  const load = async () => readComments(await app.api(path, undefined, owner));
  const opened = await openLoadedPanel(app, { title: "Комментарии", owner }, load);
  if (!opened) return;
  const { panel } = opened;
  fill(
    panel.root,
    html`<div class="panel" data-comments></div>${
      allow_comments
        ? html`<form id="commentForm" class="message-form" data-draft><input type="hidden" name="requestId" value="${uuid()}"><textarea name="body" required maxlength="${mostCharacters}" rows="1" autocomplete="off" dir="auto" placeholder="Комментарий" aria-label="Комментарий"></textarea><p class="form-error" role="alert"></p><button type="submit">Отправить</button></form>`
        : html`<p class="hint">Автор отключил комментарии</p>`
    }`,
  );
  const list = panel.root.querySelector("[data-comments]") as HTMLElement;

  function showComments(comments: FeedComment[]): void {
    fill(list, entries(comments));
    // the number under the publication follows this list
    const count = (posts: readonly FeedPost[]) =>
      posts.map((post) => (post.id === id ? { ...post, comments: comments.length } : post));
    // The page is changed only when its number differs: a card that says 4 over a list of 5
    // becomes 5. There is nothing to send, so the work given along resolves at once.
    if (page.find(id)?.comments !== comments.length) void page.change(count, async () => undefined);
  }
  showComments(opened.data);
  // Without permission the panel holds a hint in place of the form, and the lookups below would
  // find nothing.
  if (!allow_comments) return;

  const form = panel.root.querySelector("form") as HTMLFormElement;
  const field = form.elements.namedItem("body") as HTMLTextAreaElement;
  const request = form.elements.namedItem("requestId") as HTMLInputElement;
  const fillForm = (_: HTMLFormElement, values: CommentForm) => {
    field.value = values.body;
    request.value = values.requestId;
  };
  bindWritingLine(field, app.notice);
  const draft = keepRequest<CommentForm>(form, {
    owner,
    target: `post-comment:${id}`,
    answers: true,
    maxLength: 3 * mostCharacters,
    read: readForm,
    valuesOf: () => ({ requestId: request.value, body: field.value }),
    fillForm,
    isCurrent: panel.isCurrent,
    onSaved: (failure) => failure && app.notice(messageOf(failure)),
  });
  // The form starts to accept a submit only after the draft has opened, so a kept text is in place
  // before anything can be sent.
  await draft.opened;

  createFormRun(app.notice)("#commentForm", async () => {
    // the text must not change while it is being sent
    field.readOnly = true;
    try {
      await draft.submit((comment) => app.api("posts/comments", { ...comment, post: id }, owner));
    } catch (error) {
      page.followRefusal(error);
      // Thrown on so that the steps after the block are skipped: the text and its request id stay
      // in the form for another try. The field is unlocked either way.
      throw error;
    } finally {
      field.readOnly = false;
    }
    // The next comment is a new request and needs its own id. With the old one it would look like
    // a repeat of the comment just sent.
    fillForm(form, { requestId: uuid(), body: "" });
    // the comment is sent, even when the list can't be read again
    const comments = await load().catch(orElse(null));
    // After a failed reading, or once the panel is no longer current, the old list is left as it
    // is.
    if (!comments || !panel.isCurrent()) return;
    showComments(comments);
    list.lastElementChild?.scrollIntoView({ block: "center" });
  });
}
