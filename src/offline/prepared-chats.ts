import { isRecord } from "../kit/records";
import { largeHistoryFile, largeHistoryPath } from "../store/downloaded-files";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import { clearedFiles } from "./offline-media-mode";

/** Notes about a conversation that an earlier run has saved. If it hasn't changed since, it isn't read again. */
export interface PreparedChat {
  /** The revision of the chat whose whole history is on the device. */
  revision: number;
  /** How many attachments were on the device then, and how many were missing. */
  attachments: number;
  left: number;
  /** When the first of its messages disappears. */
  ends: number;
}

export type PreparedStore = Pick<OfflineStore, "loadSnapshot" | "saveSnapshot" | "listSnapshots" | "removeSnapshot">;

const path = "prepared-chats";

function readChat(value: unknown): PreparedChat | null {
  const { revision, attachments, left, ends } = isRecord(value) ? value : {};
  const isSound = typeof revision === "number" && typeof attachments === "number" && typeof left === "number";
  return isSound
    ? { revision, attachments, left, ends: typeof ends === "number" ? ends : Number.POSITIVE_INFINITY }
    : null;
}

/** Reads for each conversation ("scope/id") the revision whose whole history is on the device. */
export async function readPreparedRevisions(
  store: Pick<OfflineStore, "loadSnapshot">,
  owner: string,
): Promise<Map<string, number>> {
  const stored = (await store.loadSnapshot(owner, path))?.value;
  const revisions = new Map<string, number>();
  for (const [chat, value] of Object.entries(isRecord(stored) ? stored : {})) {
    const state = readChat(value);
    if (state) revisions.set(chat, state.revision);
  }
  return revisions;
}

/** The conversation to which a saved page or file belongs. */
function chatOf(copy: string): string {
  const fields = new URL(copy, "http://device").searchParams;
  return `${fields.get("scope")}/${fields.get("target")}`;
}

function countByChat(files: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const chat of files.map(chatOf)) counts.set(chat, (counts.get(chat) ?? 0) + 1);
  return counts;
}

export async function openPreparedChats(store: PreparedStore, { owner, epoch }: OfflineIdentity) {
  const startedAt = Date.now();
  const stored = (await store.loadSnapshot(owner, path))?.value;
  const chats = new Map(Object.entries(isRecord(stored) ? stored : {}));
  const copies = "/api/chat-file?";
  const parts = await store.listSnapshots(owner, largeHistoryPath(copies));
  const files = new Set([...(await store.listSnapshots(owner, copies)), ...parts.map(largeHistoryFile)]);
  const filesHere = countByChat([...files]);
  const filesCleared = countByChat([...(await clearedFiles(store, owner))].filter((file) => !files.has(file)));
  /** The pages of the histories that this run went through. */
  const histories = new Map<string, ReadonlySet<string>>();
  let unsaved = 0;

  async function save(): Promise<void> {
    if (unsaved === 0) return;
    unsaved = 0;
    await store.saveSnapshot(owner, path, Object.fromEntries(chats), epoch);
  }

  const get = (chat: string): PreparedChat | null => readChat(chats.get(chat));

  function isNeedless(page: string): boolean {
    const fields = new URL(page, "http://device").searchParams;
    const chat = chatOf(page);
    if (!get(chat)) return false;
    const pages = histories.get(chat);
    if (!fields.has("window")) return fields.has("q") || pages?.has(page) === false;
    // the copy of the newest window stays while the conversation is unchanged: it opens at once
    return pages !== undefined || ["before", "after", "around"].some((name) => fields.has(name));
  }

  return {
    get,

    /** How many attachments of an unchanged conversation are on the device now, and how many are missing. */
    filesOf(chat: string, { attachments, left }: PreparedChat): { here: number; left: number } {
      const here = filesHere.get(chat) ?? 0;
      return { here, left: Math.max(0, attachments + left - here - (filesCleared.get(chat) ?? 0)) };
    },

    async set(chat: string, state: PreparedChat, pages: ReadonlySet<string>): Promise<void> {
      chats.set(chat, state);
      histories.set(chat, pages);
      unsaved += 1;
      // saved now and then, since the page may be closed long before a first run ends
      if (unsaved >= 50) await save();
    },

    /** Forgets the conversations that are no longer in the list. Should one return, it is read anew. */
    keepOnly(listed: ReadonlySet<string>): void {
      for (const chat of chats.keys()) if (!listed.has(chat) && chats.delete(chat)) unsaved += 1;
    },

    save,

    /**
     * Deletes the copies of searches and of parts of a history that is on the device as a whole. The device can make
     * those answers itself.
     */
    async removeNeedlessPages(): Promise<void> {
      const pages = await store.listSnapshots(owner, "/api/thread?");
      for (const page of pages.filter(isNeedless)) {
        const copy = await store.loadSnapshot(owner, page);
        // a copy that was saved during the run may be newer than the history
        if (copy && copy.saved < startedAt) await store.removeSnapshot(owner, page, epoch);
      }
    },
  };
}

export type PreparedChats = Awaited<ReturnType<typeof openPreparedChats>>;
