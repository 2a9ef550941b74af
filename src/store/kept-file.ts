import { cutText } from "../kit/cut-text";
import { orElse, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { unnamedAttachment } from "../model/attachment-names";
import { largestUpload } from "../model/largest-files";
import type { OfflineIdentity, OfflineStore } from "./offline-store";

/**
 * Keeps files on the device until the server has them. The bytes have a record of their own. It is written before the
 * record that names it, and deleted after that one: a crash in between can waste space, but never lose a file.
 */

/** The name, type and size of a file. */
export interface FileRecord {
  name: string;
  type: string;
  size: number;
}

/** The size up to which a file is sent in one request. */
export const SMALL_ATTACHMENT_BYTES = largestUpload;

export const fileRecord = (file: Blob, unnamed = unnamedAttachment): FileRecord => ({
  name: (file instanceof File && cutText(file.name, 300)) || unnamed,
  type: file.type,
  size: file.size,
});

/** Reads the fields of a stored record, which an older release may have written. */
export function readFileRecord({ name, type, size }: Record<string, unknown>): FileRecord {
  return {
    name: (typeof name === "string" && cutText(name, 300)) || unnamedAttachment,
    type: typeof type === "string" ? type.slice(0, 100) : "",
    size: Number.isFinite(size) ? Number(size) : 0,
  };
}

/** Writes the bytes, then calls `nameIt`, which writes the record that names them and answers whether it did. */
export async function keepFile(
  store: Pick<OfflineStore, "saveBlobSnapshot" | "removeSnapshot">,
  { owner, epoch }: OfflineIdentity,
  folder: string,
  file: Blob,
  nameIt: (blobPath: string) => Promise<boolean>,
): Promise<boolean> {
  const blobPath = `${folder}/${uuid()}`;
  if (!(await store.saveBlobSnapshot(owner, blobPath, file, epoch, "strict"))) return false;
  let isNamed = false;
  try {
    isNamed = await nameIt(blobPath);
    return isNamed;
  } finally {
    if (!isNamed) await dropFile(store, owner, blobPath);
  }
}

export const fileChanged = "Файл изменился. Выберите его снова.";

/** Whether reading failed because the file was deleted or changed after the user had chosen it. */
export function isUnreadable(error: unknown): boolean {
  const cause = error instanceof Error && error.cause ? error.cause : error;
  return cause instanceof DOMException && /^Not(Readable|Found)Error$/.test(cause.name);
}

/** Deletes bytes that no record names any more. A failure is ignored, since they only take up room. */
export async function dropFile(
  store: Pick<OfflineStore, "removeSnapshot">,
  owner: string,
  blobPath: string | null | undefined,
): Promise<void> {
  if (blobPath) await store.removeSnapshot(owner, blobPath).catch(unheard);
}

/**
 * Deletes the records whose paths begin like this, except those that `isKept` picks. So bytes left by a killed page go,
 * too.
 */
export async function dropOthers(
  store: Pick<OfflineStore, "listSnapshots" | "removeSnapshot">,
  owner: string,
  beginning: string,
  isKept: (path: string) => boolean,
): Promise<void> {
  const paths = await store.listSnapshots(owner, beginning).catch(orElse([]));
  for (const path of paths) if (!isKept(path)) await dropFile(store, owner, path);
}

/** The kept file; null when its bytes are gone. */
export async function openFile(
  store: Pick<OfflineStore, "loadSnapshot">,
  owner: string,
  { blobPath, name, type }: { blobPath: string; name: string; type: string },
): Promise<File | null> {
  const bytes = (await store.loadSnapshot(owner, blobPath))?.value;
  return bytes instanceof Blob ? new File([bytes], name, { type: type || bytes.type }) : null;
}
