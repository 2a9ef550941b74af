/*
 * Keeps a record per conversation that lists the chosen large files, while the repository holds
 * their bytes. The two are tied by an id made from owner, conversation and revision, and by a
 * draft reference on the file. Saving stores the bytes, then takes the reference, then writes the
 * record. Removing notes the removal, releases the reference, ends the upload or deletes the
 * server's file, cleans up the device and clears the note last. Access to the record runs between
 * two account checks, and a record that can't be changed gives a 409.
 */
import { unheard } from "../kit/faults";
import type { ChatScope } from "../model/chat-address";
import { externalFileMetadata, largeFileKey } from "../outbox/large-file-binding";
import { largeDraftsPath } from "../store/attachment-records";
import { isCurrentIdentity } from "../store/device-record";
import { insistGuarded } from "../store/guarded-write";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { openDescribed } from "./kept-large-files";
import {
  checkRoom,
  draftReference,
  isRemoving,
  itemOf,
  type LargeDrafts,
  readLargeDrafts,
  withoutRemoval,
  withRemoval,
  withSelected,
} from "./large-draft-record";
import { isStillReferenced, refusal } from "./large-file-refusal";
import { storingLock } from "./large-file-sweep";
import type {
  EncryptedUploadRepository,
  LargeAttachment,
  LargeAttachmentDraft,
  LocalCleanup,
  UploadCancelled,
  UploadDiscarded,
} from "./large-files";

export interface LargeAttachmentDraftOptions extends OfflineIdentity {
  store: Pick<OfflineStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshot" | "updateSnapshotGuarded">;
  repository: Pick<
    EncryptedUploadRepository,
    | "saveFile"
    | "file"
    | "digest"
    | "load"
    | "retainFile"
    | "releaseFileGuarded"
    | "queueCommitGuards"
    | "cleanupCancelled"
    | "cleanupPublishedCache"
  >;
  /** Ends an upload that has not been published. */
  cancelUpload: (id: string) => Promise<UploadCancelled>;
  /** Asks the server to forget a published file. */
  discardUpload: (id: string) => Promise<UploadDiscarded>;
  /**
   * When left out, `navigator.locks` is used, so that saves in other tabs of the same origin wait
   * for each other too.
   */
  locks?: Pick<LockManager, "request">;
}

const confirmed = { confirm: true } as const;

/**
 * Keeps the large files that the user has chosen in each conversation, until the user removes them. One of them can be
 * selected for the next message. A removal is noted before it begins, so that it can be finished after a crash.
 */
export function createLargeAttachmentDraft(options: LargeAttachmentDraftOptions): LargeAttachmentDraft {
  const { store, repository, owner, epoch, cancelUpload, discardUpload, locks = navigator.locks } = options;

  async function checkAccount(): Promise<void> {
    if (!(await isCurrentIdentity(store, { owner, epoch })))
      throw refusal(409, "Аккаунт изменился. Вложение сохранено.");
  }

  /** Runs `work`, and fails when the account has changed meanwhile. */
  async function inAccount<Result>(work: () => Promise<Result>): Promise<Result> {
    // The first check keeps `work` from starting for an account that is gone. The second keeps its
    // result from being used if the account changed while it ran, but it doesn't undo what `work`
    // has written.
    await checkAccount();
    const result = await work();
    await checkAccount();
    return result;
  }

  // The etag belongs to the same read as the drafts, so a caller can guard a later step with it.
  // It is null when there is no record.
  async function load(path: string): Promise<{ drafts: LargeDrafts; etag: string | null }> {
    const record = await inAccount(() => store.loadSnapshot(owner, path));
    return { drafts: readLargeDrafts(record?.value), etag: record?.etag ?? null };
  }

  // `step` gets the record as the store hands it over at the time of writing, not one loaded
  // earlier, so a change made in between isn't overwritten. An empty answer from the store becomes
  // a 409 with the text `refused`.
  async function change(
    path: string,
    step: (drafts: LargeDrafts) => LargeDrafts | undefined,
    refused: string,
  ): Promise<void> {
    const next = (stored: unknown) => step(readLargeDrafts(stored));
    if (!(await inAccount(() => store.updateSnapshot(owner, path, next, epoch, "strict")))) throw refusal(409, refused);
  }

  /**
   * Stores the selection, unless the file is being removed. It tries again when another large file is stored at the
   * same time.
   */
  async function select(scope: ChatScope, target: string, item: LargeAttachment): Promise<LargeAttachment> {
    const path = largeDraftsPath({ scope, target });
    const next = (stored: unknown) => withSelected(readLargeDrafts(stored), item);
    const { id } = item.file;
    // The reference is taken before the record names the file, and the guards below are asked for
    // with this same reference.
    await repository.retainFile(id, draftReference(id));
    const stored = await insistGuarded(async () => {
      // The guards are fetched again on each try, because those of a try that lost are out of
      // date.
      const guards = await repository.queueCommitGuards(id, draftReference(id));
      return inAccount(() => store.updateSnapshotGuarded(owner, path, next, guards, epoch, "strict"));
    });
    if (stored === null) throw refusal(409, "Не удалось сохранить выбор вложения. Сам файл сохранён отдельно.");
    return item;
  }

  /** Ends the upload, or deletes the file from the server. Answers null when something else still needs it. */
  async function withdraw(id: string): Promise<UploadCancelled | UploadDiscarded | null> {
    // A job that already waits for its discard goes straight there, so a repeated removal goes on
    // where it stopped. Otherwise the upload is cancelled first, and the discard follows only if
    // the answer says that the file was published already.
    try {
      const job = await repository.load(owner, id);
      // The `await` is needed: without it a rejection would bypass the `catch` below, and a file
      // still in use would give an error instead of null.
      if (job?.state === "discard_requested") return await discardUpload(id);
      const answer = await cancelUpload(id);
      return "alreadyPublished" in answer ? await discardUpload(id) : answer;
    } catch (error) {
      if (isStillReferenced(error)) return null;
      throw error;
    }
  }

  return {
    /** Stores a file. After a failure nothing of it stays on the device. */
    async save(scope, target, file, revision, storing) {
      // The check comes before the file is stored, so that a refusal costs no space and needs no
      // clean-up.
      checkRoom((await load(largeDraftsPath({ scope, target }))).drafts, revision);
      const id = await largeFileKey(owner, scope, target, revision);
      // The lock is named after the id, so two saves of one revision in one conversation run in
      // turn. It is held through the clean-up as well, which therefore can't delete parts that a
      // second save is writing.
      return locks.request(storingLock(id), async () => {
        try {
          const { name, type, size } = await repository.saveFile(id, file, storing);
          const sha256 = await repository.digest(id);
          const stored = externalFileMetadata({ kind: "resumable-v1", id, name, type, size, sha256 });
          return await select(scope, target, { revision, file: stored });
        } catch (error) {
          // the parts of an incomplete file would only take up space
          await withdraw(id)
            .then(() => repository.cleanupCancelled(id, confirmed))
            .catch(unheard);
          // The caller gets the first error. One from the clean-up ends in `unheard` and can't
          // take its place.
          throw error;
        }
      });
    },

    async list(scope, target) {
      const { selected, items } = (await load(largeDraftsPath({ scope, target }))).drafts;
      // The record holds one selected revision, and the flag is derived from it: with "b"
      // selected, the items "a" and "b" get false and true.
      return items.map((item) => ({ ...item, selected: item.revision === selected }));
    },

    async select(scope, target, revision) {
      const item = itemOf((await load(largeDraftsPath({ scope, target }))).drafts, revision);
      if (!item) throw refusal(409, "Версия вложения не найдена");
      // The id is worked out again from this conversation, so an item that was made for another
      // one doesn't match.
      if (item.file.id !== (await largeFileKey(owner, scope, target, revision)))
        throw refusal(409, "Вложение относится к другой переписке");
      // Only a failure matters here, the opened source is dropped: a file that no longer fits its
      // description must not be selected.
      await openDescribed(repository, item.file, "Сохранённое вложение изменилось");
      return select(scope, target, item);
    },

    async pendingRemovals(scope, target) {
      // This is a copy, so the caller can't alter the loaded list. `remove` accepts each of these
      // revisions again.
      return [...(await load(largeDraftsPath({ scope, target }))).drafts.removals];
    },

    async remove(scope, target, revision, { confirm }) {
      if (!confirm) throw refusal(409, "Подтвердите удаление сохранённого вложения");
      const path = largeDraftsPath({ scope, target });
      const id = await largeFileKey(owner, scope, target, revision);
      const { drafts } = await load(path);
      // A noted removal counts as well as an item, so a call after a crash can finish it. If there
      // is neither, only a job whose local file is gone shows that the removal was done before,
      // and the repeated call then succeeds.
      if (!itemOf(drafts, revision) && !drafts.removals.includes(revision)) {
        if (!(await repository.load(owner, id))?.localFileRemoved)
          throw refusal(409, "Сохранённое вложение не найдено");
        return { archiveRemoved: true, cacheRemoved: true, alreadyRemoved: true };
      }
      await change(path, (old) => withRemoval(old, revision), "Не удалось сохранить запрос удаления");
      // The record is loaded again because the guard needs the etag of the version that carries
      // the note.
      const claimed = await load(path);
      if (!isRemoving(claimed.drafts, revision)) throw refusal(409, "Архив изменился");
      // the reference is released only while the removal is still noted
      await repository.releaseFileGuarded(id, draftReference(id), [{ path, etag: claimed.etag }]);

      const answer = await withdraw(id);
      let cleanup: LocalCleanup | null = null;
      if (answer && "retainedPublished" in answer) cleanup = await repository.cleanupPublishedCache(id, confirmed);
      else if (answer) cleanup = await repository.cleanupCancelled(id, confirmed);
      // The note is cleared last. If a step above throws, the revision stays among the pending
      // removals and the call can be repeated. A null answer also gets here: the draft is gone,
      // but the file stays for whatever still needs it.
      await change(path, (old) => withoutRemoval(old, revision), "Очистка выполнена, подтверждение требует повтора");
      if (!cleanup) return { archiveRemoved: true, cacheRemoved: false, retainedForReferences: true };
      const isRetained = answer !== null && "retainedPublished" in answer;
      return { archiveRemoved: true, cacheRemoved: true, ...cleanup, ...(isRetained && { serverFileRetained: true }) };
    },
  };
}
