/*
 * Describes a large file by a manifest and keeps its bytes in numbered parts of equal size, the
 * last one possibly shorter. Opening demands a complete file and gives an upload source that loads
 * parts as ranges are asked for. Reading and deleting both name the file's generation in their
 * guards, so work on an older generation can be told from work on the current one.
 */
import { cutText } from "../kit/cut-text";
import { isRecord } from "../kit/records";
import { unnamedAttachment } from "../model/attachment-names";
import { ChunkedUploadSource } from "../outbox/upload-source";
import { isLongId } from "./file-slots";
import type { LargeFileDevice, LargeFileRecords } from "./large-file-records";
import { refusal } from "./large-file-refusal";
import type { FileSlot } from "./large-files";

/** Stores the bytes of a large file as sealed parts, with a manifest that says how many are complete. */

export interface ResumableFileManifest {
  version: 1;
  generation: string;
  filename: string;
  mime: string;
  size: number;
  /** The digest of the bytes in the written parts. Once the file is ready, it is that of the whole file. */
  sha256: string;
  partBytes: number;
  /**
   * Always size divided by partBytes, rounded up: 700 KiB in parts of 64 KiB makes 11.
   */
  parts: number;
  written: number;
  state: "preparing" | "ready";
}

export const smallestPart = 64 * 1024;
export const largestPart = 4 * 1024 * 1024;
/**
 * Together with the largest part this limits a file to 8192 × 4 MiB = 32 GiB.
 */
const mostParts = 8192;

/** The name in a form that the server and other devices accept. */
export const storedName = (name: string): string =>
  cutText(name.replace(/[/\\\u0000-\u001f\u007f]/g, "_"), 180) || unnamedAttachment;

export const storedType = ({ type }: { type: string }): string => type || "application/octet-stream";

/**
 * Both limits are included. Fractions, numeric strings and integers beyond the safe range fail.
 */
export const isCount = (value: unknown, least: number, most: number): value is number =>
  Number.isSafeInteger(value) && Number(value) >= least && Number(value) <= most;

function isManifest(value: unknown): value is ResumableFileManifest {
  if (!isRecord(value)) return false;
  const { generation, filename, mime, size, sha256, partBytes, parts, written, state } = value;
  const texts = [filename, mime, sha256];
  return (
    isLongId(generation) &&
    texts.every((text) => typeof text === "string") &&
    isCount(size, 1, Number.MAX_SAFE_INTEGER) &&
    isCount(partBytes, smallestPart, largestPart) &&
    isCount(parts, 1, mostParts) &&
    parts === Math.ceil(size / partBytes) &&
    isCount(written, 0, parts) &&
    (state === "ready" ? written === parts : state === "preparing")
  );
}

export function readManifest(value: unknown): ResumableFileManifest | null {
  // Null means that there is no manifest, which callers handle; a damaged one throws instead.
  if (value === null || value === undefined) return null;
  if (!isManifest(value)) throw refusal(409, "Описание локального файла повреждено");
  return value;
}

export const manifestPath = (id: string) => `resumable-files/${id}/manifest`;
/**
 * The generation is part of the path, so parts of two attempts under the same id never overwrite
 * each other.
 */
export const partPath = (id: string, generation: string, part: number) =>
  `resumable-files/${id}/${generation}/part/${part}`;

export function createLargeFileParts(store: LargeFileDevice, records: LargeFileRecords) {
  const { owner, epoch } = records;

  const load = async (id: string) => readManifest((await records.load(manifestPath(id)))[0]?.value);

  async function ready(
    id: string,
    text = "Файл ещё не сохранён полностью. Выберите тот же файл.",
  ): Promise<ResumableFileManifest> {
    const manifest = await load(id);
    if (manifest?.state !== "ready") throw refusal(409, text);
    return manifest;
  }

  return {
    ready,

    async open(id: string): Promise<ChunkedUploadSource> {
      const { generation, filename, mime, size, partBytes: step } = await ready(id);
      const fence = (...beside: string[]) => records.fence(id, generation, "reading", ...beside);
      await fence();
      // Keeps the part that was read last, so that several small ranges within it load it once.
      // Memory holds one cached part, not the whole file.
      let last: { part: number; bytes: ArrayBuffer } | undefined;

      async function openPart(part: number): Promise<ArrayBuffer> {
        if (last?.part === part) return last.bytes;
        const [sealed] = (await fence(partPath(id, generation, part))).beside;
        // Each part but the last must have the full step. For 700 KiB in steps of 256 KiB, part 2
        // must have 700 - 512 = 188 KiB.
        if (!(sealed instanceof Blob) || sealed.size !== Math.min(step, size - part * step))
          throw refusal(409, "Часть локального файла недоступна");
        last = { part, bytes: await sealed.arrayBuffer() };
        return last.bytes;
      }

      return new ChunkedUploadSource({
        size,
        name: filename,
        type: mime,
        // The end is exclusive, and both bounds must lie within the file. With a step of 256 KiB,
        // the range from 250 to 300 KiB takes 6 KiB from part 0 and then 44 KiB from part 1.
        async readRange(start, end) {
          const range = new Uint8Array(end - start);
          for (let at = start; at < end; ) {
            const part = Math.floor(at / step);
            const from = at - part * step;
            const bytes = new Uint8Array(await openPart(part), from).subarray(0, end - at);
            range.set(bytes, at - start);
            at += bytes.length;
          }
          // fails when the file was given up meanwhile
          await fence();
          return range.buffer;
        },
      });
    },

    /** Deletes all parts. After an interruption it can simply be called again. */
    async remove(id: string, { generation, size }: FileSlot): Promise<void> {
      const manifest = await load(id);
      // The slot and the manifest must describe the same file; otherwise the part count could
      // belong to another generation, and nothing is deleted.
      if (manifest && (manifest.generation !== generation || manifest.size !== size))
        throw refusal(409, "Описание локальных частей повреждено");
      const guarded = records.guarded(id, generation, "deleting");
      const remove = (path: string) => guarded((guards) => store.removeSnapshotGuarded(owner, path, guards, epoch));
      for (let part = 0; part < (manifest?.parts ?? 0); part += 1) await remove(partPath(id, generation, part));
      // The manifest goes last because it holds the number of parts: a repeated call after an
      // interruption still knows which paths to clear. Without a manifest the loop above does
      // nothing.
      await remove(manifestPath(id));
    },
  };
}
