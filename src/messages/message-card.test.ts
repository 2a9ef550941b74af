/*
 * Checks how text is broken into card lines and how high the finished picture becomes. The
 * wrapping is tested with plain string length in place of font widths, the card by decoding the
 * real PNG, so a working canvas is needed. Test photos are drawn as data URLs, and photos that
 * can't be loaded must reject the whole card with a text for the user.
 */
import { expect, test } from "vitest";
import { chatMessage } from "../chats/chat-testing";
import type { ChatMessage } from "../model/chat-records";
import { drawMessageCard, wrapText } from "./message-card";

test.each([
  ["one two three", ["one two", "three"]],
  ["one\n\ntwo", ["one", "", "two"]],
  ["", [""]],
  ["abcdefghijklm n", ["abcdefgh", "ijklm n"]],
  ["ab abcdefghijk", ["ab", "abcdefgh", "ijk"]],
  ["one two      ", ["one two", ""]],
  // a family and a flag are one sign each, however long they are
  ["👩‍👧👩‍👧🇷🇺", ["👩‍👧", "👩‍👧", "🇷🇺"]],
])("%j in lines of eight signs", (text, lines) => {
  // Length counts UTF-16 units: the family takes 5 and the flag 4, so no two of them fit into 8
  // and each gets a line.
  expect(wrapText(text, (line) => line.length <= 8)).toEqual(lines);
});

const message = (more: Partial<ChatMessage>) => chatMessage({ sender: "u2", name: "Анна", ...more });

async function photo(width: number, height: number): Promise<string> {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d")?.fillRect(0, 0, width, height);
  return canvas.toDataURL("image/png");
}

const card = async (more: Partial<ChatMessage>, url = "") => {
  const picture = await drawMessageCard(message(more), { owner: "u1", url, author: "Анна" });
  expect(picture.type).toBe("image/png");
  const { width, height } = await createImageBitmap(picture);
  return [width, height];
};

test("a message as a picture is as high as its words and its photo", async () => {
  const image = { media: "f1", media_mime: "image/png" };
  // One line of text: 170 + 31 + 65 = 266.
  expect(await card({})).toEqual([760, 266]);
  expect(await card({ body: "раз\nдва" })).toEqual([760, 297]);
  expect(await card({ media: "f1", media_mime: "application/pdf" })).toEqual([760, 326]);
  expect(await card(image, await photo(340, 170))).toEqual([760, 266 + 360]);
  // At full width this photo would be 680 * 400 / 40 = 6800 high, so the limit of 900 applies,
  // plus a gap of 20.
  expect(await card(image, await photo(40, 400))).toEqual([760, 266 + 920]);
});

test.each([
  ["gone", "/no-such-file.png", "Вложение уже недоступно"],
  ["broken", "data:image/png;base64,AAAA", "Не удалось прочитать фотографию"],
])("the photo is %s", async (_, url, text) => {
  await expect(card({ media: "f1", media_mime: "image/png" }, url)).rejects.toThrow(text);
});
