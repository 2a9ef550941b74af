/**
 * What people read where a message has no words, or a file no name. Each place says as much as it has room for, so the
 * words differ on purpose.
 */

/** In the one line that stands for a message; and on a file that came without a name. */
export const unnamedAttachment = "Вложение";

/** Begins the file name of each recording. The service knows one by it, when somebody takes no voice messages. */
export const voiceMessage = "Голосовое сообщение";

/** Of a message. The service has null where there is no file any more. */
interface Attached {
  media_mime?: string | null;
  media_name?: string | null;
}

function byKind({ media_mime }: Attached, sound: string, other: string): string {
  const [kind] = media_mime?.toLowerCase().split("/") ?? [];
  if (kind === "image") return "Фото";
  if (kind === "video") return "Видео";
  return kind === "audio" ? sound : other;
}

/** In the chat list and in notifications: a document has its name, a recording has it without the ending. */
export function previewName(file: Attached): string {
  const name = file.media_name ?? "Файл";
  return byKind(file, name.replace(/\.\w+$/, ""), name);
}

/** Among the starred messages, which are searched by these words, too. */
export const starredName = (file: Attached): string => byKind(file, "Аудио", "Документ или вложение");

/** Among the files of a conversation, under a file without a name. */
export const archivedName = (file: Attached): string => byKind(file, voiceMessage, "Документ");
