import type { ChatMessage } from "../model/chat-records";

/** How the contents of a conversation are named and grouped. */

type Attached = Pick<ChatMessage, "media_mime" | "media_name">;

/** The short name on a file, by its type or else by its name. */
export function archiveFileType({ media_mime, media_name }: Attached): string {
  const [mime, name] = [media_mime, media_name].map((text) => text?.toLowerCase() ?? "") as [string, string];
  if (mime === "application/pdf" || name.endsWith(".pdf")) return "PDF";
  if (mime.includes("word") || /\.docx?$/.test(name)) return "WORD";
  if (/sheet|excel/.test(mime) || /\.xlsx?$/.test(name)) return "EXCEL";
  if (mime.includes("zip") || name.endsWith(".zip")) return "ZIP";
  if (mime.startsWith("video/")) return "ВИДЕО";
  if (mime.startsWith("audio/")) return "АУДИО";
  return mime.startsWith("image/") ? "ФОТО" : "ФАЙЛ";
}

export interface ArchiveGroup<Row> {
  /** "2026-01", or "unknown". */
  key: string;
  title: string;
  rows: Row[];
}

const timeOf = ({ created }: { created: number }): number => (Number.isFinite(created) && created > 0 ? created : 0);

/** The rows month by month, the newest first, the undated ones last. */
export function archiveGroups<Row extends { created: number }>(
  rows: readonly Row[],
  { locale = "ru-RU", timeZone }: { locale?: string; timeZone?: string } = {},
): ArchiveGroup<Row>[] {
  const title = new Intl.DateTimeFormat(locale, { year: "numeric", month: "long", timeZone });
  const month = new Intl.DateTimeFormat("en-CA", { year: "numeric", month: "2-digit", timeZone });
  const groups = new Map<string, ArchiveGroup<Row>>();
  for (const row of [...rows].sort((one, other) => timeOf(other) - timeOf(one))) {
    const time = timeOf(row);
    const key = time ? month.format(time) : "unknown";
    const group = groups.get(key) ?? { key, title: time ? title.format(time) : "Без даты", rows: [] };
    group.rows.push(row);
    groups.set(key, group);
  }
  return [...groups.values()];
}
