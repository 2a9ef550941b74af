/*
 * Checks that a message with an attachment tells a screen reader what it holds, both when
 * delivered and when still queued. The markup is reduced to its spoken words, which must contain
 * those of the table's row.
 */
import { expect, test } from "vitest";
import { elementOf, html } from "../kit/html";
import { queuedMediaHtml } from "../outbox/queued-message-markup";
import { mediaHtml } from "./message-media";

/** What is read aloud of a new message: its words and the names of its pictures. */
function heard(message: HTMLElement): string {
  // Otherwise the words of the save link would count as spoken too.
  for (const quiet of message.querySelectorAll("[aria-live=off]")) quiet.remove();
  for (const image of message.querySelectorAll("img")) image.replaceWith(image.alt);
  return message.textContent;
}

test.each([
  ["audio/webm", "Голосовое сообщение.webm", "Голосовое сообщение"],
  ["audio/mpeg", "Катюша.mp3", "Аудио Катюша.mp3"],
  ["video/mp4", "Волны.mp4", "Видео"],
  ["image/png", "quilba-sticker-1.png", "Стикер"],
  ["image/jpeg", "Ладога.jpg", "Фото в "],
  ["application/pdf", "Смета.pdf", "▤ Открыть документ / файл Смета.pdf"],
])("a message with %s says what it is", (media_mime, media_name, words) => {
  const file = { media: "a", media_mime, media_name, deleted: false };
  expect(heard(elementOf(html`<div>${mediaHtml(file, "/file")}</div>`))).toContain(words);
  // Only the media rows are tried as queued messages; the PDF row is not.
  if (!media_mime.startsWith("application"))
    expect(heard(elementOf(html`<div>${queuedMediaHtml({ ...file, localUrl: "/file" })}</div>`))).toContain(words);
});
