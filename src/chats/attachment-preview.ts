/*
 * Builds the strip of up to four parts over the message field: the file card, a retry button, and
 * recovery rows for an unfinished voice or video recording. drawAttachment collects the parts that
 * the thread and its attachment call for, then hands them to patchList. Buttons carry only a
 * data-act name; no handler is bound here.
 */
import { elementOf, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { ComposerAttachment } from "./composer-attachment";
import type { OpenThread } from "./open-thread";

/** What stands over the message field: the file that goes with the message, and what can be done about files here. */

export const megabytes = (bytes: number): string => `${(bytes / 1024 / 1024).toFixed(1)} МБ`;

/**
 * The MIME prefix picks the element, so a file with an empty type or "application/octet-stream"
 * falls through to the plain file icon.
 */
function look({ file: { type }, url }: ComposerAttachment): Markup {
  if (type.startsWith("image/")) return html`<img src="${url}" alt="Выбранное фото">`;
  if (type.startsWith("video/"))
    return html`<video controls playsinline preload="metadata" controlslist="nodownload noplaybackrate nofullscreen noremoteplayback" disablepictureinpicture src="${url}" aria-label="Посмотреть перед отправкой"></video>`;
  if (type.startsWith("audio/"))
    return html`<audio controls controlslist="nodownload noplaybackrate" preload="metadata" src="${url}" aria-label="Прослушать перед отправкой"></audio>`;
  return html`<span data-icon="file">▻</span>`;
}

/** A photo of a kind that this browser can't show. */
export function showUnseen({ target }: Event): void {
  // Events from other elements, such as a video, change nothing.
  if (target instanceof HTMLImageElement) target.replaceWith(elementOf(html`<span data-icon="photo">▻</span>`));
}

/**
 * The size has one decimal: 1572864 bytes read "1.5 МБ", while 10 KB read "0.0 МБ".
 */
const card = (attachment: ComposerAttachment): Markup =>
  html`<div data-part="file">${look(attachment)}<b dir="auto">${attachment.file.name}</b><small>${megabytes(attachment.file.size)} · ещё не отправлено</small><button id="removeAttachment" type="button" data-act="remove" aria-label="Убрать вложение">×</button></div>`;

const retry = html`<div class="recovery" data-part="retry"><button type="button" data-act="retry" data-icon="refresh">Повторить сохранение записи</button></div>`;

const voice = html`<div class="recovery" data-part="voice"><button type="button" data-act="restoreVoice" data-icon="mic">Восстановить незавершённое голосовое</button><button class="icon-only" type="button" data-act="dropVoice" data-icon="trash">Удалить запись</button></div>`;

/**
 * An unavailable recording can only be dropped: its first button is disabled and merely says so.
 */
const video = ({ unavailable }: { unavailable: boolean }): Markup =>
  html`<div class="recovery" data-part="video">${
    unavailable
      ? html`<button type="button" disabled data-icon="video">Видеозапись недоступна в хранилище</button><button class="icon-only" type="button" data-act="dropVideo" data-icon="trash">Убрать недоступную резервную запись</button>`
      : html`<button type="button" data-act="restoreVideo" data-icon="video">Восстановить сохранённую часть видео</button>`
  }</div>`;

/** What is drawn already stays as it is: a video goes on playing. */
export function drawAttachment({ part, recovered }: OpenThread, attachment: ComposerAttachment | null): void {
  const parts: { name: string; markup: Markup }[] = [];
  if (attachment) parts.push({ name: "file", markup: card(attachment) });
  // The card stays beside the retry button; while storage is still "saving", the card stands
  // alone.
  if (attachment?.storage === "failed") parts.push({ name: "retry", markup: retry });
  if (recovered.voice) parts.push({ name: "voice", markup: voice });
  if (recovered.video) parts.push({ name: "video", markup: video(recovered.video) });
  const box = part("attachmentPreview");
  // Parts are matched by name, so each markup above must carry a data-part equal to the name it is
  // pushed under.
  patchList(
    box,
    parts,
    "data-part",
    ({ name }) => name,
    ({ markup }) => markup,
  );
  // until the device has the file, no update may load the page anew
  box.ariaBusy = attachment && attachment.storage !== "saved" ? "true" : null;
}
