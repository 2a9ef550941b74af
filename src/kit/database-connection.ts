import { type DBSchema, type IDBPDatabase, type OpenDBCallbacks, openDB } from "idb";

export interface ConnectionOptions<Schema extends DBSchema> {
  version: number;
  upgrade: NonNullable<OpenDBCallbacks<Schema>["upgrade"]>;
  /** The sentence when a window of an older release holds the database. */
  blocked: string;
}

/** One connection, opened at the first use and again after it was lost. */
export function keepConnection<Schema extends DBSchema>(
  name: string,
  { version, upgrade, blocked }: ConnectionOptions<Schema>,
): () => Promise<IDBPDatabase<Schema>> {
  let opened: Promise<IDBPDatabase<Schema>> | null = null;

  function open(): Promise<IDBPDatabase<Schema>> {
    let givenUp = false;
    const forget = () => {
      if (opened === opening) opened = null;
    };
    const opening = new Promise<IDBPDatabase<Schema>>((resolve, reject) => {
      const giveUp = (error: unknown) => {
        givenUp = true;
        forget();
        reject(error);
      };
      openDB<Schema>(name, version, {
        upgrade,
        blocked: () => giveUp(new Error(blocked)),
        // a newer release in another window waits for this connection to close
        blocking(_version, _newer, event) {
          if (event.target instanceof IDBDatabase) event.target.close();
          forget();
        },
        terminated: forget,
      }).then((database) => (givenUp ? database.close() : resolve(database)), giveUp);
    });
    return opening;
  }

  return () => {
    opened ??= open();
    return opened;
  };
}
