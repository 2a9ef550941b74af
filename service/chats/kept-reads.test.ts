/*
 * Reads the paths of `keptReads` as a new account, and checks how unknown addresses are answered
 * and that no route is registered twice. Each test opens a service of its own, so they share only
 * the path lists.
 */
import { expect, test } from "vitest";
import { keptReads } from "../../src/worker/kept-reads";
import { openTestService } from "../test-service";

/** Paths without parameters. */
const missing = `chats calendar bookings beauty/organizations beauty/stock beauty/waitlist
  beauty/waitlist/requests`.split(/\s+/);

/** Paths that need a conversation, a salon or a service. */
const inside = [
  "thread",
  "chat-polls",
  "chat-events",
  "chat-live-locations",
  "beauty-business/details",
  "beauty-business/stock",
  "beauty-crm/state",
  "beauty-crm/loyalty",
  "beauty-crm/documents",
  "beauty-crm/materials",
  "beauty-crm/service-room",
  "beauty/waitlist/options",
];
/**
 * A path added to `keptReads` is tested without further work and is expected to give 200, unless
 * it's listed above.
 */
const reads = Object.entries(keptReads).filter(([path, { isMedia }]) => !isMedia && !inside.includes(path));

/** a device can't prepare itself for offline use when a single answer is missing */
test.each(reads)("a new account can read %s", async (path) => {
  const anna = openTestService().person("Анна");
  const { status, headers } = await anna.get(`/api/${path}?notebook=none&kind=story`);
  // The 404 answers must carry `no-store` too, so both values are compared together.
  expect([status, headers.get("cache-control")]).toEqual([missing.includes(path) ? 404 : 200, "no-store"]);
});

test("an unknown address is a JSON 404, without a session a 401", async () => {
  const world = openTestService();
  expect((await world.person("Анна").get("/api/nothing")).status).toBe(404);
  expect((await world.browser().get("/api/inbox")).body.error).toBe("Войдите в аккаунт.");
  expect((await world.browser().get("/auth/nothing")).status).toBe(404);
});

test("every address is answered in one place", () => {
  const { routes } = openTestService().app;
  // Middleware is registered for all methods or with a wildcard and may overlap with routes, so it
  // is left out.
  const addresses = routes.map(({ method, path }) => `${method} ${path}`).filter((address) => !/^ALL|\*/.test(address));
  expect(addresses.filter((address, place) => addresses.indexOf(address) < place)).toEqual([]);
});
