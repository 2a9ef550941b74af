import { namedMediaBlob } from "../store/attachment-file-name";
import * as offlineStore from "../store/offline-store";
import { offlineCacheKey } from "../worker/offline-policy";
import { createSavedAccess } from "../worker/saved-access";
import { findSavedAnswer } from "../worker/saved-answer";

export interface SavedChatFile {
  owner: string;
  file: File;
}

/**
 * Reads the copy of a file that this device keeps for the signed-in account, by the same rules as the service
 * worker. Null when the account has none that it may see.
 */
export async function readSavedChatFile(
  url: URL,
  expected: string | null = null,
  store: typeof offlineStore = offlineStore,
): Promise<SavedChatFile | null> {
  const { owner, epoch } = await store.offlineIdentity();
  if (!owner || (expected && expected !== owner)) return null;
  const read = { request: new Request(url), url, key: offlineCacheKey(url), owner, epoch };
  const response = (await findSavedAnswer(store, createSavedAccess(store), read))?.response;
  return response?.ok ? { owner, file: namedMediaBlob(await response.blob(), response) } : null;
}
