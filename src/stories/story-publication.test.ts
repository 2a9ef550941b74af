/*
 * Checks the queue of statuses from the saved draft to the published or withdrawn entry. The store
 * comes from the test device, while the network and the preparing of files are replaced by the
 * mocks in `hooks`. Store, owner, drafts and mocks are made anew before each test. `openQueue`
 * builds another queue over the same store, which is how a test plays a restarted page or a second
 * window. The usual path is `save`, `enqueue`, `send`, and then a look at what is left on the
 * device.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import {
  createDemoStoryDrafts,
  type NewStoryDraft,
  normalizeStoryTerritory,
  type StoryDrafts,
} from "./demo-story-drafts";
import { createStoryPublication, type StoryPublicationOptions, storyUploadName } from "./story-publication";

type Hooks = Required<Pick<StoryPublicationOptions, "verify" | "prepare" | "upload" | "publish" | "withdraw">>;

const openDevice = useDevice();
let store: OfflineStore;
/**
 * The queue asks for this variable through `getOwner`, so assigning it in the middle of a test
 * changes the account.
 */
let owner: string;
let drafts: StoryDrafts;
let hooks: Hooks;

/**
 * The type is empty, so only the name tells that this is a film.
 */
const film = new File(["лодка у мыса"], "clip.mov", { type: "" });
const clip = { start: 12.3, end: 40, duration: 200 };

beforeEach(() => {
  store = openDevice();
  owner = "anna";
  drafts = createDemoStoryDrafts(store);
  // Each hook succeeds unless a test overrides a single call. `publish` answers with the id it was
  // given and an expiry of 5000, the moment that the cleanup tests count with.
  hooks = {
    verify: vi.fn(async () => undefined),
    prepare: vi.fn(async () => new Blob(["лодка"], { type: "video/webm" })),
    upload: vi.fn(async () => "file1"),
    publish: vi.fn(async ({ client_id }) => ({ ok: true, id: client_id, expires: 5000 })),
    withdraw: vi.fn(async () => undefined),
  };
});

const openQueue = () => createStoryPublication({ store, drafts, getOwner: () => owner, ...hooks });
const save = (more: Partial<NewStoryDraft> = {}) => drafts.save({ owner: "anna", id: "s1", body: "Ладога", ...more });
/**
 * Files are told from the records by the 64 hexadecimal digits of the digest in their path, which
 * the paths of the records don't have.
 */
const filesLeft = () =>
  store.listSnapshots("anna", "demo-stories/").then((all) => all.filter((path) => /[0-9a-f]{64}/.test(path)));

for (const step of ["verify", "prepare", "upload", "publish"] as const)
  test(`a status whose ${step} fails goes on there after a new start, under the same id`, async () => {
    await openQueue().enqueue("anna", await save({ file: film, clip }), 3);
    // The hooks have different signatures. The cast to one of them lets a single line make
    // whichever step is tested fail.
    vi.mocked(hooks[step] as Hooks["verify"]).mockRejectedValueOnce(new Error("Нет связи"));
    await expect(openQueue().send("anna", "s1")).rejects.toThrow("Нет связи");
    expect(await openQueue().list("anna")).toMatchObject([{ status: "queued", error: "Нет связи" }]);

    expect(await openQueue().send("anna", "s1")).toMatchObject({ status: "published", expires: 5000, error: null });
    // The failed step runs twice and the others once: what was reached before the failure is kept
    // in the store, not repeated by the new queue. `verify` is left out of this count.
    for (const hook of ["prepare", "upload", "publish"] as const)
      expect(hooks[hook]).toHaveBeenCalledTimes(hook === step ? 2 : 1);
    // The film was chosen as clip.mov, but the prepared file is WebM, and the name has to follow
    // it.
    expect(vi.mocked(hooks.upload).mock.lastCall?.[1]).toMatchObject({ uploadId: "s1", name: "clip.webm" });
    expect(vi.mocked(hooks.publish).mock.lastCall?.[0]).toMatchObject({
      kind: "story",
      client_id: "s1",
      media: "file1",
      duration: 3,
      audience: "contacts",
      lat: null,
    });
    expect(await Promise.all([filesLeft(), drafts.list("anna")])).toEqual([[], []]);
    // Sending a published status again must reach nobody, so the count below stays what the steps
    // above have made it.
    await openQueue().send("anna", "s1");
    expect(hooks.publish).toHaveBeenCalledTimes(step === "publish" ? 2 : 1);
  });

test("a status taken back never stays: not before it leaves, not while it is on its way, not without a network", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", await save());
  // Holds the reply of `publish` back until the test calls `arrive`, so the cancelling falls into
  // the time when the status is on its way.
  let arrive: (reply: unknown) => void = () => undefined;
  vi.mocked(hooks.publish).mockImplementationOnce(() => new Promise((resolve) => (arrive = resolve)));
  const sending = queue.send("anna", "s1");
  await vi.waitFor(() => expect(hooks.publish).toHaveBeenCalled());
  // Not awaited yet: the entry has to say cancelled before the server's reply arrives.
  const cancelled = queue.cancel("anna", "s1");
  await vi.waitFor(async () => expect(await queue.list("anna")).toMatchObject([{ status: "cancelled" }]));
  // The server has accepted the status by now, so it must be withdrawn there, and the sending
  // gives null instead of a published entry.
  arrive({ ok: true, id: "s1", expires: 5000 });
  expect([await sending, await cancelled]).toEqual([null, undefined]);
  expect(hooks.withdraw).toHaveBeenCalledExactlyOnceWith("s1", "anna");
  expect(await Promise.all([queue.list("anna"), drafts.list("anna")])).toEqual([[], []]);

  await queue.enqueue("anna", await save({ id: "s2", file: film }));
  // Without a network `cancel` doesn't fail. The entry stays as cancelled, so that a later `send`
  // can finish the withdrawal.
  vi.mocked(hooks.verify).mockRejectedValueOnce(new Error("Нет связи"));
  await queue.cancel("anna", "s2");
  expect(await queue.list("anna")).toMatchObject([{ status: "cancelled" }]);
  await openQueue().send("anna", "s2", { isByItself: true });
  expect(hooks.withdraw).toHaveBeenLastCalledWith("s2", "anna");
  // This one call belongs to s1. The second status was never published, though it was withdrawn.
  expect(hooks.publish).toHaveBeenCalledOnce();
  expect(await Promise.all([queue.list("anna"), filesLeft()])).toEqual([[], []]);
});

test("a status whose file the server has lost brings it up again", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", await save({ file: film }));
  // This failure is no reason to stop: the queue goes back to the upload within the same `send`.
  // The client id stays the same, only the media changes.
  vi.mocked(hooks.publish).mockRejectedValueOnce(new ApiError("Вложение недоступно", 410, "file-lost"));
  // Two different answers show which upload the second `publish` refers to.
  vi.mocked(hooks.upload).mockResolvedValueOnce("file1").mockResolvedValueOnce("file2");
  expect(await queue.send("anna", "s1")).toMatchObject({ status: "published", media: "file2" });
  expect(vi.mocked(hooks.publish).mock.lastCall?.[0]).toMatchObject({ client_id: "s1", media: "file2" });
});

test("two windows bring up one status once", async () => {
  await openQueue().enqueue("anna", await save({ file: film }));
  // The two queues share no variables, only the store and the hooks, so they have to agree through
  // the store on who does the work.
  await Promise.all([openQueue().send("anna", "s1"), openQueue().send("anna", "s1")]);
  expect([hooks.prepare, hooks.upload, hooks.publish].map((hook) => vi.mocked(hook).mock.calls.length)).toEqual([
    1, 1, 1,
  ]);
});

test("a film that nobody has asked for waits for a press, a photo goes", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", await save({ file: film }));
  await queue.enqueue("anna", await save({ id: "s2", file: new File(["мыс"], "a.png", { type: "image/png" }) }));
  // `isByItself` marks a sending without a press. The film s1 stays queued under it, while the
  // photo s2 goes out.
  for (const id of ["s1", "s2"]) await queue.send("anna", id, { isByItself: true });
  expect((await queue.list("anna")).map(({ status }) => status)).toEqual(["queued", "published"]);
});

test("after a change of the account nothing of the old one is sent or noted", async () => {
  await openQueue().enqueue("anna", await save());
  // The account changes while `verify` is awaited, so asking for the owner only at the start would
  // not be enough.
  vi.mocked(hooks.verify).mockImplementationOnce(async () => {
    owner = "boris";
  });
  await expect(openQueue().send("anna", "s1")).rejects.toThrow(
    "Аккаунт изменился. Stories сохранена для исходного аккаунта.",
  );
  expect(hooks.publish).not.toHaveBeenCalled();
  // The entry stays without an error, because nothing may be written for an account that is no
  // longer active.
  expect(await openQueue().list("anna")).toMatchObject([{ error: null }]);
});

test("an id stands for one status only", async () => {
  const queue = openQueue();
  const draft = await save({ file: film });
  // Saving the same data under the same id gives the same draft, so a repeated press does no harm.
  // Other bytes under that id are refused.
  expect(await save({ file: film })).toEqual(draft);
  await expect(save({ file: new File(["другая"], "clip.mov") })).rejects.toThrow("с другими данными");
  // `enqueue` compares what it is given with the saved draft, so a changed copy doesn't get in.
  await expect(queue.enqueue("anna", { ...draft, body: "Онега" })).rejects.toThrow("Сначала сохраните");
  // Queueing twice gives the same entry, but another number of days counts as another status.
  expect(await queue.enqueue("anna", draft)).toEqual(await queue.enqueue("anna", draft));
  await expect(queue.enqueue("anna", draft, 3)).rejects.toThrow("с другими параметрами");
});

test("the same status, sent once more by a second window, stays one", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", await save({ file: film }));
  await queue.send("anna", "s1");
  // The draft was deleted after the sending, so the second window can save it again. It is
  // `enqueue` that has to recognise the published status.
  const again = await save({ file: film });
  expect(await queue.enqueue("anna", again)).toMatchObject({ status: "published" });
  await queue.send("anna", "s1");
  expect(hooks.publish).toHaveBeenCalledOnce();
  expect(await Promise.all([filesLeft(), drafts.list("anna")])).toEqual([[], []]);
  // Another text under a used id is refused, and its newly saved draft has to go as well, or it
  // would stay behind as unsent.
  await expect(queue.enqueue("anna", await save({ body: "Онега" }))).rejects.toThrow("с другими параметрами");
  expect(await drafts.list("anna")).toEqual([]);
});

test("files that a killed page has left are deleted, ended statuses forgotten", async () => {
  // No draft and no entry belongs to s9, so nothing refers to this file.
  const lost = `demo-stories/media/s9/${"0".repeat(64)}`;
  await store.saveBlobSnapshot("anna", lost, film);
  const queue = openQueue();
  await queue.enqueue("anna", await save({ file: film }));
  // The result counts forgotten statuses, not files, hence 0 although the lost file is deleted.
  // The file that s1 still needs is the one left.
  expect(await queue.cleanupExpired("anna", 5000)).toBe(0);
  expect(await filesLeft()).toHaveLength(1);
  await queue.send("anna", "s1");
  // The entry expires at 5000: it is kept at 4999 and forgotten at 5000 itself.
  expect([await queue.cleanupExpired("anna", 4999), await queue.cleanupExpired("anna", 5000)]).toEqual([0, 1]);
  expect(await queue.list("anna")).toEqual([]);
});

test("a status whose page was killed as it went out never comes back as an unsent draft", async () => {
  const queue = openQueue();
  await queue.enqueue("anna", await save({ file: film }));
  const { remove } = drafts;
  // Stands for a page that ends between the publication and the deletion of the draft.
  vi.spyOn(drafts, "remove").mockRejectedValueOnce(new Error("killed"));
  // The status is out, so a failed cleanup must not turn into an error of the entry, which would
  // invite another sending.
  expect(await queue.send("anna", "s1")).toMatchObject({ status: "published", error: null });
  expect(await drafts.list("anna")).toHaveLength(1);
  drafts.remove = remove;
  // The draft left behind goes together with its expired entry, so no unsent draft remains once
  // the entry is forgotten.
  await openQueue().cleanupExpired("anna", 5000);
  expect(await Promise.all([queue.list("anna"), drafts.list("anna"), filesLeft()])).toEqual([[], [], []]);
});

// Each row changes a draft that is otherwise accepted, so the refusal comes from that one change.
// A part of 90.2 seconds goes past the limit of 90, and one coordinate without the other is no
// place.
test.each([
  ["a film's part without the film", { clip }, "Некорректный фрагмент видео"],
  [
    "a part that is too long",
    { file: film, clip: { start: 0, end: 90.2, duration: 200 } },
    "Некорректный фрагмент видео",
  ],
  ["half a place", { territory: { lat: "55.75", lng: "" } }, "Укажите обе координаты или оставьте их пустыми"],
  ["no radius at all", { territory: { radius: 0 } }, "Проверьте координаты и радиус"],
  ["too much text", { body: "я".repeat(4001) }, "Некорректный черновик"],
])("refused: %s", async (_, more, words) => {
  await expect(save(more)).rejects.toThrow(words);
});

test("a place takes texts and numbers, and leaves out what is empty", () => {
  // Texts are trimmed, and a coordinate given as text becomes a number. An empty radius becomes
  // null and not 0, which the test above shows to be refused. A missing district ends up like the
  // null city, as an empty text.
  const given = { country: " Россия ", city: null, lat: "55.75", lng: 37, radius: "" };
  expect(normalizeStoryTerritory(given)).toEqual({
    country: "Россия",
    city: "",
    district: "",
    lat: 55.75,
    lng: 37,
    radius: null,
  });
});

// The ending follows the type of the file that goes up, and stays as it was when the type is
// text/plain. An empty name becomes Stories, and both kinds of slashes become underscores.
test.each([
  ["clip.mov", "video/webm", "clip.webm"],
  ["", "image/jpeg", "Stories.jpg"],
  ["a/b\\c.heic", "text/plain", "a_b_c.heic"],
])("%j of the type %s goes up as %s", (given, type, expected) => {
  expect(storyUploadName(given, type)).toBe(expected);
});
