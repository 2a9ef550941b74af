import { join } from "node:path";
import Database from "better-sqlite3";
import { steps as allSteps } from "./steps";

const fileIn = (folder: string) => join(folder, "quilba.sqlite");

export function openDatabase(folder: string): Database.Database {
  const db = new Database(fileIn(folder));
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
    db = new Database(fileIn(folder));
    if (Number(db.pragma("user_version", { simple: true })) > steps.length) return "a newer version has written it";
    return db.pragma("quick_check(1)", { simple: true }) === "ok" ? null : "it is damaged";
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  } finally {
    db?.close();
  }
}

/** Creates the tables of a new database, or updates those of an older one, in one transaction. */
export function prepareTables(db: Database.Database, tables: string, steps = allSteps): void {
  // otherwise a step that rebuilds a table would delete all rows that refer to it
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
