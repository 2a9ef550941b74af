import { orElse, reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { InboxRow } from "../model/chat-records";
import { holdIdentity, isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";

/**
 * Favourite chats as they were marked on this device, for each account. A mark decides what the list shows, whatever the
 * server says.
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
  /** Read once: the list asks for them with each new answer of the server. */
  let known: { account: string; marks: Marks; isOld?: true } | null = null;

  const opens = (account: string): Promise<boolean> =>
    store.loadSnapshot(account, path).then(() => true, orElse(false));

  return {
    /** To be awaited before `apply`. What can't be read counts as nothing: the list then shows the server's marks. */
    async prepare(account: string): Promise<void> {
      if (known?.account === account && !known.isOld) return;
      try {
        const { owner } = await store.offlineIdentity();
        const snapshot = await store.loadSnapshot(account, path);
        // a device that is closed to this account says nothing of its marks
        if (snapshot || owner === account) known = { account, marks: readMarks(snapshot?.value) };
      } catch (error) {
        reportFault(error);
        // tried again with the next answer
      }
    },

    /** A marked row becomes a copy; the others stay as they are. */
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
        // only a new record can take the place of a damaged one; another window that was faster is no reason for that
        if (await opens(account)) throw error;
        const anew = change(null);
        return (await store.saveSnapshot(account, path, anew, epoch)) ? anew : null;
      });
      if (marks === null || !(await isCurrentIdentity(store, identity)))
        throw new Error("Не удалось сохранить избранный чат");
      known = { account, marks: readMarks(marks) };
    },

    /** The server was told of a favourite: a mark that says otherwise would take that back. */
    async follow(account: string, chat: string, value: boolean): Promise<void> {
      await this.prepare(account);
      if (known?.account === account && Object.hasOwn(known.marks, chat)) await this.set(account, chat, value);
    },

    /** Another window may have marked something. */
    expire(): void {
      if (known) known.isOld = true;
    },
  };
}

export const demoFavoriteChats = createDemoFavoriteChats();
export type DemoFavoriteChats = ReturnType<typeof createDemoFavoriteChats>;
