import type { Hono } from "hono";
import type { Env } from "./session";

/**
 * Reads of sections that the service does not have yet. The device asks for all of them when it prepares for offline
 * use, and one missing answer would leave that incomplete. A section that is built takes its lines out of here.
 */
const emptyReplies: Record<string, object> = {
  "calendar-preferences": { enabled: false, channel: "in_app" },
  events: [],
};

export function unbuiltRoutes(app: Hono<Env>): void {
  for (const [path, reply] of Object.entries(emptyReplies)) {
    app.get(`/api/${path}`, (context) => context.json(reply));
  }
}
