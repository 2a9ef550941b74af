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
 * The copy of a conversation's file that the device keeps for the account in use, under the rules by which the worker
 * shows it. Null: there is none that it may see.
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
