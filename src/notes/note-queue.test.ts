/*
 * Runs the real controller, store, drafts and transport against a server held in memory. A request
 * goes from a window's transport through the worker handlers to `server.answer`, so copies of
 * earlier reads can get in the way as they would in a browser. Before each test a new owner,
 * database, server and first window are set up in shared variables. The tests write notes, plan a
 * trouble or replace `answer`, sync, and then compare what the server holds with what is left in
 * the queue.
 */
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { createOfflineStore } from "../store/offline-store";
import { fillDevice } from "../store/store-testing";
import { createOfflineHandlers } from "../worker/offline-sw-handlers";
import { createNoteDrafts } from "./note-drafts";
import { createNoteQueueController } from "./note-queue-controller";
import { createNoteQueueTransport } from "./note-queue-transport";

/** Anna's notes, on a server that goes wrong on demand, behind the worker that keeps copies of what she reads. */

interface ServerNote {
  id: string;
  owner: string;
  notebook: string;
  body: string;
  revision: number;
  due_at: number | null;
  pinned: 0 | 1;
  media: string | null;
  state: string;
}

const json = (data: unknown, status = 200) => Response.json(data, { status });

/**
 * Keeps the notes and, in `done`, the note id that each finished operation led to. That map lets a
 * repeated operation get its first answer again instead of a second note.
 */
function createServer(owner: string) {
  const notes: ServerNote[] = [];
  const done = new Map<string, string>();
  const server = {
    account: owner,
    capability: { enabled: true, version: 1 } as object,
    notes,
    calls: [] as string[],
    /** What becomes of the next write that holds this text. */
    troubles: new Map<string, "lost" | "down" | Response>(),
    latencyMs: 0,
    // Runs after the note is stored and before the answer leaves, so a test can change the note as
    // if something had happened to it in between.
    onNote: (_: ServerNote): unknown => undefined,

    async answer(request: Request): Promise<Response> {
      const { pathname, searchParams } = new URL(request.url);
      const text = request.method === "POST" ? await request.text() : "";
      server.calls.push(`${request.method} ${pathname}`);
      await new Promise((resolve) => setTimeout(resolve, server.latencyMs));
      if (pathname === "/api/me") return json({ id: server.account });
      if (pathname === "/api/notes")
        return json(notes.filter((note) => note.state === "active" && note.notebook === searchParams.get("notebook")));
      if (request.method === "GET") return json(server.capability);
      // The key is looked for in the raw JSON, so it can be a word of the note or a piece such as
      // `"revision":1`. A trouble is used up by the first write that matches it.
      const [words = "", trouble] = [...server.troubles].find(([part]) => text.includes(part)) ?? [];
      server.troubles.delete(words);
      // "down" fails before the note is written and "lost" after it. The device sees the same
      // error both times, but only after "lost" does the server know the operation.
      if (trouble === "down") throw new TypeError("Failed to fetch");
      if (trouble instanceof Response) return trouble;
      const reply = write(JSON.parse(text));
      if (trouble === "lost") throw new TypeError("Failed to fetch");
      return reply;
    },
  };

  function write({ operation, id, revision, pinned, ...form }: ServerNote & { operation: string }): Response {
    const known = done.get(operation);
    // This comes before the check of the revision: a change whose answer was lost has already
    // raised it, and its repeat would otherwise be a conflict with itself.
    if (known) return json({ id: known });
    const old = notes.find((note) => note.id === id);
    // An id that the server doesn't know has no revision to match, so it ends here too. Tests get
    // a quick conflict that way, with `n1` and revision 0 on an empty server.
    if (id && old?.revision !== revision) return json({ error: "Заметка изменена на другом устройстве." }, 409);
    // The revision is raised by one below, so a new note starts at 0.
    const fresh = { id: `n${notes.length + 1}`, revision: -1, state: "active" };
    const note: ServerNote = { ...(old ?? fresh), ...form, owner, pinned: pinned ? 1 : 0 };
    note.revision += 1;
    // The stored object is changed in place, which keeps its position in the list.
    if (old) Object.assign(old, note);
    else notes.push(note);
    done.set(operation, note.id);
    server.onNote(old ?? note);
    return json({ id: note.id });
  }
  return server;
}

let owner: string;
let server: ReturnType<typeof createServer>;
let device: ReturnType<typeof openWindow>;
let name: string;
let texts = 0;

/** Windows share nothing but the database. */
function openWindow() {
  const store = createOfflineStore({ name, ownerStorageKey: `${name}-owner` });
  const worker = createOfflineHandlers({
    store,
    // `server` and its `answer` are looked up at each request, so a test can replace `answer`
    // after the window has been opened.
    fetcher: (request) => server.answer(request),
    cachedReadTimeoutMs: 20,
  });
  const changes: string[] = [];
  const fetcher = (path: string, options?: RequestInit) => {
    const request = new Request(path, options);
    const url = new URL(request.url);
    // Reads go where saved copies may answer, and writes take the other way, as in the worker.
    return request.method === "GET" ? worker.api(request, url) : worker.mutation(request, url);
  };
  const controller = createNoteQueueController({
    store,
    drafts: createNoteDrafts(store),
    transportFactory: (options) => createNoteQueueTransport({ ...options, fetcher }),
    onChange: (account) => changes.push(account),
  });
  return {
    store,
    changes,
    fetcher,
    queue: controller.queue,
    sync: () => controller.sync(owner),
    // `read` leaves out receipts, so an empty result means that nothing is shown as waiting, not
    // that the record is empty.
    entries: async () => (await controller.queue.read(owner)).map(({ body, status }) => [body.body, status]),
    // Queues a text as the form would. `more` can override any field of the change, each call gets
    // a new token unless one is given, and a false `isCleared` stands for a draft that could not
    // be cleared.
    async write(body: string, more: object = {}, token = `draft-${++texts}`, isCleared = true, shown?: object) {
      const submitted = { token, value: body, epoch: await store.offlineEpoch() };
      const change = { notebook: "home", body, ...more };
      return controller.enqueue({ owner, submitted, body: change, shown, acknowledge: async () => isCleared });
    },
  };
}

const bodies = () => server.notes.map(({ body }) => body);

// Random names keep the records of one test out of the next. The owner has to be active before a
// window can queue anything for it.
beforeEach(async () => {
  owner = `anna-${crypto.randomUUID()}`;
  name = `notes-${crypto.randomUUID()}`;
  server = createServer(owner);
  device = openWindow();
  await device.store.activateOfflineOwner(owner);
});

test("a note that the device has no room for is sent at once, and once", async () => {
  const clearUp = fillDevice();
  onTestFinished(clearUp);
  // The first try reaches the server, but its answer is lost and nothing is stored on the device.
  // The second one must therefore repeat the same operation, which works because the operation id
  // is the draft token.
  server.troubles.set("соль", "lost");
  await expect(device.write("Купить соль", {}, "salt")).rejects.toThrow("нет места, чтобы сохранить написанное");
  expect((await device.write("Купить соль", {}, "salt")).entry.status).toBe("sent");
  clearUp();
  // With room again the text is queued under the same token, and the server answers from `done`
  // with the note it already has.
  await device.write("Купить соль", {}, "salt");
  await device.sync();
  expect([bodies(), device.changes.length > 0]).toEqual([["Купить соль"], true]);
});

test("notes of two windows arrive once on a slow line, after lost answers and a killed page", async () => {
  // The worker is set to wait 20 ms for a read that it has a copy of, so a line of 60 ms gives the
  // copy its chance.
  server.latencyMs = 60;
  // the copy of another day says who is signed in, and would answer first
  await device.fetcher("/api/me");
  const other = openWindow();
  await device.write("Купить соль");
  await other.write("Позвонить маме", { pinned: true, due_at: 1_800_000_000_000 });
  server.troubles.set("соль", "lost");
  await expect(device.sync()).rejects.toThrow();
  // The server has the first note already, but without an answer the device can't know. The error
  // also ended the run before the second note was tried.
  expect(await device.entries()).toEqual([
    ["Купить соль", "pending"],
    ["Позвонить маме", "pending"],
  ]);
  // the first page is gone; two others wake up at once
  await Promise.all([openWindow().sync(), other.sync()]);
  await other.sync();
  expect(bodies()).toEqual(["Купить соль", "Позвонить маме"]);
  expect(await other.entries()).toEqual([]);
  // without a network the list has them
  server.answer = async () => Promise.reject(new TypeError("Failed to fetch"));
  const list = await (await openWindow().fetcher("/api/notes?notebook=home&state=active")).json();
  expect(list).toMatchObject([{ body: "Купить соль" }, { body: "Позвонить маме" }]);
});

test("a page that is killed before it has cleared the draft of a note leaves none once the note is sent", async () => {
  const drafts = createNoteDrafts(device.store);
  const target = { id: null, notebook: "home" };
  const form = { notebook: "home", due: "", pinned: false, calendar: false, baseRevision: null, shown: {} };
  const save = async (body: string) =>
    drafts.save(owner, target, { ...form, body }, null, await device.store.offlineEpoch());
  // The draft's own token goes into the queue while the draft itself stays, as when the page dies
  // between the two steps.
  await device.write("Хлеб", {}, await save("Хлеб"), false);
  // A newer draft of the same target has another token, so clearing up after the sent note must
  // not touch it.
  await save("Молоко");
  await openWindow().sync();
  expect((await drafts.read(owner, target)).map(({ value }) => value.body)).toEqual(["Молоко"]);
});

test("a text is queued once, also after it has arrived", async () => {
  const first = await device.write("Хлеб", {}, "draft", false);
  expect(first.cleanupPending).toBe(true);
  expect((await device.write("Хлеб", {}, "draft")).entry).toEqual(first.entry);
  // While the operation is in the queue the texts themselves are compared. Once only a receipt is
  // left its hash is compared, hence the other message further down.
  await expect(device.write("Батон", {}, "draft")).rejects.toThrow("Сохранённая отправка отличается от черновика");
  await device.sync();
  expect((await device.write("Хлеб", {}, "draft")).entry).toMatchObject({ serverId: "n1" });
  await expect(device.write("Батон", {}, "draft")).rejects.toThrow("Номер сохранённого черновика уже использован");
  expect((await device.sync()).sent).toBe(0);
  expect(bodies()).toEqual(["Хлеб"]);
});

test("a conflict keeps both texts, and leaves when its copy has arrived", async () => {
  await device.write("Хлеб");
  await device.sync();
  // Without `shown` the queue has nothing to compare the newer note with, so the 409 becomes a
  // conflict at once.
  await device.write("Хлеб и соль", { id: "n1", revision: 0 });
  // This is another token for the same note. The waiting change will end revision 0, so a second
  // one based on it is refused.
  await expect(device.write("Хлеб и чай", { id: "n1", revision: 0 })).rejects.toThrow("Сначала завершите");
  Object.assign(server.notes[0] ?? {}, { body: "Хлеб и мёд", revision: 1 });
  await device.write("Сахар");
  expect((await device.sync()).sent).toBe(1);
  expect(await device.entries()).toEqual([["Хлеб и соль", "conflict"]]);
  const [conflict] = await device.queue.read(owner);
  // The token of a copy is derived from the operation of the conflict, so two presses at once find
  // one entry.
  const copies = await Promise.all([1, 2].map(() => device.queue.copyConflict(owner, conflict?.operation ?? "")));
  expect(copies[0]).toEqual(copies[1]);
  await device.sync();
  expect(bodies()).toEqual(["Хлеб и мёд", "Сахар", "Хлеб и соль"]);
  expect(await device.entries()).toEqual([]);
  // The copy is a receipt by now, still found by its token, so asking again gives the delivered
  // note instead of a fourth one.
  expect(await device.queue.copyConflict(owner, conflict?.operation ?? "")).toMatchObject({ serverId: "n3" });
});

// The columns are what the other device changes, what the server has at the end, and what stays in
// the queue. The typed change is the body alone, from "Хлеб" to "Хлеб и соль". With pinned and
// due_at changed elsewhere both sides fit together; with the same body on both sides the order
// makes no difference; with "Хлеб и мёд" it does, so that one is a conflict.
test.each([
  ["something else in the note", { pinned: 1, due_at: 5 }, { body: "Хлеб и соль", pinned: 1, due_at: 5 }, []],
  ["the same", { body: "Хлеб и соль", pinned: 1 }, { body: "Хлеб и соль", pinned: 1 }, []],
  ["its text", { body: "Хлеб и мёд" }, { body: "Хлеб и мёд" }, [["Хлеб и соль", "conflict"]]],
])("a changed text goes over a note in which another device has changed %s", async (_, change, result, left) => {
  await device.write("Хлеб");
  await device.sync();
  // A copy is needed here, because the note on the server is changed in place below and `shown`
  // must stay at revision 0.
  const shown = { ...server.notes[0], pinned: false };
  await device.write("Хлеб и соль", { id: "n1", revision: 0 }, undefined, true, shown);
  Object.assign(server.notes[0] ?? {}, change, { revision: 1 });
  // the answer to the second try is lost, and the page with it
  server.troubles.set('"revision":1', "lost");
  // The third case has no second try and may end without an error, so a rejection is allowed but
  // not demanded.
  await device.sync().catch(() => undefined);
  await openWindow().sync();
  expect(server.notes).toMatchObject([result]);
  expect(await device.entries()).toEqual(left);
});

test("a change that can't be compared with the newer note is a conflict, and holds up no other", async () => {
  await device.write("Хлеб");
  await device.sync();
  const shown = { ...server.notes[0], pinned: false };
  await device.write("Хлеб и соль", { id: "n1", revision: 0 }, undefined, true, shown);
  await device.write("Сахар");
  Object.assign(server.notes[0] ?? {}, { pinned: 1, revision: 1 });
  const { answer } = server;
  // Only the list fails. The queue then has no newer note to compare with, marks the conflict, and
  // goes on to the next entry.
  server.answer = async (request) =>
    new URL(request.url).pathname === "/api/notes" ? json({ error: "Папка не найдена." }, 404) : answer(request);
  await device.sync();
  expect(bodies()).toEqual(["Хлеб", "Сахар"]);
  // The sent note may still stand beside the conflict, since without the list its arrival can't be
  // seen.
  expect(await device.entries()).toContainEqual(["Хлеб и соль", "conflict"]);
});

test("a conflict leaves with its copy, also when that one was refused and thrown away", async () => {
  await device.write("Хлеб", { id: "n1", revision: 0 });
  await device.sync();
  const [conflict] = await device.queue.read(owner);
  const copy = await device.queue.copyConflict(owner, conflict?.operation ?? "");
  // The trouble hits the copy, because the conflict itself is no longer pending and isn't sent
  // again.
  server.troubles.set("Хлеб", json({ error: "Папка не найдена." }, 404));
  await device.sync();
  expect(await device.entries()).toEqual([
    ["Хлеб", "resolved-copy"],
    ["Хлеб", "rejected"],
  ]);
  // Dismissing the copy also removes the conflict whose `copyOperation` names it; otherwise that
  // one would wait for a copy that can't arrive.
  await device.queue.dismiss(owner, copy.operation);
  expect(await device.entries()).toEqual([]);
});

test("a text that ends in half an emoji leaves the queue like any other", async () => {
  // The slice below cuts off the second of the emoji's two UTF-16 units. UTF-8 can't hold the half
  // that is left and puts a replacement character there, so the stored text may differ from the
  // queued one.
  const stored = (text: string) => new TextDecoder().decode(new TextEncoder().encode(text));
  server.onNote = (note) => Object.assign(note, { body: stored(note.body) });
  await device.write("Хлеб 🥖".slice(0, -1));
  await device.sync();
  expect([bodies(), await device.entries()]).toEqual([["Хлеб"], []]);
});

test("a refusal stays until somebody throws it away, and holds nobody up", async () => {
  server.troubles.set("Хлеб", json({ error: "Папка не найдена." }, 404));
  await device.write("Хлеб");
  await device.write("Соль");
  await device.sync();
  expect([bodies(), await device.entries()]).toEqual([["Соль"], [["Хлеб", "rejected"]]]);
  const [rejected] = await device.queue.read(owner);
  // A refused note is no conflict of versions, so it can only be dismissed and not sent as a copy.
  await expect(device.queue.copyConflict(owner, rejected?.operation ?? "")).rejects.toThrow("только для конфликта");
  await device.queue.dismiss(owner, rejected?.operation ?? "");
  expect(await device.entries()).toEqual([]);
});

test("a note that was moved right after its delivery waits for nothing", async () => {
  // The list gives only active notes, so this one is missing from it from the start, and its
  // revision is already one higher than the delivery made it.
  server.onNote = (note) => Object.assign(note, { state: "trash", revision: note.revision + 1 });
  await device.write("Хлеб");
  await device.sync();
  expect(await device.entries()).toEqual([]);
});

test("what has arrived stays until the device has the list that shows it", async () => {
  await device.write("Хлеб");
  const { answer } = server;
  // Delivery works while the list fails, which holds the entry between "sent" and its receipt.
  server.answer = async (request) => (request.url.includes("/api/notes?") ? json({}, 500) : answer(request));
  await device.sync();
  expect(await device.entries()).toEqual([["Хлеб", "sent"]]);
  server.answer = answer;
  // The second run finds nothing pending, so it sends 0 and only checks the list. The array is
  // evaluated in order: first the run, then the entries.
  expect([await device.sync(), await device.entries()]).toEqual([{ sent: 0, stopped: false }, []]);
});

/**
 * Each trouble begins after the note is queued. Version 2 stops the run before anything is sent;
 * "a/b" is no valid id; 500 isn't among the statuses that count as a refusal. The prepared
 * responses replace the write, so the server has no note in any of these cases.
 */
const unsent: [string, () => void, string][] = [
  ["a server that doubles", () => (server.capability = { enabled: true, version: 2 }), "Сервер ещё не поддерживает"],
  ["a broken answer", () => server.troubles.set("Хлеб", json({ id: "a/b" })), "Нет подтверждения сохранения заметки"],
  ["a crash", () => server.troubles.set("Хлеб", json({ error: "Сбой" }, 500)), "Сбой"],
  ["no network", () => server.troubles.set("Хлеб", "down"), "Подтверждение отправки не получено"],
];

for (const [trouble, begin, text] of unsent) {
  test(`${trouble} leaves the note in the queue`, async () => {
    await device.write("Хлеб");
    begin();
    await expect(device.sync()).rejects.toThrow(text);
    expect([bodies(), await device.entries()]).toEqual([[], [["Хлеб", "pending"]]]);
  });
}

/**
 * Each object overrides part of a valid change. The long text has 4000 letters and a space, so it
 * counts 4001 before trimming. 8.64e15 milliseconds is the last moment that a Date can hold. An id
 * and a revision belong together: either both are given or neither.
 */
const wrongChanges: [string, object][] = [
  ["only spaces", { body: "  \n" }],
  ["a text too long before it is trimmed", { body: `${"а".repeat(4000)} ` }],
  ["no topic", { notebook: "" }],
  ["a date before all dates", { due_at: 0 }],
  ["a date after all dates", { due_at: 8.64e15 + 1 }],
  ["an old note without a revision", { id: "n1" }],
  ["a new note with a revision", { revision: 0 }],
];

for (const [fault, change] of wrongChanges) {
  test(`${fault}: not taken`, async () => {
    await expect(device.write("Хлеб", change)).rejects.toThrow("Проверьте текст и данные заметки");
  });
}

test("a full queue takes nothing more, and what has arrived doesn't count", async () => {
  // Conflicts take up room as pending notes do. With 499 of them and one receipt there is room for
  // one more operation; the next would be number 501 and is refused.
  const entries = Array.from({ length: 499 }, (_, index) => ({
    operation: `o${index}`,
    draftToken: `t${index}`,
    body: { id: null, revision: null, notebook: "home", body: "а", due_at: null, pinned: false, media: null },
    status: "conflict",
  }));
  const receipt = { operation: "r", draftToken: "r", serverId: "n", status: "sent", payloadHash: "0" };
  await device.store.saveSnapshot(owner, "pending-send/note-queue", { version: 1, entries: [receipt, ...entries] });
  await device.write("Хлеб");
  await expect(device.write("Соль")).rejects.toThrow("Очередь заполнена");
  // A copy needs a place of its own, because the conflict stays in the record beside it.
  await expect(device.queue.copyConflict(owner, "o1")).rejects.toThrow("Очередь заполнена");
});

test("a note waits for its own account", async () => {
  await device.write("Хлеб");
  // The epoch is taken before the account changes, so the late write below carries an outdated
  // one.
  const epoch = await device.store.offlineEpoch();
  // another window has signed in as Boris
  server.account = "boris";
  // A run stopped by a change of account ends with a result, not an error, and leaves the note for
  // its owner.
  expect(await device.sync()).toEqual({ sent: 0, stopped: true });
  expect(await device.sync()).toEqual({ sent: 0, stopped: true });
  // The body is empty on purpose: the error about the account shows that this is checked before
  // the change itself.
  const late = { owner, submitted: { token: "t", value: "", epoch }, body: {}, acknowledge: async () => true };
  await expect(createNoteQueueController({ store: device.store }).enqueue(late)).rejects.toThrow("аккаунт изменился");
  expect(bodies()).toEqual([]);
  server.account = owner;
  await device.store.activateOfflineOwner(owner, undefined, true);
  expect([(await device.sync()).sent, bodies()]).toEqual([1, ["Хлеб"]]);
});

test("each window hears of what waits, and of nothing else", async () => {
  const other = openWindow();
  await device.write("Хлеб");
  await other.sync();
  await device.sync();
  // The first window hears of its own write, and then that the note it showed as waiting is gone.
  // The other one hears only of the run in which it sent the note.
  expect([device.changes.length, other.changes.length]).toEqual([2, 1]);
  await device.sync();
  expect(device.changes.length).toBe(2);
});

test("a note whose receipt an older release has kept isn't queued again", async () => {
  await device.write("Хлеб", {}, "draft");
  await device.sync();
  const path = "pending-send/note-queue";
  const stored = (await device.store.loadSnapshot(owner, path))?.value as { entries: object[] };
  // Rebuilds the older layout, with the receipts in a field of their own and no entries.
  await device.store.saveSnapshot(owner, path, { version: 1, entries: [], receipts: stored.entries });
  // Another note makes the queue write the whole record anew, and the old receipts have to survive
  // that for the next line to find its token.
  await device.write("Соль");
  await device.write("Хлеб", {}, "draft");
  await device.sync();
  expect(bodies()).toEqual(["Хлеб", "Соль"]);
});

test("a conflict whose copy an older release has delivered doesn't stand there for ever", async () => {
  await device.write("Хлеб", { id: "n1", revision: 0 });
  await device.sync();
  const [conflict] = await device.queue.read(owner);
  await device.queue.copyConflict(owner, conflict?.operation ?? "");
  // The copy is added at the end, so the order is the conflict first and then its copy.
  const [resolved, copy] = await device.queue.read(owner);
  // The receipt keeps the operation of the copy, which the conflict names in `copyOperation`. That
  // match is enough for `reconcile`; the hash of this receipt plays no part in it.
  const receipt = { ...copy, body: undefined, serverId: "n2", status: "sent", payloadHash: "0" };
  const record = { version: 1, entries: [resolved], receipts: [receipt] };
  await device.store.saveSnapshot(owner, "pending-send/note-queue", record);
  await device.sync();
  expect(await device.entries()).toEqual([]);
});
