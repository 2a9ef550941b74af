import { type DBSchema, type IDBPDatabase, type OpenDBCallbacks, openDB } from "idb";
import { isOutOfRoom } from "./records";

/** Each message and each form goes through the device, so this is why nothing leaves it. */
const closed =
  "Браузер не открывает хранилище на этом устройстве, поэтому ничего не отправляется. Разрешите сайту хранить данные, выйдите из частного режима или откройте QUILBA в другом браузере.";

export interface ConnectionOptions<Schema extends DBSchema> {
  version: number;
  upgrade: NonNullable<OpenDBCallbacks<Schema>["upgrade"]>;
  /** The error text when a window with an older release keeps the database locked. */
  blocked: string;
}

/** Returns a function that gives the open connection. It connects at the first call, and again after a loss. */
export function keepConnection<Schema extends DBSchema>(
  name: string,
  { version, upgrade, blocked }: ConnectionOptions<Schema>,
): () => Promise<IDBPDatabase<Schema>> {
  let opened: Promise<IDBPDatabase<Schema>> | null = null;

  function connect(): Promise<IDBPDatabase<Schema>> {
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
      // a browser may refuse at once, with an exception
      const open = async () =>
        openDB<Schema>(name, version, {
          upgrade,
          blocked: () => giveUp(new Error(blocked)),
          // another window wants to upgrade the database and waits for this connection to close
          blocking(_version, _newer, event) {
            if (event.target instanceof IDBDatabase) event.target.close();
            forget();
          },
          terminated: forget,
        });
      open().then(
        (database) => (givenUp ? database.close() : resolve(database)),
        (error) => giveUp(isOutOfRoom(error) ? error : new Error(closed, { cause: error })),
      );
    });
    return opening;
  }

  return () => {
    opened ??= connect();
    return opened;
  };
}
