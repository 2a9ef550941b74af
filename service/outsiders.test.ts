/*
 * Sends the service what a well-behaved page never would and checks that it answers with a fitting
 * status and keeps working. The first tests take their paths from the app's own route table, so a
 * new route is covered without a change here. The next ones send bodies that are too large, never
 * end or hold too many values, and count how much was pulled from them. The last ones put odd
 * values into single fields and send writes with the headers of other sites.
 */
import { beforeEach, expect, test } from "vitest";
import { consentRecord } from "../src/model/consent-record";
import { countFailures } from "./statistics/event-counts";
import { openTestService, type TestBrowser } from "./test-service";

/** Rules for every route, including future ones. */

let world: ReturnType<typeof openTestService>;

// A new service for each test, because some of them change its settings or leave requests open.
beforeEach(() => {
  world = openTestService();
});

/**
 * Paths with a star are patterns and not addresses that can be asked for, so they are left out.
 */
const routesOf = (method: string) =>
  world.app.routes.filter((route) => route.method === method && !route.path.includes("*")).map(({ path }) => path);

test("without a session nothing under /api answers", async () => {
  const browser = world.browser();
  for (const method of ["GET", "POST"]) {
    const paths = routesOf(method).filter((path) => path.startsWith("/api/"));
    // Without this the loop would also pass on an empty list, for example if the routes were no
    // longer found.
    expect(paths.length).toBeGreaterThan(20);
    for (const path of paths) expect([path, (await browser.fetch(path, { method })).status]).toEqual([path, 401]);
  }
});

test("no form is too odd for an answer", async () => {
  const anna = world.person("Анна");
  const keys = { id: "a", requestId: "a", operation: "a", message_id: "a" };
  // Takes the place of the first `{` in the form below, which gives `{"more":[[…]],"id":"a",…}`.
  // That is valid JSON, 100,000 arrays deep, which code that calls itself for each level can't
  // follow.
  const nested = `{"more":${"[".repeat(100_000)}${"]".repeat(100_000)},`;
  const bodies = ["", "null", "[]", "{", JSON.stringify(keys), JSON.stringify(keys).replace("{", nested)];
  for (const path of routesOf("POST")) {
    for (const body of bodies) {
      const { status } = await anna.fetch(path, { method: "POST", body });
      // Any refusal will do, as long as it isn't a failure of the server. The path and the start
      // of the body are there to name the case that broke.
      expect([path, body.slice(0, 20), status < 500]).toEqual([path, body.slice(0, 20), true]);
    }
  }
});

test("who sends too much is refused before it is read, signed in or not", async () => {
  // About 1.2 million characters, from 400,000 empty records of three characters each.
  const records = `{"title":"Т","more":[${"{},".repeat(400_000)}{}]}`;
  for (const path of ["/api/notebooks", "/auth/verify"])
    expect((await world.person("Анна").fetch(path, { method: "POST", body: records })).status).toBe(413);

  // The JSON around the letters adds 16 characters, so the two bodies have 60,016 and 70,016
  // bytes, and the limit for this form lies between them. The 400 shows that the smaller one was
  // read and refused for what it says.
  const letters = (count: number) => ({ method: "POST", body: JSON.stringify({ challenge: "a".repeat(count) }) });
  expect((await world.browser().fetch("/auth/verify", letters(60_000))).status).toBe(400);
  expect((await world.browser().fetch("/auth/verify", letters(70_000))).status).toBe(413);

  let read = 0;
  const body = new ReadableStream({
    pull(controller) {
      read += 1;
      controller.enqueue(new Uint8Array(1024 ** 2));
      if (read === 20) controller.close();
    },
  });
  // The size is announced as 20 MiB, so the service can refuse before it reads.
  const headers = { "content-length": String(20 * 1024 ** 2) };
  // A stream as a body needs `duplex: "half"` in Node, and the cast is there because the type
  // doesn't know this field.
  const sent = { method: "POST", body, headers, duplex: "half" } as RequestInit;
  expect((await world.browser().fetch("/auth/verify", sent)).status).toBe(413);
  // Not zero, because a stream fetches its first chunk before anybody reads from it.
  expect(read).toBeLessThan(3);
});

test.each([
  ["/api/upload", {}, 401],
  ["/auth/request", {}, 413],
  ["/auth/request", { origin: "http://other.example" }, 413],
])("a stranger's endless body to %s isn't kept", async (path, headers, status) => {
  let read = 0;
  const body = new ReadableStream({
    pull(controller) {
      read += 1;
      controller.enqueue(new Uint8Array(16 * 1024));
      // Ends the stream after 1000 chunks, about 16 MB, so that a service that reads everything
      // fails the test and doesn't hang it.
      if (read === 1000) controller.close();
    },
  });
  const sent = { method: "POST", body, headers, duplex: "half" } as RequestInit;
  expect((await world.browser().fetch(path, sent)).status).toBe(status);
  // Nothing announces the size here, so the service has to count as it reads. At most 9 chunks of
  // 16 KiB may have been pulled, which is 144 KiB.
  expect(read).toBeLessThan(10);
});

test.each([{ "content-length": "100" }, {}])(
  "forms of the sign-in that never end make room for others (%j)",
  async (headers) => {
    const bodies: ReadableStreamDefaultController[] = [];
    const endless = Array.from({ length: 201 }, () => {
      const body = new ReadableStream({
        start(controller) {
          // The controllers are kept so that the test can end these bodies later. `start` runs
          // while the stream is being made, so their order is that of the requests.
          bodies.push(controller);
          controller.enqueue(new TextEncoder().encode("{"));
        },
      });
      return world.browser().fetch("/auth/verify", { method: "POST", body, headers, duplex: "half" } as RequestInit);
    });
    // There is room for 200 forms: the 201st pushes out the oldest, and the short one after it
    // pushes out the second.
    expect((await endless[0])?.status).toBe(408);
    expect((await world.browser().post("/auth/verify", {})).status).toBe(400);
    expect((await endless[1])?.status).toBe(408);
    for (const controller of bodies) controller.close();
    // Of 201 forms two were pushed out. The other 199 end after a lone `{`, which isn't JSON,
    // hence the 400.
    expect((await Promise.all(endless)).filter(({ status }) => status === 400)).toHaveLength(199);
  },
);

test.each([
  ["files", "/api/upload", 8],
  ["forms", "/api/notebooks", 20],
])("%s of a member that never end make room for his next ones, and others keep theirs", async (_, path, most) => {
  const [anna, boris] = [world.person("Анна"), world.person("Борис")];
  const bodies: ReadableStreamDefaultController[] = [];
  const begin = async (person: TestBrowser) => {
    const body = new ReadableStream({ start: (controller) => void bodies.push(controller) });
    const headers = { "content-length": "100" };
    return (await person.fetch(path, { method: "POST", body, headers, duplex: "half" } as RequestInit)).status;
  };
  // Boris begins before Anna, so his request is the oldest of all. If the members shared one
  // count, his would be the one to go.
  const other = begin(boris);
  const endless = Array.from({ length: most + 1 }, () => begin(anna));
  expect(await endless[0]).toBe(408);
  // The same text serves both cases: as the content of a file and as a valid form for a notebook.
  for (const controller of bodies) {
    controller.enqueue(new TextEncoder().encode('{"title":"Т"}'));
    controller.close();
  }
  expect(await Promise.all([other, ...endless.slice(1)])).toEqual(Array(most + 1).fill(200));
});

test("a form with more values than any true one isn't parsed, and texts may contain what they like", async () => {
  const anna = world.person("Анна");
  const send = async (more: string) =>
    (await anna.fetch("/api/notebooks", { method: "POST", body: `{"title":"Т","more":${more}}` })).status;
  // Each list has 40,001 values but at most about 120 KB, so it is their number and not the size
  // that is refused.
  for (const many of ["[],", "{},", "1,"]) expect(await send(`[${many.repeat(40_000)}1]`)).toBe(413);
  // The same signs inside one text, with quotes and backslashes among them. Counting has to follow
  // quotes and escapes, or this would look like far too many values.
  expect(await send(JSON.stringify('",[{\\'.repeat(40_000)))).toBe(200);
  expect(await send(`[${"[],".repeat(14_000)}1]`)).toBe(200);
});

const consents = consentRecord(true, true);
test.each([
  ["/api/posts", { client_id: "p", kind: "story", body: "Снег", audience: "all" }, "duration"],
  ["/api/upload-staging", { requestId: "u", sha256: "0".repeat(64) }, "size"],
  ["/auth/request", { consents, contact: "anna@example.ru", purpose: "login" }, "channel"],
  ["/auth/verify", { code: "12345678" }, "challenge"],
])("%s refuses what can't be looked at as a text or a number", async (path, form, field) => {
  // The first two throw when they are turned into a text, because their `toString` isn't a
  // function. The two names exist on every plain object, so looking them up in a table without
  // checking for own keys would find something.
  for (const odd of [{ toString: 1 }, [[{ toString: 1 }]], "constructor", "__proto__"])
    expect((await world.person("Анна").post(path, { ...form, [field]: odd })).status).toBe(400);
  // a refusal of any kind would be counted here
  expect(countFailures(world.service)).toBe(0);
});

test.each([
  ["a page of another site", { "sec-fetch-site": "cross-site" }, 403],
  ["another port of this host", { "sec-fetch-site": "same-site", origin: "http://app.localhost:81" }, 403],
  ["the own page", { "sec-fetch-site": "same-origin", origin: "http://app.localhost" }, 200],
  ["the address bar", { "sec-fetch-site": "none" }, 200],
  ["another site in an old browser", { origin: "http://app.localhost.example" }, 403],
  ["a hidden origin", { origin: "null" }, 403],
  ["the own page in an old browser", { origin: "http://app.localhost" }, 200],
  ["a script", {}, 200],
])("a write from %s", async (_, headers: Record<string, string>, status) => {
  // Both settings have to give the same results; the host header is sent with the writes each
  // time.
  for (const site of ["http://app.localhost", ""]) {
    world.service.settings.site = site;
    const host = { host: "app.localhost" };
    const anna = world.person("Анна");
    expect((await anna.post("/api/privacy", { kind: "contacts", peer: "x" }, { ...host, ...headers })).status).toBe(
      status,
    );
    // Reading works with the same headers, even where the write is refused.
    const [session] = (await anna.get("/auth/sessions", headers)).body;
    expect((await anna.post("/auth/logout", { expectedSession: session.id }, { ...host, ...headers })).status).toBe(
      status,
    );
    // Shows that the refused logout had no effect: the session ends only where the write was
    // allowed.
    expect((await anna.get("/api/me")).status).toBe(status === 200 ? 401 : 200);
  }
});
