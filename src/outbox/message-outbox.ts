import { isRecord } from "../kit/records";
import type { ChatScope } from "../model/chat-address";
import { type FileRecord, readFileRecord } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";

/**
 * Earlier versions of the app kept one unsettled send per conversation. No new ones are written. The queue takes over
 * those that are left, or they are settled when their message appears in the history.
 */

export interface LegacyOutboxSend {
  id: string;
  status: "pending" | "acknowledged";
  revision: string;
  body: string;
  media: string | null;
  file: FileRecord | null;
  created: number;
}

export type OutboxDevice = Pick<typeof offlineStore, "loadSnapshot" | "updateSnapshot">;
export type MessageOutbox = ReturnType<typeof createMessageOutbox>;

export function olderSendPath(scope: ChatScope, target: string): string {
  const isChat = (scope === "chat" || scope === "group") && target !== "" && target.length <= 200;
  if (!isChat) throw new Error("Неверная переписка");
  return `pending-send/${scope}/${target}`;
}

const textOr = <Other>(value: unknown, other: Other) => (typeof value === "string" ? value : other);

function readSend(value: unknown): LegacyOutboxSend | null {
  if (!isRecord(value) || typeof value.id !== "string") return null;
  return {
    id: value.id,
    status: value.status === "pending" ? "pending" : "acknowledged",
    revision: textOr(value.revision, ""),
    body: textOr(value.body, ""),
    media: textOr(value.media, null) || null,
    file: isRecord(value.file) ? readFileRecord(value.file) : null,
    created: typeof value.created === "number" ? value.created : Number.NaN,
  };
}

export function createMessageOutbox(store: OutboxDevice = offlineStore) {
  return {
    async read(owner: string, scope: ChatScope, target: string): Promise<LegacyOutboxSend | null> {
      return readSend((await store.loadSnapshot(owner, olderSendPath(scope, target)))?.value);
    },

    /** Settles a send that has arrived or was cancelled: only its id and revision are kept. */
    async acknowledge(owner: string, scope: ChatScope, target: string, id: string, epoch: number): Promise<void> {
      await store.updateSnapshot(
        owner,
        olderSendPath(scope, target),
        (record) => {
          const send = readSend(record);
          if (send?.status !== "pending" || send.id !== id) return undefined;
          return { ...send, status: "acknowledged", body: "", media: null, file: null };
        },
        epoch,
      );
    },
  };
}
