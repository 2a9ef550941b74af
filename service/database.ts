import { join } from "node:path";
import Database from "better-sqlite3";
import { steps as allSteps } from "./steps";

const fileIn = (folder: string) => join(folder, "quilba.sqlite");

const noRoom = ["ENOSPC", "EDQUOT", "EFBIG", "SQLITE_FULL", "SQLITE_IOERR_WRITE"];

/** Whether a write has failed because the disk takes no more data. */
export const isDiskFull = (error: unknown): boolean =>
  error instanceof Error && "code" in error && noRoom.includes(String(error.code));

/** Does a write that can also be done later. Without it people can still read while the disk is full. */
export function whenDiskHasRoom(write: () => void): void {
  try {
    write();
  } catch (error) {
    if (!isDiskFull(error)) throw error;
  }
}

/** Does a small write that a power cut may take back, so it doesn't wait for the disk. */
export function writeLightly(db: Database.Database, write: () => void): void {
  db.pragma("synchronous = NORMAL");
  try {
    write();
  } finally {
    db.pragma("synchronous = FULL");
  }
}

/**
 * Reserves the folder for this process, and returns null if another service uses it. The system releases it with the
 * process, also with a killed one.
 */
export function reserveFolder(folder: string): Database.Database | null {
  const lock = new Database(join(folder, "service.lock"), { timeout: 0 });
  try {
    // an empty file would be written at each start, which a full disk refuses
    if (lock.pragma("user_version", { simple: true }) === 0) lock.pragma("user_version = 1");
    lock.exec("begin exclusive");
  } catch (error) {
    if (error instanceof Database.SqliteError && error.code === "SQLITE_BUSY") {
      lock.close();
      return null;
    }
    if (!isDiskFull(error)) throw error;
  }
  return lock;
}

/**
 * Opens the file. Its connections share an index in another file. Where the disk has no room for that one, this
 * connection has the database for itself, and people can read.
 */
function openFile(folder: string): Database.Database {
  const db = new Database(fileIn(folder));
  try {
    db.prepare("select 1 from sqlite_master").get();
    return db;
  } catch (error) {
    db.close();
    if (!(error instanceof Database.SqliteError) || error.code !== "SQLITE_IOERR_SHMSIZE") throw error;
    const own = new Database(fileIn(folder));
    own.pragma("locking_mode = exclusive");
    return own;
  }
}

export function openDatabase(folder: string): Database.Database {
  const db = openFile(folder);
  db.pragma("journal_mode = WAL");
  // a device deletes what was confirmed to it, so a confirmed write must survive a power cut
  db.pragma("synchronous = FULL");
  db.pragma("foreign_keys = ON");
  return db;
}

/**
 * Says why the service must not start with these data, or returns null. It checks every page of the file: a damaged
 * one would otherwise be noticed weeks later, when no good copy is left.
 */
export function faultOf(folder: string, steps = allSteps): string | null {
  let db: Database.Database | undefined;
  try {
    db = openFile(folder);
    if (Number(db.pragma("user_version", { simple: true })) > steps.length) return "a newer version has written it";
    return db.pragma("quick_check(1)", { simple: true }) === "ok" ? null : "it is damaged";
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  } finally {
    db?.close();
  }
}

/**
 * Whether another program has the database open, although its tables are still to change. The first versions of the
 * service didn't reserve their folder, and answer nothing any more when somebody changes the tables.
 */
export function isOpenInOldForm(folder: string, steps = allSteps): boolean {
  const alone = new Database(fileIn(folder), { timeout: 0 });
  try {
    alone.pragma("locking_mode = exclusive");
    alone.prepare("select 1 from sqlite_master").get();
    return false;
  } catch (error) {
    // `faultOf` knows what to say of other errors
    if (!(error instanceof Database.SqliteError) || error.code !== "SQLITE_BUSY") return false;
  } finally {
    alone.close();
  }
  const db = openFile(folder);
  const version = Number(db.pragma("user_version", { simple: true }));
  db.close();
  return version < steps.length;
}

/**
 * The check of a column that holds one of these words. The tables of an older database keep the words that they were
 * created with, so a new one also needs a step.
 */
export const oneOf = (column: string, words: readonly string[]): string =>
  `check (${column} in (${words.map((word) => `'${word}'`).join(", ")}))`;

/** Creates the tables of a new database, or updates those of an older one, in one transaction. */
export function prepareTables(db: Database.Database, tables: string, steps = allSteps): void {
  // otherwise a step that rebuilds a table would delete all rows that refer to it
  db.pragma("foreign_keys = OFF");
  db.transaction(() => {
    const isNew = !db.prepare("select 1 from sqlite_master").get();
    const version = Number(db.pragma("user_version", { simple: true }));
    if (!isNew) for (const step of steps.slice(version)) db.exec(step);
    db.exec(tables);
    // a start that changes nothing also works on a full disk
    if (version !== steps.length) db.pragma(`user_version = ${steps.length}`);
  }).immediate();
  db.pragma("foreign_keys = ON");
}
