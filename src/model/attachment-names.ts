/**
 * The texts that stand for a message without words or a file without a name. They differ on purpose: each place says as
 * much as it has room for.
 */

/** Where one line stands for a message, such as a quote; and for files without a name. */
export const unnamedAttachment = "Вложение";

/** The beginning of the file name of each recording. The service recognises voice messages by it. */
export const voiceMessage = "Голосовое сообщение";

/** The file of a message. In the service the fields are null when the file was deleted. */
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

/** For the chat list and notifications: documents by their name, recordings by theirs without the ending. */
export function previewName(file: Attached): string {
  const name = file.media_name ?? "Файл";
  return byKind(file, name.replace(/\.\w+$/, ""), name);
}

/** For the starred messages. Their search finds these words, too. */
export const starredName = (file: Attached): string => byKind(file, "Аудио", "Документ или вложение");

/** For files without a name in the archive of a conversation. */
export const archivedName = (file: Attached): string => byKind(file, voiceMessage, "Документ");
