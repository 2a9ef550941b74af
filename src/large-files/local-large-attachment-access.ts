/*
 * Gives a page an object through which it reads the device's copy of a large message file range by
 * range. The identity in use is settled first, then the access to the conversation, and only after
 * both is the copy looked up. The object reads through a callback that repeats the access check,
 * so it depends on the store for as long as it is used.
 */
import { ChunkedUploadSource } from "../outbox/upload-source";
import type { OfflineIdentity } from "../store/offline-store";
import * as offlineStore from "../store/offline-store";
import { createThreadOfflineAccess } from "../worker/thread-offline-access";
import { openLargeHistory } from "./large-copies";
import type { LargeFileDevice } from "./large-file-records";
import { isMessageFile, type LargeHistoryStore, messageAt } from "./large-history-records";

export interface LocalLargeAttachment extends OfflineIdentity {
  file: ChunkedUploadSource;
}

export interface LocalLargeAttachmentOptions {
  store?: LargeHistoryStore & LargeFileDevice;
  threadAccess?: Pick<ReturnType<typeof createThreadOfflineAccess>, "denied">;
}

/**
 * Opens large files that were sent from this device, for a page without a worker. The caller has checked the account.
 */
export function createLocalLargeAttachmentAccess({
  store = offlineStore,
  threadAccess = createThreadOfflineAccess(store),
}: LocalLargeAttachmentOptions = {}) {
  async function checkAccess(owner: string, url: URL): Promise<void> {
    if (await threadAccess.denied(owner, url)) throw new Error("Доступ к сохранённой переписке закрыт");
  }

  return {
    /** The file at this address; null when the device has none for the account in use. */
    async load(url: URL, expected: string | null = null): Promise<LocalLargeAttachment | null> {
      const { owner, epoch } = await store.offlineIdentity();
      // This comes before `messageAt`, which throws for a bad address: the address of a note's
      // file gives null here and no error.
      if (!owner || (expected && expected !== owner) || !isMessageFile(url)) return null;
      await checkAccess(owner, url);
      const { scope, target, message } = messageAt(url.searchParams);
      const source = await openLargeHistory(store, { owner, epoch }).source(scope, target, message);
      if (!source) return null;
      const { size, name, type } = source;
      const file = new ChunkedUploadSource({
        size,
        name,
        type,
        async readRange(start, end) {
          // The conversation may be closed while the page still holds the file, so the check made
          // at opening doesn't cover later ranges.
          await checkAccess(owner, url);
          return source.readRange(start, end);
        },
      });
      return { owner, epoch, file };
    },
  };
}
