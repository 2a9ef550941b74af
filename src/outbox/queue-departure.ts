import { isRecord } from "../kit/records";
import { serverTime } from "../kit/server-time";
import { textDigest } from "../kit/text-digest";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChatAddress } from "../model/chat-address";
import { type AttachmentDraftRecord, attachmentDraftPath, readAttachmentDraft } from "../store/attachment-records";
import { isCurrentIdentity } from "../store/device-record";
import { isMessageGone } from "../worker/gone-message";
import { offlineCacheKey } from "../worker/offline-policy";
import { isSameChat, type MessageReceiptProof, type QueuedMessage, receiptPath } from "./queued-message";
import type { DeviceStore, StoredList } from "./stored-list";

/**
 * Removes settled messages from the queue. A sent one stays until the history on this device shows it, with its
 * attachment. Then a small proof replaces it. The proof is written first, so that even after a crash it is known that
 * this revision was sent.
 */

/**
 * Steps for large files, which are kept in parts elsewhere. Without these functions a message with such a file stays.
 */
export interface LargeFileHooks {
  /** Makes the file readable through its message in the history. Answers false when that isn't possible yet. */
  largeHistoryReady?: (owner: string, epoch: number, entry: QueuedMessage) => Promise<boolean>;
  /** Releases the queue's reference to the file. The proof at `proofPath` must exist. */
  releaseLargeReceipt?: (owner: string, epoch: number, entry: QueuedMessage, proofPath: string) => Promise<boolean>;
}

export function conversationsOf(entries: readonly QueuedMessage[]): QueuedMessage[][] {
  const groups: QueuedMessage[][] = [];
  for (const entry of entries) {
    const group = groups.find(([first]) => first && isSameChat(first, entry));
    if (group) group.push(entry);
    else groups.push([entry]);
  }
  return groups;
}

/** The key of a saved history page; null when the path names no page of this conversation. */
function historyKey({ scope, target }: ChatAddress, path: string): string | null {
  const [name, fields] = path.split("?");
  const query = new URLSearchParams(fields);
  const isPage =
    name === "/api/thread" && query.get("scope") === scope && query.get("target") === target && !query.get("q");
  return isPage ? offlineCacheKey(path) : null;
}

const firstPage = ({ scope, target }: ChatAddress) => `/api/thread?${new URLSearchParams({ scope, target })}`;

const fileKey = ({ scope, target, id }: QueuedMessage) =>
  offlineCacheKey(`/api/chat-file?${new URLSearchParams({ scope, target, message: id })}`);

/** Whether the server's message is a copy of this entry. After an edit or a deletion its text may differ. */
function isCopy(message: Record<string, unknown> | undefined, entry: QueuedMessage): boolean {
  if (!message || (message.reply_to ?? null) !== entry.replyTo) return false;
  if (message.deleted || message.edited) return true;
  return message.body === entry.body && (message.media ?? null) === entry.deliveredMedia;
}

interface HistoryPage extends Record<string, unknown> {
  messages: unknown[];
}

const isPage = (value: unknown): value is HistoryPage => isRecord(value) && Array.isArray(value.messages);

/** Where a sent message is now: in the conversation, or already hidden, deleted or expired. */
type Place = "there" | "gone" | "unknown";

/** Whether the page of history reaches back to the time of this message, and would show it. */
function reachesBackTo({ created }: QueuedMessage, { nextCursor, window, messages }: HistoryPage): boolean {
  const isFromStart = isRecord(window) ? window.atOldest === true : !nextCursor;
  const [first] = messages;
  return isFromStart || (isRecord(first) && Number(first.created) < serverTime.of(created));
}

/** Whether this message has expired, in a conversation with disappearing messages. */
const hasExpired = ({ sentAt = Number.NaN }: QueuedMessage, { ttl }: HistoryPage): boolean =>
  typeof ttl === "number" && ttl > 0 && sentAt + ttl <= Date.now();

interface Editable {
  older: unknown;
  text: unknown;
  file: AttachmentDraftRecord | null;
}

/**
 * Whether the draft of this message can still return to the composer. Until then the message stays, as it shows that
 * the draft was sent.
 */
function isEditable(entry: QueuedMessage, { older, text, file }: Editable): boolean {
  const isCancelled = entry.status === "cancelled";
  if (entry.legacy && isRecord(older) && older.status === "pending" && (isCancelled || older.id === entry.id))
    return true;
  if (isCancelled) return false;
  if (isRecord(text) && text.revision === entry.revision && text.body) return true;
  if (!file) return false;
  if (entry.attachmentRevision !== null && file.revision === entry.attachmentRevision) return true;
  return entry.legacy === true && entry.deliveredMedia !== null && file.uploaded === entry.deliveredMedia;
}

export function createQueueDeparture(
  store: DeviceStore,
  list: StoredList<QueuedMessage>,
  { largeHistoryReady, releaseLargeReceipt }: LargeFileHooks,
) {
  const load = async (owner: string, path: string): Promise<unknown> =>
    (await store.loadSnapshot(owner, path))?.value ?? null;

  /** Keeps the sent bytes as the saved copy of the attachment, so that they needn't be downloaded. */
  async function keepFile(owner: string, epoch: number, entry: QueuedMessage): Promise<boolean> {
    const path = fileKey(entry);
    if ((await load(owner, path)) instanceof Blob) return true;
    const bytes = entry.blobPath && (await load(owner, entry.blobPath));
    if (!(bytes instanceof Blob)) return false;
    const file = new File([bytes], entry.file?.name ?? unnamedAttachment, { type: bytes.type });
    return store.saveBlobSnapshot(owner, path, file, epoch, "strict");
  }

  /**
   * Answers which sent messages of one conversation may leave, because the saved history shows their outcome. `entries`
   * are in their order. The file of a message that is still there is kept first.
   */
  async function historyReady(
    owner: string,
    epoch: number,
    entries: readonly QueuedMessage[],
    historyPath?: string,
  ): Promise<QueuedMessage[]> {
    const [first] = entries;
    if (!first) return [];
    const path = historyPath ?? firstPage(first);
    const key = historyKey(first, path);
    // a page that the device has put together from others has no copy of its own
    const page = key && ((await load(owner, key)) ?? (await load(owner, offlineCacheKey(firstPage(first)))));
    if (!isPage(page)) return [];
    const own = page.messages.filter(isRecord).filter(({ sender }) => sender === owner);
    const messages = new Map(own.map((message) => [message.id, message]));
    const lastShown = entries.findLastIndex((entry) => isCopy(messages.get(entry.id), entry));

    const findPlace = async (entry: QueuedMessage, index: number): Promise<Place> => {
      const message = messages.get(entry.id);
      if (message && !isCopy(message, entry)) return "unknown";
      if (message) return message.media === entry.deliveredMedia && !message.deleted ? "there" : "gone";
      // a message that was sent before a shown one is further up, unless the page reaches back so far
      if (index < lastShown) return reachesBackTo(entry, page) ? "gone" : "there";
      const isGone = hasExpired(entry, page) || (await isMessageGone(store, { owner, epoch, ...entry }, entry.id));
      return isGone ? "gone" : "unknown";
    };
    const hasFile = (entry: QueuedMessage) =>
      entry.externalFile ? (largeHistoryReady?.(owner, epoch, entry) ?? false) : keepFile(owner, epoch, entry);

    const ready: QueuedMessage[] = [];
    for (const [index, entry] of entries.entries()) {
      const place = await findPlace(entry, index);
      if (place === "gone" || (place === "there" && (!entry.deliveredMedia || (await hasFile(entry)))))
        ready.push(entry);
    }
    return (await isCurrentIdentity(store, { owner, epoch })) ? ready : [];
  }

  /** The drafts of this conversation that could still be edited and sent again. */
  async function readEditable(owner: string, address: ChatAddress): Promise<Editable> {
    const { scope, target } = address;
    const paths = [`pending-send/${scope}/${target}`, `draft/${scope}/${target}`, attachmentDraftPath(address)];
    const [older, text, file] = await Promise.all(paths.map((path) => load(owner, path)));
    return { older, text, file: readAttachmentDraft(file) };
  }

  async function prove(owner: string, epoch: number, entry: QueuedMessage): Promise<boolean> {
    const { id, scope, target, revision, created, replyTo } = entry;
    const status = entry.status === "cancelled" ? "cancelled" : "sent";
    const bodyDigest = await textDigest(entry.body);
    const proof: MessageReceiptProof = { id, status, scope, target, revision, created, replyTo, bodyDigest };
    const path = await receiptPath(owner, entry);
    if (!(await store.saveSnapshot(owner, path, proof, epoch, "strict"))) return false;
    return !entry.externalFile || (releaseLargeReceipt?.(owner, epoch, entry, path) ?? status === "cancelled");
  }

  /** Replaces sent and cancelled messages of one conversation by their proofs; answers those that have left. */
  async function forget(owner: string, epoch: number, entries: readonly QueuedMessage[]): Promise<QueuedMessage[]> {
    const [first] = entries;
    if (!first) return [];
    const editable = await readEditable(owner, first);
    const proven = new Map<string, QueuedMessage>();
    for (const entry of entries) {
      if (isEditable(entry, editable)) continue;
      if (await prove(owner, epoch, entry)) proven.set(entry.id, entry);
    }
    // a message whose cancellation has begun since then stays
    const isDone = (entry: QueuedMessage) => proven.get(entry.id)?.status === entry.status;
    const left = await list.update(owner, epoch, (all) =>
      all.some(isDone) ? all.filter((entry) => !isDone(entry)) : undefined,
    );
    if (!left) return [];
    const gone = [...proven.values()].filter(({ id }) => !left.some((entry) => entry.id === id));
    const blobs = gone.flatMap(({ blobPath }) => blobPath ?? []);
    await Promise.allSettled(blobs.map((path) => store.removeSnapshot(owner, path, epoch)));
    return gone;
  }

  return { historyReady, forget };
}
