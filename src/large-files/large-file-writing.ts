import { unheard } from "../kit/faults";
import { addToDigest, startDigest } from "./hash-blob";
import {
  manifestPath,
  partPath,
  type ResumableFileManifest,
  readManifest,
  storedName,
  storedType,
} from "./large-file-parts";
import type { LargeFileDevice, LargeFileRecords } from "./large-file-records";
import { otherFile, refusal } from "./large-file-refusal";
import type { StoringOptions } from "./large-files";

async function readBytes(file: Blob, start: number, end: number): Promise<ArrayBuffer> {
  try {
    return await file.slice(start, end).arrayBuffer();
  } catch (cause) {
    // the browser gives nothing of a file that was written again after it had been chosen
    throw Object.assign(refusal(409, "Файл изменился. Выберите его снова."), { cause });
  }
}

/**
 * Seals a large file in parts. The file is read once, and its digest is computed on the way. After an interruption the
 * manifest has the digest of the finished parts, and the save goes on only with a file that begins with the same bytes.
 */
export function createLargeFileWriting(
  store: LargeFileDevice,
  { owner, epoch, guarded }: LargeFileRecords,
  partBytes: number,
) {
  return {
    /** Writes the missing parts. Only one window may do this at a time. */
    async write(id: string, generation: string, file: File, { onProgress, signal }: StoringOptions): Promise<void> {
      const { size } = file;
      const [filename, mime] = [storedName(file.name), storedType(file)];
      const whileWanted = guarded(id, generation, "writing");

      async function change(
        step: (old: ResumableFileManifest | null) => ResumableFileManifest | undefined,
      ): Promise<ResumableFileManifest | null> {
        let manifest: ResumableFileManifest | null = null;
        await whileWanted(async (guards) => {
          const next = (old: unknown) => step(readManifest(old));
          const stored = await store.updateSnapshotGuarded(owner, manifestPath(id), next, guards, epoch, "strict");
          manifest = readManifest(stored);
          return manifest !== null;
        });
        return manifest;
      }

      async function seal(part: number, bytes: ArrayBuffer): Promise<void> {
        // a real Blob would copy the bytes to the browser's process and back
        const blob = { size: bytes.byteLength, type: "", arrayBuffer: async () => bytes };
        const path = partPath(id, generation, part);
        await whileWanted((guards) => store.saveBlobSnapshotGuarded(owner, path, blob, guards, epoch, "strict"));
      }

      const begun = await change((old) => {
        if (old && (old.generation !== generation || old.filename !== filename || old.mime !== mime))
          throw refusal(409, "Черновик файла изменился");
        if (old) return undefined;
        const parts = Math.ceil(size / partBytes);
        const none = { sha256: "", partBytes, parts, written: 0, state: "preparing" } as const;
        return { version: 1, generation, filename, mime, size, ...none };
      });
      if (!begun) return;
      const digest = await startDigest();
      let sealing = Promise.resolve();
      const sealNext = async (part: number, bytes: ArrayBuffer, sha256: string) => {
        const written = part + 1;
        if (written <= begun.written) return;
        await seal(part, bytes);
        await change(() => ({ ...begun, written, sha256, state: written === begun.parts ? "ready" : "preparing" }));
      };
      try {
        for (let part = 0; part < begun.parts; part += 1) {
          const start = part * begun.partBytes;
          const bytes = await readBytes(file, start, Math.min(start + begun.partBytes, size));
          await addToDigest(digest, new Uint8Array(bytes));
          const sha256 = digest.soFar();
          if (part + 1 === begun.written && sha256 !== begun.sha256) throw otherFile();
          // the device writes one part while the next one is read
          await sealing;
          onProgress?.(start);
          signal?.throwIfAborted();
          sealing = sealNext(part, bytes, sha256);
          // a failure is noticed when the next part has been read
          sealing.catch(unheard);
        }
      } finally {
        // when this function ends, another window may begin: no write may be under way then
        await sealing;
      }
      onProgress?.(size);
    },
  };
}
