import type { App } from "../app/app";
import type { ChatAddress } from "../model/chat-address";
import { type ChatMessage, type InboxRow, isInboxRow } from "../model/chat-records";
import { isPageOffline } from "../offline/connectivity";
import { readPreparedRevisions } from "../offline/prepared-chats";
import { captureIdentity } from "../store/device-record";
import type { OfflineStore } from "../store/offline-store";
import * as offlineStore from "../store/offline-store";
import { applyOfflineMessageMarks, marksFolder, marksPath } from "../worker/offline-message-marks";
import { offlineVisible } from "../worker/offline-policy";
import { openSavedHistories } from "../worker/saved-history";
import { createThreadOfflineAccess } from "../worker/thread-offline-access";

export type PreparedDevice = Pick<
  OfflineStore,
  "offlineIdentity" | "loadSnapshot" | "loadSnapshots" | "listSnapshots" | "updateSnapshot"
>;

/** Gives the whole histories of those conversations, by their ids, that need no server. */
export type ReadPrepared = (chats: readonly InboxRow[]) => Promise<ReadonlyMap<string, ChatMessage[]>>;

/** Conversations to ask for at once. */
export const preparedAtOnce = 25;

const nothing: ReadPrepared = async () => new Map();

/**
 * Reads conversations that the device has saved for offline use and that have not changed since. That takes no time and
 * no paid data.
 */
export async function openPreparedHistories(
  owner: string,
  store: PreparedDevice = offlineStore,
): Promise<ReadPrepared> {
  const identity = await captureIdentity(store, owner);
  if (!identity) return nothing;
  const revisions = await readPreparedRevisions(store, owner);
  const readHistories = await openSavedHistories(store, identity);
  const marked = new Set(await store.listSnapshots(owner, marksFolder));
  const access = createThreadOfflineAccess(store);

  /** Whether the user may still read the chat. Access to a group can end before the server's list shows it. */
  async function isOpen({ scope, id }: InboxRow): Promise<boolean> {
    if (scope === "chat" && !isPageOffline()) return true;
    return !(await access.denied(owner, `/api/thread?${new URLSearchParams({ scope, target: id })}`));
  }

  return async (chats) => {
    const found = new Map<string, ChatMessage[]>();
    const unchanged: InboxRow[] = [];
    for (const chat of chats) {
      const isSame = chat.revision !== undefined && revisions.get(`${chat.scope}/${chat.id}`) === chat.revision;
      if (isSame && (await isOpen(chat))) unchanged.push(chat);
    }
    const histories = await readHistories(unchanged.map(({ scope, id }) => ({ scope, target: id })));
    for (const [index, { scope, id }] of unchanged.entries()) {
      const history = histories?.[index];
      if (!history?.complete) continue;
      const conversation = { ...identity, scope, target: id };
      const messages = marked.has(marksPath(conversation))
        ? await applyOfflineMessageMarks(store, { ...conversation, messages: history.messages })
        : history.messages;
      // removes disappearing messages whose time is over, also from quotes
      const shown = offlineVisible("/api/thread", { messages }) as { messages: ChatMessage[] | null };
      if (shown.messages) found.set(id, shown.messages);
    }
    return found;
  };
}

/** The whole history of one conversation, oldest first; null when the server may know more of it than the device. */
export async function readPreparedHistory(
  { api }: Pick<App, "api">,
  owner: string,
  { scope, target }: ChatAddress,
): Promise<ChatMessage[] | null> {
  // asks the server for the list, because the page's own copy may be older than the last change
  const [rows, read] = await Promise.all([api("inbox", undefined, owner), openPreparedHistories(owner)]);
  const row = Array.isArray(rows) && rows.filter(isInboxRow).find((row) => row.scope === scope && row.id === target);
  return (row && (await read([row])).get(target)) || null;
}
