import { isRecord, recordsOf, textOf } from "../kit/records";

/** What the service says of the room that an account takes up, and of the folders in which statuses stay. */

export interface StoredFile {
  id: string;
  mime: string;
  bytes: number;
  /** Its owner keeps it though nothing shows it. */
  archived: boolean;
  /** A folder shows it. */
  highlighted: boolean;
  /** It belongs to a paid placement. */
  sponsor: boolean;
  /** Shown somewhere: it can't be deleted. */
  referenced: boolean;
  /** Its deletion waits for another attempt. */
  isLeaving: boolean;
}

export interface StorageSummary {
  /** Bytes, like the two below. */
  used: number;
  limit: number;
  placement: number;
  /** 0: there is room enough. 100: nothing more is taken. */
  warning: number;
  percent: number;
  files: readonly StoredFile[];
}

export interface HighlightItem {
  id: string;
  body: string;
  media: string;
  mime: string;
}

export interface HighlightFolder {
  id: string;
  title: string;
  isPublic: boolean;
  owner: string;
  items: readonly HighlightItem[];
}

const numberOf = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0);

export function readStorage(reply: unknown): StorageSummary {
  if (!isRecord(reply) || !Array.isArray(reply.files)) throw new Error("Не удалось прочитать хранилище.");
  const [used, limit, placement] = [reply.used, reply.limit, reply.placement].map(numberOf) as [number, number, number];
  const files = recordsOf(reply.files).map(({ id, mime, bytes, state, ...is }) => ({
    id: textOf(id),
    mime: textOf(mime),
    bytes: numberOf(bytes),
    isLeaving: state === "deleting",
    archived: is.archived === true,
    highlighted: is.highlighted === true,
    sponsor: is.sponsor === true,
    referenced: is.referenced === true,
  }));
  return { used, limit, placement, warning: numberOf(reply.warning), percent: numberOf(reply.percent), files };
}

export function readFolders(reply: unknown): readonly HighlightFolder[] {
  if (!Array.isArray(reply)) throw new Error("Не удалось прочитать папки.");
  return recordsOf(reply).map(({ id, title, visibility, owner, items }) => ({
    id: textOf(id),
    title: textOf(title),
    isPublic: visibility === "public",
    owner: textOf(owner),
    items: recordsOf(items).map((item) => ({
      id: textOf(item.id),
      body: textOf(item.body),
      media: textOf(item.media),
      mime: textOf(item.mime),
    })),
  }));
}

const mebibytes = new Intl.NumberFormat("ru-RU", { maximumFractionDigits: 2 });

/** "1,5 МиБ" */
export const sizeOf = (bytes: number): string => `${mebibytes.format(bytes / 1024 ** 2)} МиБ`;
