import type Database from "better-sqlite3";

export const fold = (text: unknown) => (typeof text === "string" ? text.trim().toLocaleLowerCase("ru") : "");

/** `matches(wanted, text, ...)` in SQL: one of the texts has the folded words. The database itself folds Latin letters only. */
export function addMatches(db: Database.Database): void {
  db.function("matches", { deterministic: true, varargs: true }, (wanted: unknown, ...texts: unknown[]) =>
    wanted === "" || texts.some((text) => fold(text).includes(String(wanted))) ? 1 : 0,
  );
}
