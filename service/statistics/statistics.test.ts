/*
 * Drives the service over HTTP as several browsers, then compares the daily summary that the owner
 * reads with what those browsers did. Sign-ins run through askCode and enter, which takes the code
 * from the test service, and use reports visits and active time. The first test sets the clock by
 * hand to place events on both sides of midnight in Moscow. The owner is whoever has confirmed the
 * contact in settings.owner, so a test sets it before it expects a summary.
 */
import { expect, test } from "vitest";
import { moscowDay } from "../../src/kit/moscow-day";
import { consentRecord } from "../../src/model/consent-record";
import { openTestService, type TestBrowser } from "../test-service";

const consents = consentRecord(true, true);
const minute = 60_000;
/** Midnight in Moscow, three hours before midnight in London. */
const midnight = Date.parse("2026-03-09T21:00:00Z");
const [monday, tuesday] = ["2026-03-09", "2026-03-10"];

type World = ReturnType<typeof openTestService>;

const askCode = (browser: TestBrowser, contact: string, more: Record<string, unknown> = {}) =>
  browser.post("/auth/request", { channel: "email", contact, purpose: "login", consents, ...more });

/**
 * Signs a browser in with the code that was sent to the contact. A contact without an account gets
 * one on the way, which the summary counts as a registration and not as a login.
 */
async function enter(world: World, contact: string, browser = world.browser()): Promise<TestBrowser> {
  const { challenge } = (await askCode(browser, contact)).body;
  expect((await browser.post("/auth/verify", { challenge, code: world.codeFor(contact) })).body.ok).toBe(true);
  return browser;
}

const use = (browser: TestBrowser, body: Record<string, unknown>) =>
  browser.post("/api/project-statistics/usage", body);

test("a played day shows what has happened on it, and nothing of the next one", async () => {
  // This is 20:00 UTC and 23:00 in Moscow on Monday, so one hour is left before the day changes.
  const world = openTestService({ now: midnight - 60 * minute });
  world.service.settings.owner = "owner@mail.example";
  const owner = await enter(world, "owner@mail.example");
  const anna = await enter(world, "anna@mail.example");
  await use(anna, { kind: "visit", section: "account" });
  // Adds 16 seconds to the row of the visit above without a second visit, hence visits 1 and
  // seconds 16 in the expected usage.
  await use(anna, { kind: "active", section: "account", seconds: 16 });
  await use(anna, { kind: "visit", section: "feedback" });
  await use(owner, { kind: "visit", section: "feedback" });
  const words = { kind: "bug", text: "Музыка не возвращается" };
  // the second one is a repetition after a lost reply
  for (const _ of [1, 2]) await anna.post("/api/project-statistics/feedback", words);

  // an abandoned sign-in, one that is repeated too soon, a wrong code, and an unknown channel
  const lost = (await askCode(world.browser(), "lost@mail.example")).body.challenge;
  expect(lost).toBeTruthy();
  expect((await askCode(world.browser(), "lost@mail.example")).status).toBe(429);
  expect((await askCode(world.browser(), "nobody")).status).toBe(400);
  await askCode(world.browser(), "+79001234567", { channel: "telegram" });
  // Ten minutes let Anna ask for another code without being refused as too soon, and take the
  // abandoned sign-in past the five minutes after which it counts as unfinished.
  world.clock.now += 10 * minute;
  const again = world.browser();
  const { challenge } = (await askCode(again, "anna@mail.example")).body;
  expect((await again.post("/auth/verify", { challenge, code: "no" })).status).toBe(400);
  const right = { challenge, code: world.codeFor("anna@mail.example") };
  for (const _ of [1, 2]) expect((await again.post("/auth/verify", right)).body).toEqual({ ok: true });
  expect((await anna.post("/api/chats", { peer: "nobody" })).status).toBeGreaterThanOrEqual(400);
  await anna.post("/api/project-statistics/client-error", { kind: "script", section: "account" });

  // The first millisecond of Tuesday: Monday's period ends at midnight - 1, so nothing from here
  // on may appear among its events.
  world.clock.now = midnight;
  await enter(world, "boris@mail.example");
  await use(anna, { kind: "visit", section: "account" });
  await owner.post("/api/project-statistics/feedback", { kind: "suggestion", text: "Уже вторник" });

  const read = async (day: string) => (await owner.get(`/api/project-statistics/summary?date=${day}`)).body;
  const first = await read(monday);
  // The totals describe the moment of reading and include Boris, hence 3 users, while newUsers is
  // limited to Monday and leaves him out.
  expect(first).toMatchObject({
    from: midnight - 24 * 60 * minute,
    to: midnight - 1,
    started: midnight - 60 * minute,
    totals: { users: 3, email: 3, phone: 0, both: 0 },
    newUsers: 2,
    activeUsers: 2,
    complaints: 0,
    unfinishedProspectFlows: [{ channel: "email", count: 1 }],
    feedback: [{ kind: "bug", body: "Музыка не возвращается" }],
    recordingFailures: 0,
  });
  expect(first.usage).toEqual([
    { section: "account", users: 1, visits: 1, seconds: 16 },
    { section: "feedback", users: 2, visits: 2, seconds: 0 },
  ]);
  // Empty fields stay in the joined text, so a kind without channel and reason is followed by
  // three spaces. Sorting makes the order of the rows irrelevant.
  const events = (summary: { events: Record<string, string | number>[] }) =>
    summary.events.map(({ kind, channel, reason, count }) => [kind, channel, reason, count].join(" ")).sort();
  // The four accepted requests are the owner's, Anna's, the abandoned one and Anna's second. The
  // first two made accounts and count as registrations, and Anna's return is the one login,
  // although its code was sent twice.
  expect(events(first)).toEqual(
    [
      "api_rejected   1",
      "auth_failure email invalid_or_expired_code_or_pin 1",
      "auth_request email accepted 4",
      "auth_request email invalid_input_or_consent 1",
      "auth_request email rate_limit 1",
      "auth_request unknown delivery_unavailable 1",
      "client_error   1",
      "code_dispatched email  4",
      "login_success email  1",
      "registration email  2",
    ].sort(),
  );

  const second = await read(tuesday);
  // Boris has only signed in and the owner has only sent feedback, so Anna's visit makes the one
  // active user.
  expect(second).toMatchObject({ newUsers: 1, activeUsers: 1, feedback: [{ body: "Уже вторник" }] });
  expect(events(second)).toEqual([
    "auth_request email accepted 1",
    "code_dispatched email  1",
    "registration email  1",
  ]);
});

test("a call is counted once at each step, however often a device says it", async () => {
  const world = openTestService();
  world.service.settings.owner = "owner@mail.example";
  const owner = await enter(world, "owner@mail.example");
  const anna = world.person("Анна");
  const call = (who: TestBrowser, form: object) => who.post("/api/calls", form);
  const offer = { type: "offer", sdp: "v=0" };
  const { id } = (await call(owner, { action: "start", peer: anna.account, mode: "video", offer })).body;
  const answer = { type: "answer", sdp: "v=0" };
  for (const _ of [1, 2]) await call(anna, { action: "accept", id, answer });
  for (const who of [owner, anna]) await call(who, { action: "end", id });
  const { events } = (await owner.get(`/api/project-statistics/summary?date=${moscowDay(world.clock.now)}`)).body;
  const calls = events.filter(({ section }: { section: string }) => section === "video");
  // The summary query asks for no order, so the rows come as the primary key of event_counts
  // stores them, by kind within a day. A change of that key may change this list.
  expect(calls.map(({ kind, count }: { kind: string; count: number }) => [kind, count])).toEqual([
    ["call_accept", 1],
    ["call_end", 1],
    ["call_start", 1],
  ]);
});

test("a crash is counted, and its page still gets an answer", async () => {
  const world = openTestService();
  world.service.settings.owner = "owner@mail.example";
  const owner = await enter(world, "owner@mail.example");
  world.service.run("drop table reports");
  const day = moscowDay(world.clock.now);
  const summary = () => owner.get(`/api/project-statistics/summary?date=${day}`);
  expect((await summary()).status).toBe(500);
  // The summary just counts the rows of this table by their created column, so a table with that
  // one column is enough to make it work again.
  world.service.run("create table reports (created)");
  expect((await summary()).body.events).toContainEqual(expect.objectContaining({ kind: "server_error", count: 1 }));
});

test("only the owner reads the statistics", async () => {
  const world = openTestService();
  const [owner, anna] = [await enter(world, "owner@mail.example"), await enter(world, "anna@mail.example")];
  const look = async (browser: TestBrowser) => [
    (await browser.get("/api/project-statistics/access")).body.allowed,
    (await browser.get("/api/project-statistics/summary?date=2026-01-01")).status,
  ];
  // without the setting there is no owner
  expect(await look(owner)).toEqual([false, 403]);
  world.service.settings.owner = "owner@mail.example";
  expect(await look(owner)).toEqual([true, 200]);
  expect(await look(anna)).toEqual([false, 403]);
  expect((await world.browser().get("/api/project-statistics/summary?date=2026-01-01")).status).toBe(401);
  // An empty date and "2026-1-1" fail the pattern, 31 February turns into a day in March when
  // parsed, and 2999 hasn't begun yet.
  for (const day of ["", "2026-02-31", "2999-01-01", "2026-1-1"])
    expect((await owner.get(`/api/project-statistics/summary?date=${day}`)).status).toBe(400);
});
