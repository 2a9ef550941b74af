import { mebibytes } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { isStickerName } from "../kit/sticker-name";
import { unnamedAttachment } from "../model/attachment-names";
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

function player({ localUrl, media_mime: mime = "", media_name: name }: Partial<QueuedMessageRow>): Markup {
  if (mime.startsWith("audio/"))
    return html`<audio controls controlslist="nodownload noplaybackrate" preload="metadata" src="${localUrl}"></audio>`;
  if (mime.startsWith("video/")) return html`<video controls playsinline preload="metadata" src="${localUrl}"></video>`;
  if (mime.startsWith("image/"))
    return html`<img src="${localUrl}"${localShape(localUrl ?? "")} loading="lazy" alt="Фото в очереди" data-name="${name}">`;
  return html`<a href="${localUrl}" download="${name || unnamedAttachment}">${savedFile}</a>`;
}

const isPlayed = ({ media_mime: mime = "" }: Partial<QueuedMessageRow>): boolean => /^(audio|video|image)\//.test(mime);

/** The attachment, shown from this device. Of a large one that can't be shown only the name stands below the text. */
export const queuedMediaHtml = (row: Partial<QueuedMessageRow>): Markup | null =>
  row.largeAttachment && !isPlayed(row)
    ? null
    : html`<div class="message-media${isStickerName(row.media_name) && html` sticker`}">${player(row)}</div>`;
