import { orElse } from "../kit/faults";
import { createTickets } from "../kit/ticket";
import type { ChatAddress } from "../model/chat-address";
import { attachmentDraftPath, readAttachmentDraft } from "../store/attachment-records";
import { isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { isSameChat, type QueuedMessage, type QueueStatus } from "./queued-message";

/** Waiting messages as the open conversation shows them, with their attachments played from this device. */

export interface QueuedMessageRow {
  id: string;
  sender: string;
  body: string;
  replyTo: string | null;
  created: number;
  media: string | null;
  media_mime: string;
  media_name: string;
  queued: true;
  /** "storing": the queue is just taking it, and knows nothing of it yet. */
  queueStatus: QueueStatus | "storing";
  /** Page-local address of the stored attachment. */
  localUrl: string | null;
  /** Its file goes up piece by piece, and is never whole in the page. */
  largeAttachment?: true;
  fileBytes?: number;
}

/** A message of the server, as far as it concerns the queue. */
interface ShownMessage {
  id: string;
  sender: string;
  media: string | null;
  deleted?: unknown;
}

export interface QueueViewRequest extends ChatAddress {
  owner: string;
  entries: readonly QueuedMessage[];
  /** What the server has given of this conversation. */
  messages: readonly ShownMessage[];
  /** Where the page has the files of its own messages already, by message. */
  files?: ReadonlyMap<string, string>;
}

/** The server's copy shows the message as well, unless it is being taken back or is played from here. */
function needsRow(entry: QueuedMessage, copy: ShownMessage | undefined): boolean {
  if (!copy || entry.status === "cancel_requested" || entry.status === "cancelled") return true;
  const hasFile = entry.blobPath !== null || entry.legacy === true;
  return hasFile && entry.media !== null && copy.media === entry.media && !copy.deleted;
}

export function createMessageQueueView({
  store = offlineStore,
}: {
  store?: Pick<typeof offlineStore, "offlineEpoch" | "offlineIdentity" | "loadSnapshot">;
} = {}) {
  const reads = createTickets();
  const urls = new Map<string, string>();
  let shown = "";

  function revoke(isUnused: (id: string) => boolean): void {
    for (const [id, url] of urls) {
      if (!isUnused(id)) continue;
      URL.revokeObjectURL(url);
      urls.delete(id);
    }
  }

  function clear(): void {
    reads.expire();
    revoke(() => true);
    shown = "";
  }

  const load = async (owner: string, path: string): Promise<unknown> => (await store.loadSnapshot(owner, path))?.value;

  async function loadFile(owner: string, { blobPath, legacy, media, scope, target }: QueuedMessage) {
    if (blobPath) return load(owner, blobPath);
    if (!legacy || !media) return null;
    const draft = readAttachmentDraft(await load(owner, attachmentDraftPath({ scope, target })));
    return draft?.uploaded === media ? load(owner, draft.blobPath) : null;
  }

  return {
    /** Lets go of the addresses: the conversation or the account is another one, or the page goes. */
    clear,

    /** Gives no rows when the conversation or the account changed meanwhile. */
    async read({ owner, scope, target, entries, messages, files }: QueueViewRequest): Promise<QueuedMessageRow[]> {
      const place = JSON.stringify([owner, scope, target]);
      if (place !== shown) clear();
      shown = place;
      const ticket = reads.take();
      const epoch = await store.offlineEpoch();
      const isCurrent = async () => (await isCurrentIdentity(store, { owner, epoch })) && ticket.isCurrent();

      const own = new Map(messages.filter(({ sender }) => sender === owner).map((message) => [message.id, message]));
      const waiting = entries.filter(
        (entry) => isSameChat(entry, { scope, target }) && needsRow(entry, own.get(entry.id)),
      );
      const rows: QueuedMessageRow[] = [];
      for (const entry of waiting) {
        if (!files?.has(entry.id) && !urls.has(entry.id) && (entry.blobPath || entry.legacy)) {
          const file = await loadFile(owner, entry).catch(orElse(null));
          if (!(await isCurrent())) return [];
          if (file instanceof Blob) urls.set(entry.id, URL.createObjectURL(file));
        }
        const localUrl = files?.get(entry.id) ?? urls.get(entry.id) ?? null;
        // the server has a large file before it has the message that shows it
        const media = entry.externalFile && !localUrl ? null : entry.media;
        rows.push({
          id: entry.id,
          sender: owner,
          body: entry.body,
          replyTo: entry.replyTo,
          created: entry.created,
          media: media ?? (localUrl && `local:${entry.id}`),
          media_mime: entry.file?.type ?? "",
          media_name: entry.file?.name ?? "",
          queued: true,
          queueStatus: entry.status,
          localUrl,
          ...(entry.externalFile && { largeAttachment: true, fileBytes: entry.externalFile.size }),
        });
      }
      if (!(await isCurrent())) return [];
      revoke((id) => !rows.some((row) => row.id === id));
      return rows;
    },
  };
}
