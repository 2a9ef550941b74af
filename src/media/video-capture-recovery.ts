import { createChain } from "../kit/chain";
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ChatAddress, ChatScope } from "../model/chat-address";
import { videoFolders } from "../store/attachment-records";
import { changeRecord, holdIdentity, loadAll, type RecordDevice } from "../store/device-record";
import {
  dropFile,
  dropOthers,
  type FileRecord,
  fileRecord,
  keepFile,
  openFile,
  readFileRecord,
} from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import { type CaptureRecoveryHandle, createCaptureHandle, isRecording } from "./capture-recovery";

/**
 * Stores a copy of the camera video that is being recorded, one for each conversation. Only one window can record
 * there at a time, and none while an old copy waits: a new video must not overwrite it.
 */

interface VideoCopy extends FileRecord {
  revision: string;
  blobPath: string;
  /** When it was stored, in ms. */
  saved: number;
}

interface VideoRecoveryLease {
  /** The recording that may write the copy; null when none runs. */
  token: string | null;
  /** When the lease ends, in ms. A window that was killed blocks the conversation no longer than this. */
  activeUntil: number;
  saved: VideoCopy | null;
}

export interface RecoveredVideo extends VideoCopy {
  file: File | null;
  /** The bytes of the copy are missing on the device. */
  unavailable: boolean;
}

export type VideoRecoveryDevice = RecordDevice &
  Pick<offlineStore.OfflineStore, "loadSnapshot" | "listSnapshots" | "saveBlobSnapshot" | "removeSnapshot">;

const free: VideoRecoveryLease = { token: null, activeUntil: 0, saved: null };

function readCopy(value: unknown): VideoCopy | null {
  if (!isRecord(value) || typeof value.revision !== "string" || typeof value.blobPath !== "string") return null;
  const { revision, blobPath, saved } = value;
  return { revision, blobPath, ...readFileRecord(value), saved: Number(saved) || 0 };
}

function readLease(value: unknown): VideoRecoveryLease {
  if (!isRecord(value)) return free;
  const { token, activeUntil, saved } = value;
  return {
    token: typeof token === "string" ? token : null,
    activeUntil: Number(activeUntil) || 0,
    saved: readCopy(saved),
  };
}

function folderOf({ scope, target }: ChatAddress): string {
  const isChat = (scope === "chat" || scope === "group") && target !== "" && target.length <= 200;
  if (!isChat) throw new Error("Неверная переписка");
  return `${videoFolders}${scope}/${target}`;
}

export function createVideoCaptureRecovery(
  store: VideoRecoveryDevice = offlineStore,
  { clock = Date.now, leaseMs = 90_000 }: { clock?: () => number; leaseMs?: number } = {},
) {
  const queue = createChain();

  const changeLease = (
    identity: offlineStore.OfflineIdentity,
    folder: string,
    step: (lease: VideoRecoveryLease) => VideoRecoveryLease | undefined,
  ) => changeRecord(store, identity, `${folder}/lease`, readLease, (lease) => step(lease ?? free));

  async function readVideo(owner: string, folder: string): Promise<RecoveredVideo | null> {
    const { saved } = readLease((await store.loadSnapshot(owner, `${folder}/lease`))?.value);
    const file = saved && (await openFile(store, owner, saved));
    return saved && { ...saved, file, unavailable: file === null };
  }

  /** Answers whether a copy was removed. */
  async function remove(
    identity: offlineStore.OfflineIdentity,
    folder: string,
    step: (lease: VideoRecoveryLease) => VideoRecoveryLease | undefined,
  ): Promise<boolean> {
    const changed = await changeLease(identity, folder, step);
    const saved = changed?.isOwn && changed.before?.saved;
    if (!saved) return false;
    await dropFile(store, identity.owner, saved.blobPath);
    return true;
  }

  async function saveCopy(
    identity: offlineStore.OfflineIdentity,
    folder: string,
    token: string,
    file: Blob,
    revision: string,
  ): Promise<boolean> {
    if (!isRecording(file, "video")) throw new Error("Видеозапись должна быть не больше 15 МиБ");
    let bytes = "";
    const isSaved = await keepFile(store, identity, `${folder}/data`, file, async (blobPath) => {
      bytes = blobPath;
      const saved = { revision, blobPath, ...fileRecord(file, "Незавершённое видео.webm"), saved: clock() };
      const changed = await changeLease(identity, folder, (lease) => {
        if (lease.token !== token) return undefined;
        if (lease.saved && lease.saved.size > file.size) throw new Error("Более новая часть записи уже сохранена");
        return { ...lease, saved };
      });
      return changed?.isOwn ?? false;
    });
    if (isSaved) await dropOthers(store, identity.owner, `${folder}/data/`, (path) => path === bytes);
    return isSaved;
  }

  return {
    /** Fails with a sentence for the user while another recording runs or its copy waits. */
    async start(owner: string, scope: ChatScope, target: string): Promise<CaptureRecoveryHandle<RecoveredVideo>> {
      const folder = folderOf({ scope, target });
      const identity = await holdIdentity(store, owner);
      const token = uuid();
      const started = await changeLease(identity, folder, (lease) => {
        if (lease.saved) throw new Error("Сначала восстановите прежнюю незавершённую видеозапись");
        if (lease.token && lease.activeUntil > clock())
          throw new Error("В этой переписке уже начата видеозапись. Завершите её в другом окне или повторите позже.");
        return { token, activeUntil: clock() + leaseMs, saved: null };
      });
      if (!started) throw new Error("Не удалось подготовить сохранение видео");
      const isOurs = (lease: VideoRecoveryLease) => lease.token === token;
      return createCaptureHandle(queue, {
        token,
        save: (file, revision) => saveCopy(identity, folder, token, file, revision),
        async finish() {
          await changeLease(identity, folder, (lease) => (isOurs(lease) && !lease.saved ? free : undefined));
          return readVideo(owner, folder);
        },
        discard: () => remove(identity, folder, (lease) => (isOurs(lease) ? free : undefined)),
      });
    },

    /** Reads the copy of an interrupted recording. */
    async read(owner: string, scope: ChatScope, target: string): Promise<RecoveredVideo | null> {
      const folder = folderOf({ scope, target });
      return queue(() => readVideo(owner, folder));
    },

    /** Counts the conversations with a copy. */
    async count(owner: string): Promise<number> {
      const found = await loadAll(store, owner, videoFolders, (path) => path.endsWith("/lease"));
      return found.filter((lease) => readLease(lease).saved).length;
    },

    /** Removes the copy of a finished recording, so that the next one can begin at once. */
    async clear(owner: string, scope: ChatScope, target: string, revision: string, epoch: number): Promise<boolean> {
      const folder = folderOf({ scope, target });
      const step = (lease: VideoRecoveryLease) => (lease.saved?.revision === revision ? free : undefined);
      return queue(() => remove({ owner, epoch }, folder, step));
    },
  };
}

export const videoCaptureRecovery = createVideoCaptureRecovery();
