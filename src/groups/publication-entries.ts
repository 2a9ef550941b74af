import { reportFault } from "../kit/faults";
import { isId } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import type { ChannelPostActions } from "../model/chat-records";
import { createStoredList, type DeviceStore } from "../outbox/stored-list";
import * as offlineStore from "../store/offline-store";
import { publicationFolder } from "./publication-files";

/** The stored channel publications of an account, each with the step that it has reached. */

export interface PublicationMessage {
  id: string;
  body: string;
  media: string | null;
}

interface Publication {
  key: string;
  group: string;
  /** The digest of the whole publication: its id never stands for another content. */
  fingerprint: string;
}

export interface UnfinishedPublication extends Publication {
  stage: "upload" | "post" | "options";
  message: PublicationMessage;
  actions: ChannelPostActions;
  fileHash: string | null;
  filePath: string | null;
  fileName: string;
}

export interface PublicationReceipt extends Publication {
  stage: "done";
  /** The post was deleted or has expired before the publication was finished. */
  isGone: boolean;
  /** Why the post has no buttons; "" when nothing went wrong. */
  refusal: string;
}

export type ChannelPublicationEntry = UnfinishedPublication | PublicationReceipt;

/** What the owner has to know about a finished publication; "" when nothing went wrong. */
export function publicationTrouble({ isGone, refusal }: PublicationReceipt): string {
  if (isGone) return "Публикации уже нет в канале: она удалена, или её срок истёк.";
  const reason = refusal.replace(/[^.!?]$/, "$&.");
  return reason && `Публикация размещена, но кнопки не подключены. ${reason} Их можно настроить под публикацией.`;
}

/** All buttons but the poll. */
export const switches = ["comments", "discuss", "question", "direct"] as const;

export function normalizePublicationActions(input: unknown): ChannelPostActions {
  const wrong = () => new Error("Проверьте кнопки публикации");
  if (!isRecord(input)) throw wrong();
  const { pollId = null, ...flags } = input;
  if (Object.keys(flags).length !== switches.length) throw wrong();
  if (switches.some((name) => typeof flags[name] !== "boolean")) throw wrong();
  if (pollId !== null && !isId(pollId)) throw new Error("Выберите опрос");
  const { comments, discuss, question, direct } = flags as Omit<ChannelPostActions, "pollId">;
  return { comments, discuss, question, direct, pollId };
}

export const keyOf = (group: string, messageId: string) => JSON.stringify([group, messageId]);

/** In the order in which a publication passes them. */
export const stages = ["upload", "post", "options", "done"] as const;

function readEntry(value: unknown): ChannelPublicationEntry | null {
  if (!isRecord(value) || !isId(value.group)) return null;
  const stage = stages.find((one) => one === value.stage);
  const publication = { key: textOf(value.key), group: value.group, fingerprint: textOf(value.fingerprint) };
  if (!stage || !publication.key) return null;
  if (stage === "done") return { ...publication, stage, isGone: value.isGone === true, refusal: textOf(value.refusal) };
  const { message, fileHash, filePath } = value;
  if (!isRecord(message) || !isId(message.id)) return null;
  try {
    return {
      ...publication,
      stage,
      message: { id: message.id, body: textOf(message.body), media: isId(message.media) ? message.media : null },
      actions: normalizePublicationActions(value.actions),
      fileHash: textOf(fileHash) || null,
      filePath: textOf(filePath) || null,
      fileName: textOf(value.fileName),
    };
  } catch (error) {
    reportFault(error);
    return null;
  }
}

type ListStore = Pick<DeviceStore, "loadSnapshot" | "updateSnapshots">;

export const openPublications = (store: ListStore) =>
  createStoredList({ store, path: `${publicationFolder}queue-v1`, readEntry });

export const isUnfinished = (entry: ChannelPublicationEntry): entry is UnfinishedPublication => entry.stage !== "done";

/** The publications that have stopped halfway. */
export function createUnfinishedPublications(store: ListStore = offlineStore) {
  const read = async (owner: string) => (await openPublications(store).read(owner)).filter(isUnfinished);
  return {
    /** How many signing out would lose. */
    count: async (owner: string): Promise<number> => (await read(owner)).length,
    isIn: async (owner: string, channel: string): Promise<boolean> =>
      (await read(owner)).some(({ group }) => group === channel),
  };
}
