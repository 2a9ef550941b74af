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
 * Seals a large file. It is read once; its digest grows with the parts. A save that was interrupted finds in the manifest
 * what the parts before had, and goes on only with a file that begins with the very same bytes.
 */
export function createLargeFileWriting(
  store: LargeFileDevice,
  { owner, epoch, guarded }: LargeFileRecords,
  partBytes: number,
) {
  return {
    /** One window at a time. */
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

      const seal = (part: number, bytes: ArrayBuffer) =>
        whileWanted((guards) => {
          const path = partPath(id, generation, part);
          return store.saveBlobSnapshotGuarded(owner, path, new Blob([bytes]), guards, epoch, "strict");
        });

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
      for (let part = 0; part < begun.parts; part += 1) {
        signal?.throwIfAborted();
        const start = part * begun.partBytes;
        const end = Math.min(start + begun.partBytes, size);
        const bytes = await readBytes(file, start, end);
        const isNew = part >= begun.written;
        await Promise.all([addToDigest(digest, new Uint8Array(bytes)), isNew && seal(part, bytes)]);
        const written = part + 1;
        if (isNew) {
          const state = written === begun.parts ? "ready" : "preparing";
          await change(() => ({ ...begun, written, sha256: digest.soFar(), state }));
        } else if (written === begun.written && digest.soFar() !== begun.sha256) throw otherFile();
        onProgress?.(end);
      }
    },
  };
}
