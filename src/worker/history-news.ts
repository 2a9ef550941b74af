import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { attachmentKey, clearDeletedMessageCaches } from "./deleted-message-cache";
import { noteExpiringFiles } from "./expiring-files";
import { type MarkedConversation, rememberDeletedMessages } from "./offline-message-marks";

export type NewsStore = Pick<
  OfflineStore,
  "offlineIdentity" | "loadSnapshot" | "updateSnapshot" | "inspectDownloadedChatFiles" | "removeDownloadedChatFiles"
>;

/**
 * What a fresh page of a conversation means for what the device keeps of its messages elsewhere: attachments, and pages
 * that were saved earlier. Every page passes here, whoever asked for it. What the user has starred stays.
 */
export async function followHistoryPage(
  store: NewsStore,
  conversation: MarkedConversation,
  page: unknown,
): Promise<void> {
  const messages = isRecord(page) && Array.isArray(page.messages) ? page.messages.filter(isRecord) : [];
  const isPlain = ({ favorite }: Record<string, unknown>) => favorite === 0 || favorite === false;

  const deleted = messages.filter((message) => message.deleted && isPlain(message) && isId(message.id));
  if (deleted.length > 0) {
    const gone = { ...conversation, messages: deleted.map(({ id }) => String(id)) };
    await rememberDeletedMessages(store, gone);
    await clearDeletedMessageCaches({ ...gone, store, confirmed: true });
  }

  const { scope, target } = conversation;
  const ends = new Map<string, number | null>();
  for (const message of messages) {
    if (!message.media || typeof message.expires !== "number") continue;
    ends.set(attachmentKey(scope, target, String(message.id)), isPlain(message) ? message.expires : null);
  }
  if (ends.size > 0) await noteExpiringFiles(store, conversation, ends);
}
