import { isRecord } from "../kit/records";
import { refusal } from "./large-file-refusal";
import type { FileSlot, ResumableFileIndex } from "./large-files";

/** The index of an account's large files: how much space they take, and who needs them. */

const mostReferences = 1000;

export const isFileId = (id: unknown): id is string => typeof id === "string" && /^[A-Za-z0-9_-]{16,100}$/.test(id);

/** Whether this is an id made by the server, or the generation of a slot. */
export const isLongId = (id: unknown): id is string => typeof id === "string" && /^[-a-f0-9]{36}$/.test(id);

export const isReference = (reference: unknown): reference is string =>
  typeof reference === "string" && reference !== "" && reference.length <= 200;

function readSlot(value: unknown): FileSlot {
  const slot = isRecord(value) ? value : {};
  const { generation, size, references = [], state, changed } = slot;
  if (!isLongId(generation) || !Number.isSafeInteger(size) || Number(size) < 1)
    throw refusal(409, "Индекс вложений повреждён");
  if (!Array.isArray(references) || references.length > mostReferences || !references.every(isReference))
    throw refusal(409, "Ссылки вложения повреждены");
  return {
    generation,
    size: Number(size),
    references,
    ...(state === "discarding" || state === "ready" || state === "deleting" ? { state } : {}),
    changed: typeof changed === "number" ? changed : 0,
  };
}

export function readFileIndex(value: unknown): ResumableFileIndex {
  if (value === null || value === undefined) return { version: 1, files: {} };
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.files))
    throw refusal(409, "Индекс вложений повреждён");
  return {
    version: 1,
    files: Object.fromEntries(Object.entries(value.files).map(([id, slot]) => [id, readSlot(slot)])),
  };
}

export function withSlot({ files }: ResumableFileIndex, id: string, slot: FileSlot | null): ResumableFileIndex {
  const { [id]: _before, ...others } = files;
  return { version: 1, files: slot ? { ...others, [id]: slot } : others };
}

/** Whether the file was given up: then it must not be used again. */
export const isLeaving = (slot: FileSlot | undefined | null): boolean =>
  slot?.state === "deleting" || slot?.state === "discarding";

const tooLate = () => refusal(410, "Вложение уже удаляется");

/** The slot with this reference. Here and below `undefined` means that there is nothing to change. */
export function withReference(
  index: ResumableFileIndex,
  id: string,
  reference: string,
  now: number,
): ResumableFileIndex | undefined {
  const slot = index.files[id];
  if (!slot || isLeaving(slot)) throw tooLate();
  if (slot.references.includes(reference)) return undefined;
  if (slot.references.length >= mostReferences) throw refusal(429, "Слишком много ссылок");
  return withSlot(index, id, { ...slot, references: [...slot.references, reference], changed: now });
}

export function withoutReference(
  index: ResumableFileIndex,
  id: string,
  reference: string,
): ResumableFileIndex | undefined {
  const slot = index.files[id];
  if (!slot?.references.includes(reference)) return undefined;
  if (slot.state === "deleting") throw tooLate();
  return withSlot(index, id, { ...slot, references: slot.references.filter((one) => one !== reference) });
}
