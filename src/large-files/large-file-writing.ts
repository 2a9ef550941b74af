import { addToDigest, startDigest } from "./hash-blob";
import {
  type LargeFileParts,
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
  records: LargeFileRecords,
  { ready }: LargeFileParts,
  partBytes: number,
) {
  const { owner, epoch, guarded } = records;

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

  return {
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
  };
}
