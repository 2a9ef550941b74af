import { html, type Markup } from "../kit/html";
import { isStickerName } from "../kit/sticker-name";
import type { QueuedMessageRow } from "./message-queue-view";

/** What a bubble shows of a message that waits on this device. */

type Status = QueuedMessageRow["queueStatus"];

const statusTexts: Record<Status, string> = {
  storing: "Ожидает отправки",
  pending: "Ожидает отправки",
  cancel_requested: "Отмена ожидает связи",
  cancelled: "Отменено",
  sent: "Отправлено · сохраняем историю",
};

const retryTexts: Partial<Record<Status, string>> = {
  pending: "Повторить отправку",
  cancel_requested: "Повторить отмену",
  sent: "Проверить отправку",
};

export function queuedMessageControls({
  id,
  queueStatus: status = "pending",
}: Pick<QueuedMessageRow, "id"> & Partial<Pick<QueuedMessageRow, "queueStatus">>): Markup {
  const isWaiting = status === "storing" || status === "pending";
  const waiting = isWaiting && html` data-message-waiting="1" aria-label="${statusTexts.pending}"`;
  const retry = retryTexts[status];
  const canCancel = status === "pending" || status === "sent";
  return html`<span role="status"${waiting}>${statusTexts[status]}</span>${
    retry && html`<button type="button" data-queue-retry aria-label="${retry}">${retry}</button>`
  }${canCancel && html`<button type="button" data-queue-cancel="${id}">Отменить отправку</button>`}`;
}

function player({ localUrl, media_mime: mime = "", media_name: name }: Partial<QueuedMessageRow>): Markup {
  if (mime.startsWith("audio/"))
    return html`<audio controls controlslist="nodownload noplaybackrate" preload="metadata" src="${localUrl}"></audio>`;
  if (mime.startsWith("video/")) return html`<video controls playsinline preload="metadata" src="${localUrl}"></video>`;
  if (mime.startsWith("image/")) return html`<img src="${localUrl}" loading="lazy" alt="Фото в очереди">`;
  return html`<a href="${localUrl}" download="${name || "Вложение"}">Сохранённое вложение</a>`;
}

/** The attachment, played from this device. */
export const queuedMediaHtml = (row: Partial<QueuedMessageRow>): Markup =>
  html`<div class="message-media${isStickerName(row.media_name) && html` sticker`}">${player(row)}</div>`;
