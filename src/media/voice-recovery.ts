/*
 * Keeps the copy of a recording in two records: a lease, which holds the token of the newest
 * recording and points to the saved copy, and an attachment draft with the sound. `start` puts a
 * new token into the lease and returns a handle whose saves replace lease and draft together, as
 * long as that token is still there. Reading and clearing go from the lease to the draft and share
 * one queue with the handle.
 */
import { createChain } from "../kit/chain";
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ChatAddress, ChatScope } from "../model/chat-address";
import { type AttachmentDevice, type AttachmentDraft, createAttachmentDraftStore } from "../store/attachment-draft";
import { attachmentDraftPath, recordingTarget, voiceLeases } from "../store/attachment-records";
import { changeRecord, holdIdentity, loadAll, type RecordDevice } from "../store/device-record";
import { dropOthers, fileRecord, keepFile } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import { type CaptureRecoveryHandle, createCaptureHandle, isRecording } from "./capture-recovery";

/**
 * Stores a copy of the voice message that is being recorded, one for each conversation. With several windows, the
 * newest recording writes it; the copy of an earlier one stays until the newest has its own.
 */

interface VoiceRecoveryLease {
  /** The id of the newest recording. */
  token: string;
  /**
   * The copy, an attachment draft under a target of its own, so that it doesn't replace what was chosen for the
   * message.
   */
  saved: { key: string; revision: string } | null;
}

/**
 * `updateSnapshotPair` is needed because the lease and the draft it points to must change in one
 * step.
 */
export type VoiceRecoveryDevice = AttachmentDevice &
  RecordDevice &
  Pick<offlineStore.OfflineStore, "updateSnapshotPair">;

/**
 * Stored values are checked before use. Without a token there is no lease at all; a damaged
 * `saved` loses only the pointer to the copy, and the token still decides who may write.
 */
function readLease(value: unknown): VoiceRecoveryLease | null {
  if (!isRecord(value) || typeof value.token !== "string") return null;
  const { token, saved } = value;
  if (!isRecord(saved) || typeof saved.key !== "string" || typeof saved.revision !== "string")
    return { token, saved: null };
  return { token, saved: { key: saved.key, revision: saved.revision } };
}

const mostCharacters = 130;

/**
 * Refuses an empty target and one of more than 130 characters, so neither ever becomes part of a
 * path.
 */
function leasePath({ scope, target }: ChatAddress): string {
  const isChat = (scope === "chat" || scope === "group") && target !== "" && target.length <= mostCharacters;
  if (!isChat) throw new Error("Неверная переписка");
  return `${voiceLeases}${scope}/${target}`;
}

/**
 * With an empty token this is the common beginning of a conversation's keys, by which `saveCopy`
 * finds the older copies.
 */
const keyOf = (target: string, token: string) => `${recordingTarget}${target}:${token}`;

export function createVoiceRecoveryStore(store: VoiceRecoveryDevice = offlineStore) {
  const copies = createAttachmentDraftStore(store);
  const queue = createChain();

  /** Removes the copy that the lease names, if `isMeant` accepts it. */
  async function remove(
    { owner, epoch }: offlineStore.OfflineIdentity,
    address: ChatAddress,
    isMeant: (lease: VoiceRecoveryLease) => boolean,
  ): Promise<boolean> {
    const step = (lease: VoiceRecoveryLease | null) =>
      lease && isMeant(lease) ? { ...lease, saved: null } : undefined;
    // The pointer goes first and the draft second: a failure in between leaves a draft that no
    // lease names, not a lease that names a missing draft. `before` is needed because the changed
    // lease has lost the key and revision.
    const change = await changeRecord(store, { owner, epoch }, leasePath(address), readLease, step);
    const saved = change?.isOwn && change.before?.saved;
    return saved ? copies.clear(owner, address.scope, saved.key, saved.revision, epoch) : false;
  }

  async function saveCopy(
    { owner, epoch }: offlineStore.OfflineIdentity,
    { scope, target }: ChatAddress,
    token: string,
    file: Blob,
    revision: string,
  ): Promise<boolean> {
    if (!isRecording(file, "audio")) throw new Error("Неверная голосовая запись");
    const key = keyOf(target, token);
    const path = attachmentDraftPath({ scope, target: key });
    let isNewest = false;
    let bytes = "";
    const isSaved = await keepFile(store, { owner, epoch }, path, file, async (blobPath) => {
      bytes = blobPath;
      // Looks at the lease during the update itself, so a recording started meanwhile in another
      // window is noticed, and the outdated one replaces neither record.
      const replace = ([stored]: offlineStore.PairValues): offlineStore.PairValues | undefined => {
        isNewest = readLease(stored)?.token === token;
        const copy = { revision, blobPath, ...fileRecord(file), uploaded: null };
        return isNewest ? [{ token, saved: { key, revision } }, copy] : undefined;
      };
      const pair = [leasePath({ scope, target }), path] as const;
      return (await store.updateSnapshotPair(owner, pair, replace, epoch)) !== null && isNewest;
    });
    // For the target `a` this ends with `a:`. The rest of its own copy's path is just the token,
    // which has no colon, while the conversation `a:b` leaves `b:` and a token, and is kept.
    const beginning = attachmentDraftPath({ scope, target: keyOf(target, "") });
    // the id of another conversation may begin with this one's: then its path has one more colon
    const isKept = (other: string) => other === path || other === bytes || other.slice(beginning.length).includes(":");
    // Older copies go only after the new one is stored, so a failed save leaves the previous copy
    // in place.
    if (isSaved) await dropOthers(store, owner, beginning, isKept);
    return isSaved;
  }

  async function readVoice(owner: string, { scope, target }: ChatAddress): Promise<AttachmentDraft | null> {
    const saved = readLease((await store.loadSnapshot(owner, leasePath({ scope, target })))?.value)?.saved;
    const copy = saved ? await copies.read(owner, scope, saved.key) : null;
    // A draft whose revision differs from the one in the lease isn't the copy meant, so it counts
    // as missing. Without a lease both sides are undefined and the answer is null.
    return copy?.revision === saved?.revision ? copy : null;
  }

  return {
    async start(owner: string, scope: ChatScope, target: string): Promise<CaptureRecoveryHandle<AttachmentDraft>> {
      const address = { scope, target };
      const path = leasePath(address);
      const identity = await holdIdentity(store, owner);
      const token = uuid();
      // Takes over the pointer to an earlier copy, so that `read` still finds it until the first
      // save of this recording.
      const step = (lease: VoiceRecoveryLease | null) => ({ token, saved: lease?.saved ?? null });
      if (!(await changeRecord(store, identity, path, readLease, step)))
        throw new Error("Не удалось сохранить начало записи");
      const key = keyOf(target, token);
      return createCaptureHandle(queue, {
        token,
        save: (file, revision) => saveCopy(identity, address, token, file, revision),
        // Reads by this recording's own key, not through the lease, which may already belong to a
        // newer recording.
        finish: () => copies.read(owner, scope, key),
        // Before the first save the lease may still point to an earlier recording's copy;
        // comparing the keys keeps that one.
        discard: () => remove(identity, address, ({ saved }) => saved?.key === key),
      });
    },

    /** Reads the copy of an interrupted recording. */
    async read(owner: string, scope: ChatScope, target: string): Promise<AttachmentDraft | null> {
      // Waits its turn behind the work already in the queue, such as a save.
      return queue(() => readVoice(owner, { scope, target }));
    },

    /** Counts the conversations with a copy. */
    async count(owner: string): Promise<number> {
      // A lease stays after its copy is removed, with `saved` null, so the leases alone can't be
      // counted.
      const found = await loadAll(store, owner, voiceLeases);
      return found.filter((lease) => readLease(lease)?.saved).length;
    },

    async clear(owner: string, scope: ChatScope, target: string, revision: string, epoch: number): Promise<boolean> {
      // Removes only the copy that the caller has seen. If a later save has changed the revision,
      // nothing is removed and the answer is false.
      const isMeant = ({ saved }: VoiceRecoveryLease) => saved?.revision === revision;
      return queue(() => remove({ owner, epoch }, { scope, target }, isMeant));
    },
  };
}

export const voiceRecovery = createVoiceRecoveryStore();
