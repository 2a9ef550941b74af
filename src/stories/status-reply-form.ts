/*
 * Builds the reply form under a status and keeps its fields in step with the device. The form
 * starts disabled, until `restore` has read text and photo into `draft` and `photo`; the tokens
 * and epoch in these go into the next write. Each edit puts a save on a chain, while attaching,
 * removing and sending go through `run`, one at a time. Sending waits for the newest save, hands
 * both records to the sender, then restores what the device still holds. `refresh` works out the
 * disabled state of the controls from this shared state.
 */
import { followSaving } from "../forms/kept-mark";
import { createChain } from "../kit/chain";
import { onFileChosen } from "../kit/chosen-file";
import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import type { Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { isOutOfRoom, messageOf } from "../kit/records";
import type { FeedPost } from "./feed-post";
import { replyPhotoType, type StatusReplyAttachments, type StatusReplyPhotoView } from "./status-reply-attachment";
import { longestReply, type StatusReplyDrafts, type StatusReplyDraftView } from "./status-reply-draft";
import type { StatusReplyReceipt, StatusReplySender } from "./status-reply-sender";

export interface StatusReplyFormOptions {
  owner: string;
  post: FeedPost;
  drafts: StatusReplyDrafts;
  attachments: StatusReplyAttachments;
  sender: Pick<StatusReplySender, "send">;
  /** Ends when the form leaves the screen. */
  life: Lifetime;
  onQueued?: (receipt: StatusReplyReceipt) => void;
  /** Shows a failure that comes after the form has gone. */
  notice?: (text: string) => void;
  makeRevision?: () => string;
}

const emojis = ["😍", "😂", "😮", "😢", "❤️", "👏", "🔥", "💐"];

const replyForm = () => html`<form class="message-form status-reply" data-draft>
  <button type="button" data-icon="smile" aria-label="Выбрать эмодзи для ответа" aria-expanded="false" disabled>☺</button>
  <input name="reply" maxlength="${longestReply}" placeholder="Ответить на статус" aria-label="Ответить на статус" autocomplete="off" enterkeyhint="send" dir="auto" disabled>
  <button type="button" data-icon="photo" aria-label="Прикрепить фото к ответу" disabled>Фото</button><input type="file" accept="image/jpeg,image/png,image/webp" hidden>
  <button type="submit" aria-label="Отправить ответ" title="Отправить ответ" disabled>➤</button>
  <div class="chat-emoji-panel" role="group" aria-label="Эмодзи для ответа" hidden>${emojis.map((emoji) => html`<button type="button" data-emoji="${emoji}" aria-label="Добавить ${emoji}">${emoji}</button>`)}</div>
  <div class="reply-photo" hidden><img alt="Фото в ответе"><span></span><button type="button">Убрать фото</button></div>
  <p role="status"></p></form>`;

/** Fails when the browser can't open the photo. */
async function checkPicture(file: File): Promise<void> {
  await replyPhotoType(file);
  // The first bytes prove the type but not that the rest is whole, so the browser decodes the
  // picture once. Closing the bitmap frees its memory at once.
  (await createImageBitmap(file)).close();
}

/** The form for a private reply under a status. The device keeps its text and photo until they are sent. */
export function createStatusReplyForm({
  owner,
  post,
  drafts,
  attachments,
  sender,
  life,
  onQueued = () => undefined,
  notice = () => undefined,
  makeRevision = uuid,
}: StatusReplyFormOptions): HTMLFormElement {
  const root = elementOf(replyForm()) as HTMLFormElement;
  const part = partsOf(root);
  const input = part<HTMLInputElement>("[name=reply]");
  const [emojiButton, emojiPanel] = [part<HTMLButtonElement>("[data-icon=smile]"), part(".chat-emoji-panel")];
  const [photoButton, chooser] = [part<HTMLButtonElement>("[data-icon=photo]"), part<HTMLInputElement>("[type=file]")];
  const [preview, removeButton] = [part(".reply-photo"), part<HTMLButtonElement>(".reply-photo button")];
  const [submit, status] = [part<HTMLButtonElement>("[type=submit]"), part("[role=status]")];

  // Null until the first restore and again after sending. Without it `run` does nothing and the
  // input is disabled.
  let draft: StatusReplyDraftView | null = null;
  let photo: StatusReplyPhotoView | null = null;
  /** The reply is being sent, or its photo is being changed. */
  let isBusy = false;
  let photoAddress = "";
  const saves = createChain();
  // The save asked for last. Older ones compare themselves with it to be skipped, and attaching
  // and sending wait for it.
  let newestSave: Promise<void> = Promise.resolve();

  const tellStatus = (text: string) => {
    status.textContent = text;
  };
  // A photo alone makes a reply, spaces alone don't.
  const isEmpty = () => input.value.trim() === "" && !photo?.file;

  function refresh(): void {
    input.disabled = emojiButton.disabled = !draft || isBusy;
    photoButton.disabled = !draft || !photo || isBusy;
    removeButton.disabled = isBusy;
    submit.disabled = !draft || isBusy || isEmpty();
    root.dataset.replyBusy = isBusy ? "1" : "0";
    // The viewer reads this from outside: its time stands still while the reply holds a photo.
    root.dataset.replyAttachment = photo?.file ? "1" : "0";
  }

  // An object URL keeps its file in memory until it is revoked, so the old one goes before each
  // new photo and when the form's life ends.
  function forgetAddress(): void {
    URL.revokeObjectURL(photoAddress);
    photoAddress = "";
  }
  life.own(forgetAddress);

  function showPhoto(next: StatusReplyPhotoView): void {
    photo = next;
    // The view above is kept for work still running, but no address is made after the end of life:
    // the cleanup has already run and nobody would revoke it.
    if (life.ended) return;
    forgetAddress();
    preview.hidden = !next.file;
    if (!next.file) return;
    photoAddress = URL.createObjectURL(next.file);
    part<HTMLImageElement>(".reply-photo img").src = photoAddress;
    part(".reply-photo span").textContent = next.file.name;
  }

  /** Fills the form with the saved reply. */
  async function restore(): Promise<void> {
    const [text, picture] = await Promise.all([drafts.read(owner, post.id), attachments.read(owner, post.id)]);
    if (life.ended) return;
    draft = text;
    input.value = text.value?.body ?? "";
    showPhoto(picture);
  }

  /** Saves run one after the other. One that a newer text has overtaken is skipped. */
  function save(): Promise<void> {
    // The text is taken now, not when its turn comes in the chain. If "a" is being saved while
    // "ab" and "abc" are typed, "ab" is skipped and "abc" is saved next.
    const value = { body: input.value, revision: makeRevision() };
    const saving = saves(async () => {
      if (saving !== newestSave) return;
      if (!draft) throw new Error("Черновик ответа ещё не открыт");
      // The token is read when the turn comes, because the save before has replaced it. One taken
      // at typing time would be refused as a change from another window.
      const { token, epoch } = draft;
      try {
        draft = await drafts.save(owner, post.id, value, token, epoch);
      } catch (error) {
        // Without room on the device the text stays in memory under the old token, so `send` can
        // still pass it on. The error goes on, so that the failure is shown.
        if (isOutOfRoom(error)) draft = { token, epoch, value, isLoose: true };
        throw error;
      }
    });
    newestSave = saving;
    return saving;
  }

  function edited(): void {
    refresh();
    tellStatus("Сохраняем ответ…");
    const saving = followSaving(root, save());
    const tellNewest = (text: string) => {
      // An overtaken save keeps quiet, and so does one that ends during an action, whose own
      // message would be overwritten.
      if (saving === newestSave && !isBusy) tellStatus(text);
    };
    saving.then(
      () => tellNewest("Ответ сохранён на устройстве"),
      (error: unknown) => tellNewest(messageOf(error)),
    );
  }

  /** Runs one action at a time, and shows its result or its failure. */
  async function run(work: () => Promise<string>, failure: string): Promise<void> {
    if (isBusy || !draft || life.ended) return;
    isBusy = true;
    refresh();
    try {
      tellStatus(await work());
    } catch (error) {
      // After the form has left the screen its status line is out of sight, so the failure goes to
      // `notice`.
      (life.ended ? notice : tellStatus)(messageOf(error, failure));
    } finally {
      isBusy = false;
      refresh();
    }
  }

  const attach = (file: File) =>
    run(async () => {
      await checkPicture(file);
      // A text save that failed stops the attaching here, and its message is shown. Sending is
      // more lenient.
      await newestSave;
      if (!draft || !photo) throw new Error("Черновик ответа ещё не открыт");
      showPhoto(await attachments.save(owner, post.id, file, photo.token, draft.epoch));
      return "Фото сохранено на устройстве. Нажмите стрелку для отправки";
    }, "Фото пока не сохранено");

  const detach = () =>
    run(async () => {
      if (draft && photo?.revision) await attachments.clear(owner, post.id, photo.revision, draft.epoch);
      // Clearing gave the record a new token. Without reading it back, the next photo would be
      // saved with the old one and refused.
      showPhoto(await attachments.read(owner, post.id));
      return "Фото убрано. Текст сохранён";
    }, "Фото пока не убрано");

  const send = () =>
    run(async () => {
      // A failed save doesn't stop the sending yet. The next line tries again if the field differs
      // from the draft; a text kept in memory for lack of room equals it and goes on unsaved.
      await newestSave.catch(unheard);
      if (input.value !== (draft?.value?.body ?? "")) await save();
      if (!draft || !photo) throw new Error("Черновик ответа ещё не открыт");
      const receipt = await sender.send({ post, record: draft, attachmentRecord: photo });
      onQueued(receipt);
      // The reply is in the queue now. Dropping the draft before restoring keeps the same reply
      // from being sent again if the restore fails.
      draft = null;
      // when this fails, the form stays disabled
      await restore().catch(unheard);
      if (receipt.isSent) return "Ответ отправлен";
      // The reply is queued in both cases; the first text tells that its draft may still be on the
      // device.
      return receipt.cleanupPending
        ? "Ответ в очереди. Очистка черновика пока не подтверждена"
        : "Ответ в очереди отправки";
    }, "Ответ пока не отправлен. Черновик сохранён");

  function showEmojis(isOpen: boolean): void {
    emojiPanel.hidden = !isOpen;
    emojiButton.ariaExpanded = String(isOpen);
  }

  function addEmoji(emoji: string): void {
    // `refresh` doesn't disable the emoji buttons in the panel, so the state of the input decides.
    if (input.disabled) return;
    const [start, end] = [input.selectionStart ?? input.value.length, input.selectionEnd ?? input.value.length];
    // `maxlength` doesn't limit text set by code. Lengths count UTF-16 units, and 😍 has two: with
    // 3499 in the field it is refused, but with one of them selected the result is 3500 and fits.
    if (input.value.length - (end - start) + emoji.length > longestReply) {
      tellStatus(`Ответ не может быть длиннее ${longestReply} символов`);
      return;
    }
    input.setRangeText(emoji, start, end, "end");
    // `setRangeText` fires no input event, so the save has to be started by hand.
    edited();
    showEmojis(false);
    input.focus();
  }

  input.oninput = edited;
  emojiButton.onclick = () => showEmojis(emojiPanel.hidden === true);
  emojiPanel.onclick = ({ target }) => {
    // A press between the buttons of the panel has no emoji and is ignored.
    const { emoji } = (target as HTMLElement).dataset;
    if (emoji) addEmoji(emoji);
  };
  photoButton.onclick = () => chooser.click();
  onFileChosen(chooser, attach);
  removeButton.onclick = detach;
  root.onsubmit = (event) => {
    // Otherwise the browser would submit the form itself and leave the page.
    event.preventDefault();
    if (!isEmpty()) void send();
  };

  refresh();
  restore().then(
    () => {
      if (life.ended) return;
      refresh();
      // The empty text matters too: it clears the line when there was nothing to restore.
      tellStatus(draft?.value?.body || photo?.file ? "Черновик ответа восстановлен" : "");
    },
    (error: unknown) => tellStatus(messageOf(error)),
  );
  return root;
}
