import { isRecord } from "../kit/records";
import { withLargeCopies } from "../large-files/large-copies";
import { largeHistoryFile, largeHistoryPath } from "../store/downloaded-files";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";

const files = "/api/chat-file?";

const fieldsOf = (path: string): Record<string, string> =>
  Object.fromEntries(new URL(path, "http://device").searchParams);

/**
 * Deletes the copies of conversations that the server no longer lists: the account was blocked there, or has lost
 * access to a group. Drafts that were never sent stay. `listed` has the present conversations as "scope/id", and was
 * read at `readAt`.
 */
export async function removeClosedChats(
  device: OfflineStore,
  { owner, epoch }: OfflineIdentity,
  listed: ReadonlySet<string>,
  readAt: number,
): Promise<void> {
  const store = withLargeCopies(device);
  const isClosed = ({ scope, target }: Record<string, unknown>) => Boolean(target) && !listed.has(`${scope}/${target}`);
  const listClosed = async (beginning: string) =>
    (await store.listSnapshots(owner, beginning)).filter((path) => isClosed(fieldsOf(path)));

  const inParts = (await listClosed(largeHistoryPath(files))).map(largeHistoryFile);
  const copies = await store.inspectDownloadedChatFiles(owner, epoch, [...(await listClosed(files)), ...inParts]);
  if (copies && copies.length > 0) await store.removeDownloadedChatFiles(owner, copies, epoch);

  const pages = [...(await listClosed("/api/thread?")), ...(await listClosed("/api/chat-"))];
  // the address of a card that was read by its id doesn't name the conversation, but its content does
  const alone = (await store.listSnapshots(owner, "/api/chat-")).filter((path) => !fieldsOf(path).target);
  for (const path of [...pages, ...alone].filter((page) => !page.startsWith(files))) {
    const page = await store.loadSnapshot(owner, path);
    const isOver = page && isClosed({ ...(isRecord(page.value) && page.value), ...fieldsOf(path) });
    // a conversation may have begun while the list was on its way
    if (isOver && page.saved < readAt) await store.removeSnapshot(owner, path, epoch);
  }
}
