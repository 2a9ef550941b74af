import Database from "better-sqlite3";
import { steps as allSteps } from "./steps";

export function openDatabase(file: string): Database.Database {
  const db = new Database(file);
  db.pragma("journal_mode = WAL");
  // what was confirmed to a device is gone from its queue: it must outlive a power cut here
  db.pragma("synchronous = FULL");
  db.pragma("foreign_keys = ON");
  return db;
}

/** Makes the tables of a new database, or brings those of any older one up to date: all of it or nothing. */
export function prepareTables(db: Database.Database, tables: string, steps = allSteps): void {
  // dropping a table deletes what hangs on its rows, also when a step builds it anew
  db.pragma("foreign_keys = OFF");
  db.transaction(() => {
    const isNew = !db.prepare("select 1 from sqlite_master").get();
    const version = Number(db.pragma("user_version", { simple: true }));
    if (version > steps.length) throw new Error("The data was written by a newer version of the service.");
    if (!isNew) for (const step of steps.slice(version)) db.exec(step);
    db.exec(tables);
    db.pragma(`user_version = ${steps.length}`);
  }).immediate();
  db.pragma("foreign_keys = ON");
}
