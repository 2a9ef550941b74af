import { elementOf, fill, html, type Markup } from "../kit/html";
import { isStickerName } from "../kit/sticker-name";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage } from "../model/chat-records";
import { localShape, photoShape } from "../outbox/photo-shape";
import { playerHtml, savedFile } from "../outbox/queued-message-markup";
import { fileViewerPage } from "./message-download-route";

/** The attachment of a message: played in place or opened in the file viewer, and saved to the device. */

export function mediaUrl(message: Pick<ChatMessage, "id">, { scope, target }: ChatAddress): string {
  return `/api/chat-file?${new URLSearchParams({ scope, target, message: message.id })}`;
}

type Attached = Pick<ChatMessage, "media" | "media_mime" | "media_name" | "media_width" | "media_height" | "deleted">;

const fileLabel = (name = ""): Markup =>
  html`<span class="glyph">▤ </span><span>Открыть документ / файл${name && html`<small dir="auto"> ${name}</small>`}</span>`;

function shownFile(message: Attached, url: string, source: string): { kind: string; content: Markup } {
  const { media_mime: mime = "", media_name: name, media_width: width, media_height: height } = message;
  const player = playerHtml(message, source);
  if (player) return { kind: mime.startsWith("audio/") ? "аудио" : "видео", content: player };
  const link = (content: Markup) =>
    html`<a href="${fileViewerPage(url)}" target="_blank" rel="noopener noreferrer">${content}</a>`;
  if (mime.startsWith("image/")) {
    const shape = source === url ? photoShape(width, height) : localShape(source);
    const words = isStickerName(name) ? "Стикер" : "Фото в сообщении";
    return { kind: "фото", content: link(html`<img src="${source}"${shape} loading="lazy" alt="${words}">`) };
  }
  return { kind: "файл", content: link(fileLabel(name)) };
}

/** `source` is the object URL when the page already has the file. */
export function mediaHtml(message: Attached, url: string, source = url): Markup | null {
  if (!message.media || message.deleted) return null;
  const { kind, content } = shownFile(message, url, source);
  return html`<div class="message-media${isStickerName(message.media_name) && html` sticker`}">${content}<a class="media-download" aria-live="off" href="${url}&download=1">↓ Сохранить ${kind} на устройство</a></div>`;
}

/** Replaces a photo that doesn't load, or that this browser can't show, by a link like that of any other file. */
export function offerUnseenPhoto({ target }: Event): void {
  if (!(target instanceof HTMLImageElement)) return;
  const link = target.closest(".message-media > a");
  if (link) fill(link, fileLabel());
  // a photo that is still waiting on this device has no link yet
  else if (target.matches(".message-media > img"))
    target.replaceWith(elementOf(html`<a href="${target.src}" download="${target.dataset.name}">${savedFile}</a>`));
}
