/*
 * Drives the worker's request handlers against a real store and a fake server, and checks what the
 * page gets, what the device keeps and what the pages are told about the line. A test sets
 * `answer` to the server's next behaviour and then calls `ask`; `sent` collects the requests that
 * went out and `reports` the notices. These variables are shared by all tests and set anew before
 * each one. Calling `start` again makes new handlers over the same store, which is how a test
 * changes a time limit or plays a second worker.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { uuid } from "../kit/ids";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { fillDevice } from "../store/store-testing";
import { removeEndedFiles } from "./expiring-files";
import { rememberMessageAction } from "./offline-message-marks";
import { createOfflineHandlers, type OfflineHandlerOptions } from "./offline-sw-handlers";
import { removeEndedStatuses } from "./status-files";
import { createThreadOfflineAccess } from "./thread-offline-access";

const chat = "/api/thread?scope=chat&target=c1";
const json = (data: unknown, status = 200) => Response.json(data, { status });
/**
 * This is how fetch fails when no answer arrives. A status such as 500 is an answer and is treated
 * differently.
 */
const lost = () => Promise.reject(new TypeError("Failed to fetch"));

let store: OfflineStore;
let answer: (request: Request) => Response | Promise<Response>;
let sent: Request[];
/**
 * One array of arguments per notice: whether the line is down, then the time of the copy shown,
 * then details, as far as they were given.
 */
let reports: unknown[];
let online: boolean;
let handlers: ReturnType<typeof createOfflineHandlers>;

/**
 * The options come last, so a test can replace the store, the clock or a time limit.
 */
function start(options: OfflineHandlerOptions = {}): void {
  handlers = createOfflineHandlers({
    store,
    fetcher: async (request) => {
      // The request is noted before the server answers, so lost ones are counted too.
      sent.push(request);
      return answer(request);
    },
    notify: (...report) => reports.push(report),
    isOnline: () => online,
    ...options,
  });
}

beforeEach(async () => {
  store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
  sent = [];
  reports = [];
  online = true;
  answer = () => json({});
  start();
});

/**
 * Sends a GET to `api` and any other method to `mutation`. A body that isn't JSON, such as the
 * empty one of a 304, gives null data instead of an error. Whether a reply came from the device is
 * read from its header.
 */
async function ask(path: string, init: RequestInit = {}) {
  const request = new Request(new URL(path, location.origin), init);
  const { api, mutation } = handlers;
  const response = await (request.method === "GET" ? api : mutation)(request, new URL(request.url));
  const isSaved = response.headers.has("x-quilba-offline");
  const data = await response.json().catch(() => null);
  return { status: response.status, isSaved, data, error: data?.error, tag: response.headers.get("etag") };
}

/** Reads once with this reply of the server, so that the device has a copy. */
async function save(path: string, data: unknown): Promise<void> {
  // The fake server keeps giving this reply until the test sets another one.
  answer = () => json(data);
  await ask(path);
}

test("without a network the saved copy answers, and the pages learn its time", async () => {
  await save("/api/people", ["Борис"]);
  // Read from the store before the line goes, so that the notice can be compared with the real
  // time of the copy.
  const saved = (await store.loadSnapshot("anna", "/api/people"))?.saved;
  answer = lost;
  expect(await ask("/api/people")).toMatchObject({ status: 200, isSaved: true, data: ["Борис"] });
  expect(reports.at(-1)).toEqual([true, saved]);
  expect(await ask("/api/groups")).toMatchObject({
    status: 503,
    error: "Нет связи. Эти данные ещё не сохранены на устройстве.",
  });
});

test("of a list that grows only the new rows are stored, and the copy is the whole list", async () => {
  const rows = (...ids: number[]) => ids.map((id) => ({ id }));
  const poll = (reply: Response, known = "") => {
    answer = () => reply;
    // The page asks for rows under the worker's own header name, and the worker passes the wish on
    // to the server as a-im.
    return ask("/api/inbox", { headers: { "x-quilba-a-im": "rows", ...(known && { "if-none-match": known }) } });
  };
  const tagged = (data: unknown, tag: string, status = 200) => Response.json(data, { status, headers: { etag: tag } });
  const copy = async () => (await store.loadSnapshot("anna", "/api/inbox"))?.value;
  await poll(tagged(rows(1, 2, 3), "a"));
  // An object is a new row, and a pair means start and count in the list known so far. From 1, 2,
  // 3 the pair [0, 1] takes 1 and [2, 1] takes 3, which gives 4, 1, 3.
  const news = { rows: [{ id: 4 }, [0, 1], [2, 1]] };
  expect(await poll(tagged(news, "b", 226), "a")).toMatchObject({ status: 226, data: news });
  expect(sent.at(-1)?.headers.get("a-im")).toBe("rows");
  expect(await copy()).toEqual(rows(4, 1, 3));
  // Counted in the copy 4, 1, 3, the pair [1, 2] takes two rows from index 1, that is 1 and 3, and
  // 5 follows.
  await poll(tagged({ rows: [[1, 2], { id: 5 }] }, "c", 226), "b");
  expect(await copy()).toEqual(rows(1, 3, 5));

  // when the copy has changed or gone, page and device get the whole answer
  for (const [change, known, next] of [
    [() => store.updateSnapshot("anna", "/api/inbox", () => rows(3)), "c", "d"],
    [() => store.removeSnapshot("anna", "/api/inbox"), "d", "e"],
  ] as const) {
    await change();
    // With a tag this server sends just the difference, without one the whole list. Status 200
    // below therefore proves that a question went out without the tag, since the pair [0, 3] can't
    // be resolved against a changed or missing copy.
    answer = ({ headers }) =>
      headers.has("if-none-match") ? tagged({ rows: [[0, 3], { id: 6 }] }, next, 226) : tagged(rows(1, 3, 5, 6), next);
    const headers = { "x-quilba-a-im": "rows", "if-none-match": known };
    expect(await ask("/api/inbox", { headers })).toMatchObject({ status: 200, data: rows(1, 3, 5, 6) });
    expect(await copy()).toEqual(rows(1, 3, 5, 6));
  }
});

describe("when two windows ask for a list at the same moment", () => {
  const rows = (ids: string) => [...ids].map((id) => ({ id }));
  const tagged = (data: unknown, tag: string, status = 200) => Response.json(data, { status, headers: { etag: tag } });
  const poll = (known: string) =>
    ask("/api/inbox", { headers: { "x-quilba-a-im": "rows", ...(known && { "if-none-match": known }) } });
  // Both differences count from the list of tag a, which is the single row 1. Applied to any other
  // list they would give wrong rows.
  const news = {
    b: () => tagged({ rows: [{ id: "2" }, [0, 1]] }, "b", 226),
    c: () => tagged({ rows: [{ id: "3" }, { id: "2" }, [0, 1]] }, "c", 226),
  };

  // The letters say which answer the first and the second window get. The last column counts all
  // requests: the first load, the two polls and, where the two answers differ, one more question.
  test.each([
    ["a message comes between the answers", "bc", 4],
    ["the newer answer comes first", "cb", 4],
    ["both answers are the same", "cc", 3],
  ])("the device keeps the right one: %s", async (_, order, questions) => {
    answer = () => tagged(rows("1"), "a");
    await poll("");
    // Holds the resolvers of the open requests, so the test decides when and in which order the
    // answers arrive.
    const asked: ((reply: Response) => void)[] = [];
    answer = () => new Promise((resolve) => asked.push(resolve));
    const reading = [poll("a"), poll("a")];
    // Both questions must be out before the first answer comes; otherwise the second would already
    // start from the new copy.
    await expect.poll(() => asked.length).toBe(2);
    // Set before the answers are released, so that a further question finds the whole list.
    answer = () => tagged(rows("321"), "c");
    for (const [index, tag] of [...order].entries()) asked[index]?.(news[tag as keyof typeof news]());
    const answers = await Promise.all(reading);
    expect(answers.map(({ tag }) => tag)).toContain("c");
    expect((await store.loadSnapshot("anna", "/api/inbox"))?.value).toEqual(rows("321"));
    expect(sent).toHaveLength(questions);
  });

  test("a copy that is not the answer of its tag is replaced by the first answer of a new worker", async () => {
    // Saved past the handlers, so they don't know which answer this copy is. A 304 for the page's
    // tag would leave the rows 3, 3 in place; status 200 shows that the whole list was asked for.
    await store.saveSnapshot("anna", "/api/inbox", rows("33"));
    answer = ({ headers }) =>
      headers.has("if-none-match") ? new Response(null, { status: 304 }) : tagged(rows("321"), "c");
    expect(await poll("c")).toMatchObject({ status: 200, data: rows("321") });
    expect((await store.loadSnapshot("anna", "/api/inbox"))?.value).toEqual(rows("321"));
  });

  test("without a worker, a copy that the other window has saved does not get this one's tag", async () => {
    answer = () => tagged(rows("1"), "a");
    await poll("");
    // The first handlers are set aside and a second set works on the same store, like two windows
    // without a common worker. The first set still remembers tag a, but the copy is by then the
    // answer b, so it must be given out without a tag.
    const own = handlers;
    start();
    answer = () => tagged(rows("21"), "b");
    await poll("");
    handlers = own;
    answer = lost;
    expect(await poll("")).toMatchObject({ isSaved: true, data: rows("21"), tag: null });
  });
});

test("a call ends the loading of a file that is only read ahead", async () => {
  // The test keeps the writing end, so the download stays open for as long as the test needs.
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const line = writable.getWriter();
  answer = ({ method }) => (method === "GET" ? new Response(readable) : json({}));
  // This header marks a read that is made ahead, which may be given up when something more urgent
  // needs the line.
  const request = new Request("/api/chat-file?note=n1", { headers: { "x-quilba-offline-prepare": "1" } });
  const loading = handlers.api(request, new URL(request.url));
  await line.write(new Uint8Array(9));
  await ask("/api/calls", { method: "POST", body: "{}" });
  // The write may fail because the reader is gone, and that is expected here.
  void line.write(new Uint8Array(9)).catch(() => undefined);
  await (await loading).body?.cancel();
  // The promise rejects once the reading side has been cancelled, which gives "cut off".
  expect(await line.closed.catch(() => "cut off")).toBe("cut off");
  expect(await store.listSnapshots("anna", "/api/chat-file")).toEqual([]);
});

test("of all that was searched for the newest thirty lists stay, and every plain one", async () => {
  await save("/api/people", ["Борис"]);
  // These 32 searches and the one for posts make 33, so the three oldest, steps 0 to 2, have to
  // go. Thirty searches and the plain list leave 31 copies.
  for (let step = 0; step < 32; step += 1) await save(`/api/people?lat=55.${step}&lng=49.1&radius=5`, []);
  await save("/api/posts?kind=post&city=Казань", []);
  const kept = await store.listSnapshots("anna", "/api/");
  expect(kept).toHaveLength(31);
  expect(kept).toContain("/api/people");
  // The ampersand in the pattern keeps 55.10 and its like from being taken for 55.1.
  expect(kept.filter((path) => /lat=55\.[012]&/.test(path))).toEqual([]);
  expect(kept).toContain("/api/people?lat=55.3&lng=49.1&radius=5");
});

test("a device that says it is offline asks the network only for the account itself", async () => {
  online = false;
  await ask("/api/people");
  await ask("/api/me");
  expect(sent).toHaveLength(0);
  answer = () => json({ id: "anna" });
  // The probe header lets the request out although the browser reports no network. Without it,
  // /api/me was not sent either.
  expect(await ask("/api/me", { headers: { "x-quilba-connectivity-probe": "1" } })).toMatchObject({ isSaved: false });
  // an answer of the server counts more than the browser's report
  expect(await ask("/api/people")).toMatchObject({ status: 200, isSaved: false });
});

test("a struggling server is left alone for a while, but only where the device can answer", async () => {
  await save("/api/people", ["Борис"]);
  answer = () => json({}, 500);
  // Counting starts here, so that the read that made the copy is left out.
  sent = [];
  expect(await ask("/api/people")).toMatchObject({ isSaved: true });
  expect(await ask("/api/people")).toMatchObject({ isSaved: true });
  // The first failure starts a pause, and during it the copy answers without a request.
  expect(sent).toHaveLength(1);
  // False means that the line itself works; the details say why a copy was shown all the same.
  expect(reports.at(-1)).toEqual([false, expect.any(Number), { savedFallback: true, reason: "server" }]);
  await ask("/api/groups");
  expect(await ask("/api/groups")).toMatchObject({
    error: "Сервер временно не смог загрузить эти данные. Сохранённой копии нет.",
  });
  // No copy of the groups exists, so the pause doesn't apply and both reads go out: 1 + 2 = 3.
  expect(sent).toHaveLength(3);
});

test("a slow reply is overtaken by the copy, and replaces it when it comes", async () => {
  await save("/api/people", ["Борис"]);
  // The new handlers wait 20 ms before a copy may step in. The copy was saved beforehand and lies
  // in the shared store.
  start({ cachedReadTimeoutMs: 20 });
  let give = (_: Response) => {};
  answer = () =>
    new Promise((resolve) => {
      give = resolve;
    });
  expect(await ask("/api/people")).toMatchObject({ isSaved: true, data: ["Борис"] });
  give(json(["Вера"]));
  // The page has its reply by now, and the late answer is stored in the background, so the test
  // has to poll for it.
  await expect.poll(async () => (await store.loadSnapshot("anna", "/api/people"))?.value).toEqual(["Вера"]);
  expect(reports.at(-1)).toEqual([false]);
});

test("what was changed on a slow line is seen at once: no copy from before overtakes the answer", async () => {
  await save("/api/inbox", ["Борис"]);
  start({ cachedReadTimeoutMs: 20 });
  // An answer takes 100 ms, five times the limit, so a copy that may overtake it surely does.
  const later = (data: unknown) => () => new Promise<Response>((resolve) => setTimeout(resolve, 100, json(data)));
  const write = (path: string) => ask(path, { method: "POST", body: "{}" });
  answer = later(["Борис", "Вера"]);
  // the page sends these writes by itself, so they make no copy outdated
  for (const path of ["/api/chat-options", "/api/chat-live-locations"]) await write(path);
  expect(await ask("/api/inbox")).toMatchObject({ isSaved: true, data: ["Борис"] });

  await write("/api/chats");
  // After the write to /api/chats the old copy may lack the change, so the read waits the full 100
  // ms.
  expect(await ask("/api/inbox")).toMatchObject({ isSaved: false, data: ["Борис", "Вера"] });
  // The copy made by the read before is newer than the write and may overtake again.
  expect(await ask("/api/inbox")).toMatchObject({ isSaved: true, data: ["Борис", "Вера"] });

  await write("/api/chats");
  answer = lost;
  // An outdated copy is still better than none when there is no answer to wait for.
  expect(await ask("/api/inbox")).toMatchObject({ isSaved: true, data: ["Борис", "Вера"] });
});

test("a copy that a full device couldn't replace overtakes no further answer", async () => {
  await save("/api/people", ["Борис"]);
  start({ cachedReadTimeoutMs: 20 });
  const slowly = () => new Promise<Response>((resolve) => setTimeout(resolve, 100, json(["Вера"])));
  // Storing fails from here on as on a full device, so the next answer reaches the page while the
  // old copy stays.
  const full = vi.spyOn(store, "saveSnapshot").mockRejectedValue(new DOMException("full", "QuotaExceededError"));
  await save("/api/people", ["Вера"]);
  answer = slowly;
  expect(await ask("/api/people")).toMatchObject({ isSaved: false, data: ["Вера"] });
  full.mockRestore();
  // This read can store its answer again, and that gives the next one a copy that may overtake.
  await ask("/api/people");
  expect(await ask("/api/people")).toMatchObject({ isSaved: true, data: ["Вера"] });
});

test("an answer that has not changed leaves the copy alone, and the copy says which answer it is", async () => {
  const tagged = (tag: string, data: unknown) => () => Response.json(data, { headers: { etag: tag } });
  const seenBy = (tag: string) => ({ headers: { "if-none-match": tag } });
  const savedAt = async () => (await store.loadSnapshot("anna", "/api/people"))?.etag;
  // the page has this answer from an earlier worker, and the device has no copy of it yet
  answer = tagged("a", ["Борис"]);
  // The page's tag would bring a 304 without data, which leaves the device nothing to store. The
  // tag is therefore taken off the request and the page gets the full answer.
  expect(await ask("/api/people", seenBy("a"))).toMatchObject({ status: 200, data: ["Борис"] });
  expect(sent.at(-1)?.headers.has("if-none-match")).toBe(false);
  const first = await savedAt();
  await ask("/api/people");
  answer = () => new Response(null, { status: 304 });
  expect(await ask("/api/people", seenBy("a"))).toMatchObject({ status: 304, isSaved: false });
  expect(sent.at(-1)?.headers.get("if-none-match")).toBe("a");
  expect(await savedAt()).toBe(first);
  // This read brings no tag of its own; the worker adds the one of the stored copy.
  await ask("/api/people", { headers: { "x-quilba-offline-prepare": "1" } });
  expect(sent.at(-1)?.headers.get("if-none-match")).toBe("a");

  answer = lost;
  expect(await ask("/api/people")).toMatchObject({ isSaved: true, data: ["Борис"], tag: "a" });
  // without the expired items the copy differs from the server's answer, so it has no tag
  await save("/api/posts", []);
  // The item ends after 40 ms and the test waits 50, so the copy is given out without it and no
  // longer equals the answer b.
  answer = tagged("b", [{ id: "p1", expires: Date.now() + 40 }]);
  await ask("/api/posts");
  await new Promise((resolve) => setTimeout(resolve, 50));
  answer = lost;
  expect(await ask("/api/posts")).toMatchObject({ isSaved: true, data: [], tag: null });
});

test("an answer that has not changed opens a group like any other answer", async () => {
  const group = "/api/thread?scope=group&target=g1";
  const stamp = { "x-quilba-group": "g1", "x-quilba-access-checked-at": "1", "x-quilba-access-expires-at": "none" };
  answer = () => Response.json({ messages: [] }, { headers: { etag: "a", ...stamp } });
  await ask(group);
  // Closes the group directly in the store, as a refusal would, while the copy of the thread
  // stays.
  await createThreadOfflineAccess(store).reject("anna", group, 0);
  // A 304 has no body, but its headers still state the access, and that is enough to open the
  // group again.
  answer = () => new Response(null, { status: 304, headers: stamp });
  expect(await ask(group, { headers: { "if-none-match": "a" } })).toMatchObject({ status: 304 });
  answer = lost;
  expect(await ask(group)).toMatchObject({ status: 200, isSaved: true });
});

test("a card that is read by its id alone closes with the group that it stands in", async () => {
  const headers = { "x-quilba-group": "g1", "x-quilba-access-checked-at": "1", "x-quilba-access-expires-at": "none" };
  answer = () => Response.json({ messages: [] }, { headers });
  await ask("/api/thread?scope=group&target=g1");
  // The address of the card doesn't name the group; just the scope and target in the saved data
  // tie it to g1.
  await save("/api/chat-events?id=e1", { id: "e1", scope: "group", target: "g1", title: "Сбор" });
  answer = lost;
  expect(await ask("/api/chat-events?id=e1")).toMatchObject({ status: 200, data: { title: "Сбор" } });
  answer = () => json({}, 403);
  // The refusal is for the thread, yet the card must close as well.
  await ask("/api/thread?scope=group&target=g1");
  answer = lost;
  expect(await ask("/api/chat-events?id=e1")).toMatchObject({ status: 403 });
});

test("a conversation that was only prepared opens as the screen asks for it", async () => {
  // Saved without window=1, so the later question has a different key. The window in its answer is
  // made on the device, because the saved data has none.
  await save(chat, { messages: [{ id: "m1", created: 1 }], nextCursor: null, capabilities: { windowedHistory: 1 } });
  answer = lost;
  expect(await ask(`${chat}&window=1`)).toMatchObject({
    isSaved: true,
    data: { messages: [{ id: "m1" }], window: { atOldest: true, atNewest: true } },
  });
});

test("a slow line is waited for once, not at every read", async () => {
  for (const path of ["/api/me", "/api/inbox"]) await store.saveSnapshot("anna", path, []);
  // This server stays silent forever, so the time limit alone ends the wait.
  answer = () => new Promise(() => undefined);
  start({ cachedReadTimeoutMs: 2400 });
  expect(await ask("/api/me")).toMatchObject({ isSaved: true });
  // a shared place is sent meanwhile
  answer = () => json({ active: true });
  // A small write that gets through must not count as proof that reads are fast again.
  await ask("/api/chat-live-locations", { method: "POST", body: "{}" });
  answer = () => new Promise(() => undefined);
  const started = performance.now();
  expect(await ask("/api/inbox")).toMatchObject({ isSaved: true });
  // The limit is 2400 ms, so a second full wait would fail this check.
  expect(performance.now() - started).toBeLessThan(2000);
  // a reply that comes in time still wins; a busy machine may need a second try
  answer = () => json(["новое"]);
  await expect.poll(() => ask("/api/inbox")).toMatchObject({ isSaved: false, data: ["новое"] });
  // After an answer in time the worker is patient again: 600 ms is slow, but the answer still wins
  // over the copy.
  answer = () => new Promise((resolve) => setTimeout(resolve, 600, json(["ещё новее"])));
  expect(await ask("/api/inbox")).toMatchObject({ isSaved: false, data: ["ещё новее"] });
});

test("a closed conversation waits for the server's word while a network is there", async () => {
  await save(`${chat}&before=1`, { messages: [] });
  answer = () => json({}, 403);
  // The refusal of the conversation also covers the older page saved above, which has a key of its
  // own.
  await ask(chat);
  start({ cachedReadTimeoutMs: 20 });
  // The answer takes 60 ms, three times the limit. The closed copy may not step in, so the read
  // waits for it.
  answer = () => new Promise((resolve) => setTimeout(resolve, 60, json({ messages: ["новое"] })));
  expect(await ask(`${chat}&before=1`)).toMatchObject({ status: 200, data: { messages: ["новое"] } });
});

// After 404 and 401 the conversation reads as if it had not been saved. After 403 the refusal
// itself is remembered and has a message of its own.
test.each([
  [404, { status: 503, error: "Нет связи. Эти данные ещё не сохранены на устройстве." }],
  [403, { status: 403, error: "Доступ к переписке закрыт. Подключитесь для проверки прав." }],
  [401, { status: 503, error: "Нет связи. Эти данные ещё не сохранены на устройстве." }],
])("after a %i the copy is not shown any more", async (status, refusal) => {
  await save(chat, { messages: [] });
  answer = () => json({ error: "Нет" }, status);
  expect(await ask(chat)).toMatchObject({ status, error: "Нет" });
  answer = lost;
  expect(await ask(chat)).toMatchObject(refusal);
  // the end of a session deletes nothing: the same account finds its data again
  await store.activateOfflineOwner("anna", undefined, true);
  expect(await ask(chat)).toMatchObject(status === 401 ? { isSaved: true } : refusal);
});

test("a read goes out in the name of the device's owner, and in no other", async () => {
  await ask("/api/people");
  expect(sent[0]?.headers.get("x-quilba-account")).toBe("anna");
  // A page that still names another account is refused on the device, so the count of sent
  // requests stays at one.
  expect(await ask("/api/people", { headers: { "x-quilba-account": "boris" } })).toMatchObject({
    status: 409,
    error: "Аккаунт изменился. Обновите экран.",
  });
  expect(sent).toHaveLength(1);
});

test("an image keeps the owner's name and a recording its place", async () => {
  answer = () => new Response("звук", { status: 206 });
  const request = new Request("/api/chat-file?note=n1", { mode: "same-origin", headers: { range: "bytes=4-" } });
  await handlers.api(request, new URL(request.url));
  expect(sent[0]?.headers.get("range")).toBe("bytes=4-");
  // By the fetch standard a no-cors request can't carry a header like x-quilba-account, so the
  // worker has to send such a request in another mode to name the owner.
  const image = new Request("/api/avatar", { mode: "no-cors" });
  await handlers.api(image, new URL(image.url));
  expect(sent[1]?.headers.get("x-quilba-account")).toBe("anna");
});

test("when the account changes during a read, its reply is not saved and no copy of it is shown", async () => {
  await save("/api/people", ["Борис"]);
  const switchAccount = () => store.activateOfflineOwner("boris", undefined, true);
  // The account changes while the question is on its way. The page still gets the reply, but it
  // must not be stored for either account.
  answer = async () => {
    await switchAccount();
    return json(["Вера"]);
  };
  expect(await ask("/api/people")).toMatchObject({ data: ["Вера"] });
  for (const owner of ["anna", "boris"]) {
    await store.activateOfflineOwner(owner, undefined, true);
    expect((await store.loadSnapshot(owner, "/api/people"))?.value).toEqual(owner === "anna" ? ["Борис"] : undefined);
  }

  await store.activateOfflineOwner("anna", undefined, true);
  reports = [];
  // Now the line fails after the change. Showing anna's copy would give it to boris, so the answer
  // is 503, and nothing is reported for a read of the account that has left.
  answer = async () => {
    await switchAccount();
    return lost();
  };
  expect((await ask("/api/people")).status).toBe(503);
  expect(reports).toEqual([]);
});

test("a copy that was opened before the account changed is not handed out after it", async () => {
  await save("/api/people", ["Борис"]);
  answer = lost;
  const { loadSnapshot } = store;
  start({
    store: {
      ...store,
      // Changes the account at the narrowest moment, after the copy was read and before it is
      // given out. The check of the path keeps other reads of the store from causing the change
      // too early.
      async loadSnapshot(owner, path) {
        const record = await loadSnapshot(owner, path);
        if (path === "/api/people") await store.activateOfflineOwner("boris", undefined, true);
        return record;
      },
    },
  });
  expect(await ask("/api/people")).toMatchObject({
    status: 409,
    error: "Аккаунт изменился. Откройте сохранённые данные заново.",
  });
});

test("a refusal for an account that has left closes nothing for the next one", async () => {
  // The refusal was meant for anna but arrives when boris is active. Stored under the current
  // owner, it would close his conversation.
  answer = async () => {
    await store.activateOfflineOwner("boris", undefined, true);
    return json({ error: "Нет доступа" }, 403);
  };
  expect(await ask(chat)).toMatchObject({ status: 403, error: "Нет доступа" });
  answer = () => json({ messages: [] });
  expect(await ask(chat)).toMatchObject({ status: 200 });
});

test("when a refusal cannot be stored, this context shows no conversation any more", async () => {
  await save(chat, { messages: [] });
  // The decision can't be written down, so a later read could not know of it. The handlers then
  // refuse other reads too, even of people, which has nothing to do with the conversation.
  start({ store: { ...store, updateSnapshot: () => Promise.reject(new Error("disk full")) } });
  answer = () => json({}, 403);
  expect((await ask(chat)).error).toBe("Не удалось сохранить решение о доступе. Обновите приложение.");
  expect((await ask("/api/people")).error).toBe("Проверка доступа недоступна. Обновите приложение.");
});

test("a device without room reads on, also what it has never read", async () => {
  // Fills the device at once and hands the returned function to the test runner, which calls it
  // after the test.
  onTestFinished(fillDevice());
  answer = () => json({ messages: [] });
  // None of these has a copy, so the answers come from the server even though they can't be
  // stored.
  for (const path of ["/api/me", chat, "/api/people"]) expect(await ask(path)).toMatchObject({ status: 200 });
});

test("a write is sent once, and after a lost answer the next one tries; only without a network none does", async () => {
  answer = lost;
  const write = { method: "POST", body: "{}" };
  // The server may have carried out the write before the answer was lost. It is not sent again by
  // itself, and the page learns that the outcome is unknown.
  expect((await ask("/api/thread", write)).error).toMatch(/^Подтверждение отправки не получено/);
  expect(sent).toHaveLength(1);
  expect(reports.at(-1)).toEqual([true]);
  answer = () => json({ ok: true });
  expect(await ask("/api/thread", write)).toMatchObject({ status: 200, data: { ok: true } });
  expect(reports.at(-1)).toEqual([false]);

  answer = lost;
  await ask("/api/thread", write);
  // A lost answer alone doesn't stop the next write; the browser's own report does, and then
  // nothing is sent.
  online = false;
  sent = [];
  for (const path of ["/api/thread", "/auth/verify"]) expect((await ask(path, write)).error).toMatch(/^Нет сети/);
  expect(sent).toEqual([]);
});

test("a read that waits in vain beside an upload says nothing about the line, until that is silent for long", async () => {
  let now = 1_000_000;
  // Both limits are 50 ms of real time, while the silence of the upload is measured on the clock
  // that the test moves.
  start({ readTimeoutMs: 50, cachedReadTimeoutMs: 50, clock: () => now });
  await save("/api/people", ["Борис"]);
  let arrive = (_: Response) => {};
  const arrival = new Promise<Response>((resolve) => {
    arrive = resolve;
  });
  // The upload hangs until `arrive` is called, and reads get no answer at all.
  answer = ({ method }) => (method === "POST" ? arrival : new Promise(() => {}));
  const upload = ask("/api/upload", { method: "POST", body: "photo" });
  // The upload has to be on its way before the first read, because that is what excuses the
  // silence.
  await vi.waitFor(() => expect(sent.at(-1)?.method).toBe("POST"));
  const isOffline = async () => {
    reports = [];
    expect(await ask("/api/people")).toMatchObject({ isSaved: true });
    // the copy comes first, and the read itself ends later
    await new Promise((resolve) => setTimeout(resolve, 100));
    return reports.some((report) => Array.isArray(report) && report[0] === true);
  };
  expect(await isOffline()).toBe(false);
  // The upload has now been silent for 31 seconds, so it no longer explains why the read got
  // nothing.
  now += 31_000;
  expect(await isOffline()).toBe(true);
  arrive(json({}));
  await upload;
  expect(reports.at(-1)).toEqual([false]);
  // with nothing on its way, silence means what it says
  expect(await isOffline()).toBe(true);
});

test("an upload that the user has stopped does not make the server unreachable", async () => {
  const stop = new AbortController();
  // Rejects with the reason of the signal when it is aborted, as fetch does.
  answer = (request) =>
    new Promise((_, reject) => request.signal.addEventListener("abort", () => reject(request.signal.reason)));
  const upload = ask("/api/upload", { method: "POST", body: "x", signal: stop.signal });
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  stop.abort();
  // The stop reaches the page as a rejection, not as a 503 reply about the line.
  await expect(upload).rejects.toThrow();
  answer = () => json({ ok: true });
  expect(await ask("/api/thread", { method: "POST" })).toMatchObject({ status: 200 });
  // The single notice comes from the write after it; the stopped upload reported nothing.
  expect(reports).toEqual([[false]]);
});

test("a sign-in moves the device to the account that the server names", async () => {
  await save("/api/people", ["Борис"]);
  // The server already names boris, but the sign-in still waits for a PIN, so the device must stay
  // with anna.
  answer = ({ url }) => json(url.endsWith("/me") ? { id: "boris" } : { pinRequired: true });
  await ask("/auth/verify", { method: "POST" });
  expect(await store.offlineOwner()).toBe("anna");
  answer = ({ url }) => json(url.endsWith("/me") ? { id: "boris" } : { ok: true });
  await ask("/auth/pin-verify", { method: "POST" });
  expect(await store.offlineOwner()).toBe("boris");
  answer = lost;
  // The test never asked for /api/me with a network. The copy comes from the worker's own question
  // after the sign-in.
  expect(await ask("/api/me")).toMatchObject({ isSaved: true, data: { id: "boris" } });
  expect(await ask("/api/people")).toMatchObject({ status: 503 });
});

test.each([false, true])(
  "a sign-out deletes the data, also when a read meets its end first: %s",
  async (isOvertaken) => {
    await save("/api/people", ["Борис"]);
    answer = async ({ method }) => {
      if (method === "GET") return json({}, 401);
      // A read that runs during the sign-out gets 401 and ends the session first. The sign-out
      // must still know whose data it has to delete.
      if (isOvertaken) await ask("/api/inbox");
      return json({ ok: true });
    };
    await ask("/auth/logout", { method: "POST" });
    expect(await store.offlineOwner()).toBeNull();
    // The account is activated again just to look inside. A 401 alone keeps the data, so the
    // missing copy proves that the sign-out deleted it.
    await store.activateOfflineOwner("anna", undefined, true);
    expect(await store.loadSnapshot("anna", "/api/people")).toBeNull();
  },
);

test("of two answers that name different accounts the later question counts, for the device as for the page", async () => {
  const asked: ((reply: Response) => void)[] = [];
  answer = () => new Promise((resolve) => asked.push(resolve));
  const before = ask("/api/me");
  const after = ask("/api/me");
  await expect.poll(() => asked.length).toBe(2);
  // Both questions are already out. This is for any further one that the worker asks itself.
  answer = () => json({ id: "vera" });
  // The earlier question is answered first and names boris; the later one must still win with
  // vera.
  asked[0]?.(json({ id: "boris" }));
  await before;
  asked[1]?.(json({ id: "vera" }));
  expect((await after).data).toEqual({ id: "vera" });
  expect(await store.offlineOwner()).toBe("vera");
});

test("media are copied whole and given back in parts; a part and a large file are not copied", async () => {
  const file = { "content-type": "audio/mpeg", "content-disposition": "attachment; filename*=UTF-8''%D1%8F.mp3" };
  const path = "/api/chat-file?scope=chat&target=c1&message=";
  answer = () => new Response("0123456789", { headers: file });
  await ask(`${path}m1`);
  // A part would pass for the whole file if it were stored under the same key.
  answer = () => new Response("0123", { status: 206, headers: file });
  await ask(`${path}m2`);
  // The length is 15 * 1024 * 1024 + 1. The body has four bytes, so the header alone decides that
  // the file is too large to copy.
  answer = () => new Response("0123", { headers: { ...file, "content-length": "15728641" } });
  await ask(`${path}m3`);

  answer = lost;
  // The download field isn't part of the key, so the copy of m1 serves this request, and bytes 2
  // to 3 are cut out of the whole file.
  const part = new Request(`${path}m1&download=1`, { headers: { range: "bytes=2-3" } });
  const reply = await handlers.api(part, new URL(part.url));
  expect([reply.status, await reply.text()]).toEqual([206, "23"]);
  expect(reply.headers.get("content-disposition")).toBe("attachment; filename*=UTF-8''%D1%8F.mp3");
  for (const message of ["m2", "m3"]) expect(await ask(path + message)).toMatchObject({ status: 503 });
  // The bytes are still stored, but the mark of the message is enough to refuse them.
  await rememberMessageAction(store, {
    owner: "anna",
    epoch: 0,
    scope: "chat",
    target: "c1",
    message: "m1",
    action: "hide",
  });
  expect((await ask(`${path}m1`)).error).toBe("Вложение удалено из переписки");
});

test("a picture that the device has is shown without asking; a script that checks its access still asks", async () => {
  const path = "/api/chat-file?scope=chat&target=c1&message=m1";
  answer = () => new Response("photo", { headers: { "content-type": "image/jpeg" } });
  await ask(path);
  // A request made by a script has an empty destination, and the property can't be assigned, so it
  // is defined anew below.
  const picture = new Request(new URL(path, location.origin));
  // only an element of a page can send such a request
  Object.defineProperty(picture, "destination", { value: "image" });
  expect(await (await handlers.api(picture, new URL(picture.url))).text()).toBe("photo");
  // One request and one notice, both from the first read: the picture added none.
  expect([sent.length, reports.length]).toEqual([1, 1]);
  answer = () => json({ error: "Файл недоступен." }, 404);
  expect((await ask(path)).status).toBe(404);
});

test("the saved history answers a place inside it and a search, without what was deleted", async () => {
  const messages = ["a", "b", "c"].map((id) => ({ id, body: `слово ${id}`, created: 1 }));
  const capabilities = { windowedHistory: 1 };
  // Two copies of one conversation: the window answers a place inside it, the plain one is shown
  // as it is.
  await save(`${chat}&window=1`, { messages, capabilities, window: { after: null } });
  await save(chat, { messages });
  const place = { owner: "anna", epoch: 0, scope: "chat", target: "c1" };
  await rememberMessageAction(store, { ...place, message: "b", action: "delete" });
  const ids = (page: { messages: { id: string }[] }) => page.messages.map(({ id }) => id);
  answer = lost;

  const around = await ask(`${chat}&window=1&around=c`);
  expect(around.data.window).toEqual({ after: null, anchor: "c", cachedRequest: "latest" });
  expect(ids(around.data)).toEqual(["a", "c"]);
  // Message b is in the copy but deleted, and z is unknown. Neither can be an anchor, so the
  // device has no answer.
  for (const missing of ["b", "z"]) expect((await ask(`${chat}&window=1&around=${missing}`)).status).toBe(503);
  const found = await ask(`${chat}&q=слово`);
  expect(found.data).toMatchObject({ offlineSearch: true, offlineSearchComplete: true });
  expect(ids(found.data)).toEqual(["a", "c"]);
  // In the conversation itself the deleted message keeps its place as an empty row, whereas the
  // window and the search leave it out.
  expect((await ask(chat)).data.messages[1]).toMatchObject({ id: "b", body: "", deleted: 1 });
});

test("saved listings are searched, and none is shown that has ended or that another account has saved", async () => {
  const row = { owner: "boris", status: "active", title: "Лодка", published_until: null, created: 1 };
  const ended = { ...row, id: "ended", published_until: 1 };
  // Two of the rows ended long ago. The one of boris must vanish, while anna still sees her own,
  // marked as expired.
  await save("/api/listings?mine=all", [{ ...row, id: "boat" }, ended, { ...ended, id: "own", owner: "anna" }]);
  await save("/api/listings?limit=1", [{ ...row, id: "newest" }]);
  // The device can't judge a search by area, so this question is answered from its exact copy,
  // again without the ended row.
  await save("/api/listings?area=0", [{ ...row, id: "boat" }, ended]);
  await save("/api/listings/beauty-featured", [{ id: "paid", feature_expires: 1 }]);
  answer = lost;
  const found = async (query: string) => {
    const { data, isSaved } = await ask(`/api/listings${query}`);
    return isSaved && data.map(({ id, status }: Record<string, string>) => `${id} ${status}`);
  };
  expect(await found("?q=лодка")).toEqual(["boat active"]);
  expect(await found("?mine=all")).toEqual(["boat active", "own expired"]);
  expect(await found("?area=0")).toEqual(["boat active"]);
  // the short list of the newest has no copy of its own
  expect(await found("?limit=1")).toEqual(["boat active"]);
  expect(await found("/beauty-featured")).toEqual([]);
  await store.activateOfflineOwner("boris", undefined, true);
  expect(await ask("/api/listings?q=лодка")).toMatchObject({ status: 503, isSaved: false });
});

test("what others delete goes from the device, with its attachment and its quotes; a starred file stays", async () => {
  // The fields stand in sorted order, so the address is also the key in the store.
  const photo = (id: string) => `/api/chat-file?message=${id}&scope=chat&target=c1`;
  answer = () => new Response("photo", { headers: { "content-type": "image/jpeg" } });
  for (const id of ["plain", "starred", "note"]) await ask(photo(id));
  await ask("/api/chat-file?note=plain");
  const message = (id: string) => ({ id, body: `слово ${id}`, media: "f", created: 1, deleted: 0, favorite: 0 });
  const quoting = { ...message("answer"), reply: { id: "plain", available: true, name: "Вера", body: "слово" } };
  // An older page, saved while all messages were intact. It isn't read again from the server, so
  // what is learned later must reach it on the device.
  await save(`${chat}&before=2`, { messages: [message("plain"), message("starred"), quoting] });

  const gone = { body: "", media: null, deleted: 1 };
  // The server now reports both messages as deleted, and the one with favorite 1 may keep its
  // file.
  await save(chat, {
    messages: [
      { ...message("plain"), ...gone },
      { ...message("starred"), ...gone, favorite: 1 },
    ],
  });
  expect(await store.loadSnapshot("anna", photo("plain"))).toBeNull();
  answer = lost;
  const statuses = [photo("plain"), photo("starred"), photo("note"), "/api/chat-file?note=plain"].map(
    async (path) => (await ask(path)).status,
  );
  // Just the file of the unstarred message is gone. The last address has the same id, but as a
  // note, not as a message.
  expect(await Promise.all(statuses)).toEqual([503, 200, 200, 200]);
  const { messages } = (await ask(`${chat}&before=2`)).data;
  expect(messages).toMatchObject([gone, gone, { reply: { available: false, name: "", body: "" } }]);
});

test("an attachment and a quote end with their message, and the next look removes the file", async () => {
  const photo = (id: string) => `/api/chat-file?message=${id}&scope=chat&target=c1`;
  answer = () => new Response("photo", { headers: { "content-type": "image/jpeg" } });
  for (const id of ["plain", "starred"]) await ask(photo(id));
  // One second leaves time to read the file once before its message ends.
  const expires = Date.now() + 1000;
  const plain = { id: "plain", body: "слово", media: "f", expires, favorite: 0 };
  const quote = { id: "plain", available: true, name: "Вера", body: "слово", expires };
  await save(chat, { messages: [plain, { ...plain, id: "starred", favorite: 1 }, { id: "answer", reply: quote }] });
  answer = lost;
  expect((await ask(photo("plain"))).status).toBe(200);

  // From its end on the attachment is refused, though its bytes may still lie in the store until
  // the removal below.
  await expect.poll(async () => (await ask(photo("plain"))).error).toBe("Вложение удалено из переписки");
  expect((await ask(photo("starred"))).status).toBe(200);
  // Both expired messages are gone, and the remaining one loses the text of its quote, which had
  // the same end.
  expect((await ask(chat)).data.messages).toMatchObject([{ id: "answer", reply: { available: false, body: "" } }]);
  await removeEndedFiles(store, { owner: "anna", epoch: 0 });
  expect(await store.loadSnapshot("anna", photo("plain"))).toBeNull();
});

test("the picture of a status goes with it, unless a folder has it", async () => {
  const file = (id: string) => `/api/files/${id}`;
  // Cuts the line for the check, so that just files on the device count. A later save sets the
  // server's answer again.
  const shown = async (...ids: string[]) => {
    answer = lost;
    const states = await Promise.all(ids.map(async (id) => [id, (await ask(file(id))).status === 200] as const));
    return states.filter(([, isShown]) => isShown).map(([id]) => id);
  };
  answer = () => new Response("photo", { headers: { "content-type": "image/jpeg" } });
  for (const id of ["long", "short", "kept", "deleted"]) await ask(file(id));
  const status = (media: string, ms: number) => ({ id: media, kind: "story", media, expires: Date.now() + ms });
  const long = status("long", 60_000);
  // The folder holds the picture "kept", which therefore has to outlive its status.
  await save("/api/highlights", [{ id: "f", items: [{ id: "kept", media: "kept" }] }]);
  await save("/api/posts?kind=story", [long, status("short", 1000), status("kept", 1000), status("deleted", 60_000)]);
  expect(await shown("long", "short", "kept", "deleted")).toEqual(["long", "short", "kept", "deleted"]);
  // a search lacks statuses that still exist
  await save("/api/posts?kind=story&q=снег", []);
  expect(await shown("long", "deleted")).toEqual(["long", "deleted"]);
  // The full list no longer has "deleted", although its time was not up, so its file goes at once.
  await save("/api/posts?kind=story", [long, status("short", 1000), status("kept", 1000)]);
  expect(await store.loadSnapshot("anna", file("deleted"))).toBeNull();
  // The statuses "short" and "kept" end at the same moment, and the folder makes the difference.
  await expect.poll(() => shown("long", "short", "kept")).toEqual(["long", "kept"]);
  await removeEndedStatuses(store, { owner: "anna", epoch: 0 });
  expect(await store.loadSnapshot("anna", file("short"))).toBeNull();
  expect(await store.loadSnapshot("anna", file("kept"))).not.toBeNull();
});
