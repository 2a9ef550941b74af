import type { RecordStore } from "../store/offline-store";
import { hasFileEnded } from "./expiring-files";
import { loadMarks, type MarkedConversation } from "./offline-message-marks";
import { attachmentKey } from "./offline-policy";

/**
 * Whether the file of a message has gone with it, as far as this device knows. Also true when the account has changed.
 */
export async function isMessageGone(
  store: RecordStore,
  conversation: MarkedConversation,
  id: string,
): Promise<boolean> {
  const { owner, scope, target } = conversation;
  if (await hasFileEnded(store, owner, attachmentKey(scope, target, id))) return true;
  const marks = await loadMarks(store, conversation);
  const mark = marks?.get(id);
  return !marks || mark?.hide === true || mark?.delete === true;
}
