import { cutText } from "../kit/cut-text";
import type { ChatMessage } from "../model/chat-records";
import { memberName } from "../model/person";

/** A conversation as a text file: what people can still read when nothing of this app is left. */

export interface ExportedChat {
  title: string;
  messages: readonly ChatMessage[];
  /** The history was read to its first message: a part of it is never exported. */
  complete: boolean;
}

const byteOrderMark = "\uFEFF";

/** A text without the signs that no editor shows; tabs and line breaks stay. */
const plain = (text: string): string => text.replace(/[\0-\x08\x0B\x0C\x0E-\x1F\x7F]/g, "");

function timeOf(created: unknown): string {
  const time = new Date(typeof created === "number" ? created : Number.NaN);
  return Number.isNaN(time.getTime()) ? "Дата неизвестна" : time.toISOString();
}

function linesOf({ created, name, body, media, media_name, media_mime }: ChatMessage): string[] {
  const attachment = `[Вложение: ${plain(media_name || "Файл")} · ${plain(media_mime || "неизвестный формат")}]`;
  return ["", `[${timeOf(created)}] ${plain(memberName(name))}: ${plain(body ?? "")}`, ...(media ? [attachment] : [])];
}

const ordered = (one: ChatMessage, other: ChatMessage): number =>
  one.created - other.created || one.id.localeCompare(other.id);

export function exportChatText({ title, messages, complete }: ExportedChat): string {
  if (complete !== true) throw new Error("Полная история не загружена. Повторите экспорт после восстановления связи.");
  if (!Array.isArray(messages)) throw new Error("Некорректная история переписки");
  const known = new Map<string, ChatMessage>();
  for (const message of messages)
    if (typeof message?.id === "string" && !known.has(message.id)) known.set(message.id, message);
  const left = [...known.values()].filter(({ deleted }) => !deleted).sort(ordered);
  const head = [`QUILBA · ${plain(title)}`, "Текстовая копия переписки. Медиафайлы не включены."];
  return byteOrderMark + [...head, ...left.flatMap(linesOf)].map((line) => `${line}\r\n`).join("");
}

/** A file name that every system takes. */
export function chatExportFilename(name: string): string {
  const safe = plain(name)
    .replace(/[<>:"/\\|?*\u202A-\u202E\u2066-\u2069]/g, "_")
    .replace(/[. ]+$/, "")
    .trim();
  return `QUILBA-${cutText(safe, 70) || "Переписка"}.txt`;
}
