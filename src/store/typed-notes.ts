import type { DBSchema } from "idb";
import { keepConnection } from "../kit/database-connection";
import { orElse, reportFault } from "../kit/faults";
import { type JsonRecord, openOffline, sealOffline } from "./offline-crypto";
import type { SealedRecords } from "./sealed-records";
import { snapshotKey } from "./snapshot-keys";

interface NotesSchema extends DBSchema {
  notes: { key: string; value: JsonRecord };
}

/**
 * Notes what is being typed, sealed like everything else, in a database of its own: there a write never waits for
 * others, and the browser has all that it needs at once. So a letter outlives a page that is busy and killed a moment
 * later. A note proves nothing: whoever reads it judges whether it still counts.
 */
export function createTypedNotes(name: string, records: Pick<SealedRecords, "lastKey" | "keyFor" | "load">) {
  const connect = keepConnection<NotesSchema>(`${name}-typed`, {
    version: 1,
    upgrade: (database) => void database.createObjectStore("notes"),
    blocked: "Закройте другое окно QUILBA и повторите",
  });

  return {
    /** Does nothing for an account whose records this window hasn't opened yet. */
    async noteTyped(owner: string, path: string, value: unknown): Promise<void> {
      const key = records.lastKey(owner);
      if (!key) return;
      const database = await connect();
      const record = await sealOffline(key, owner, path, value);
      const transaction = database.transaction("notes", "readwrite");
      const written = transaction.store.put(record, snapshotKey(owner, path));
      transaction.commit();
      await Promise.all([written, transaction.done]);
    },

    /** The note; null when there is none that this account can still open. Whoever reads one may write the next. */
    async readTyped(owner: string, path: string): Promise<unknown> {
      const record = await (await connect()).get("notes", snapshotKey(owner, path));
      // the first letter of a new account needs a key, too
      const key = records.lastKey(owner) ?? (await records.keyFor(owner, (await records.load(owner, [])).epoch));
      return record && key ? openOffline(key, owner, path, record).catch(orElse(null)) : null;
    },

    /** Called after an exit, which has deleted the key of the notes. */
    async clearTyped(): Promise<void> {
      try {
        await (await connect()).clear("notes");
      } catch (error) {
        reportFault(error);
        // nobody can open them any more
      }
    },
  };
}
