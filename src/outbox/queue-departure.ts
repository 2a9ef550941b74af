import { isRecord } from "../kit/records";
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
 * How messages leave the queue. A sent one stays until the history on this device shows it, with its attachment. Then a
 * small proof takes its place, written first: a crash between the two steps costs a repeat, never the knowledge that
 * this revision was sent.
 */

/** What a large file needs, which is kept in parts elsewhere. Without them such a message stays. */
export interface LargeFileHooks {
  /** From now on the file can be read from the device through its message, which the server has. */
  largeHistoryReady?: (owner: string, epoch: number, entry: QueuedMessage) => Promise<boolean>;
  /** The queue's hold on the file is released under the proof. */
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

/** Where the device keeps a page of this conversation; null when the path names no such page. */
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

/** The server's copy says the same; after an edit or a deletion its text is its own affair. */
function isCopy(message: Record<string, unknown> | undefined, entry: QueuedMessage): boolean {
  if (!message || (message.reply_to ?? null) !== entry.replyTo) return false;
  if (message.deleted || message.edited) return true;
  return message.body === entry.body && (message.media ?? null) === entry.deliveredMedia;
}

interface HistoryPage extends Record<string, unknown> {
  messages: unknown[];
}

const isPage = (value: unknown): value is HistoryPage => isRecord(value) && Array.isArray(value.messages);

/** Where the server has a message that it was sent: in the conversation, or already hidden, deleted or expired. */
type Place = "there" | "gone" | "unknown";

/** The page has the place where this message would stand. */
function reachesBackTo({ created }: QueuedMessage, { nextCursor, window, messages }: HistoryPage): boolean {
  const isFromStart = isRecord(window) ? window.atOldest === true : !nextCursor;
  const [first] = messages;
  return isFromStart || (isRecord(first) && Number(first.created) < created);
}

/** Messages of this conversation disappear, and this one has had its time. */
const hasExpired = ({ sentAt = Number.NaN }: QueuedMessage, { ttl }: HistoryPage): boolean =>
  typeof ttl === "number" && ttl > 0 && sentAt + ttl <= Date.now();

interface Editable {
  older: unknown;
  text: unknown;
  file: AttachmentDraftRecord | null;
}

/** While its own draft can come back, a message stays: together they show that it was sent. */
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

  /** The bytes that were sent become the device copy: nobody has to fetch them back. */
  async function keepFile(owner: string, epoch: number, entry: QueuedMessage): Promise<boolean> {
    const path = fileKey(entry);
    if ((await load(owner, path)) instanceof Blob) return true;
    const bytes = entry.blobPath && (await load(owner, entry.blobPath));
    if (!(bytes instanceof Blob)) return false;
    const file = new File([bytes], entry.file?.name ?? unnamedAttachment, { type: bytes.type });
    return store.saveBlobSnapshot(owner, path, file, epoch, "strict");
  }

  /**
   * Those of one conversation's sent messages, given in their order, whose outcome its saved history shows. One that is
   * there leaves with its file at hand; nobody needs the file of one that is gone.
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
    const page = key && (await load(owner, key));
    if (!isPage(page)) return [];
    const own = page.messages.filter(isRecord).filter(({ sender }) => sender === owner);
    const messages = new Map(own.map((message) => [message.id, message]));
    const lastShown = entries.findLastIndex((entry) => isCopy(messages.get(entry.id), entry));

    const findPlace = async (entry: QueuedMessage, index: number): Promise<Place> => {
      const message = messages.get(entry.id);
      if (message && !isCopy(message, entry)) return "unknown";
      if (message) return message.media === entry.deliveredMedia && !message.deleted ? "there" : "gone";
      // what arrived before another one stands further up, unless the page has its place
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

  /** What could still be edited and sent again in this conversation. */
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
    // one that is being cancelled since then stays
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
