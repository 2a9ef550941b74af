import type { Hono } from "hono";
import type { Service } from "./service";
import type { Env } from "./session";

export function shellRoutes(app: Hono<Env>, { db }: Service): void {
  app.get("/api/me", (context) => {
    const row = db.prepare("select id, profile from accounts where id = ?").get(context.var.account) as {
      id: string;
      profile: string | null;
    };
    return context.json({ id: row.id, profile: row.profile ? JSON.parse(row.profile) : null });
  });
}
