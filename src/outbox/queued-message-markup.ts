import { mebibytes } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { isStickerName } from "../kit/sticker-name";
import { unnamedAttachment, voiceMessage } from "../model/attachment-names";
import { waitingText } from "./large-attachment-progress";
import type { QueuedMessageRow } from "./message-queue-view";
import { localShape } from "./photo-shape";

/** The markup of a waiting message in its bubble. */

type Status = QueuedMessageRow["queueStatus"];

export const savedFile = "Сохранённое вложение";

const statusTexts: Record<Status, string> = {
  storing: "Сохраняем на устройстве",
  pending: waitingText,
  cancel_requested: "Отмена ожидает связи",
  cancelled: "Отменено",
  sent: "Отправлено · сохраняем историю",
};

const retryTexts: Partial<Record<Status, string>> = {
  pending: "Повторить отправку",
  cancel_requested: "Повторить отмену",
  sent: "Проверить отправку",
};

type Controlled = Pick<QueuedMessageRow, "id"> & Partial<QueuedMessageRow>;

const largeFile = ({ media_name: name, media_mime: mime = "", fileBytes = 0 }: Controlled): Markup =>
  html`<small data-icon="${mime.startsWith("video/") ? "video" : "file"}"><span dir="auto">${name || unnamedAttachment} <span>· ${mebibytes(fileBytes)}</span></span></small>`;

/** The line with state and buttons. `uploadLabel` tells how far the large file of this message is. */
export function queuedMessageControls(row: Controlled, uploadLabel: string | null = null): Markup {
  const { id, queueStatus: status = "pending", largeAttachment: isLarge } = row;
  const isWaiting = status === "storing" || status === "pending";
  const text = (isWaiting && uploadLabel) || statusTexts[status];
  const mark = isLarge
    ? html` data-large-upload-id="${id}"`
    : isWaiting && html` data-message-waiting="1" aria-label="${statusTexts[status]}"`;
  const retry = retryTexts[status];
  const canCancel = status === "pending" || status === "sent";
  // the message itself has been read aloud; how it travels would follow three times, and a large file each percent
  const isQuiet = isWaiting || status === "sent";
  return html`${isLarge && largeFile(row)}<span role="status"${isQuiet && html` aria-live="off"`}${mark}>${text}</span>${
    retry && html`<button type="button" data-queue-retry aria-label="${retry}">${retry}</button>`
  }${canCancel && html`<button type="button" data-queue-cancel="${id}" aria-describedby="text-${id}">Отменить отправку</button>`}`;
}

/** A recording or a film; null for other files. To those who hear the message a player doesn't say what it plays. */
export function playerHtml(
  { media_mime: mime = "", media_name: name = "" }: Pick<Controlled, "media_mime" | "media_name">,
  source: string,
): Markup | null {
  const words = (text: string) => html`<span class="unseen">${text}</span>`;
  if (mime.startsWith("audio/"))
    return html`${words(name.startsWith(voiceMessage) ? voiceMessage : `Аудио ${name}`)}<audio controls controlslist="nodownload noplaybackrate" preload="metadata" src="${source}"></audio>`;
  if (mime.startsWith("video/"))
    return html`${words("Видео")}<video controls playsinline preload="metadata" src="${source}"></video>`;
  return null;
}

function shownFile(row: Partial<QueuedMessageRow>): Markup {
  const { localUrl, media_mime: mime = "", media_name: name } = row;
  const player = playerHtml(row, localUrl ?? "");
  if (player) return player;
  if (mime.startsWith("image/"))
    return html`<img src="${localUrl}"${localShape(localUrl ?? "")} loading="lazy" alt="${isStickerName(name) ? "Стикер" : "Фото в очереди"}" data-name="${name}">`;
  return html`<a href="${localUrl}" download="${name || unnamedAttachment}">${savedFile}</a>`;
}

const isPlayed = ({ media_mime: mime = "" }: Partial<QueuedMessageRow>): boolean => /^(audio|video|image)\//.test(mime);

/** The attachment, shown from this device. Of a large one that can't be shown only the name stands below the text. */
export const queuedMediaHtml = (row: Partial<QueuedMessageRow>): Markup | null =>
  row.largeAttachment && !isPlayed(row)
    ? null
    : html`<div class="message-media${isStickerName(row.media_name) && html` sticker`}">${shownFile(row)}</div>`;
