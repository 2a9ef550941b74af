/*
 * Runs one lane of writing under a channel's post: the list of entries, the paging back to older
 * ones, and a form whose text is kept as a draft on the device. `openLane` draws and wires it all,
 * `run` lets one request through at a time, and `followTyping` holds the current revision and its
 * saving. Sending waits for that saving, prepares an id, writes to the server, notes the
 * confirmation and drops the draft, in this order, and then reads the list again. The list is
 * redrawn only while the view is current.
 */
import { followSaving } from "../forms/kept-mark";
import { offerVersions, placeIn } from "../forms/kept-versions";
import { tellWhenLeft } from "../forms/left-form";
import { bindWritingLine } from "../forms/writing-line";
import { orElse, unheard } from "../kit/faults";
import { elementsOf, fill, html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { messageTextHtml } from "../kit/message-text";
import { partsOf } from "../kit/parts";
import { isOutOfRoom, isRecord, messageOf, textOf } from "../kit/records";
import type { PostLane } from "../model/communities";
import { longestMessage } from "../model/longest-texts";
import { memberName } from "../model/person";
import { DraftConflictError } from "../store/draft-store";
import type { ChannelCommentDraft, ChannelCommentDrafts } from "./channel-comment-draft";
import type { PostView } from "./channel-post-view";

const texts: Record<PostLane, { heading: string; send: string; field: string; sent: string }> = {
  comments: {
    heading: "Комментарии к публикации",
    send: "Отправить комментарий",
    field: "Комментарий к публикации",
    sent: "Комментарий отправлен",
  },
  discussion: {
    heading: "Обсуждение публикации",
    send: "Отправить сообщение",
    field: "Сообщение обсуждения",
    sent: "Сообщение отправлено",
  },
  questions: {
    heading: "Вопросы к публикации",
    send: "Отправить вопрос",
    field: "Вопрос к публикации",
    sent: "Вопрос отправлен",
  },
};

interface ChannelCommentPage {
  /** The oldest first, as they are read. */
  comments: { name: string; body: string }[];
  /** The query for the page of older comments. */
  next: Record<string, string> | null;
}

/**
 * The server sends the newest first and the list shows the oldest first: bodies 5, 4 become 4, 5.
 * A reply without a list of comments throws, while single entries that aren't records are left
 * out.
 */
function readPage(reply: unknown): ChannelCommentPage {
  if (!isRecord(reply) || !Array.isArray(reply.comments)) throw new Error("Не удалось загрузить данные");
  const comments = reply.comments
    .filter(isRecord)
    .map(({ name, body }) => ({ name: memberName(name), body: textOf(body) }))
    .reverse();
  // The values become strings because they go back to the server as a query: `{ before: 2 }` turns
  // into `{ before: "2" }`.
  const next = isRecord(reply.next) ? Object.entries(reply.next).map(([name, value]) => [name, String(value)]) : null;
  return { comments, next: next && Object.fromEntries(next) };
}

const entries = ({ comments }: ChannelCommentPage): Markup =>
  html`${comments.map(
    ({ name, body }) =>
      html`<article class="entry"><b class="sender-name" dir="auto">${name}</b><p dir="auto">${messageTextHtml(body)}</p></article>`,
  )}`;

/** Shows what readers have written under a post, the newest last, and the field for a new comment. */
export async function openLane(
  view: PostView,
  { lane, drafts, notice }: { lane: PostLane; drafts: ChannelCommentDrafts; notice: (text: string) => void },
): Promise<void> {
  const { heading, send, field: label, sent } = texts[lane];
  const readNext = async (next?: Record<string, string>) => readPage(await view.read(lane, next));
  // The two don't depend on each other, so they run together. When either fails, `openLane`
  // rejects before it has drawn anything.
  const [draft, first] = await Promise.all([drafts.open(view.identity, view.address, lane), readNext()]);
  if (!view.isCurrent()) return;

  // The HTML parser drops a line break that directly follows the opening `textarea` tag. The one
  // in this markup is there to be dropped, so a draft that itself begins with a line break keeps
  // it.
  fill(
    view.root,
    html`<h3 class="unseen">${heading}</h3>
      ${
        lane === "questions" &&
        html`<p class="hint">Вопросы и ответы видны участникам канала. Для личного обращения используйте директ.</p>`
      }
      <button class="text-button" type="button" hidden>Предыдущие комментарии</button>
      <div class="panel" data-lane></div>
      <form class="message-form" data-draft><p class="form-error" role="alert"></p><textarea name="body" rows="1" maxlength="${longestMessage}" autocomplete="off" dir="auto" placeholder="${label}" aria-label="${label}">
${draft.initial?.body}</textarea><button type="submit">${send}</button></form>`,
  );
  const part = partsOf(view.root);
  const list = part("[data-lane]");
  const older = part<HTMLButtonElement>(":has(+ [data-lane])");
  const form = part<HTMLFormElement>("form");
  const field = part<HTMLTextAreaElement>("textarea");
  const submit = part<HTMLButtonElement>("[type=submit]");
  let next: ChannelCommentPage["next"] = null;
  // Shared by paging and sending, so neither can start while the other runs.
  let isBusy = false;

  // Older entries go in front, and the button for more hides when the server names no further
  // page.
  function addPage(page: ChannelCommentPage): void {
    list.prepend(...elementsOf(entries(page)));
    next = page.next;
    older.hidden = !next;
  }
  // Starts the list anew, so older pages that were loaded before are gone and `next` again points
  // to the page behind the newest.
  function showNewest(page: ChannelCommentPage): void {
    fill(list, page.comments.length > 0 ? html`` : html`<p class="hint">Здесь пока никто не написал.</p>`);
    addPage(page);
  }
  showNewest(first);

  /** Runs one action at a time, and ignores presses meanwhile. */
  async function run(work: () => Promise<void>, failed = ""): Promise<void> {
    // A press that comes too early is dropped, not queued.
    if (isBusy || !view.isCurrent()) return;
    isBusy = true;
    // disabled buttons would lose the focus
    for (const button of [older, submit]) button.ariaDisabled = "true";
    try {
      // Sending passes a text for the case that its outcome is unknown when the view is left;
      // paging passes none and runs plainly.
      await (failed ? tellWhenLeft(work, { isCurrent: view.isCurrent, notice, text: failed }) : work());
    } catch (error) {
      // With an empty `failed` the text would begin with a space, which `trim` takes off.
      if (view.isCurrent()) view.say(`${failed} ${messageOf(error)}`.trim(), true);
    } finally {
      // Released after a failure as well, or the lane would stay blocked until it is opened again.
      isBusy = false;
      for (const button of [older, submit]) button.ariaDisabled = null;
    }
  }

  older.onclick = () =>
    run(async () => {
      const page = await readNext(next ?? {});
      if (!view.isCurrent()) return;
      // Remembered before the older page goes in above it, so the reader is brought back to the
      // entry where reading stopped.
      const known = list.firstElementChild;
      addPage(page);
      known?.scrollIntoView({ block: "center" });
    });

  const typing = followTyping(view, form, field, draft);
  bindWritingLine(field, notice);

  form.onsubmit = (event) => {
    event.preventDefault();
    if (!field.value.trim()) return;
    return run(async () => {
      view.say("Отправляем…");
      // Taken before the first wait, so text and revision belong together and later typing doesn't
      // change what is sent.
      const { text, revision, isNewest } = typing.current();
      await typing.saved().catch((error: unknown) => {
        // a device without room doesn't hold up a comment
        if (!isOutOfRoom(error)) throw error;
      });
      // The same text with the same revision gets the same id again. That makes a second try after
      // a lost answer a repetition and not another comment.
      const attempt = await draft.prepare(text.trim(), revision);
      // When an earlier try was confirmed but its draft couldn't be dropped, writing is skipped
      // and only the clearing up is done.
      if (!attempt.acknowledged) {
        await view.write(lane, { id: attempt.id, body: attempt.body });
        // A lost note does no harm: the next try would write once more, under the same id.
        await draft.acknowledged(attempt.id).catch(unheard);
      }
      // what stays there would be sent under the same id
      await draft.sent(revision).catch(unheard);
      // The field is emptied only if nobody typed meanwhile; a newer text has its own revision and
      // stays for the next comment.
      if (isNewest()) field.value = "";
      view.say(sent);
      // the comment is sent, even when the list can't be read again
      const page = await readNext().catch(orElse(null));
      if (!page || !view.isCurrent()) return;
      showNewest(page);
      list.lastElementChild?.scrollIntoView({ block: "center" });
    }, "Нет подтверждения отправки. Проверьте сохранение черновика.");
  };
}

/** Saves the text of the field on the device, and offers what other windows have left. Each change gets a new revision. */
function followTyping(view: PostView, form: HTMLFormElement, field: HTMLTextAreaElement, draft: ChannelCommentDraft) {
  // Empty while there is no draft; the first input replaces it.
  let revision = draft.initial?.revision ?? "";
  // The newest saving. It may stay rejected, and sending relies on that: `saved` hands the failure
  // on.
  let saving: Promise<unknown> = Promise.resolve();

  // A conflict lets the restoring go on, because the text in the field was then kept as a copy.
  // Any other failure stops it, as putting another version into the field would lose that text.
  async function restore(chosen: string, expected?: string): Promise<void> {
    // what stands in the field is a version already, unless its saving has failed
    await saving.catch((error) => {
      if (!(error instanceof DraftConflictError)) throw error;
    });
    const restored = await draft.restore(chosen, expected);
    if (!view.isCurrent()) return;
    field.value = restored.body;
    revision = restored.revision;
    // Forgets the earlier outcome. Otherwise a past conflict would still reject in `saved` and
    // keep the restored text from being sent.
    saving = Promise.resolve();
  }
  const showVersions = offerVersions<string>(
    { versions: draft.versions, restore, remove: draft.sent },
    { place: placeIn(form), nameOf: (text) => text.slice(0, 240), tell: view.say },
  );
  if (draft.initial?.conflicts.length) showVersions();

  field.oninput = async () => {
    // Changed before anything is awaited, so `isNewest` of a comment under way turns false with
    // the first letter.
    revision = uuid();
    view.say("Сохраняем черновик…");
    const own = followSaving(form, draft.save(field.value, revision));
    saving = own;
    // after a conflict the text is safe, too, as a copy beside that of the other window
    view.keep(
      own.catch((error) => {
        if (!(error instanceof DraftConflictError)) throw error;
      }),
    );
    // Turns the outcome into a value: null for success, otherwise the error.
    const failure: unknown = await own.then(
      () => null,
      (error) => error,
    );
    // Only the latest saving reports. When "a" and "ab" are typed quickly, the result for "a" is
    // passed over even if it comes last.
    if (own !== saving) return;
    if (failure === null) view.say("Черновик сохранён");
    else if (failure instanceof DraftConflictError) {
      showVersions();
      view.say(`Черновик сохранён отдельной копией из-за изменения в другом окне. ${failure.message}`, true);
    } else view.say(`Не удалось сохранить черновик: ${messageOf(failure)}`, true);
  };

  return {
    current() {
      const [text, own] = [field.value, revision];
      // `own` is fixed at the call, while `revision` is read when `isNewest` is asked.
      return { text, revision: own, isNewest: () => own === revision };
    },
    /** Waits for the newest saving, and fails with it. */
    saved: () => saving,
  };
}
