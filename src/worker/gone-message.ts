import type { OfflineStore } from "../store/offline-store";
import { attachmentKey } from "./deleted-message-cache";
import { hasFileEnded } from "./expiring-files";
import { applyOfflineMessageMarks, type MarkedConversation } from "./offline-message-marks";

/** Whether this device knows that the message is hidden, deleted or expired. Also true when the account has changed. */
export async function isMessageGone(
  store: Pick<OfflineStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshot">,
  conversation: MarkedConversation,
  id: string,
): Promise<boolean> {
  const { owner, scope, target } = conversation;
  if (await hasFileEnded(store, owner, attachmentKey(scope, target, id))) return true;
  const left = await applyOfflineMessageMarks(store, { ...conversation, messages: [{ id, deleted: 0 }] });
  return !left?.some(({ deleted }) => !deleted);
}
