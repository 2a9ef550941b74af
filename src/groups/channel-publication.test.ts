/*
 * Drives the publication queue through fake server hooks, and the proof of a written post through
 * a fake `request`. Store, owner and hooks are renewed before each test; `openQueue` then makes a
 * new publisher over the same store, as a reopened form would. A queue test stores a publication,
 * lets one hook fail, hang or answer differently for a single call, and compares the result with
 * the entries and files left on the device. The last tests need no queue: they call
 * `postChannelPublication` and `normalizePublicationActions` directly.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError, writeUnconfirmed } from "../kit/request-json";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import {
  type ChannelPublicationOptions,
  createChannelPublication,
  postChannelPublication,
} from "./channel-publication";
import {
  createUnfinishedPublications,
  normalizePublicationActions,
  type PublicationMessage,
} from "./publication-entries";

/** A server that answers, and hooks of a publisher that can fail at any step. */

const actions = { comments: true, discuss: false, question: false, direct: false, pollId: null };
/**
 * Has to hold some bytes, because the queue refuses an empty file.
 */
const film = new File(["две доски"], "Баня.mp4", { type: "video/mp4" });

const openDevice = useDevice();
let store: OfflineStore;
/**
 * `openQueue` reads this variable at each check, so a test can switch the account in the middle of
 * a run.
 */
let owner: string;
let hooks: Required<Pick<ChannelPublicationOptions, "verify" | "upload" | "post" | "configure">>;

beforeEach(() => {
  store = openDevice();
  owner = "anna";
  // By default every step succeeds. `post` and `configure` have to echo what they were given,
  // because the queue compares the answers with its entry.
  hooks = {
    verify: vi.fn(async () => undefined),
    upload: vi.fn(async () => "file1"),
    post: vi.fn(async (_owner, _group, { id }) => ({ ok: true as const, id })),
    configure: vi.fn(async (_owner, group, post, actions) => ({ group, post, actions })),
  };
});

/**
 * Each call passes a new options object. The queue tells publishers apart by that object, so two
 * calls make two publishers that share one store.
 */
const openQueue = () => createChannelPublication({ store, getOwner: () => owner, ...hooks });
const publication = (more: object = {}) => ({ group: "g1", message: { id: "p1", body: "Топим" }, actions, ...more });
/**
 * Counts the queue's own copies of files; those of the form's drafts lie in another folder.
 */
const filesLeft = () => store.listSnapshots("anna", "channel-publication-options/media/");
const unfinished = () => createUnfinishedPublications(store).count("anna");
/**
 * Replaces a single call; after it the hook answers as set up in `beforeEach`.
 */
const once = (step: keyof typeof hooks, work: () => Promise<never>) =>
  vi.mocked(hooks[step]).mockImplementationOnce(work);
const refuse = (status: number, code?: string) => async () => Promise.reject(new ApiError("Нельзя", status, code));

// A new queue is opened for storing, for the failing run and for the repeat, so the progress can
// come only from the store.
for (const step of ["verify", "upload", "post", "configure"] as const)
  test(`a publication whose ${step} isn't answered goes on there, under the same ids`, async () => {
    await openQueue().enqueue("anna", publication({ file: film }));
    once(step, async () => Promise.reject(new Error(writeUnconfirmed)));
    await expect(openQueue().send("anna", "g1", "p1")).rejects.toThrow(writeUnconfirmed);
    expect(await unfinished()).toBe(1);
    expect(await openQueue().send("anna", "g1", "p1")).toMatchObject({ stage: "done", refusal: "", isGone: false });
    expect(await Promise.all([unfinished(), filesLeft()])).toEqual([0, []]);
    for (const hook of [hooks.upload, hooks.post, hooks.configure]) {
      const { calls } = vi.mocked(hook as typeof hooks.post).mock;
      // With `post` unanswered, for example, `post` is called twice and `upload` and `configure`
      // once each. `verify` isn't among the three, so its failure leaves one call for each.
      expect(calls).toHaveLength(hook === hooks[step] ? 2 : 1);
      // The first and the last call have equal arguments, so the repeat used the same ids and the
      // server can recognise it.
      expect(calls[0]).toEqual(calls.at(-1));
    }
  });

// `configure` is left out, because its refusal comes when the post already stands and ends
// differently.
for (const step of ["verify", "upload", "post"] as const)
  test(`a refusal of the ${step} frees the publication with its file, to be changed under its id`, async () => {
    const queue = openQueue();
    await queue.enqueue("anna", publication({ file: film }));
    once(step, refuse(403));
    await expect(queue.send("anna", "g1", "p1")).rejects.toThrow("Нельзя");
    expect(await Promise.all([queue.list("anna"), filesLeft()])).toEqual([[], []]);
    // The same id with another text and no file. Were the refused entry still stored, its
    // fingerprint would differ and this would be rejected as taken.
    await queue.enqueue("anna", publication({ message: { id: "p1", body: "Топим в субботу" } }));
    await queue.send("anna", "g1", "p1");
    expect(vi.mocked(hooks.post).mock.lastCall?.[2]).toEqual({ id: "p1", body: "Топим в субботу", media: null });
  });

test("a file that the server has lost goes up again, and the publication with it", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", publication({ file: film }));
  // The entry is at its post step by now. The lost file sends it back through `upload`, which
  // yields "file2", and the post is then tried again with that id.
  once("post", refuse(410, "file-lost"));
  vi.mocked(hooks.upload).mockResolvedValueOnce("file1").mockResolvedValueOnce("file2");
  expect(await queue.send("anna", "g1", "p1")).toMatchObject({ stage: "done", refusal: "" });
  expect(vi.mocked(hooks.post).mock.lastCall?.[2]).toEqual({ id: "p1", body: "Топим", media: "file2" });
});

test("once the post stands, a refusal of its buttons ends the publication and is told", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", publication());
  // The queue answers this refusal by asking `post` once more whether the post still stands, and
  // then stores a receipt that carries the refusal.
  once("configure", refuse(404));
  expect(await queue.send("anna", "g1", "p1")).toMatchObject({ refusal: "Нельзя", isGone: false });
  // The second run finds the finished receipt and returns it, so the buttons aren't tried again.
  expect(await queue.send("anna", "g1", "p1")).toMatchObject({ refusal: "Нельзя" });
  expect(hooks.configure).toHaveBeenCalledOnce();
});

test("a post that is deleted before it has its buttons ends the publication", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", publication());
  // The first answer lets the run reach the buttons. The second serves the check after their
  // refusal and reports the post as gone.
  vi.mocked(hooks.post)
    .mockResolvedValueOnce({ ok: true, id: "p1" })
    .mockResolvedValue({ ok: true, id: "p1", isGone: true });
  once("configure", refuse(404));
  expect(await queue.send("anna", "g1", "p1")).toMatchObject({ isGone: true });
});

test("an id stands for one publication, also when that one is done", async () => {
  const queue = openQueue();
  const first = await queue.enqueue("anna", publication({ file: film }));
  expect(await queue.enqueue("anna", publication({ file: film }))).toEqual(first);
  // Each differs from the stored publication in its fingerprint: another text without the file,
  // the same text without the file, and the same file with another button.
  const others = [{ message: { id: "p1", body: "Другое" } }, {}, { file: film, actions: { ...actions, direct: true } }];
  async function tryOthers(): Promise<void> {
    for (const other of others)
      await expect(queue.enqueue("anna", publication(other))).rejects.toMatchObject({ code: "request-taken" });
  }
  await tryOthers();
  await queue.send("anna", "g1", "p1");
  // The receipt has lost the text and the file path but keeps the fingerprint, so a different
  // publication is still recognised.
  await tryOthers();
  // The identical one gets its receipt back and isn't published a second time.
  expect(await queue.enqueue("anna", publication({ file: film }))).toMatchObject({ stage: "done" });
});

test("what can't be published is not stored", async () => {
  const queue = openQueue();
  // Each case changes one part of a valid publication. An unknown switch is refused as well as a
  // wrong value, and an empty `pollId` isn't the same as null, which stands for no poll.
  const cases: [object, string][] = [
    [{ message: { id: "p1", body: " \n" } }, "Проверьте публикацию"],
    [{ message: { id: "p1", body: "а".repeat(4001) } }, "Проверьте публикацию"],
    [{ group: "../g1" }, "Проверьте публикацию"],
    [{ file: new File([], "пусто") }, "Подготовленное вложение должно быть до 15 МиБ"],
    [{ actions: { ...actions, comments: 1 } }, "Проверьте кнопки публикации"],
    [{ actions: { ...actions, poll: "p" } }, "Проверьте кнопки публикации"],
    [{ actions: { ...actions, pollId: "" } }, "Выберите опрос"],
  ];
  for (const [more, text] of cases) await expect(queue.enqueue("anna", publication(more))).rejects.toThrow(text);
  // The checks come before anything is written, so neither an entry nor a file is left behind.
  expect(await Promise.all([queue.list("anna"), filesLeft()])).toEqual([[], []]);
  // Blank text is enough when a file goes with it, and the file puts the entry at its upload step.
  expect(await queue.enqueue("anna", publication({ message: { id: "p1", body: " " }, file: film }))).toMatchObject({
    stage: "upload",
  });
});

test("a hundred may wait; of the finished ones the newest are remembered", async () => {
  const entry = (index: number, stage: string) => ({
    key: `k${index}`,
    group: "g1",
    fingerprint: "f",
    stage,
    actions,
    fileName: "",
    message: { id: `m${index}`, body: "Топим", media: null },
  });
  // Writes the list straight into the store, replacing the previous one, to reach the limits
  // without enqueueing hundreds of times.
  const write = (stage: string, count: number) =>
    store.saveSnapshot("anna", "channel-publication-options/queue-v1", {
      entries: Array.from({ length: count }, (_, index) => entry(index, stage)),
    });
  const queue = openQueue();
  // All 100 are unfinished, which is already the limit, so one more is refused.
  await write("post", 100);
  await expect(queue.enqueue("anna", publication())).rejects.toThrow("В очереди слишком много публикаций");
  // Of 200 receipts the newest 199 are kept, which drops `k0`. With the new entry at the end the
  // list has 200 again and begins with `k1`.
  await write("done", 200);
  await queue.enqueue("anna", publication());
  const keys = (await queue.list("anna")).map(({ key }) => key);
  expect([keys.length, keys[0], keys.at(-1)]).toEqual([200, "k1", '["g1","p1"]']);
});

test("an account that has changed during the upload stops it there", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", publication({ file: film }));
  // The account changes while the upload is under way. The check before the next step is stored
  // notices it, so the entry stays at "upload" and no post is written.
  vi.mocked(hooks.upload).mockImplementationOnce(async () => {
    owner = "boris";
    return "file1";
  });
  await expect(queue.send("anna", "g1", "p1")).rejects.toThrow("Аккаунт изменился");
  expect(hooks.post).not.toHaveBeenCalled();
  expect(await queue.list("anna")).toMatchObject([{ stage: "upload" }]);
});

test("two presses are one run; a publisher that is opened again doesn't fail with the closed one", async () => {
  const closed = openQueue();
  await closed.enqueue("anna", publication());
  let close: (error: Error) => void = () => undefined;
  // Leaves the post hanging until `close` rejects it, which plays the part of a panel that is
  // closed during the request.
  once("post", () => new Promise((_, fail) => (close = fail)));
  const old = [closed.send("anna", "g1", "p1"), closed.send("anna", "g1", "p1")];
  // The old run has to be under way before the new publisher starts, or there would be nothing for
  // it to wait for.
  await vi.waitFor(() => expect(hooks.post).toHaveBeenCalled());
  // Another publisher doesn't share the outcome of the hanging run. It waits for that run to end,
  // whatever the result, and then starts its own.
  const again = openQueue().send("anna", "g1", "p1");
  close(new Error("Экран изменился"));
  for (const run of old) await expect(run).rejects.toThrow("Экран изменился");
  expect(await again).toMatchObject({ stage: "done" });
  // One call belongs to the two presses together, the other to the reopened publisher.
  expect(hooks.post).toHaveBeenCalledTimes(2);
});

test("an echo of the buttons has to say the same", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", publication());
  // The three echoes fail because 1 isn't true, because a switch is on that wasn't asked for, and
  // because a poll is named where none was chosen. The entry stays at its buttons after each, so
  // the next `send` asks for them again.
  for (const echo of [{ comments: 1 }, { ...actions, direct: true }, { ...actions, pollId: "p" }]) {
    vi.mocked(hooks.configure).mockResolvedValueOnce({ group: "g1", post: "p1", actions: echo });
    await expect(queue.send("anna", "g1", "p1")).rejects.toThrow("Сервер не подтвердил кнопки публикации");
  }
  // Switches that are missing from the echo count as off, and a missing poll as none.
  vi.mocked(hooks.configure).mockResolvedValueOnce({ group: "g1", post: "p1", actions: { comments: true } });
  expect(await queue.send("anna", "g1", "p1")).toMatchObject({ stage: "done" });
});

/**
 * The blanks around the text are deliberate: the row read back holds the trimmed text and still
 * has to count as the same post.
 */
const message: PublicationMessage = { id: "p1", body: " Топим\n", media: null };
const row = { id: "p1", sender: "anna", body: "Топим" };
const unproven = "Не удалось проверить опубликованный материал";
/**
 * `newest` is found by the first read and `around` by the second, which happens only if the first
 * lacks the post. With neither, both pages come back without it and the post counts as gone; a 404
 * on the second read proves nothing and is an error instead.
 */
const proofs: [string, { newest?: object; around?: object | Error; written?: object }, object | string][] = [
  ["as it was written", { newest: row }, { ok: true, id: "p1" }],
  ["pushed off the newest page", { around: row }, { ok: true, id: "p1" }],
  ["deleted meanwhile", { newest: { ...row, deleted: 1 } }, { ok: true, id: "p1", isGone: true }],
  ["expired meanwhile", {}, { ok: true, id: "p1", isGone: true }],
  ["nowhere", { around: new ApiError("Нет", 404) }, unproven],
  ["somebody else's", { newest: { ...row, sender: "boris" } }, unproven],
  ["with another file", { newest: { ...row, media: "file2" } }, unproven],
  ["not acknowledged", { written: {} }, "Публикация не подтверждена"],
  ["taken back", { written: { ok: true, cancelled: true } }, "Публикация не подтверждена"],
];
for (const [title, { newest, around, written = { ok: true } }, expected] of proofs)
  test(`a post that is read back ${title}`, async () => {
    // A body marks the write; the reads are told apart by the `around` part of their path.
    const request = async (path: string, body?: unknown) => {
      if (body) return written;
      const found = path.includes("around=p1") ? around : newest;
      if (found instanceof Error) throw found;
      // The other row comes first, so the post has to be picked by its id and not by its place.
      return { messages: found ? [{ ...row, id: "p0" }, found] : [] };
    };
    const posting = postChannelPublication(request, "anna", "g1", message);
    if (typeof expected === "string") await expect(posting).rejects.toThrow(expected);
    else expect(await posting).toEqual(expected);
  });

// The order matters because the queue's fingerprint is a digest of the JSON text: the same choices
// in another order would otherwise look like another publication. The missing `pollId` becomes
// null.
test("buttons keep their order and nothing else", () => {
  const mixed = { direct: true, question: false, discuss: false, comments: true };
  expect(JSON.stringify(normalizePublicationActions(mixed))).toBe(
    '{"comments":true,"discuss":false,"question":false,"direct":true,"pollId":null}',
  );
});
