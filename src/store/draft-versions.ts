import { isId } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";

/**
 * The two stored records of a draft (the current text, and its other versions) and the operations on them. These are
 * pure functions of the pair, because the store runs them again when another window was faster.
 */

export interface TextDraft {
  body: string;
  revision: string;
  /** Id of the message that is being answered. */
  replyTo: string | null;
  /** ms */
  updated: number;
  /** The id that its message would have. It is stored beforehand, since a full device can't note what it has sent. */
  id?: string;
}

/** A text that was written without knowledge of the current one. */
export interface DraftCopy extends TextDraft {
  writer: string;
}

export interface DraftVersions {
  /** The text that the store itself last wrote as current. */
  backup: TextDraft | null;
  copies: DraftCopy[];
}

export interface TextDraftView extends TextDraft {
  conflicts: DraftCopy[];
}

export interface DraftPair {
  current: TextDraft | null;
  backup: TextDraft | null;
  /** Every version beside the current one. */
  copies: DraftCopy[];
}

const mostCopies = 20;

function readText(value: unknown): TextDraft | null {
  if (!isRecord(value)) return null;
  const { body, revision, replyTo, updated, id } = value;
  return {
    body: textOf(body),
    revision: textOf(revision),
    replyTo: typeof replyTo === "string" ? replyTo : null,
    updated: typeof updated === "number" ? updated : 0,
    ...(isId(id) && { id }),
  };
}

function readCopies(value: unknown): DraftCopy[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry: unknown) => {
    const text = readText(entry);
    return text?.revision && isRecord(entry) ? [{ ...text, writer: textOf(entry.writer) }] : [];
  });
}

export function readPair([main, versions]: readonly [unknown, unknown]): DraftPair {
  const current = readText(main);
  const stored = isRecord(versions) ? versions : {};
  const backup = readText(stored.backup);
  // older releases kept the copies inside the current record
  const copies = [...readCopies(stored.copies), ...readCopies(isRecord(main) ? main.conflicts : null)];
  if (backup?.revision && backup.revision !== current?.revision)
    copies.push({ ...backup, writer: `backup:${backup.revision}` });
  return { current, backup, copies: [...new Map(copies.map((copy) => [copy.revision, copy])).values()] };
}

export const viewOf = ({ current, copies }: DraftPair): TextDraftView | null =>
  current && { ...current, conflicts: copies };

/** No version is ever dropped to make room for another one. */
export function writePair({ current, backup, copies }: DraftPair): [TextDraft | null, DraftVersions] {
  if (copies.length > mostCopies)
    throw new Error("Слишком много сохранённых версий черновика. Скопируйте текст и откройте основной черновик.");
  return [current, { backup, copies }];
}

const without = (copies: DraftCopy[], revision: string) => copies.filter((copy) => copy.revision !== revision);

function currentOf({ current }: DraftPair, expectedRevision: string): TextDraft {
  if (current?.revision !== expectedRevision)
    throw new Error("Черновик изменился. Откройте сохранённые версии заново.");
  return current;
}

/** Gives the changed draft; undefined leaves it as it is. */
export type Step = (pair: DraftPair) => DraftPair | undefined;

/** Whether the draft holds this text already. */
export const isSameText = (one: TextDraft | null, other: TextDraft): boolean =>
  one?.revision === other.revision && one.body === other.body && one.replyTo === other.replyTo;

/** Revisions that the queue is just storing. */
export type LeavingTexts = ReadonlySet<string>;

/**
 * Saves a text. One that was based on another revision than the current one becomes the one copy of this writer, unless
 * the other window has sent or deleted its text: then there is nothing that could be lost. A text that is leaving stays
 * beside the new one, since until the queue has it the draft is its only copy.
 */
export const saveStep =
  (next: TextDraft, seen: string | null, writer: string, leaving: LeavingTexts = new Set()): Step =>
  ({ current, backup, copies }) => {
    if (isSameText(current, next)) return undefined;
    const rest = without(copies, next.revision);
    if (current && leaving.has(current.revision)) {
      const kept = { ...current, writer: `leaving:${current.revision}` };
      return { current: next, backup: next, copies: [...without(rest, current.revision), kept] };
    }
    if ((current?.revision ?? null) === seen) return { current: next, backup: next, copies: rest };
    const others = copies.filter((copy) => copy.writer !== writer);
    if (current && !current.body && !current.replyTo)
      return { current: next, backup: next, copies: without(others, next.revision) };
    if (copies.some((copy) => copy.writer === writer && isSameText(copy, next))) return undefined;
    return { current, backup: backup ?? current, copies: [...others, { ...next, writer }] };
  };

/** A text as it was noted when it was typed, before it became the draft. */
export interface TypedText extends TextDraft {
  /** Revisions that the draft could have then. With another one by now, the text was saved, sent or replaced since. */
  earlier: readonly string[];
  leaving: readonly string[];
}

export function readTyped(value: unknown): TypedText | null {
  const text = readText(value);
  if (!text?.revision || !isRecord(value)) return null;
  const { earlier, leaving } = value;
  const listOf = (list: unknown) => (Array.isArray(list) ? list.map(textOf) : []);
  return { ...text, earlier: listOf(earlier), leaving: listOf(leaving) };
}

/** Makes the text of a killed page the draft, unless that has moved on. */
export const lateStep =
  ({ earlier, leaving, ...next }: TypedText): Step =>
  (pair) => {
    const seen = pair.current?.revision ?? null;
    const isNewer = seen === null || earlier.includes(seen);
    return isNewer ? saveStep(next, seen, "", new Set(leaving))(pair) : undefined;
  };

export interface NewVersion {
  revision: string;
  writer: string;
  now: number;
}

export const restoreStep =
  (chosen: string, expectedRevision: string, { revision, writer, now }: NewVersion): Step =>
  (pair) => {
    const displaced = currentOf(pair, expectedRevision);
    if (chosen === displaced.revision) return undefined;
    const version = pair.copies.find((copy) => copy.revision === chosen);
    if (!version) throw new Error("Выбранная версия изменилась. Откройте список заново.");
    const current = { body: version.body, revision, replyTo: version.replyTo, updated: now };
    return { current, backup: current, copies: [...without(pair.copies, chosen), { ...displaced, writer }] };
  };

export const discardStep =
  (revision: string, expectedRevision: string): Step =>
  (pair) => {
    const current = currentOf(pair, expectedRevision);
    if (revision === current.revision) throw new Error("Текущий текст нельзя удалить как отдельную копию");
    const copies = without(pair.copies, revision);
    if (copies.length === pair.copies.length) throw new Error("Эта копия уже изменилась");
    return { current, backup: pair.backup?.revision === revision ? null : pair.backup, copies };
  };

/** Removes a revision that is queued or delivered, so that it doesn't return to the message field. */
export const sentStep =
  (revision: string, { revision: cleared, now }: Omit<NewVersion, "writer">): Step =>
  ({ current, backup, copies }) => {
    if (!current) return undefined;
    const isCurrent = current.revision === revision;
    const empty: TextDraft = { body: "", revision: cleared, replyTo: null, updated: now };
    return {
      current: isCurrent ? empty : current,
      backup: backup?.revision === revision ? (isCurrent ? empty : null) : backup,
      copies: without(copies, revision),
    };
  };
