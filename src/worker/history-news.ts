/*
 * Sorts the messages of a history page and passes them on: deleted ones are remembered, the files
 * of those without a star are removed, and the ends of disappearing attachments are noted. The
 * steps run in turn, and an error in one stops those after it.
 */
import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { clearDeletedMessageCaches } from "./deleted-message-cache";
import { noteExpiringFiles } from "./expiring-files";
import { type MarkedConversation, rememberDeletedMessages } from "./offline-message-marks";
import { attachmentKey } from "./offline-policy";

export type NewsStore = Pick<
  OfflineStore,
  "offlineIdentity" | "loadSnapshot" | "updateSnapshot" | "inspectDownloadedChatFiles" | "removeDownloadedChatFiles"
>;

/**
 * Brings what the device keeps of a conversation's messages (attachments, and history pages saved earlier) into line
 * with a fresh history page. The worker calls it for every such page. The file of a starred message stays.
 */
export async function followHistoryPage(
  store: NewsStore,
  conversation: MarkedConversation,
  page: unknown,
): Promise<void> {
  const messages = isRecord(page) && Array.isArray(page.messages) ? page.messages.filter(isRecord) : [];
  // Only an explicit 0 or false counts as not starred. A message without the field is treated as
  // starred, so its file stays.
  const isPlain = ({ favorite }: Record<string, unknown>) => favorite === 0 || favorite === false;

  // One invalid id would make clearDeletedMessageCaches refuse the whole list.
  const deleted = messages.filter((message) => message.deleted && isId(message.id));
  const idsOf = (some: typeof messages) => ({ ...conversation, messages: some.map(({ id }) => String(id)) });
  const gone = idsOf(deleted.filter(isPlain));
  const starred = idsOf(deleted.filter((message) => !isPlain(message)));
  if (starred.messages.length > 0) await rememberDeletedMessages(store, { ...starred, starred: true });
  if (gone.messages.length > 0) {
    await rememberDeletedMessages(store, gone);
    // Throws when the account or epoch has changed, or with more than 500 ids; the ends below are
    // then not noted.
    await clearDeletedMessageCaches({ ...gone, store, confirmed: true });
  }

  const { scope, target } = conversation;
  const ends = new Map<string, number | null>();
  for (const message of messages) {
    if (!message.media || typeof message.expires !== "number") continue;
    // With expires 5000, an unstarred message notes 5000. A starred one notes null, which takes
    // back an end noted before the star was set.
    ends.set(attachmentKey(scope, target, String(message.id)), isPlain(message) ? message.expires : null);
  }
  if (ends.size > 0) await noteExpiringFiles(store, conversation, ends);
}
