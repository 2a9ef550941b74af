import { orElse, reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { InboxRow } from "../model/chat-records";
import { holdIdentity, isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";

/**
 * Favourite chats as they were marked on this device, for each account. A mark decides what the list shows, whatever
 * the server says.
 */

const path = "demo-chat-favorites/v1";

/** By the id of the conversation. */
type Marks = Record<string, boolean>;

const readMarks = (value: unknown): Marks =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).filter((entry): entry is [string, boolean] => typeof entry[1] === "boolean"),
      )
    : {};

type FavoriteStore = Pick<typeof offlineStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshot" | "saveSnapshot">;

export function createDemoFavoriteChats(store: FavoriteStore = offlineStore) {
  /** The marks are kept in memory, because the list needs them with each answer of the server. */
  let known: { account: string; marks: Marks; isOld?: true } | null = null;

  const opens = (account: string): Promise<boolean> =>
    store.loadSnapshot(account, path).then(() => true, orElse(false));

  return {
    /** Reads the marks for `apply`. If they can't be read, the list shows the server's marks. */
    async prepare(account: string): Promise<void> {
      if (known?.account === account && !known.isOld) return;
      try {
        const { owner } = await store.offlineIdentity();
        const snapshot = await store.loadSnapshot(account, path);
        // without a snapshot, a device that belongs to another account doesn't prove that there are no marks
        if (snapshot || owner === account) known = { account, marks: readMarks(snapshot?.value) };
      } catch (error) {
        reportFault(error);
        // `prepare` runs again with the next answer of the server
      }
    },

    /** Returns the rows with their marks. Only marked rows are copied. */
    apply(account: string, rows: InboxRow[]): InboxRow[] {
      if (known?.account !== account) return rows;
      const { marks } = known;
      if (Object.keys(marks).length === 0) return rows;
      return rows.map((row) => (Object.hasOwn(marks, row.id) ? { ...row, favorite: marks[row.id] } : row));
    },

    async set(account: string, chat: string, value: boolean): Promise<void> {
      const identity = await holdIdentity(store, account);
      if (!chat || typeof value !== "boolean") throw new Error("Некорректная отметка");
      const { epoch } = identity;
      const change = (old: unknown) => ({ ...readMarks(old), [chat]: value });
      const marks = await store.updateSnapshot(account, path, change, epoch).catch(async (error: unknown) => {
        // A damaged record is replaced. If it can be read, another window was faster, and the error stands.
        if (await opens(account)) throw error;
        const anew = change(null);
        return (await store.saveSnapshot(account, path, anew, epoch)) ? anew : null;
      });
      if (marks === null || !(await isCurrentIdentity(store, identity)))
        throw new Error("Не удалось сохранить избранный чат");
      known = { account, marks: readMarks(marks) };
    },

    /** Brings the mark in line with a favourite that was set on the server; an old mark would hide the change. */
    async follow(account: string, chat: string, value: boolean): Promise<void> {
      await this.prepare(account);
      if (known?.account === account && Object.hasOwn(known.marks, chat)) await this.set(account, chat, value);
    },

    /** Makes `prepare` read the marks again, since another window may have changed them. */
    expire(): void {
      if (known) known.isOld = true;
    },
  };
}

export const demoFavoriteChats = createDemoFavoriteChats();
export type DemoFavoriteChats = ReturnType<typeof createDemoFavoriteChats>;
