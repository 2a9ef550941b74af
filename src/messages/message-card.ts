/*
 * Turns one message into a PNG of fixed width whose height follows from its content. The photo is
 * loaded and the text wrapped first, because both decide the height; only then is the canvas sized
 * and painted from top to bottom. An attachment that isn't an image gets a labelled box instead. A
 * photo that can't be read fails the whole card, so no picture appears without it.
 */
import { date } from "../kit/formats";
import { signsOf } from "../kit/signs";
import { readMessageFile } from "../media/message-file";
import type { ChatMessage } from "../model/chat-records";

/** Draws a message as a picture: a card with its author, time, photo and text. */

const width = 760;
const margin = 40;
const textWidth = width - 2 * margin;
const lineHeight = 31;
const highestPhoto = 900;
const photoGap = 20;
const boxHeight = 60;
const textFont = "22px Arial";

/** Breaks a text into lines between words; a word that is wider than a line breaks where it must. */
export function wrapText(text: string, fits: (line: string) => boolean): string[] {
  const lines: string[] = [];
  for (const paragraph of text.split("\n")) {
    let line = "";
    // Runs of spaces and runs of other characters alternate, so the spaces inside a line are kept
    // as typed.
    for (const run of paragraph.match(/\s+|\S+/g) ?? []) {
      if (fits(line + run)) {
        line += run;
        continue;
      }
      // A line of nothing but indentation isn't pushed; the long word continues behind it.
      if (line.trim()) {
        lines.push(line.trimEnd());
        line = "";
      }
      // Spaces at a break are dropped. With room for 8, "ab abcdefghijk" gives "ab", "abcdefgh"
      // and "ijk".
      for (const sign of signsOf(run.trimStart())) {
        // An empty line takes its sign even if that is too wide, so each sign is placed and none
        // is lost.
        if (line && !fits(line + sign)) {
          lines.push(line);
          line = "";
        }
        line += sign;
      }
    }
    // Pushed even when empty, so blank paragraphs keep their height and an empty text still has
    // one line.
    lines.push(line);
  }
  return lines;
}

export interface MessageCardOptions {
  /** The account that reads the photo. */
  owner: string;
  /** Where the attachment is. */
  url: string;
  author: string;
}

async function readPhoto(owner: string, url: string): Promise<ImageBitmap> {
  const file = await readMessageFile(url, { owner, unavailable: "Вложение уже недоступно" });
  // A missing file becomes an empty blob, which can't be decoded and so ends in the same error as
  // a damaged one.
  return createImageBitmap(file ?? new Blob()).catch(() => {
    throw new Error("Не удалось прочитать фотографию");
  });
}

export async function drawMessageCard(
  { created, body, edited, media, media_mime: mime = "" }: ChatMessage,
  { owner, url, author }: MessageCardOptions,
): Promise<Blob> {
  const photo = media && /^image\//i.test(mime) ? await readPhoto(owner, url) : null;
  const hasBox = Boolean(media) && !photo;
  const canvas = document.createElement("canvas");
  const pen = canvas.getContext("2d");
  if (!pen) throw new Error("Не удалось создать картинку");
  // Measuring needs the font in which the text is painted later. Setting the canvas size below
  // resets the context, which is why writeLine sets the font again.
  pen.font = textFont;
  const lines = wrapText(body, (line) => pen.measureText(line).width <= textWidth);
  // Photos are scaled to the text width, small ones enlarged: 340 by 170 becomes 680 by 340. The
  // height stops at 900.
  const photoHeight = photo ? Math.min(highestPhoto, (textWidth * photo.height) / photo.width) : 0;
  canvas.width = width;
  const attachmentHeight = photo ? photoHeight + photoGap : hasBox ? boxHeight : 0;
  canvas.height = 170 + lineHeight * lines.length + attachmentHeight + 65;

  const paint = (colour: string, x: number, y: number, wide: number, high: number) => {
    pen.fillStyle = colour;
    pen.fillRect(x, y, wide, high);
  };
  const writeLine = (text: string, font: string, colour: string, x: number, y: number, most?: number) => {
    pen.font = font;
    pen.fillStyle = colour;
    pen.fillText(text, x, y, most);
  };

  paint("#edf5f0", 0, 0, width, canvas.height);
  paint("#fff", 20, 20, width - 40, canvas.height - 40);
  writeLine("QUILBA · сохранённое сообщение", "bold 20px Arial", "#176a4d", margin, 59);
  writeLine(author, "bold 23px Arial", "#202c26", margin, 101, textWidth);
  writeLine(`${date(created)}${edited ? " · изменено" : ""}`, "16px Arial", "#6b7c72", margin, 130);
  let y = 169;
  if (photo) {
    // Both limits hold and the proportions stay: a photo of 40 by 400 gets min(17, 2.25) and is
    // painted 90 by 900.
    const scale = Math.min(textWidth / photo.width, photoHeight / photo.height);
    pen.drawImage(photo, margin, y, photo.width * scale, photo.height * scale);
    // Frees the decoded pixels. A closed bitmap has no size any more, so its measures must be read
    // before this.
    photo.close();
  }
  if (hasBox) {
    paint("#e1eee7", margin, y, textWidth, 45);
    const kind = /^video\//i.test(mime) ? "Видео-вложение" : "Вложение";
    writeLine(`${kind} · скачивается отдельным файлом`, "18px Arial", "#426550", margin + 12, y + 28);
  }
  y += attachmentHeight;
  for (const [index, line] of lines.entries())
    writeLine(line, textFont, "#202c26", margin, y + 22 + index * lineHeight);
  const note = "Копия сообщения. Оригинал мог быть изменён или удалён.";
  writeLine(note, "14px Arial", "#7c8981", margin, canvas.height - 40);

  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
  if (!picture) throw new Error("Не удалось создать картинку");
  return picture;
}
