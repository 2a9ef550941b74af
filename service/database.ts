import { join } from "node:path";
import Database from "better-sqlite3";
import { steps as allSteps } from "./steps";

const fileIn = (folder: string) => join(folder, "quilba.sqlite");

export function openDatabase(folder: string): Database.Database {
  const db = new Database(fileIn(folder));
  db.pragma("journal_mode = WAL");
  // what was confirmed to a device is gone from its queue: it must outlive a power cut here
  db.pragma("synchronous = FULL");
  db.pragma("foreign_keys = ON");
  return db;
}

/**
 * Why the service must not start on this data, or null. It looks at every page of the file: a damaged one would else
 * show weeks later, in the middle of somebody's chat, when no good copy is left.
 */
export function faultOf(folder: string, steps = allSteps): string | null {
  let db: Database.Database | undefined;
  try {
    db = new Database(fileIn(folder));
    if (Number(db.pragma("user_version", { simple: true })) > steps.length) return "a newer version has written it";
    return db.pragma("quick_check(1)", { simple: true }) === "ok" ? null : "it is damaged";
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  } finally {
    db?.close();
  }
}

/** Makes the tables of a new database, or brings those of any older one up to date: all of it or nothing. */
export function prepareTables(db: Database.Database, tables: string, steps = allSteps): void {
  // dropping a table deletes what hangs on its rows, also when a step builds it anew
  db.pragma("foreign_keys = OFF");
  db.transaction(() => {
    const isNew = !db.prepare("select 1 from sqlite_master").get();
    const version = Number(db.pragma("user_version", { simple: true }));
    if (!isNew) for (const step of steps.slice(version)) db.exec(step);
    db.exec(tables);
    db.pragma(`user_version = ${steps.length}`);
  }).immediate();
  db.pragma("foreign_keys = ON");
}
