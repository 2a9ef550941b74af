/*
 * Turns the records made by readStorage and readFolders into markup, without touching the page or
 * the server. The buttons carry no handlers: in storage.ts one click listener on the document
 * looks at a button's dataset, so data-delete-file runs the action deleteFile with the id held in
 * the attribute. A new attribute name here therefore needs the same name there. The data-file and
 * data-folder attributes on the cards are also the keys by which the lists there match cards to
 * records.
 */
import { html, type Markup } from "../kit/html";
import {
  type HighlightFolder,
  type HighlightItem,
  type StorageSummary,
  type StoredFile,
  sizeOf,
} from "./storage-records";

/** The markup of the storage page: the summary, the files and the folders. */

const addressOf = (file: string) => `/api/files/${encodeURIComponent(file)}`;

/**
 * The bar's value is capped at the limit, while the heading keeps the real size: 3 MiB used of 2
 * MiB fills the bar and still reads "3 МиБ из 2 МиБ". Both warning and percent come from the reply
 * and are not worked out here.
 */
export const summaryCard = ({ used, limit, placement, warning, percent }: StorageSummary): Markup =>
  html`<h2>${sizeOf(used)} из ${sizeOf(limit)}</h2><progress max="${limit}" value="${Math.min(used, limit)}" aria-label="Занято"></progress>
    ${warning > 0 && html`<p class="form-error error" role="alert">Заполнено ${percent}%. ${warning === 100 ? "Новые вложения сверх квоты остановлены." : "Пора освободить место."}</p>`}
    <p class="hint">Бесплатно 2 ГБ на весь аккаунт. Расширение будет общим для всех разделов.</p>
    <p class="hint">Файлы оплаченных размещений: ${sizeOf(placement)}. После окончания размещения — 14 дней на восстановление.</p>
    <p class="hint">Покупка расширений пока недоступна: приём платежей ещё не подключён.</p>`;

/**
 * Use elsewhere is tested first, so a file that is both referenced and leaving is described as
 * protected.
 */
function fileNote({ referenced, isLeaving }: StoredFile): string {
  if (referenced) return "Используется в других разделах — защищён от удаления.";
  return isLeaving ? "Удаление ожидает повторной попытки." : "Можно удалить с сервера.";
}

export function fileCard(file: StoredFile): Markup {
  const { id, mime, bytes, archived, highlighted, sponsor, referenced, isLeaving } = file;
  // The first match wins: a file that is both archived and sponsored is tagged only "Личный
  // архив".
  const tag =
    (archived && "Личный архив") || (highlighted && "Актуальное") || (sponsor && "Оплаченное размещение") || null;
  // Every card repeats the same button words, so each control points to the card's heading to tell
  // a screen reader which file it acts on.
  const about = html`aria-describedby="file-${id}"`;
  // A leaving file loses the open and archive controls but keeps the delete button, so deletion
  // can be asked for again.
  return html`<article class="file" data-file="${id}"><b id="file-${id}">${mime} · ${sizeOf(bytes)}</b>${tag && html`<small>${tag}</small>`}
    <div class="text-actions">${
      !isLeaving &&
      html`<a class="text-button" href="${addressOf(id)}" target="_blank" rel="noopener" ${about}>Открыть</a><button class="text-button" type="button" data-archive-file="${id}" ${about}>Оставить в личном архиве</button>`
    }<button class="text-button danger" type="button" data-delete-file="${id}" ${about}${referenced && html` disabled title="Файл используется: сначала уберите ссылки на него"`}>Удалить файл</button></div>
    <p class="hint">${fileNote(file)}</p></article>`;
}

const isVideo = ({ mime }: HighlightItem) => mime.startsWith("video/");

/**
 * An item without media is text alone. With media, anything whose type doesn't start with
 * "video/", an empty type included, is drawn as an image. Both forms keep the item's id on the
 * paragraph, because the remove button is described by it.
 */
function material(item: HighlightItem): Markup {
  const { id, body, media } = item;
  if (!media) return html`<p id="item-${id}" class="words" dir="auto">${body}</p>`;
  const source = addressOf(media);
  return html`<p id="item-${id}" dir="auto">${body}</p>${
    isVideo(item)
      ? html`<video src="${source}" controls playsinline preload="metadata"></video>`
      : html`<img src="${source}" loading="lazy" alt="Материал">`
  }`;
}

const itemCard = (item: HighlightItem, isOwn: boolean): Markup =>
  html`<div>${material(item)}${isOwn && html`<button class="text-button" type="button" data-remove-item="${item.id}" aria-describedby="item-${item.id}">Убрать из папки</button>`}</div>`;

/** `isOwn`: the reader may change the folder. */
export const folderCard =
  (isOwn: boolean) =>
  ({ id, title, isPublic, owner, items }: HighlightFolder): Markup => {
    const about = html`aria-describedby="folder-${id}"`;
    // The owner parameter makes the storage page show that account's folders without the controls
    // to change them.
    const link = html`<a class="text-button" href="/storage.html?owner=${encodeURIComponent(owner)}">Ссылка на публичные папки</a>`;
    // The first button names what a click will do, not the present state: a public folder offers
    // "Сделать личной".
    const actions = html`<div class="text-actions"><button class="text-button" type="button" data-turn-folder="${id}" ${about}>${isPublic ? "Сделать личной" : "Открыть для всех"}</button>${isPublic && link}<button class="text-button danger" type="button" data-delete-folder="${id}" ${about}>Удалить папку</button></div>`;
    return html`<article class="card folder" data-folder="${id}"><h3 id="folder-${id}" dir="auto">${title}</h3><p class="hint">${isPublic ? "Для всех участников" : "Только мне"}</p>
      ${isOwn && actions}
      ${items.length > 0 ? html`<div class="kept">${items.map((item) => itemCard(item, isOwn))}</div>` : html`<p class="hint">Папка пуста</p>`}</article>`;
  };
