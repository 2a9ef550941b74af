/*
 * Stores a reply's photo as two entries: a record at a path made from the status id, and the file
 * under a blob path that the record names. `save` checks the file, writes it, swaps the record and
 * then drops the replaced file; `read` joins both into a view, and `clear` leaves a record without
 * a file. The token of a view guards the next `save` against another window, the revision guards
 * `clear` against a newer photo, and the epoch ties both to the store that was read.
 */
import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { changeRecord, holdIdentity, isCurrentIdentity, needIdentity } from "../store/device-record";
import { dropFile, fileRecord, keepFile, openFile, SMALL_ATTACHMENT_BYTES } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import { needStatus } from "./status-reply-draft";

/** Keeps the photo of a reply to a status on the device, until the reply is in the queue. */

export interface StatusReplyPhotoView {
  /** The epoch of the device store when this was read. */
  epoch: number;
  /** Like the token of `StatusReplyDraftView`. */
  token: string | null;
  /** New for each chosen photo. */
  revision: string | null;
  file: File | null;
}

type PhotoDevice = Pick<
  offlineStore.OfflineStore,
  "offlineIdentity" | "loadSnapshot" | "updateSnapshot" | "saveBlobSnapshot" | "removeSnapshot"
>;

interface StoredPhoto {
  /**
   * Changes with clearing too, so a window that still shows the removed photo can't save over the
   * record unnoticed.
   */
  token: string;
  /** The photo was sent or removed. Otherwise the fields below are set. */
  cleared?: true;
  revision?: string;
  blobPath?: string;
  type?: string;
  name?: string;
}

export const photoFolder = "draft/status-reply-attachment/";

/**
 * Each character stands for one byte. A WebP file has its name at byte 8, after "RIFF" and four
 * bytes of length.
 */
const beginnings: [type: string, at: number, bytes: string][] = [
  ["image/png", 0, "\x89PNG\r\n\x1a\n"],
  ["image/jpeg", 0, "\xff\xd8\xff"],
  ["image/webp", 8, "WEBP"],
];

/** Tells the type by the first bytes, because names and types of files may be wrong. */
export async function replyPhotoType(file: Blob): Promise<string> {
  if (file.size === 0 || file.size > SMALL_ATTACHMENT_BYTES) throw new Error("Выберите фото до 15 МБ");
  // Twelve bytes are enough for the longest check, the four letters at byte 8.
  const start = String.fromCharCode(...new Uint8Array(await file.slice(0, 12).arrayBuffer()));
  const [type] = beginnings.find(([, at, bytes]) => start.startsWith(bytes, at)) ?? [];
  // Other formats share the RIFF container, so both marks are needed.
  if (!type || (type === "image/webp" && !start.startsWith("RIFF")))
    throw new Error("Выберите фото JPEG, PNG или WebP");
  return type;
}

/**
 * A record without a revision or a path counts as cleared but keeps its token, which the next
 * `save` must name. Null means there is no usable record, and then the expected token is null.
 */
function readPhoto(stored: unknown): StoredPhoto | null {
  if (!isRecord(stored) || typeof stored.token !== "string") return null;
  const { token } = stored;
  const [revision, blobPath] = [textOf(stored.revision), textOf(stored.blobPath)];
  if (!revision || !blobPath) return { token, cleared: true };
  return { token, revision, blobPath, type: textOf(stored.type), name: textOf(stored.name) };
}

export function createStatusReplyAttachments({
  store = offlineStore,
  makeId = uuid,
}: {
  store?: PhotoDevice;
  makeId?: () => string;
} = {}) {
  function pathOf(post: string): string {
    needStatus(post);
    return photoFolder + post;
  }

  async function read(owner: string, post: string): Promise<StatusReplyPhotoView> {
    const path = pathOf(post);
    const identity = await holdIdentity(store, owner);
    const stored = readPhoto((await store.loadSnapshot(owner, path))?.value);
    const { token = null, revision = null, blobPath, type = "", name = "" } = stored ?? {};
    const file = blobPath ? await openFile(store, owner, { blobPath, type, name }) : null;
    // The store is asked again after both reads, so that a view isn't put together from two
    // accounts or epochs. A missing file is reported after that.
    await needIdentity(store, identity);
    if (blobPath && !file) throw new Error("Сохранённое фото пока недоступно");
    return { epoch: identity.epoch, token, revision, file };
  }

  return {
    read,

    async save(
      owner: string,
      post: string,
      file: Blob,
      expectedToken: string | null,
      epoch: number,
    ): Promise<StatusReplyPhotoView> {
      const path = pathOf(post);
      const type = await replyPhotoType(file);
      const identity = { owner, epoch };
      await needIdentity(store, identity);
      // The revision names the chosen photo, the token the state of the record. Clearing changes
      // the token without choosing a photo, so they are separate ids.
      const photo = { token: makeId(), revision: makeId(), type, name: fileRecord(file, "Фото").name };
      let replaced: string | undefined;
      const isKept = await keepFile(store, identity, `${path}/blob`, file, async (blobPath) => {
        const change = await changeRecord<StoredPhoto>(store, identity, path, readPhoto, (old) => {
          // Say two windows have read token t1. The first saves and the record gets t2; the second
          // still expects t1 and fails here, with the first photo intact.
          if ((old?.token ?? null) !== expectedToken) throw new Error("Фото изменено в другом окне");
          replaced = old?.blobPath;
          return { ...photo, blobPath };
        });
        return change !== null;
      });
      if (!isKept) throw new Error("Фото пока не сохранено");
      // The old file goes after the new record is in place. The other way round, a failure in
      // between would leave a record whose file is missing, and `read` would throw.
      await dropFile(store, owner, replaced);
      return read(owner, post);
    },

    /** Removes the photo of this revision, but no newer one. True when there was one. */
    async clear(owner: string, post: string, revision: string, epoch: number): Promise<boolean> {
      const path = pathOf(post);
      const identity = { owner, epoch };
      // Unlike `save`, clearing for an epoch that has passed isn't an error: there is nothing of
      // that revision to remove.
      if (!(await isCurrentIdentity(store, identity))) return false;
      const change = await changeRecord<StoredPhoto>(store, identity, path, readPhoto, (old) =>
        old?.revision === revision ? { token: makeId(), cleared: true } : undefined,
      );
      if (!change?.isOwn) return false;
      // The path comes from the record before the change, because the cleared one no longer has
      // it.
      await dropFile(store, owner, change.before?.blobPath);
      return true;
    },
  };
}

export type StatusReplyAttachments = ReturnType<typeof createStatusReplyAttachments>;
