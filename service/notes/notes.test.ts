/*
 * Plays two people and lost answers against the routes of notebooks and notes. Most tests send a
 * request, repeat it or send an outdated one, and then read the list to see that nothing was
 * doubled or overwritten. The notebook made before each test belongs to Anna, so whatever Boris
 * tries with it has to fail.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let home: string;

beforeEach(async () => {
  world = openTestService();
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
  home = (await anna.post("/api/notebooks", { title: "Дом", requestId: "t1" })).body.id;
});

const list = async (state = "active", notebook = home) =>
  (await anna.get(`/api/notes?notebook=${notebook}&state=${state}`)).body;

/**
 * A complete request of the editor; the null id asks for a new note. Tests that change the content
 * give another operation, because o1 stands for one request.
 */
const change = (more: object = {}) => ({
  operation: "o1",
  id: null,
  revision: null,
  notebook: home,
  body: "Хлеб",
  due_at: null,
  pinned: false,
  media: null,
  ...more,
});

test("a note of the editor arrives once, exactly as it was sent, and an old revision is a conflict", async () => {
  // The latest time that a JavaScript Date can hold, to show that it comes back without loss.
  const due = 8.64e15;
  const { body } = await anna.post("/api/note-operations", change({ due_at: due, pinned: true }));
  expect((await anna.post("/api/note-operations", change({ due_at: due, pinned: true }))).body).toEqual(body);
  const [note] = await list();
  expect(await list()).toEqual([note]);
  expect(note).toMatchObject({ id: body.id, revision: 0, due_at: due, pinned: 1, media: null, source: "Блокнот" });
  // Both edits below start from revision 0. The first raises it to 1, so the second is outdated
  // and gets 409.
  const edit = { id: body.id, revision: 0, body: "Соль" };
  expect((await anna.post("/api/note-operations", change({ operation: "o2", ...edit }))).status).toBe(200);
  expect((await anna.post("/api/note-operations", change({ operation: "o3", ...edit }))).status).toBe(409);
  expect((await boris.post("/api/note-operations", change({ operation: "o4", ...edit }))).status).toBe(404);
  // Boris uses the same operation name as Anna before, yet he gets a refusal for her notebook and
  // not her stored answer.
  expect((await boris.post("/api/note-operations", change())).status).toBe(404);
  // An edit replaces the whole content, so the date and the pin, which it didn't repeat, are gone.
  expect(await list()).toMatchObject([{ body: "Соль", revision: 1, due_at: null, pinned: 0 }]);
});

test("whoever presses again after a lost answer gets one topic and one quick note", async () => {
  const topic = { title: "Дом", requestId: "t1" };
  expect((await anna.post("/api/notebooks", topic)).body.id).toBe(home);
  expect((await anna.post("/api/notebooks", { ...topic, title: "Дача" })).body.code).toBe("request-taken");
  // Equal titles are allowed: it is the request id that makes two requests one.
  expect((await anna.post("/api/notebooks", { title: "Дом", requestId: "t2" })).body.id).not.toBe(home);
  const note = { notebook: home, body: "Хлеб", source: "Быстрая запись", due_at: null, media: null, requestId: "q1" };
  // The loop runs once for each of the two characters, so the note is sent twice.
  for (const _ of "12") expect((await anna.post("/api/notes", note)).body).toEqual({ ok: true });
  expect((await anna.post("/api/notes", { ...note, body: "Соль" })).body.code).toBe("request-taken");
  expect(await list()).toMatchObject([{ body: "Хлеб", source: "Быстрая запись" }]);
});

test("a mark or a move that stands already is a success, and nothing of another device is undone", async () => {
  const { id } = (await anna.post("/api/note-operations", change())).body;
  const mark = { id, revision: 0, notebook: home, body: "Хлеб", due_at: null, pinned: true };
  // The mark before it raises the revision from 0 to 1, which the move has to name.
  const move = { action: "state", id, revision: 1, state: "archive" };
  for (const request of [mark, mark, move, move]) expect((await anna.post("/api/notes", request)).status).toBe(200);
  // Four requests make two changes, so the revision is 2: the repeated mark and the repeated move
  // count for nothing.
  expect([await list(), await list("archive")]).toMatchObject([[], [{ pinned: 1, revision: 2 }]]);
  // This differs from the note as it stands, so now the revision counts, and 0 is outdated against
  // 2.
  expect((await anna.post("/api/notes", { ...mark, pinned: false })).status).toBe(409);
  expect((await anna.post("/api/notes", { ...move, state: "trash" })).status).toBe(409);
});

test("an attachment from a message goes along into a copy, and a stranger's stays his", async () => {
  const headers = { "content-type": "image/png", "x-quilba-upload-id": "u1" };
  const upload = await boris.fetch("/api/upload", { method: "POST", body: "снимок", headers });
  const { id: media } = (await upload.json()) as { id: string };
  expect((await anna.post("/api/note-operations", change({ media }))).status).toBe(404);
  const { run } = world.service;
  // Written directly into the table, as if Anna had saved the message of Boris with its file.
  // Having this note is what allows her to attach the file below.
  run(
    `insert into notes values ('n1', ?, ?, '', 0, null, 0, ?, 'Сообщение', 'active', 1, 1)`,
    anna.account,
    home,
    media,
  );
  expect((await anna.post("/api/note-operations", change({ operation: "o2", media }))).status).toBe(200);
});
