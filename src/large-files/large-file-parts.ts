import { cutText } from "../kit/cut-text";
import { isRecord } from "../kit/records";
import { ChunkedUploadSource } from "../outbox/upload-source";
import { isLongId } from "./file-slots";
import { addToDigest, startDigest } from "./hash-blob";
import type { LargeFileDevice, LargeFileRecords } from "./large-file-records";
import { otherFile, refusal } from "./large-file-refusal";
import type { FileSlot, StoringOptions } from "./large-files";

/**
 * The bytes of a large file: sealed parts, and a manifest that says how many are whole. The file is read once; its
 * digest grows with the parts. A save that was interrupted finds in the manifest what the parts before had, and goes on
 * only with a file that begins with the very same bytes.
 */

export interface ResumableFileManifest {
  version: 1;
  generation: string;
  filename: string;
  mime: string;
  size: number;
  /** Of the bytes in the written parts: of the whole file once it is ready. */
  sha256: string;
  partBytes: number;
  parts: number;
  written: number;
  state: "preparing" | "ready";
}

export const smallestPart = 64 * 1024;
export const largestPart = 4 * 1024 * 1024;
const mostParts = 8192;

/** As the server and other devices can take them. */
export const storedName = (name: string): string =>
  cutText(name.replace(/[/\\\u0000-\u001f\u007f]/g, "_"), 180) || "Вложение";

export const storedType = ({ type }: { type: string }): string => type || "application/octet-stream";

const isCount = (value: unknown, least: number, most: number): value is number =>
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

function readManifest(value: unknown): ResumableFileManifest | null {
  if (value === null || value === undefined) return null;
  if (!isManifest(value)) throw refusal(409, "Описание локального файла повреждено");
  return value;
}

const manifestPath = (id: string) => `resumable-files/${id}/manifest`;
const partPath = (id: string, generation: string, part: number) => `resumable-files/${id}/${generation}/part/${part}`;

async function readBytes(file: Blob, start: number, end: number): Promise<ArrayBuffer> {
  try {
    return await file.slice(start, end).arrayBuffer();
  } catch (cause) {
    // the browser gives nothing of a file that was written again after it had been chosen
    throw Object.assign(refusal(409, "Файл изменился. Выберите его снова."), { cause });
  }
}

export function createLargeFileParts(store: LargeFileDevice, records: LargeFileRecords, partBytes: number) {
  const { owner, epoch, guarded } = records;

  const load = async (id: string) => readManifest((await records.load(manifestPath(id)))?.value);

  async function ready(
    id: string,
    text = "Файл ещё не сохранён полностью. Выберите тот же файл.",
  ): Promise<ResumableFileManifest> {
    const manifest = await load(id);
    if (manifest?.state !== "ready") throw refusal(409, text);
    return manifest;
  }

  async function change(
    id: string,
    generation: string,
    step: (old: ResumableFileManifest | null) => ResumableFileManifest | undefined,
  ): Promise<ResumableFileManifest> {
    let manifest: ResumableFileManifest | null = null;
    await guarded(id, generation, "writing", async (guards) => {
      const path = manifestPath(id);
      const next = (old: unknown) => step(readManifest(old));
      manifest = readManifest(await store.updateSnapshotGuarded(owner, path, next, guards, epoch, "strict"));
      return manifest !== null;
    });
    return manifest ?? ready(id);
  }

  const remove = (id: string, generation: string, path: string) =>
    guarded(id, generation, "deleting", (guards) => store.removeSnapshotGuarded(owner, path, guards, epoch));

  return {
    ready,

    /** One window at a time. */
    async write(id: string, generation: string, file: File, { onProgress, signal }: StoringOptions): Promise<void> {
      const { size } = file;
      const [filename, mime] = [storedName(file.name), storedType(file)];
      const parts = Math.ceil(size / partBytes);
      let manifest = await change(id, generation, (old) => {
        if (old && (old.generation !== generation || old.filename !== filename || old.mime !== mime))
          throw refusal(409, "Черновик файла изменился");
        if (old) return undefined;
        const none = { sha256: "", partBytes, parts, written: 0, state: "preparing" } as const;
        return { version: 1, generation, filename, mime, size, ...none };
      });
      const digest = await startDigest();
      for (let part = 0; part < manifest.parts; part += 1) {
        signal?.throwIfAborted();
        const start = part * manifest.partBytes;
        const end = Math.min(start + manifest.partBytes, size);
        const bytes = await readBytes(file, start, end);
        const isNew = part >= manifest.written;
        await Promise.all([
          addToDigest(digest, new Uint8Array(bytes)),
          isNew &&
            guarded(id, generation, "writing", (guards) =>
              store.saveBlobSnapshotGuarded(
                owner,
                partPath(id, generation, part),
                new Blob([bytes]),
                guards,
                epoch,
                "strict",
              ),
            ),
        ]);
        const written = part + 1;
        if (isNew) {
          const state = written === manifest.parts ? "ready" : "preparing";
          const step = { written, sha256: digest.soFar(), state } as const;
          manifest = await change(id, generation, (old) => {
            if (old?.generation !== generation) throw refusal(409, "Черновик изменился");
            return { ...old, ...step };
          });
        } else if (written === manifest.written && digest.soFar() !== manifest.sha256) throw otherFile();
        onProgress?.(end);
      }
    },

    async open(id: string): Promise<ChunkedUploadSource> {
      const { generation, filename, mime, size, partBytes: step } = await ready(id);
      const fence = () => records.fence(id, generation, "reading");
      await fence();
      let last: { part: number; bytes: ArrayBuffer } | undefined;

      async function openPart(part: number): Promise<ArrayBuffer> {
        if (last?.part === part) return last.bytes;
        const sealed = (await records.load(partPath(id, generation, part)))?.value;
        if (!(sealed instanceof Blob) || sealed.size !== Math.min(step, size - part * step))
          throw refusal(409, "Часть локального файла недоступна");
        last = { part, bytes: await sealed.arrayBuffer() };
        return last.bytes;
      }

      return new ChunkedUploadSource({
        size,
        name: filename,
        type: mime,
        async readRange(start, end) {
          await fence();
          const range = new Uint8Array(end - start);
          for (let at = start; at < end; ) {
            const part = Math.floor(at / step);
            const from = at - part * step;
            const bytes = new Uint8Array(await openPart(part), from).subarray(0, end - at);
            range.set(bytes, at - start);
            at += bytes.length;
          }
          await fence();
          return range.buffer;
        },
      });
    },

    /** What was removed before stays removed: a clean-up that was interrupted begins anew. */
    async remove(id: string, { generation, size }: FileSlot): Promise<void> {
      const manifest = await load(id);
      if (manifest && (manifest.generation !== generation || manifest.size !== size))
        throw refusal(409, "Описание локальных частей повреждено");
      for (let part = 0; part < (manifest?.parts ?? 0); part += 1)
        await remove(id, generation, partPath(id, generation, part));
      await remove(id, generation, manifestPath(id));
    },
  };
}
