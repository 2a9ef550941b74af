/*
 * Tries the opening, upgrading and checking of a database on real files in temporary folders.
 * `first` is an old form of the tables, `second` the new one, and `steps` lead from one to the
 * other; `user_version` counts the steps that a file has behind it. `openFile` returns a function
 * that opens the same folder again, as a restarted program would.
 */
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type Database from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { faultOf, isOpenInOldForm, openDatabase, prepareTables } from "./database";

const first = `
  create table if not exists people (id text primary key, role text check (role in ('cook')));
  create table if not exists meals (cook text references people (id) on delete cascade);`;
/**
 * Must describe the same tables as `first` after both steps. Only the order of the columns in
 * `meals` differs, which the comparisons by name don't notice.
 */
const second = first
  .replace("'cook'", "'cook', 'guest'")
  .replace("meals (", "meals (price integer not null default 0, ");
/**
 * SQLite can't alter a check, so `people` is built anew. With foreign keys on, dropping the old
 * table would delete its rows first and take the meals along.
 */
const steps = [
  "alter table meals add column price integer not null default 0",
  `create table new_people (id text primary key, role text check (role in ('cook', 'guest')));
   insert into new_people select * from people;
   drop table people;
   alter table new_people rename to people;`,
];

/**
 * The connection is closed before its folder is removed. A second call of the returned function
 * closes the connection it gave before, so older handles can't be used afterwards.
 */
function openFile(folder = mkdtempSync(join(tmpdir(), "quilba-database-"))) {
  let db: Database.Database | undefined;
  onTestFinished(() => {
    db?.close();
    rmSync(folder, { recursive: true });
  });
  return () => {
    db?.close();
    db = openDatabase(folder);
    return db;
  };
}

test("a database takes the steps that it has not seen, and keeps what hangs on a table that is built anew", () => {
  const open = openFile();
  prepareTables(open(), first, []);
  open().exec("insert into people values ('olga', 'cook'); insert into meals values ('olga')");
  // First one step alone, then the second, then nothing new. The meal must outlive each round.
  for (const seen of [1, 2, 2]) {
    const db = open();
    prepareTables(db, seen === 1 ? "" : second, steps.slice(0, seen));
    expect(db.pragma("user_version", { simple: true })).toBe(seen);
    expect(db.prepare("select * from meals").all()).toEqual([{ cook: "olga", price: 0 }]);
  }
  // After the renaming, the new check admits a guest, and deleting a cook still deletes the meals.
  const db = open();
  db.exec("insert into people values ('petr', 'guest'); delete from people where id = 'olga'");
  expect(db.prepare("select * from meals").all()).toEqual([]);
});

// The tables are made in their newest form and the version is set to 2 at once. Running the first
// step here would fail, as `price` exists already.
test("a new database needs no steps", () => {
  const db = openFile()();
  prepareTables(db, second, steps);
  expect(db.pragma("user_version", { simple: true })).toBe(2);
});

test("a step that fails changes nothing", () => {
  const open = openFile();
  prepareTables(open(), first, []);
  expect(() => prepareTables(open(), second, [...steps, "nonsense"])).toThrow("nonsense");
  // Works only if the two good steps were undone along with the bad one: otherwise `price` would
  // be added twice.
  prepareTables(open(), second, steps);
});

test("tables don't change under a program that has them open", () => {
  const folder = mkdtempSync(join(tmpdir(), "quilba-database-"));
  const db = openFile(folder)();
  prepareTables(db, first, []);
  // Without steps the form is current; with two steps unseen it is old, but only while a
  // connection is open.
  expect([isOpenInOldForm(folder, []), isOpenInOldForm(folder, steps)]).toEqual([false, true]);
  db.exec("insert into people values ('olga', 'cook')");
  db.close();
  expect(isOpenInOldForm(folder, steps)).toBe(false);
});

test("a database that is opened again still writes through to the disk", () => {
  const open = openFile();
  open().exec("create table some (id)");
  const db = open();
  db.exec("insert into some values (1)");
  // 2 means FULL. The setting belongs to a connection and not to the file, so it is read from the
  // second one.
  expect(db.pragma("synchronous", { simple: true })).toBe(2);
});

test.each([
  ["good", () => {}, null],
  ["newer", (_: string, db: Database.Database) => db.pragma("user_version = 9"), "a newer version has written it"],
  ["no database", (file: string) => writeFileSync(file, "Привет".repeat(1000)), "file is not a database"],
  ["torn", (file: string) => truncateSync(file, 3 * 4096), "database disk image is malformed"],
  [
    "overwritten in one place",
    (file: string) => {
      const bytes = readFileSync(file);
      // Fills only the sixth page of 4096 bytes. The header stays whole, so the file still opens
      // and the damage has to be looked for.
      writeFileSync(file, bytes.fill(7, 5 * 4096, 6 * 4096));
    },
    "it is damaged",
  ],
])("data that is %s", (_, harm, fault) => {
  const folder = mkdtempSync(join(tmpdir(), "quilba-database-"));
  const db = openFile(folder)();
  prepareTables(db, first, []);
  db.exec(
    "with recursive n (n) as (select 1 union all select n + 1 from n limit 1000) insert into people select n, 'cook' from n",
  );
  // Moves the rows from the write-ahead log into the main file and empties the log. Otherwise the
  // harm would miss them, or a later checkpoint could write good pages over it.
  db.pragma("wal_checkpoint(TRUNCATE)");
  harm(join(folder, "quilba.sqlite"), db);
  db.close();
  expect(faultOf(folder, [])).toBe(fault);
});
