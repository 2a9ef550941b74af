import { appendFileSync } from "node:fs";
import { join } from "node:path";
import type Database from "better-sqlite3";
import { addSearchedPerson } from "./contacts/searched-people";
import { openDatabase } from "./database";
import { addDistance } from "./distances";
import { addMatches } from "./matches";
import { addIsInside } from "./searched-place";
import type { Settings } from "./settings";

/** What every route receives. */
export interface Service {
  settings: Settings;
  db: Database.Database;
  now: () => number;
  /** Returns the first row of a query. Each statement is prepared once and reused. */
  one<Row>(sql: string, ...values: unknown[]): Row | undefined;
  all<Row>(sql: string, ...values: unknown[]): Row[];
  /** Runs a write, and returns the number of changed rows. */
  run(sql: string, ...values: unknown[]): number;
  /** Runs the work in a transaction. */
  atomic<Result>(work: () => Result): Result;
  /** What else to undo when the current transaction fails, for example a file that it has written. */
  onRollback(undo: () => void): void;
  /** Delivers a one-time code: to the terminal and a file. No route returns the code. */
  deliver(channel: string, to: string, code: string): void;
  /** Fills a new account with sample data, if the service was started with them. */
  welcome(account: string): void;
}

export function openService(settings: Settings, now: () => number = Date.now): Service {
  const db = openDatabase(settings.data);
  addMatches(db);
  addIsInside(db);
  addDistance(db);
  addSearchedPerson(db);

  const statements = new Map<string, Database.Statement>();
  function prepared(sql: string): Database.Statement {
    let statement = statements.get(sql);
    if (!statement) {
      statement = db.prepare(sql);
      statements.set(sql, statement);
    }
    return statement;
  }

  const undos: (() => void)[] = [];
  function atomic<Result>(work: () => Result): Result {
    const before = undos.length;
    try {
      return db.transaction(work).immediate();
    } catch (error) {
      for (const undo of undos.splice(before)) undo();
      throw error;
    } finally {
      if (!db.inTransaction) undos.length = 0;
    }
  }

  return {
    settings,
    db,
    now,
    one: <Row>(sql: string, ...values: unknown[]) => prepared(sql).get(...values) as Row | undefined,
    all: <Row>(sql: string, ...values: unknown[]) => prepared(sql).all(...values) as Row[],
    run: (sql, ...values) => prepared(sql).run(...values).changes,
    atomic,
    onRollback: (undo) => void undos.push(undo),
    deliver(channel, to, code) {
      const line = JSON.stringify({ at: now(), channel, to, code });
      appendFileSync(join(settings.data, "outbox.jsonl"), `${line}\n`, { mode: 0o600 });
      console.log(
        channel === "callcheck" ? `A call from ${to} is placed by: touch ${code}` : `Code for ${to}: ${code}`,
      );
    },
    welcome: () => undefined,
  };
}

/** Inserts a record whose fields have the names of the columns. */
export function insertRow({ run }: Pick<Service, "run">, table: string, row: Record<string, unknown>): void {
  const names = Object.keys(row);
  run(`insert into ${table} (${names}) values (${names.map((name) => `@${name}`)})`, row);
}
