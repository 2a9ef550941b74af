import { isId } from "../kit/ids";
import { ApiError } from "../kit/request-json";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineStore, RemovedFiles } from "../store/offline-store";
import type { MarkedConversation } from "./offline-message-marks";
import { attachmentKey } from "./offline-policy";

export interface DeletedMessages extends MarkedConversation {
  store: Pick<OfflineStore, "offlineIdentity" | "inspectDownloadedChatFiles" | "removeDownloadedChatFiles">;
  /** At most 500 ids. */
  messages: readonly string[];
  /** Whether the server itself has said that they are deleted. */
  confirmed: boolean;
}

/** Removes the copies of attachments whose messages are gone. A refusal has the status 409 and leaves every copy. */
export async function clearDeletedMessageCaches({
  store,
  owner,
  epoch,
  scope,
  target,
  messages,
  confirmed,
}: DeletedMessages): Promise<RemovedFiles> {
  const refused = () => new ApiError("Аккаунт или переписка изменились. Копии сохранены.", 409);
  const isConversation = (scope === "chat" || scope === "group") && target.length >= 1 && target.length <= 200;
  const isSound = confirmed && isConversation && messages.length <= 500 && messages.every(isId);
  if (!isSound || !(await isCurrentIdentity(store, { owner, epoch }))) throw refused();
  if (messages.length === 0) return { removed: 0, bytes: 0 };
  const keys = messages.map((message) => attachmentKey(scope, target, message));
  const copies = await store.inspectDownloadedChatFiles(owner, epoch, keys);
  const removed = copies && (await store.removeDownloadedChatFiles(owner, copies, epoch));
  if (!removed) throw refused();
  return removed;
}
