import type { Hono } from "hono";
import type { Env } from "./session";

/**
 * Reads of sections that the service does not have yet. The device asks for all of them when it prepares for offline
 * use, and one missing answer would leave that incomplete. A section that is built takes its lines out of here.
 */
const emptyReplies: Record<string, object> = {
  "beauty-business/invitations": [],
  "beauty-business/list": [],
  "beauty/my-slots": [],
  "beauty/services": [],
  "beauty/slots": [],
  "beauty/visits": [],
  "calendar-preferences": { enabled: false, channel: "in_app" },
  events: [],
  feed: { items: [], next_offset: null },
  highlights: [],
  listings: [],
  "listings/beauty-featured": [],
  posts: [],
  "rental-bookings/mine": [],
  storage: { used: 0, limit: 2 * 1024 ** 3, placement: 0, warning: "", percent: 0, files: [] },
};

export function unbuiltRoutes(app: Hono<Env>): void {
  for (const [path, reply] of Object.entries(emptyReplies)) {
    app.get(`/api/${path}`, (context) => context.json(reply));
  }
}
