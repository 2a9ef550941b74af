/*
 * Runs `warmOfflineData` against a server and a device that live in memory. The fetcher looks up a
 * reply in `routes` and puts it into `copies`, the same map that the store reads, so a run finds
 * what it or an earlier run has fetched. `asked` and `travelled` record the requests and the full
 * answers. Tests change the device or the replies during or between runs, then compare the result
 * with these records. Runs of one `setUp` share their copies, so their order matters.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { readOwnPlace } from "../beauty/booking-records";
import { readSearch } from "../beauty/service-search";
import { sameData } from "../kit/same-data";
import { peopleAtOnce } from "../model/person";
import type { OfflineIdentity } from "../store/offline-store";
import { keptReads } from "../worker/kept-reads";
import { offlineCacheKey } from "../worker/offline-policy";
import { warmOfflineData } from "./offline-sync";

type Reply = unknown | ((query: URLSearchParams) => unknown);

/** A server behind a worker that keeps what passes through it, as long as `keeps` says so. */
function setUp(replies: Record<string, Reply> = {}) {
  // `owner` and `epoch` together are the identity; `keeps` false means that an answer passes
  // through without being stored, and `busy` means that the run may not continue.
  const device = { owner: "u1", epoch: 4, keeps: (_path: string) => true, busy: false, hasSpace: true };
  // Holds answers under their `/api/` address and the app's own records under paths such as
  // `contacts/card-v1/vera`.
  const copies = new Map<string, { value: unknown; saved?: number }>();
  const asked: string[] = [];
  /** The reads that the server has answered in full, because the device had no equal copy. */
  const travelled: string[] = [];
  // Each kept read answers with an empty list unless a later entry replaces it; the test's own
  // replies come last and win. Of the three inbox rows only `c1` counts as a conversation: the
  // others have another scope or an id that isn't a string.
  const routes: Record<string, Reply> = {
    ...Object.fromEntries(Object.keys(keptReads).map((name) => [name, []])),
    me: { id: "u1" },
    inbox: [
      { id: "c1", scope: "chat" },
      { id: "x", scope: "offer" },
      { id: 7, scope: "chat" },
    ],
    thread: { messages: [{ id: "m1", media: "f1" }] },
    "chat-file": () => new Blob(["photo"]),
    ...replies,
  };
  const isOpen = ({ owner, epoch }: OfflineIdentity) => owner === device.owner && epoch === device.epoch;
  const store = {
    offlineIdentity: async () => ({ owner: device.owner, epoch: device.epoch }),
    hasSnapshot: async (identity: OfflineIdentity, path: string) => isOpen(identity) && copies.has(path),
    loadSnapshot: async (_: string, path: string) => {
      const copy = copies.get(path);
      // A copy counts as saved at time 0, older than any run, unless the test gives it a time of
      // its own.
      return copy ? { saved: 0, etag: null, epoch: device.epoch, ...copy } : null;
    },
    saveSnapshot: async (_: string, path: string, value: unknown) => {
      copies.set(path, { value });
      return true;
    },
    listSnapshots: async (_: string, beginning: string) =>
      [...copies.keys()].filter((path) => path.startsWith(beginning)),
    removeSnapshot: async (_: string, path: string) => void copies.delete(path),
  };
  // Kept outside `run`, so that a file given up in one run is still known in the next.
  const leftOut = new Map();
  const run = () =>
    warmOfflineData({
      leftOut,
      async fetcher(url, options) {
        const address = new URL(url, "http://device");
        const path = address.pathname.slice("/api/".length);
        // Sorted parameters let the tests compare addresses whatever order the run wrote them in.
        address.searchParams.sort();
        asked.push((address.pathname + address.search).slice("/api/".length));
        const key = offlineCacheKey(address);
        if (path !== "chat-file") expect(new Headers(options?.headers).get("x-quilba-connectivity-probe")).toBe("1");
        const reply = routes[path];
        const value: unknown = await (typeof reply === "function" ? reply(address.searchParams) : reply);
        // A ready response, such as a refusal, goes back as it is: it is neither stored nor
        // counted as travelled.
        if (value instanceof Response) return value;
        const isReadAhead = new Headers(options?.headers).has("x-quilba-offline-prepare");
        // Only a read that carries the preparation header can get a 304, and only for an equal
        // copy. `me` is always answered in full.
        if (path !== "me" && isReadAhead && copies.has(key) && sameData(copies.get(key)?.value, value))
          return new Response(null, { status: 304 });
        travelled.push(path);
        if (device.keeps(key)) copies.set(key, { value });
        return value instanceof Blob ? new Response(value) : Response.json(value);
      },
      store,
      canContinue: () => !device.busy,
      space: async () => (device.hasSpace ? { allowed: true } : { allowed: false, reason: "low-space" }),
    });
  return { device, asked, travelled, copies, run };
}

// The two attachments are `m1` and `note1`. `m0` is deleted and `m2` has expired, so neither is
// fetched, while `m1` stands on both pages and `b1` twice in its list, yet each is asked for once.
test("everything is read once and found on the device; a second run fetches no attachment again", async () => {
  const { asked, run } = setUp({
    thread: (query: URLSearchParams) =>
      query.has("before")
        ? {
            messages: [
              { id: "m0", media: "f", deleted: 1 },
              { id: "m1", media: "f1" },
            ],
          }
        : {
            messages: [
              { id: "m1", media: "f1" },
              { id: "m2", media: "f", expires: 1 },
            ],
            nextCursor: "older",
          },
    "beauty-business/list": [{ id: "b1" }, { id: "b1" }],
    notebooks: [{ id: "n1" }],
    notes: [{ id: "note1", media: "f2" }],
  });
  const whole = { complete: true, completed: 1, attachments: 2, missingAttachments: 0, spaceDeferred: 0 };
  expect(await run()).toEqual(whole);
  const files = asked.filter((path) => path.startsWith("chat-file"));
  expect(files).toEqual(["chat-file?message=m1&scope=chat&target=c1", "chat-file?note=note1"]);
  expect(asked.filter((path) => path.startsWith("beauty-business/details"))).toHaveLength(1);
  asked.length = 0;
  // The result is the same although no file is requested: files already on the device count as
  // attachments, too.
  expect(await run()).toEqual(whole);
  expect(asked.some((path) => path.startsWith("chat-file"))).toBe(false);
});

test("a photo that the queue has just sent isn't fetched back: its copy is made of it", async () => {
  const { run, asked, copies } = setUp();
  copies.set("pending-send/message-file/m1", { value: new Blob(["photo"]) });
  expect(await run()).toMatchObject({ complete: true, attachments: 1 });
  expect(asked.filter((path) => path.startsWith("chat-file"))).toEqual([]);
});

test("the catalogue of services is on the device under the address with which its page opens", async () => {
  const me = { id: "u1", profile: { country: "Россия", city: " Казань " } };
  const { copies, run } = setUp({ me });
  await run();
  const { country, city } = readOwnPlace(me);
  const { path } = await readSearch({ q: "", country, city, location_mode: "profile" }, readOwnPlace(me));
  // Makes sure that the expected address really has the city of the profile; without it, the next
  // check would prove less.
  expect(path).toContain("city=");
  expect([...copies.keys()]).toContain(offlineCacheKey(`/api/${path}`));
});

test("what the device has does not travel again while it stays the same", async () => {
  const inbox = [{ id: "c1", scope: "chat", revision: 1 }];
  // Hands out a new array each time. The copy would otherwise be the very array that the test
  // extends later, and the changed inbox would look unchanged.
  const { copies, travelled, run } = setUp({ inbox: () => [...inbox], thread: { messages: [] } });
  await run();
  expect(travelled.splice(0)).toContain("people");
  inbox.push({ id: "c2", scope: "chat", revision: 1 });
  copies.delete("/api/people");
  expect(await run()).toMatchObject({ complete: true, completed: 2 });
  // `me` has no 304, the inbox has a new row, `c2` is new, and the copy of `people` was deleted.
  // The thread of `c1` isn't among them, because its revision is still 1.
  expect(travelled).toEqual(["me", "inbox", "thread", "people"]);
});

test("another account ends the run at once", async () => {
  const { device, asked, run } = setUp({
    thread: () => {
      // The account changes while the answer is on its way, so the file `f1` in that answer must
      // not be requested. The result has neither `paused` nor a count of attachments, which
      // `prepareOfflineData` takes as "cut short".
      device.owner = "u2";
      device.epoch += 1;
      return { messages: [{ id: "m1", media: "f1" }] };
    },
  });
  expect(await run()).toEqual({ complete: false, completed: 0 });
  expect(asked.at(-1)).toBe("thread?scope=chat&target=c1");
});

test("a call ends the run at its next step", async () => {
  const { device, asked, run } = setUp({
    people: () => {
      device.busy = true;
      return [];
    },
  });
  // The conversation and its file were done before `people` was read, so they stay counted;
  // `paused` tells this end from a change of account.
  expect(await run()).toMatchObject({ complete: false, paused: true, completed: 1, attachments: 1 });
  expect(asked.at(-1)).toBe("people");
});

/**
 * Makes a new response for each call, because a body can be read only once.
 */
const refusal = (status: number) => () => Response.json({ error: "Нет" }, { status });

// These failures give a result instead of an error. A refused section or a nameless organisation
// leaves the conversation counted, whereas without the account nothing is read. A refused file and
// a message id of 201 characters both count as missing attachments.
for (const [name, replies, result] of [
  ["a section that the server refuses", { events: refusal(500) }, { complete: false, completed: 1 }],
  ["a missing account", { me: refusal(500) }, { complete: false, completed: 0 }],
  ["a refused attachment", { "chat-file": refusal(404) }, { complete: false, missingAttachments: 1, attachments: 0 }],
  ["an id too long", { thread: { messages: [{ id: "m".repeat(201), media: "f" }] } }, { missingAttachments: 1 }],
  ["an organisation without an id", { "beauty-business/list": [{}] }, { complete: false, completed: 1 }],
] as const) {
  test(`${name} leaves the run unfinished`, async () => {
    expect(await setUp(replies).run()).toMatchObject(result);
  });
}

// These end in an error, which `prepareOfflineData` reports and turns into "cut short". In the
// last case each page names the same next cursor, so following it would never end.
for (const [name, replies] of [
  ["a lost session", { inbox: refusal(401) }],
  ["a copy in place of the answer", { inbox: () => Response.json([], { headers: { "x-quilba-offline": "1" } }) }],
  ["a history that goes in circles", { thread: { messages: [], nextCursor: "same" } }],
] as const) {
  test(`${name} fails the run`, async () => {
    await expect(setUp(replies).run()).rejects.toThrow();
  });
}

test("what the worker did not keep is not ready, and a full device gets no new attachments", async () => {
  const forgetful = setUp();
  // The server does send the file, but no copy is left. An attachment counts by what is found on
  // the device, not by the answer.
  forgetful.device.keeps = (path) => !path.includes("chat-file");
  expect(await forgetful.run()).toMatchObject({ complete: false, attachments: 0, missingAttachments: 1 });

  const full = setUp();
  full.device.hasSpace = false;
  // Without space the file is put off, not missing, and the conversation itself is still read.
  expect(await full.run()).toMatchObject({ complete: false, completed: 1, spaceDeferred: 1 });
  expect(full.asked.some((path) => path.startsWith("chat-file"))).toBe(false);
});

test("a conversation that has not changed is not read again; of another one only its changed pages", async () => {
  // Pages run from the newest, under the empty key, through `p2` to `p1`, which has the only file.
  const pages: Record<string, object> = {
    "": { messages: [{ id: "m3" }], nextCursor: "p2" },
    p2: { messages: [{ id: "m2" }], nextCursor: "p1" },
    p1: { messages: [{ id: "m1", media: "f1" }] },
  };
  const inbox = [{ id: "c1", scope: "chat", revision: 5 }];
  const { device, asked, run } = setUp({
    inbox: () => inbox,
    // When asked with `since`, the server names the next changed page: the newest page points
    // straight to `p1`, and `p1` ends the chain with null. `p2` is thus passed over.
    thread: (query: URLSearchParams) => ({
      ...pages[query.get("before") ?? ""],
      ...(query.has("since") && { changedCursor: query.has("before") ? null : "p1" }),
    }),
  });
  // Takes the requests out of the record, so each call sees only those made since the one before.
  const threads = () => asked.splice(0).filter((path) => /^(thread|chat-file)/.test(path));
  const rest = "scope=chat&target=c1";
  device.hasSpace = false;
  expect(await run()).toMatchObject({ completed: 1, spaceDeferred: 1 });
  expect(threads()).toHaveLength(3);

  expect(await run()).toMatchObject({ completed: 1, spaceDeferred: 1 });
  expect(threads()).toEqual([]);
  device.hasSpace = true;
  // the file is found through the saved pages
  expect(await run()).toMatchObject({ complete: true, attachments: 1 });
  expect(threads()).toEqual([`chat-file?message=m1&${rest}`]);
  expect(await run()).toMatchObject({ complete: true, attachments: 1 });
  expect(threads()).toEqual([]);

  inbox[0] = { id: "c1", scope: "chat", revision: 8 };
  expect(await run()).toMatchObject({ complete: true, attachments: 1 });
  // The revision went from 5 to 8, and `since` names the one that was read last. The replacement
  // puts it between `scope` and `target`, where sorting places it.
  expect(threads()).toEqual([
    `thread?${rest.replace("&", "&since=5&")}`,
    `thread?before=p1&${rest.replace("&", "&since=5&")}`,
  ]);
  expect(await run()).toMatchObject({ complete: true });
  expect(threads()).toEqual([]);

  // a conversation that the account has left and joined again is read anew
  const [row] = inbox.splice(0);
  // This run with an empty inbox is needed: without it, the row would return with the known
  // revision 8 and be skipped.
  await run();
  inbox.push(row as (typeof inbox)[0]);
  await run();
  expect(threads()).toHaveLength(3);
});

// `m1` quotes `m0`, which expires in a day. The revision stays 5 and the server names no changed
// page, so only the expiry can cause the new read.
test("a message that has disappeared leaves the device, though nothing else has happened in its conversation", async () => {
  const expires = Date.now() + 86_400_000;
  const pages: Record<string, object[]> = { "": [{ id: "m2" }], p1: [{ id: "m1", reply: { id: "m0", expires } }] };
  const { asked, copies, run } = setUp({
    inbox: [{ id: "c1", scope: "chat", revision: 5 }],
    thread: (query: URLSearchParams) => ({
      messages: pages[query.get("before") ?? ""],
      nextCursor: query.has("before") ? null : "p1",
      ...(query.has("since") && { changedCursor: null }),
    }),
  });
  const threads = () => asked.splice(0).filter((path) => path.startsWith("thread"));
  // The first run reads both pages; the second finds the revision unchanged and reads none.
  for (const count of [2, 0]) {
    await run();
    expect(threads()).toHaveLength(count);
  }
  pages.p1 = [{ id: "m1" }];
  // The clock stands exactly at the expiry, which already counts as expired.
  vi.spyOn(Date, "now").mockReturnValue(expires);
  onTestFinished(() => void vi.restoreAllMocks());
  const rest = "scope=chat&target=c1";
  // Only the page with the expired quote is read again, and only once: its new copy has nothing
  // left to expire.
  for (const read of [[`thread?before=p1&${rest.replace("&", "&since=5&")}`], []]) {
    await run();
    expect(threads()).toEqual(read);
  }
  // The page read with `since` is stored under the address without it, where it replaces the old
  // copy.
  expect(copies.get(`/api/thread?before=p1&${rest}`)?.value).toMatchObject({ messages: [{ id: "m1" }] });
  expect(JSON.stringify([...copies.values()])).not.toContain("m0");
});

test("cards that are on the device follow their conversation", async () => {
  const inbox = [{ id: "c1", scope: "chat", revision: 5 }];
  const { asked, copies, run } = setUp({ inbox: () => inbox, thread: { messages: [], cards: { places: 1 } } });
  copies.set("/api/chat-live-locations?scope=chat&target=c1", { value: [{ id: "m1", active: true }] });
  // The pattern matches names that go on with e, l or p after `chat-`, so it leaves out
  // `chat-file`. Only the card read that had a copy is requested, and not again while the revision
  // stays 5.
  const cards = () => asked.splice(0).filter((path) => /^chat-[elp]/.test(path));
  await run();
  expect(cards()).toEqual(["chat-live-locations?scope=chat&target=c1"]);
  await run();
  expect(cards()).toEqual([]);
});

// The server's lists decide what may stay. `vera`, the service `cut` and the organisation `ours`
// are in them; `boris`, `shave` and `his` aren't, so copies that belong to these go. A file stays
// while a current entry names it: `film` by the post, `face` by the service, `boat` by the
// listing.
test("what others have ended leaves the device, though nobody opens its screen again", async () => {
  const post = { id: "p1", author: "vera", media: "film" };
  const boat = { id: "boat", photos: ["boat"] };
  const { asked, copies, run } = setUp({
    listings: [boat],
    people: [{ id: "vera" }],
    "beauty/services": [{ id: "cut", owner: "vera", photo: "/api/files/face" }],
    "beauty-business/list": [{ id: "ours" }],
    posts: [post],
  });
  // there is a block between Anna and Boris, and she has left his salon
  const gone = [
    "peer-avatar?peer=boris",
    "highlights?owner=boris",
    "beauty/slots?service=shave",
    "beauty-business/stock?business=his",
    "beauty-crm/state?branch=&business=his",
    "files/photo",
    "files/sledge",
  ];
  const left = [
    "peer-avatar?peer=vera",
    "beauty/slots?service=cut",
    "beauty-crm/state?branch=&business=ours",
    "files/film",
    "files/face",
    "files/boat",
  ];
  for (const path of [...gone, ...left]) copies.set(`/api/${path}`, { value: [] });
  for (const peer of ["boris", "vera"]) copies.set(`contacts/card-v1/${peer}`, { value: {} });
  // Everybody in this saved search may still be seen, the account itself included, so it isn't
  // read again. The next one names `boris` and is.
  copies.set("/api/people?q=a", { value: [{ id: "vera" }, { id: "u1" }] });
  copies.set("/api/people?q=b", { value: [{ id: "boris" }] });
  copies.set("/api/posts?kind=post", { value: [post, { id: "p2", author: "vera", media: "photo" }] });
  copies.set("/api/listings?radius=9", { value: [boat, { id: "sledge", photos: ["sledge"] }] });
  copies.set("/api/listings", { value: [{ id: "sledge", photos: ["sledge"] }] });
  await run();
  expect(gone.filter((path) => copies.has(`/api/${path}`))).toEqual([]);
  expect([...copies.keys()].filter((path) => path.startsWith("contacts/"))).toEqual(["contacts/card-v1/vera"]);
  expect(left.filter((path) => !copies.has(`/api/${path}`))).toEqual([]);
  expect(asked.filter((path) => /^(people|posts|listings(\?radius|$))/.test(path))).toEqual([
    "people",
    "people?q=b",
    "posts?kind=post",
    "listings?radius=9",
    "listings",
  ]);
  // `p2` has gone from the saved list as well, not only its file `photo`.
  expect(copies.get("/api/posts?kind=post")?.value).toEqual([post]);
});

test("in a large community, the server says which people beyond its first list may still be seen", async () => {
  // The list is as long as one answer can be, so a person who isn't in it may still be visible,
  // and the server has to be asked.
  const people = Array.from({ length: peopleAtOnce }, (_, index) => ({ id: `p${index}` }));
  const visible = vi.fn((query: URLSearchParams): unknown => query.getAll("id").filter((id) => id !== "boris"));
  const { copies, run } = setUp({ people, "visible-people": visible });
  const ids = ["p5", "vera", "boris"];
  const paths = ids.flatMap((id) => [`/api/peer-avatar?peer=${id}`, `contacts/card-v1/${id}`]);
  for (const path of paths) copies.set(path, { value: {} });
  // The first question fails. Without an answer nobody's copies are removed; the next run asks
  // again.
  visible.mockReturnValueOnce(Response.json({ error: "Сбой" }, { status: 500 }));
  await run();
  expect(paths.filter((path) => !copies.has(path))).toEqual([]);
  await run();
  // `p5` is in the first list, so only the other two are asked about.
  expect(visible.mock.lastCall?.[0].getAll("id")).toEqual(["vera", "boris"]);
  expect(paths.filter((path) => !copies.has(path))).toEqual(["/api/peer-avatar?peer=boris", "contacts/card-v1/boris"]);
});

test("what the person has taken off the device stays away, also when the conversation changes", async () => {
  const inbox = [{ id: "c1", scope: "chat", revision: 5 }];
  const { asked, copies, run } = setUp({ inbox: () => inbox });
  const file = "/api/chat-file?message=m1&scope=chat&target=c1";
  const files = () => asked.splice(0).filter((path) => path.startsWith("chat-file"));
  await run();
  expect(files()).toHaveLength(1);
  // The deleted copy is noted under its full address, the same key under which it was stored.
  copies.set("offline-settings/media", { value: { cleared: [file] } });
  copies.delete(file);
  // Complete with 0 attachments: a file that the user has deleted counts neither as saved nor as
  // missing.
  expect(await run()).toMatchObject({ complete: true, attachments: 0 });
  inbox[0] = { id: "c1", scope: "chat", revision: 8 };
  expect(await run()).toMatchObject({ complete: true, attachments: 0 });
  expect(files()).toEqual([]);

  // Written without `cleared`, as `saveOfflineMediaMode` does when a mode is chosen, so the file
  // may be fetched again.
  copies.set("offline-settings/media", { value: { mode: "all" } });
  expect(await run()).toMatchObject({ complete: true, attachments: 1 });
  expect(files()).toHaveLength(1);
});

test("a file too large for a copy holds up nothing, and counts when the device has sent it", async () => {
  const inbox = [{ id: "c1", scope: "chat", revision: 5 }];
  // The declared length of 300 MiB is enough to turn the file down; the body is empty.
  const film = new Response(null, { headers: { "content-length": String(300 * 1024 * 1024) } });
  const { device, asked, copies, run } = setUp({ inbox: () => inbox, "chat-file": film });
  device.hasSpace = false;
  expect(await run()).toMatchObject({ complete: false, spaceDeferred: 1 });
  device.hasSpace = true;
  // The first of these runs asks for the file and finds it too large. The second has the same
  // revision and the third a new one, yet neither asks again, because `leftOut` remembers the
  // file.
  for (const revision of [5, 5, 8]) {
    inbox[0] = { id: "c1", scope: "chat", revision };
    expect(await run()).toMatchObject({ complete: true, attachments: 0 });
  }
  expect(asked.filter((path) => path.startsWith("chat-file"))).toHaveLength(1);

  // A large copy is kept under this other path. It makes the file count although `leftOut` still
  // names it.
  copies.set("large-history/api/chat-file?message=m1&scope=chat&target=c1", { value: {} });
  inbox[0] = { id: "c1", scope: "chat", revision: 9 };
  for (const _ of [1, 2]) expect(await run()).toMatchObject({ complete: true, attachments: 1 });
});

test("a file may take minutes; one that never comes holds up a single run", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  async function loadFor(seconds: number) {
    const film = () => new Promise((resolve) => setTimeout(resolve, seconds * 1000, new Blob(["film"])));
    const { asked, run } = setUp({ "chat-file": film });
    // The error is caught right away, because the run may fail while the clock is being moved,
    // before anybody awaits it.
    const outcome = run().catch((error: Error) => error.message);
    await vi.waitFor(() => expect(asked.at(-1)).toMatch("chat-file"));
    // the clock goes no further, because the reads after the file have a time limit, too
    await vi.advanceTimersByTimeAsync(Math.min(seconds, 240) * 1000);
    return { outcome: await outcome, run };
  }
  // A file that takes 120 s still arrives; one that would take 1000 s has been given up by the
  // time the clock has moved 240 s.
  expect((await loadFor(120)).outcome).toMatchObject({ complete: true, attachments: 1 });
  const { outcome, run } = await loadFor(1000);
  expect(outcome).toContain("Не удалось сохранить вложение");
  // Nobody moves the clock during this second run, so it can end only by not waiting for the file
  // again. The file counts as missing and the rest is finished.
  expect(await run()).toMatchObject({ completed: 1, missingAttachments: 1 });
});

test("with the whole history here, pages that it replaces leave the device", async () => {
  const { copies, run } = setUp({ inbox: [{ id: "c1", scope: "chat", revision: 5 }] });
  const rest = "scope=chat&target=c1";
  const other = "/api/thread?around=m1&scope=chat&target=c2&window=1";
  // also the newest window: it may still have what was deleted since
  const replaced = [`${rest}&window=1`, `around=m1&${rest}&window=1`, `before=p9&${rest}`, `q=word&${rest}`];
  for (const path of [other, ...replaced.map((query) => `/api/thread?${query}`)]) copies.set(path, { value: {} });
  const during = `/api/thread?after=m1&${rest}&window=1`;
  // Its time lies ahead of the run's start, like that of a page stored while the run is going on.
  // Such a page may be newer than the history just read, so it must stay.
  copies.set(during, { value: {}, saved: Date.now() + 60_000 });
  await run();
  const left = [...copies.keys()].filter((path) => path.startsWith("/api/thread?"));
  // The page of `c2` stays, because only the history of `c1` was read; the last entry is that
  // fresh history.
  expect(left).toEqual([other, during, `/api/thread?${rest}`]);
});
