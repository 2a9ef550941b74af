import { isRecord, recordsOf, textOf } from "../kit/records";

/** The service's answers about the storage of an account, and about the folders that keep its statuses. */

export interface StoredFile {
  id: string;
  mime: string;
  bytes: number;
  /** The owner keeps the file though nothing uses it. */
  archived: boolean;
  /** A folder of statuses uses the file. */
  highlighted: boolean;
  /** The file belongs to a paid placement. */
  sponsor: boolean;
  /** The file is used somewhere, so it can't be deleted. */
  referenced: boolean;
  /** Deleting the file has failed, and will be tried again. */
  isLeaving: boolean;
}

export interface StorageSummary {
  /** Bytes, like the two below. */
  used: number;
  limit: number;
  placement: number;
  /** 0: there is room enough. 100: no more files are accepted. */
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
