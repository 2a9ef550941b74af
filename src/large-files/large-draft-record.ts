/*
 * Reads the stored record of a conversation's large files strictly and derives changed records
 * from it without altering the old one. Removal takes two steps: withRemoval drops the item and
 * notes its revision, and withoutRemoval clears the note at the end. Until then withSelected
 * refuses that revision, so a file can't be chosen again while it is being deleted.
 */
import { isRecord } from "../kit/records";
import { externalFileMetadata } from "../outbox/large-file-binding";
import { refusal } from "./large-file-refusal";
import type { LargeAttachment } from "./large-files";

/** The record of a conversation's large files, and its changes as pure functions. */

export interface LargeDrafts {
  version: 1;
  /** The revision of the file that is selected for the next message. */
  selected: string | null;
  /** The files in the order in which they were chosen. */
  items: readonly LargeAttachment[];
  /** The revisions whose removal has begun and isn't finished. */
  removals: readonly string[];
}

/** The reference by which the drafts hold a file. */
export const draftReference = (id: string): string => `draft:${id}`;

const mostItems = 20;
const mostRemovals = 100;

const isRevision = (value: unknown): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= 100;
const isUnique = (revisions: readonly string[]) => new Set(revisions).size === revisions.length;

export function readLargeDrafts(stored: unknown): LargeDrafts {
  // Nothing stored means an empty record, while anything malformed throws, so damage is never
  // mistaken for an empty list.
  if (!stored) return { version: 1, selected: null, items: [], removals: [] };
  const damaged = () => refusal(409, "Запись вложений повреждена");
  if (!isRecord(stored) || stored.version !== 1 || !Array.isArray(stored.items)) throw damaged();
  // The default covers only a record without the field; a stored null fails the check below.
  const { selected, removals = [] } = stored;
  const items = stored.items.map((item: unknown): LargeAttachment => {
    if (!isRecord(item) || !isRevision(item.revision)) throw damaged();
    return { revision: item.revision, file: externalFileMetadata(item.file) };
  });
  const revisions = items.map(({ revision }) => revision);
  if (items.length > mostItems || !isUnique(revisions)) throw damaged();
  // The selection must be null or name an item of the list. A missing field is refused too, since
  // undefined isn't null.
  if (selected !== null && !(isRevision(selected) && revisions.includes(selected))) throw damaged();
  if (!Array.isArray(removals) || removals.length > mostRemovals || !removals.every(isRevision))
    throw refusal(409, "Запись удаления повреждена");
  return { version: 1, selected, items, removals };
}

export const itemOf = ({ items }: LargeDrafts, revision: string | null): LargeAttachment | undefined =>
  items.find((item) => item.revision === revision);

/** Fails when the list is full. To be called before a file is stored for nothing. */
export function checkRoom(drafts: LargeDrafts, revision: string): void {
  // A full list still accepts a revision that it already has: with 20 items, choosing one of them
  // again passes, and a 21st is refused.
  if (drafts.items.length >= mostItems && !itemOf(drafts, revision))
    throw refusal(429, "Сохранено 20 вложений. Сначала разберите прежние версии.");
}

export function withSelected(drafts: LargeDrafts, item: LargeAttachment): LargeDrafts {
  const { revision, file } = item;
  if (drafts.removals.includes(revision)) throw refusal(409, "Сначала завершите удаление этой версии");
  const known = itemOf(drafts, revision);
  // A revision stands for one file for good. The comparison works on the JSON text, so the order
  // of the fields counts as well.
  if (known && JSON.stringify(known.file) !== JSON.stringify(file))
    throw refusal(409, "Эта версия вложения уже занята");
  checkRoom(drafts, revision);
  return { ...drafts, selected: revision, items: known ? drafts.items : [...drafts.items, item] };
}

/**
 * True only when the item is gone from the list as well as noted for removal.
 */
export const isRemoving = (drafts: LargeDrafts, revision: string): boolean =>
  drafts.removals.includes(revision) && !itemOf(drafts, revision);

/**
 * Can be repeated after an interruption: a removal that has begun needs no item, isn't noted
 * twice, and passes even when the list of removals is full.
 */
export function withRemoval(drafts: LargeDrafts, revision: string): LargeDrafts {
  const { selected, items, removals } = drafts;
  const isBegun = removals.includes(revision);
  if (!isBegun && !itemOf(drafts, revision)) throw refusal(409, "Архив изменился");
  if (!isBegun && removals.length >= mostRemovals) throw refusal(409, "Сначала завершите прежние удаления");
  return {
    version: 1,
    selected: selected === revision ? null : selected,
    items: items.filter((item) => item.revision !== revision),
    removals: isBegun ? removals : [...removals, revision],
  };
}

export function withoutRemoval(drafts: LargeDrafts, revision: string): LargeDrafts {
  // Clearing the note while the item is back in the list would finish the removal of a file that
  // is in use.
  if (itemOf(drafts, revision)) throw refusal(409, "Версия снова выбрана");
  return { ...drafts, removals: drafts.removals.filter((other) => other !== revision) };
}
