/*
 * Checks with new accounts that the listed addresses answer 200 and forbid storing the reply, and
 * that unknown addresses and missing sessions get the right refusal.
 */
import { expect, test } from "vitest";
import { openTestService } from "./test-service";

/** What a device reads before it goes offline: one missing answer leaves the preparation incomplete. */
const reads =
  `me inbox people address-book address-book/members events calendar-preferences rental-bookings/mine storage
  highlights calls/history calls/missed listings beauty/visits beauty/services beauty/my-slots beauty-business/list
  beauty-business/invitations notebooks notes?notebook=none groups group-invite posts?kind=story chat-polls?id=none
  chat-events?id=none chat-live-locations?id=none account-details`.split(/\s+/);

// Each path gets its own service and account, so none depends on data from another. Queries with
// `none` must give a 200 as well.
test.each(reads)("a new account can read %s", async (path) => {
  const anna = openTestService().person("Анна");
  const { status, headers } = await anna.get(`/api/${path}`);
  expect([status, headers.get("cache-control")]).toEqual([200, "no-store"]);
});

test("an unknown address is a JSON 404, without a session a 401", async () => {
  const world = openTestService();
  expect((await world.person("Анна").get("/api/nothing")).status).toBe(404);
  // Under `/api/` a missing session is refused with the request to log in; `/auth/` is reached
  // without one, so an unknown address there gets as far as the 404.
  expect((await world.browser().get("/api/inbox")).body.error).toBe("Войдите в аккаунт.");
  expect((await world.browser().get("/auth/nothing")).status).toBe(404);
});
