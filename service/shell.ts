/*
 * Answers `/api/me` with the account id and the stored profile parsed from JSON, or null where no
 * profile is stored.
 */
import type { Hono } from "hono";
import type { Service } from "./service";
import type { Env } from "./session";

export function routes(app: Hono<Env>, { one }: Service): void {
  app.get("/api/me", (context) => {
    const id = context.var.account;
    const row = one<{ profile: string | null }>("select profile from accounts where id = ?", id);
    return context.json({ id, profile: row?.profile ? JSON.parse(row.profile) : null });
  });
}
