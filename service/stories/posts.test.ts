/*
 * Tests publications, folders, storage and recommendations through the requests that a browser
 * sends. Before each test a new service is opened with three people: Anna has Boris among her
 * contacts, and Vera has no relation to either. The helpers upload a file, publish with a chosen
 * id and list the ids that somebody sees. Tests move time by adding to `world.clock.now`, and what
 * ends by then is cleaned up when they call `runHourly`.
 */
import { existsSync } from "node:fs";
import { beforeEach, expect, test } from "vitest";
import { pathOf } from "../media/files";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;

const dayMs = 86_400_000;

// The contact goes in one direction: Boris may see what Anna publishes for her contacts, but Anna
// isn't among his. The test of the newest 300 adds the other direction.
beforeEach(async () => {
  world = openTestService();
  [anna, boris, vera] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
  await anna.post("/api/privacy", { kind: "contacts", peer: boris.account, active: true });
});

/**
 * The content is four letters and no film. Posts look at the type with which the file was stored,
 * so the header is what counts.
 */
async function upload(who: TestBrowser): Promise<string> {
  const options = { method: "POST", headers: { "content-type": "video/mp4" }, body: "film" };
  return ((await (await who.fetch("/api/upload", options)).json()) as { id: string }).id;
}

/**
 * The least that a post needs; `more` in `publish` comes last and so replaces single fields.
 */
const form = { kind: "post", body: "Ладога", audience: "all", allow_comments: true, media: null };
/**
 * The chosen `client_id` becomes the id of the post, so tests can name posts by readable words. A
 * post that was cancelled before also answers 200 with its id, so passing here doesn't prove that
 * it is visible.
 */
async function publish(who: TestBrowser, client_id: string, more: object = {}): Promise<string> {
  const { status, body } = await who.post("/api/posts", { ...form, client_id, ...more });
  expect([status, body.id]).toEqual([200, client_id]);
  return client_id;
}
const idsOf = (list: { id: string }[]) => list.map(({ id }) => id);
/**
 * Keeps the order of the answer, so comparing the list checks the sorting too.
 */
const seenBy = async (who: TestBrowser, query: string) => idsOf((await who.get(`/api/posts?${query}`)).body);

test("each publication is seen by those alone for whom it was made, by its file's address too", async () => {
  // Each audience is also the id of its status. The names are in alphabetical order, so the sorted
  // list of ids can be compared with this array.
  const audiences = ["all", "contacts", "contacts_except"];
  // `Promise.all` keeps the order, so `media[index]` belongs to the audience at the same place.
  const media = await Promise.all(audiences.map(() => upload(anna)));
  for (const [index, audience] of audiences.entries())
    await publish(anna, audience, { audience, media: media[index], kind: "story", duration: 1 });
  const stories = async (who: TestBrowser) => (await seenBy(who, "kind=story")).sort();
  const files = async (who: TestBrowser) =>
    Promise.all(media.map(async (id) => (await who.fetch(`/api/files/${id}`)).status));
  // Nobody is excluded yet, so for Boris `contacts_except` is the same as `contacts`.
  expect(await stories(boris)).toEqual(audiences);
  expect(await files(boris)).toEqual([200, 200, 200]);
  expect(await stories(vera)).toEqual(["all"]);
  expect(await files(vera)).toEqual([200, 404, 404]);
  // A post that is hidden from Vera answers like one that doesn't exist, so she doesn't learn of
  // it by liking it.
  expect((await vera.post("/api/posts/react", { post: "contacts", kind: "like", active: true })).status).toBe(404);

  // The exclusion also covers statuses that are already published, even the one for everybody.
  const settings = { audience: "all", excluded: [boris.account] };
  expect((await anna.post("/api/publication-privacy", settings)).body).toMatchObject(settings);
  expect([await stories(boris), await files(boris)]).toEqual([[], [404, 404, 404]]);
  // Vera is the one who blocks, and it is she who stops seeing Anna's statuses and files.
  await vera.post("/api/privacy", { kind: "blocks", peer: anna.account, active: true });
  expect([await stories(vera), await files(vera)]).toEqual([[], [404, 404, 404]]);
  expect(await stories(anna)).toEqual(audiences);
});

test("a publication comes once, and one taken back before it comes never", async () => {
  await publish(anna, "once");
  // The same id with the same content is a repetition and succeeds; the lists below show a single
  // post.
  await publish(anna, "once");
  // The same id with another text is refused, and so is the same id from another account.
  const other = await anna.post("/api/posts", { ...form, client_id: "once", body: "Онега" });
  expect([other.status, other.body.code]).toEqual([403, "request-taken"]);
  expect((await boris.post("/api/posts", { ...form, client_id: "once" })).status).toBe(403);

  expect((await boris.post("/api/posts/delete", { post: "once" })).status).toBe(404);
  // The id is unknown at this point. The deletion is noted all the same, so the post that comes
  // next is answered but not stored.
  await anna.post("/api/posts/delete", { post: "late" });
  await publish(anna, "late");
  expect(await seenBy(boris, "kind=post")).toEqual(["once"]);
  await anna.post("/api/posts/delete", { post: "once" });
  // Sending a post again after its deletion doesn't bring it back.
  await publish(anna, "once");
  expect(await seenBy(boris, "kind=post")).toEqual([]);
});

test("a repost shows the original to those who may see it, as long as it is there", async () => {
  await publish(anna, "original", { audience: "contacts", body: "Для своих" });
  const repost = { post: "original", requestId: "r1" };
  // Both requests have the same `requestId`, so one repost comes of them: with the original Boris
  // sees two posts.
  for (const _ of [1, 2]) expect((await boris.post("/api/posts/repost", repost)).status).toBe(200);
  const [again] = (await anna.get("/api/posts?kind=post")).body;
  expect(again).toMatchObject({ shared_id: "original", body: "Для своих", author: boris.account });
  expect(await seenBy(boris, "kind=post")).toHaveLength(2);
  // The row of the repost says `all`, yet Vera doesn't see it, because the original is for
  // contacts.
  expect(await seenBy(vera, "kind=post")).toEqual([]);
  // Reposts refer to the original with a cascade and go with it.
  await anna.post("/api/posts/delete", { post: "original" });
  expect(await seenBy(boris, "kind=post")).toEqual([]);
});

test("what somebody liked, saved, pinned and said is counted", async () => {
  await publish(anna, "a");
  const react = (kind: string, active: boolean) => boris.post("/api/posts/react", { post: "a", kind, active });
  // Two likes by the same person at once count as one.
  await Promise.all([react("like", true), react("like", true), react("save", true)]);
  for (const _ of [1, 2]) await boris.post("/api/posts/comments", { post: "a", body: "Красиво", requestId: "c1" });
  const [post] = (await boris.get("/api/posts?saved=1")).body;
  expect(post).toMatchObject({ likes: 1, liked: true, saved: true, comments: 1, pinned: false });
  expect((await anna.get("/api/posts/comments?post=a")).body).toEqual([{ name: "Борис", body: "Красиво" }]);
  // the number counts only the posts that this reader can find
  await vera.post("/api/privacy", { kind: "blocks", peer: boris.account, active: true });
  expect((await vera.get("/api/posts?kind=post")).body[0].comments).toBe(0);
  await react("save", false);
  expect(await seenBy(boris, "saved=1")).toEqual([]);

  // With "a" there are four posts, one more than may be pinned, so the fourth pin is refused.
  for (const id of ["b", "c", "d"]) await publish(anna, id);
  const pin = async (id: string) => (await anna.post("/api/post-pin", { post: id, active: true })).status;
  expect([await pin("a"), await pin("b"), await pin("c"), await pin("d")]).toEqual([200, 200, 200, 422]);

  await publish(anna, "silent", { allow_comments: false });
  expect((await boris.post("/api/posts/comments", { post: "silent", body: "Эх" })).body.error).toBe(
    "Автор отключил комментарии",
  );
});

test("a status ends, and its file with it; a folder keeps it for those who could see it", async () => {
  const [gone, kept] = [await upload(anna), await upload(anna)];
  // The duration may come as text or as a number; the two statuses try both.
  await publish(anna, "gone", { kind: "story", duration: "1", media: gone });
  await publish(anna, "kept", { kind: "story", duration: 1, media: kept, audience: "contacts" });
  const { id: folder } = (await anna.post("/api/highlights/folder", { title: "Ладога", visibility: "public" })).body;
  // The folder is Anna's, so Boris can't put anything into it.
  expect((await boris.post("/api/highlights/save", { post: "kept", folder })).status).toBe(404);
  await anna.post("/api/highlights/save", { post: "kept", folder });
  // only its author learns which folder loses it when it is deleted
  const foldersFor = async (who: TestBrowser) =>
    (await who.get("/api/posts?kind=story")).body.find(({ id }: { id: string }) => id === "kept").folders;
  // Boris gets no `folders` at all: the field is undefined for him and drops out of the JSON.
  expect([await foldersFor(anna), await foldersFor(boris)]).toEqual([["Ладога"], undefined]);
  // Exactly one day is enough, because the hourly run deletes at `expires <= now`.
  world.clock.now += dayMs;
  runHourly(world.service);
  // The kept status is gone from the list as well, though its row remains for the folder.
  expect(await seenBy(boris, "kind=story")).toEqual([]);
  const shown = async (who: TestBrowser) => (await who.get(`/api/highlights?owner=${anna.account}`)).body;
  const files = (who: TestBrowser) =>
    Promise.all([gone, kept].map(async (id) => (await who.fetch(`/api/files/${id}`)).status));
  expect(await shown(boris)).toMatchObject([{ id: folder, items: [{ body: "Ладога", media: kept }] }]);
  // The file that no folder holds is gone, the other one can still be fetched by those who see it
  // in the folder.
  expect(await files(boris)).toEqual([404, 200]);
  // Vera isn't among the contacts for whom it was published
  expect([await shown(vera), await files(vera)]).toMatchObject([[{ id: folder, items: [] }], [404, 404]]);
  // With an `id` the request changes the folder. Once it is private, Boris loses the file's
  // address too.
  await anna.post("/api/highlights/folder", { id: folder, title: "Ладога", visibility: "private" });
  expect([await shown(boris), await files(boris)]).toEqual([[], [404, 404]]);
  expect(existsSync(pathOf(world.service, gone))).toBe(false);
  // Deleting the post empties the folder by cascade; the folder itself stays.
  await anna.post("/api/posts/delete", { post: "kept" });
  expect((await anna.get("/api/highlights")).body).toMatchObject([{ items: [] }]);
});

test("a folder is made once, and deleted by its owner; what was in it stays in his archive", async () => {
  const media = await upload(anna);
  await publish(anna, "a", { kind: "story", media });
  const create = () => anna.post("/api/highlights/folder", { requestId: "f1", title: "Ладога", visibility: "public" });
  for (const _ of [1, 2]) expect((await create()).body).toEqual({ ok: true, id: "f1" });
  // Ids of folders are shared by all accounts, so Boris can't take one that Anna has used.
  const taken = await boris.post("/api/highlights/folder", { requestId: "f1", title: "Моя", visibility: "public" });
  expect(taken).toMatchObject({ status: 409, body: { code: "request-taken" } });
  await anna.post("/api/highlights/save", { post: "a", folder: "f1" });
  // Boris gets a normal answer here, but nothing is deleted, as the next line shows.
  await boris.post("/api/highlights/delete", { id: "f1" });
  expect((await anna.get("/api/highlights")).body).toMatchObject([{ id: "f1", items: [{ media }] }]);
  for (const _ of [1, 2]) expect((await anna.post("/api/highlights/delete", { id: "f1" })).status).toBe(200);
  expect((await anna.get("/api/highlights")).body).toEqual([]);
  // The status has ended and the folder is gone: what still holds the file is its mark in the
  // archive.
  world.clock.now += dayMs;
  runHourly(world.service);
  expect((await anna.get("/api/storage")).body.files).toMatchObject([{ id: media, archived: true, referenced: false }]);
});

test("the storage says which files may go, and refuses the others", async () => {
  const [used, free] = [await upload(anna), await upload(anna)];
  await publish(anna, "a", { media: used });
  const { files, limit } = (await anna.get("/api/storage")).body;
  expect(limit).toBe(2 * 1024 ** 3);
  expect(
    Object.fromEntries(files.map((file: { id: string; referenced: boolean }) => [file.id, file.referenced])),
  ).toEqual({
    [used]: true,
    [free]: false,
  });
  const remove = async (who: TestBrowser, id: string) =>
    (await who.post("/api/storage/delete", { id, confirm: true })).status;
  // In this order: a file in use, a file of somebody else, and a free one. Boris has to try before
  // Anna deletes it, or his 404 would prove nothing.
  expect([await remove(anna, used), await remove(boris, free), await remove(anna, free)]).toEqual([409, 404, 200]);
  // Sets the size in the database to fill the storage without an upload of 2 GiB. One more byte is
  // then too much.
  world.service.run("update files set bytes = ? where id = ?", limit, used);
  const full = await anna.fetch("/api/upload", { method: "POST", headers: { "content-type": "image/png" }, body: "x" });
  expect(full.status).toBe(413);
});

test("a reader gets the newest 300, of statuses those of the people he knows first", async () => {
  await publish(anna, "friend", { kind: "story", duration: 3 });
  // The order depends on the contacts of the reader, so Boris must have Anna among his.
  await boris.post("/api/privacy", { kind: "contacts", peer: anna.account, active: true });
  const insert =
    "insert into posts (id, author, kind, audience, created, expires, body) values (?, ?, 'story', 'all', ?, ?, 'x')";
  // Written straight to the table, since the route limits the statuses of a day. Each is one
  // millisecond newer than the one before, so "s309" is the newest.
  for (let n = 0; n < 310; n++)
    world.service.run(insert, `s${n}`, vera.account, world.clock.now + n, world.clock.now + dayMs * 2);
  const stories = await seenBy(boris, "kind=story");
  // The friend's status and the 299 newest of Vera, "s309" to "s11". By time alone, the friend's
  // would have been cut off.
  expect([stories.length, stories[0], stories[1]]).toEqual([300, "friend", "s309"]);
  // The list of one's own posts has no limit.
  expect(await seenBy(vera, "mine=1")).toHaveLength(310);
});

test("the recommendations follow subscriptions and interests, and leave out what somebody doesn't want", async () => {
  const post = (who: TestBrowser, id: string, topic: string) => publish(who, id, { topic });
  await post(anna, "sport", "Спорт");
  // A second between the posts fixes their order, but is tiny next to the day that each point is
  // worth.
  world.clock.now += 1000;
  await post(vera, "home", "Дом");
  world.clock.now += 1000;
  await post(vera, "style", "Стиль");
  const feed = async (mode = "for_you") => (await boris.get(`/api/feed?mode=${mode}&offset=0`)).body;
  expect(idsOf((await feed("new")).items)).toEqual(["style", "home", "sport"]);

  await boris.post("/api/feed/follow", { peer: anna.account, active: true });
  await boris.post("/api/feed/preferences", { interests: ["Дом"], personalized: true });
  const { items, next_offset } = await feed();
  // "sport" has 4 points for the subscription, "home" 3 for the interest and "style" none, which
  // outweighs that "sport" is the oldest.
  expect(items.map(({ id, following }: { id: string; following: boolean }) => [id, following])).toEqual([
    ["sport", true],
    ["home", false],
    ["style", false],
  ]);
  expect(next_offset).toBeNull();
  expect(idsOf((await feed("following")).items)).toEqual(["sport"]);

  await boris.post("/api/feed/feedback", { post: "home", action: "hide" });
  expect(idsOf((await feed()).items)).toEqual(["sport", "style"]);
  // Muting names a post but concerns its author, so nothing by Vera is left.
  await boris.post("/api/feed/feedback", { post: "style", action: "mute" });
  expect(idsOf((await feed()).items)).toEqual(["sport"]);
  await boris.post("/api/feed/preferences", { reset: true });
  // The reset keeps the subscription, so "sport" stays first. The interest is gone, so the other
  // two go by time.
  expect(idsOf((await feed()).items)).toEqual(["sport", "style", "home"]);
});
