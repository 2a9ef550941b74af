/*
 * Turns the state of the chosen file and of recovered recordings into markup for the
 * `attachmentPreview` part. `drawAttachment` gathers named parts in a fixed order and hands them
 * to `patchList`, with the name as key and `data-part` as the attribute. Every builder therefore
 * writes the same name into `data-part` as the one it is listed under, and the two must change
 * together. Buttons carry only `data-act` or `data-offline-storage`; no clicks are handled here.
 */
import type { OpenThread } from "../chats/open-thread";
import { decimal } from "../kit/formats";
import { elementOf, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { fileChanged } from "../store/kept-file";
import type { ComposerAttachment } from "./composer-attachment";
import type { RecordingCopies } from "./recovered-recordings";

/** Draws the area above the message field: the attached file, and buttons to retry or restore files. */

export const megabytes = (bytes: number): string => `${decimal(bytes / 1024 / 1024)} МБ`;

/**
 * Looks only at the part before the slash: `image/png` gives `photo`, while `application/pdf` and
 * an empty type both give `file`.
 */
export function fileIcon(type: string): string {
  if (type.startsWith("image/")) return "photo";
  if (type.startsWith("video/")) return "video";
  return type.startsWith("audio/") ? "mic" : "file";
}

function look({ file: { type }, url }: ComposerAttachment): Markup {
  // Without an address there is nothing to play or show, so even a video gets just its icon.
  if (!url) return html`<span data-icon="${fileIcon(type)}">▻</span>`;
  if (type.startsWith("image/")) return html`<img src="${url}" alt="Выбранное фото">`;
  if (type.startsWith("video/"))
    return html`<video controls playsinline preload="metadata" controlslist="nodownload noplaybackrate nofullscreen noremoteplayback" disablepictureinpicture src="${url}" aria-label="Посмотреть перед отправкой"></video>`;
  if (type.startsWith("audio/"))
    return html`<audio controls controlslist="nodownload noplaybackrate" preload="metadata" src="${url}" aria-label="Прослушать перед отправкой"></audio>`;
  // An address alone isn't enough for a preview: `application/octet-stream` ends here although it
  // may have one.
  return html`<span data-icon="file">▻</span>`;
}

/** Replaces a photo that this browser can't show with an icon. */
export function showUnseen({ target }: Event): void {
  // The check leaves other elements alone, so a video or audio player whose event arrives here
  // stays in place.
  if (target instanceof HTMLImageElement) target.replaceWith(elementOf(html`<span data-icon="photo">▻</span>`));
}

const card = (attachment: ComposerAttachment): Markup =>
  html`<div data-part="file">${look(attachment)}<b dir="auto">${attachment.file.name}</b><small>${megabytes(attachment.file.size)} · ещё не отправлено</small><button id="removeAttachment" type="button" data-act="remove" aria-label="Убрать вложение">×</button></div>`;

const storageSettings = html`<button type="button" data-offline-storage>Память и офлайн</button>`;

/**
 * The settings button comes only together with a reason; a failure without one offers just the
 * retry.
 */
const retry = ({ reason }: { reason?: string }): Markup =>
  html`<div class="recovery" data-part="retry">${reason && html`<span>${reason}</span>`}<button type="button" data-act="retry" data-icon="refresh">Повторить сохранение записи</button>${reason && storageSettings}</div>`;

const storing = ({ size }: { size: number }, bytes: number): Markup => {
  // Rounded down, so 100 appears only once all bytes are counted: 999 of 1000 bytes still give 99.
  const percent = Math.floor((bytes / size) * 100);
  return html`<div class="storing" data-part="storing"><progress max="100" value="${percent}" aria-label="Сохранение файла"></progress><small>Сохраняем файл: ${percent}%. Не закрывайте экран.</small></div>`;
};

/**
 * More room doesn't help against every refusal, so the settings button depends on `needsRoom`; the
 * button for drafts is there in both cases.
 */
const refused = ({ text, needsRoom }: { text: string; needsRoom: boolean }): Markup =>
  html`<div class="recovery" data-part="refused"><span>${text}</span><button type="button" data-act="drafts">Черновики вложений</button>${needsRoom && storageSettings}</div>`;

const changed = html`<div class="recovery" data-part="changed"><span>${fileChanged}</span></div>`;

const voice = html`<div class="recovery" data-part="voice"><button type="button" data-act="restoreVoice" data-icon="mic">Восстановить незавершённое голосовое</button><button class="icon-only" type="button" data-act="dropVoice" data-icon="trash">Удалить запись</button></div>`;

/**
 * An unavailable recording can only be dropped, so its main button is disabled and just states the
 * fact. An available one can only be restored from here.
 */
const video = ({ unavailable }: { unavailable: boolean }): Markup =>
  html`<div class="recovery" data-part="video">${
    unavailable
      ? html`<button type="button" disabled data-icon="video">Видеозапись недоступна в хранилище</button><button class="icon-only" type="button" data-act="dropVideo" data-icon="trash">Убрать недоступную резервную запись</button>`
      : html`<button type="button" data-act="restoreVideo" data-icon="video">Восстановить сохранённую часть видео</button>`
  }</div>`;

/** Draws only the parts that have changed, so that a video goes on playing. */
export function drawAttachment(
  { part }: OpenThread,
  attachment: ComposerAttachment | null,
  recovered: Readonly<RecordingCopies>,
): void {
  const parts: { name: string; markup: Markup }[] = [];
  if (attachment) parts.push({ name: "file", markup: card(attachment) });
  const storage = attachment?.storage;
  // Progress is drawn for large files only. A small file that is being saved shows just its card,
  // but still makes the box busy below.
  if (attachment?.isLarge && storage?.state === "saving")
    parts.push({ name: "storing", markup: storing(attachment.file, storage.bytes) });
  // A file has one storage state at a time, so at most one of these parts joins the card. The
  // recovered recordings below don't depend on it and can appear with no file attached.
  if (storage?.state === "failed") parts.push({ name: "retry", markup: retry(storage) });
  if (storage?.state === "refused") parts.push({ name: "refused", markup: refused(storage) });
  if (storage?.state === "changed") parts.push({ name: "changed", markup: changed });
  if (recovered.voice) parts.push({ name: "voice", markup: voice });
  if (recovered.video) parts.push({ name: "video", markup: video(recovered.video) });
  const box = part("attachmentPreview");
  patchList(
    box,
    parts,
    "data-part",
    ({ name }) => name,
    ({ markup }) => markup,
  );
  // `aria-busy` also keeps updates of the app from reloading the page before the file is saved
  box.ariaBusy = storage && storage.state !== "saved" ? "true" : null;
}
