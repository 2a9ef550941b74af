import type Database from "better-sqlite3";
import { createTextSearch, foldText } from "../src/kit/search-text";

export const fold = (text: unknown) => (typeof text === "string" ? foldText(text).trim() : "");

/**
 * Adds `matches(wanted, text, ...)` to SQL: whether the texts together contain what is searched for, as the pages
 * search, too. SQLite itself ignores the case of Latin letters only.
 */
export function addMatches(db: Database.Database): void {
  let last = { wanted: "", isFound: createTextSearch("") };
  db.function("matches", { deterministic: true, varargs: true }, (value: unknown, ...texts: unknown[]) => {
    const wanted = String(value ?? "");
    if (wanted === "") return 1;
    if (last.wanted !== wanted) last = { wanted, isFound: createTextSearch(wanted) };
    return last.isFound(texts.map(fold).join("\n")) ? 1 : 0;
  });
}
