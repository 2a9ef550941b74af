import { orElse } from "../kit/faults";
import { createTickets } from "../kit/ticket";
import type { ChatAddress } from "../model/chat-address";
import { attachmentDraftPath, readAttachmentDraft } from "../store/attachment-records";
import { isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { isSameChat, type QueuedMessage, type QueueStatus } from "./queued-message";

/** The waiting messages as the open conversation shows them, with the attachments from this device. */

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
  /** "storing" while the message is being written to the queue. */
  queueStatus: QueueStatus | "storing";
  /** The page's own address of the stored attachment. */
  localUrl: string | null;
  /** Set for a large file, which is uploaded piece by piece and never whole in the page. */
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
  /** The messages of this conversation that the server has given. */
  messages: readonly ShownMessage[];
  /** The addresses of files that the page has opened already, by message. */
  files?: ReadonlyMap<string, string>;
}

/**
 * Whether a queued message needs a row of its own. If the server's copy is shown, it doesn't, unless it is being
 * cancelled or its file is played from here.
 */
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
    /** Releases the addresses of the files: to be called when the conversation, the account or the page is left. */
    clear,

    /** The rows to show; none when the conversation or the account has changed meanwhile. */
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
        // a large file is on the server before its message is, and can't be shown from there yet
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
