import type Database from "better-sqlite3";

export const fold = (text: unknown) => (typeof text === "string" ? text.trim().toLocaleLowerCase("ru") : "");

/**
 * Adds `matches(wanted, text, ...)` to SQL: whether one of the texts contains the words, whatever their case. SQLite
 * itself ignores the case of Latin letters only.
 */
export function addMatches(db: Database.Database): void {
  db.function("matches", { deterministic: true, varargs: true }, (wanted: unknown, ...texts: unknown[]) =>
    wanted === "" || texts.some((text) => fold(text).includes(String(wanted))) ? 1 : 0,
  );
}
