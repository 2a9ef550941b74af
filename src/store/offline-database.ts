import type { DBSchema, IDBPDatabase, IDBPTransaction } from "idb";
import { keepConnection } from "../kit/database-connection";
import { reportFault, unheard } from "../kit/faults";
import type { SnapshotRecord } from "./offline-crypto";

/** An owner's key; the first releases wrapped it in a record. */
type OwnerKey = CryptoKey | { key: CryptoKey };

interface OfflineSchema extends DBSchema {
  accounts: { key: string; value: number | string | true | OwnerKey };
  snapshots: { key: string; value: SnapshotRecord };
}

type Stores = ["accounts", "snapshots"];
export type Connection = IDBPDatabase<OfflineSchema>;
export type ReadTransaction = IDBPTransaction<OfflineSchema, Stores, "readonly">;
export type WriteTransaction = IDBPTransaction<OfflineSchema, Stores, "readwrite">;

const stores: Stores = ["accounts", "snapshots"];

export interface OfflineDatabase {
  connect(): Promise<Connection>;
  /** Runs `work` in one transaction, so that all of its reads show the same state. */
  read<Result>(work: (transaction: ReadTransaction) => Promise<Result>): Promise<Result>;
  /**
   * Runs `work` in one transaction: all of its writes happen, or none. It may wait for nothing but this database. With
   * "strict" the writes are on the disk when this resolves, and survive a power cut.
   */
  write<Result>(
    work: (transaction: WriteTransaction) => Promise<Result>,
    durability?: IDBTransactionDurability,
  ): Promise<Result>;
}

async function finish<Transaction extends ReadTransaction | WriteTransaction, Result>(
  transaction: Transaction,
  work: (transaction: Transaction) => Promise<Result>,
): Promise<Result> {
  try {
    const result = await work(transaction);
    await transaction.done;
    return result;
  } catch (error) {
    transaction.done.catch(unheard);
    try {
      transaction.abort();
    } catch (error) {
      reportFault(error);
      // the transaction had ended by itself
    }
    throw error;
  }
}

export function createOfflineDatabase(name: string): OfflineDatabase {
  const connect = keepConnection<OfflineSchema>(name, {
    version: 2,
    upgrade(database) {
      for (const store of stores) if (!database.objectStoreNames.contains(store)) database.createObjectStore(store);
    },
    blocked: "Закройте другое окно QUILBA и повторите",
  });
  return {
    connect,
    read: async (work) => finish((await connect()).transaction(stores, "readonly"), work),
    write: async (work, durability) => finish((await connect()).transaction(stores, "readwrite", { durability }), work),
  };
}
