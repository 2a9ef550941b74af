/*
 * Checks what the text export of a conversation holds, the file name it gets, and how archived
 * attachments are grouped by month and labelled by type. The export cases go through `linesOf`,
 * which asserts the fixed head and the final line break and returns the rest as lines, so the
 * tables state only what differs. Message times are built in UTC, the zone in which the export
 * writes them.
 */
import { expect, test } from "vitest";
import { chatMessage } from "../chats/chat-testing";
import type { ChatMessage } from "../model/chat-records";
import { archiveFileType, archiveGroups } from "./archive-presentation";
import { chatExportFilename, exportChatText } from "./chat-export";

const at = (hour: number) => Date.UTC(2026, 0, 5, hour);
const message = (id: string, created: number, more: Partial<ChatMessage> = {}) =>
  chatMessage({ id, created, name: "Анна", body: id, ...more });

/** The lines of an export after the two that each begins with. */
const linesOf = (messages: ChatMessage[]) => {
  const text = exportChatText({ title: "Анна", messages, complete: true });
  const head = "\uFEFFQUILBA · Анна\r\nТекстовая копия переписки. Медиафайлы не включены.\r\n";
  expect(text.startsWith(head) && text.endsWith("\r\n")).toBe(true);
  // The text ends with a line break, so the split leaves an empty string at the end, which
  // `slice(0, -1)` drops. An export without messages becomes `[""]` and then `[]`.
  return text.slice(head.length).split("\r\n").slice(0, -1);
};

test("an export holds what was said, in its order, with the names of the attachments", () => {
  // The empty name has to come out as the general word for a member. The photo is the older
  // message but is passed second, which shows that the export sorts by time.
  const photo = { name: "", body: "Фото", media: "f1", media_name: "a.jpg", media_mime: "image/jpeg" };
  expect(linesOf([message("Привет", at(10)), message("m1", at(8), photo)])).toEqual([
    "",
    "[2026-01-05T08:00:00.000Z] Участник: Фото",
    "[Вложение: a.jpg · image/jpeg]",
    "",
    "[2026-01-05T10:00:00.000Z] Анна: Привет",
  ]);
});

test.each<[string, ChatMessage[], string[]]>([
  ["nothing", [], []],
  ["a deleted message", [message("a", at(8), { deleted: 1 })], []],
  ["a second copy", [message("a", at(8)), message("a", at(8), { body: "b" })], ["08:00:00.000Z] Анна: a"]],
  ["the same moment", [message("b", at(8)), message("a", at(8))], ["Анна: a", "Анна: b"]],
  ["no time", [message("a", Number.NaN)], ["[Дата неизвестна] Анна: a"]],
  ["signs that nobody sees", [message("a", at(8), { body: "Дин\u0007ь\nдон" })], ["Анна: Динь\nдон"]],
  [
    "a file without a name",
    [message("a", at(8), { media: "f" })],
    ["Анна: a", "[Вложение: Файл · неизвестный формат]"],
  ],
])("an export with %s", (_, messages, expected) => {
  const lines = linesOf(messages).filter(Boolean);
  // Only the end of each line is compared, as long as the expected text. A line too many has no
  // expected text, so `slice(-0)` keeps it whole and the comparison fails.
  expect(lines.map((line, index) => line.slice(-(expected[index] ?? "").length))).toEqual(expected);
});

test("a part of a history is no export", () => {
  expect(() => exportChatText({ title: "Анна", messages: [], complete: false })).toThrow("Полная история не загружена");
});

// The emoji takes two UTF-16 units, so after 69 letters it would end at 71; the cut at 70 leaves
// it out whole instead of halving it.
test.each([
  ["Анна", "Анна"],
  ["***", "___"],
  [" . .", "Переписка"],
  ["a/b\\c:d\u202Egpj", "a_b_c_d_gpj"],
  ["я".repeat(100), "я".repeat(70)],
  [`${"я".repeat(69)}🙂`, "я".repeat(69)],
])("the export of the conversation %s", (name, expected) => {
  expect(chatExportFilename(name)).toBe(`QUILBA-${expected}.txt`);
});

test("an archive goes month by month, the undated last", () => {
  // The first time is 22:00 UTC on 31 December, which is already 01:00 on 1 January in Moscow, so
  // it changes its month with the zone. Both 0 and NaN count as undated.
  const rows = [Date.UTC(2025, 11, 31, 22), 0, at(1), at(2), Number.NaN].map((created) => ({ created }));
  const groups = (timeZone: string) =>
    archiveGroups(rows, { timeZone }).map((group) => [group.title, group.rows.length]);
  expect(groups("UTC")).toEqual([
    ["январь 2026 г.", 2],
    ["декабрь 2025 г.", 1],
    ["Без даты", 2],
  ]);
  expect(groups("Europe/Moscow")).toEqual([
    ["январь 2026 г.", 3],
    ["Без даты", 2],
  ]);
});

test.each([
  ["", "Смета.PDF", "PDF"],
  ["application/msword", "", "WORD"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "", "EXCEL"],
  ["", "a.zip", "ZIP"],
  ["VIDEO/MP4", "", "ВИДЕО"],
  ["audio/webm", "", "АУДИО"],
  ["image/png", "", "ФОТО"],
  ["text/plain", "", "ФАЙЛ"],
])("%s %s is %s", (media_mime, media_name, expected) => {
  expect(archiveFileType({ media_mime, media_name })).toBe(expected);
});
