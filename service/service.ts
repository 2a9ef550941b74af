import { appendFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import type { Settings } from "./settings";

/** What every route gets. */
export interface Service {
  settings: Settings;
  db: Database.Database;
  now: () => number;
  /** Hands a one-time code to its channel: here the terminal and a file. No route gives it out. */
  deliver(channel: string, to: string, code: string): void;
}

export function openService(settings: Settings, now: () => number = Date.now): Service {
  const db = new Database(join(settings.data, "quilba.sqlite"));
  db.pragma("journal_mode = WAL");
  db.pragma("foreign_keys = ON");
  return {
    settings,
    db,
    now,
    deliver(channel, to, code) {
      const line = JSON.stringify({ at: now(), channel, to, code });
      appendFileSync(join(settings.data, "outbox.jsonl"), `${line}\n`, { mode: 0o600 });
      console.log(`Code for ${to} (${channel}): ${code}`);
    },
  };
}
