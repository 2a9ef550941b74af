import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import { type ExternalFileMetadata, externalFileMetadata } from "../outbox/large-file-binding";
import { isCurrentIdentity } from "../store/device-record";
import { largeHistoryPath } from "../store/downloaded-files";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { isMessageGone } from "../worker/gone-message";
import { attachmentKey } from "../worker/offline-policy";
import { refusal } from "./large-file-refusal";

/** Keeps the notes that say which large file of this device belongs to which sent message. */

export interface MessageAddress extends ChatAddress {
  message: string;
}

export interface LargeHistoryMapping extends MessageAddress {
  version: 1;
  owner: string;
  /** The server's name for the file. */
  media: string;
  file: ExternalFileMetadata;
  /** Set while the copy is being deleted: it must not be read any more. */
  evicting?: true;
}

function checkAddress({ scope, target, message }: Record<string, string | undefined>): MessageAddress {
  const isChat = (scope === "chat" || scope === "group") && target && target.length <= 200;
  if (!isChat || !isId(message)) throw refusal(409, "Неверный адрес вложения");
  return { scope, target, message };
}

/** The reference by which the history holds the file of a sent message. */
export const historyReference = (message: string): string => `history:${message}`;

/** Whether an address is that of a message's file. Files of notes and posts have the same path. */
export const isMessageFile = ({ pathname, searchParams: fields }: URL): boolean =>
  pathname === "/api/chat-file" && !fields.has("note") && !fields.has("post");

/** The message whose file lies at an address with these fields. */
export const messageAt = (fields: URLSearchParams): MessageAddress => checkAddress(Object.fromEntries(fields));

export function mappingPath(address: MessageAddress): string {
  const { scope, target, message } = checkAddress({ ...address });
  return largeHistoryPath(attachmentKey(scope, target, message));
}

function readMapping(value: unknown, owner: string, address: MessageAddress): LargeHistoryMapping {
  const { version, media, evicting, file, ...named } = isRecord(value) ? value : {};
  const isOwn = named.owner === owner && named.scope === address.scope && named.target === address.target;
  if (version !== 1 || !isOwn || named.message !== address.message || typeof media !== "string")
    throw refusal(409, "Запись истории повреждена");
  const mapping: LargeHistoryMapping = { version, owner, ...address, media, file: externalFileMetadata(file) };
  return evicting === true ? { ...mapping, evicting } : mapping;
}

export type LargeHistoryStore = Pick<
  OfflineStore,
  "offlineIdentity" | "listSnapshots" | "loadSnapshot" | "updateSnapshot" | "updateSnapshotGuarded" | "removeSnapshot"
>;

export type LargeHistoryRecords = ReturnType<typeof createLargeHistoryRecords>;

export function createLargeHistoryRecords(store: LargeHistoryStore, identity: OfflineIdentity) {
  const { owner } = identity;

  async function check(): Promise<void> {
    if (!(await isCurrentIdentity(store, identity))) throw refusal(409, "Аккаунт изменился");
  }

  return {
    check,

    /** Lists the messages that have a note. */
    async list(): Promise<MessageAddress[]> {
      const paths = await store.listSnapshots(owner, largeHistoryPath(""));
      return paths.map((path) => messageAt(new URLSearchParams(path.split("?")[1])));
    },

    async load(address: MessageAddress): Promise<{ mapping: LargeHistoryMapping; etag: string | null } | null> {
      const record = await store.loadSnapshot(owner, mappingPath(address));
      await check();
      return record && { mapping: readMapping(record.value, owner, address), etag: record.etag };
    },

    async isGone({ scope, target, message }: MessageAddress): Promise<boolean> {
      return isMessageGone(store, { ...identity, scope, target }, message);
    },
  };
}
