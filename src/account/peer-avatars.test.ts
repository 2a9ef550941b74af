/*
 * Exercises the loader that puts photos into elements marked with data-peer-avatar, in a real
 * browser, since it depends on layout and image decoding. The fake fetcher notes each requested
 * peer in asked and replies through answer, which a test swaps to change what the server says.
 * Results are read as image counts per child of root, mostly after a wait, because loading follows
 * changes of the page by itself.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { elementOf, html } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { InboxRow } from "../model/chat-records";
import { createPeerAvatars } from "./peer-avatars";

let root: HTMLElement;
let owner: string;
let asked: string[];
let answer: (peer: string) => Promise<Response>;
let loader: ReturnType<typeof createPeerAvatars>;

async function photo(): Promise<Response> {
  const canvas = new OffscreenCanvas(2, 2);
  // Some browsers refuse to encode a canvas that has never had a context.
  canvas.getContext("2d");
  return new Response(await canvas.convertToBlob({ type: "image/png" }), { headers: { "content-type": "image/png" } });
}

/**
 * The block with a height gives the mark a box of its own, so that its distance from the screen
 * can be measured.
 */
const avatar = (peer: string) =>
  elementOf(html`<span data-peer-avatar="${peer}" style="display:block;height:20px">ИО</span>`);
/**
 * One count per direct child in the order of the page: [1, 0] means that the first has a photo and
 * the second has none.
 */
const photos = () => [...root.children].map((node) => node.querySelectorAll("img").length);
const inbox = (peer: string, revision: string) =>
  loader.refreshFromInbox(owner, [{ scope: "chat", peer, avatar_revision: revision } as InboxRow]);

beforeEach(() => {
  root = document.createElement("div");
  document.body.append(root);
  owner = "me";
  asked = [];
  answer = photo;
  loader = createPeerAvatars({
    getOwner: () => owner,
    root,
    fetcher: async (url) => {
      const peer = new URL(String(url), location.href).searchParams.get("peer") ?? "";
      asked.push(peer);
      return answer(peer);
    },
  });
});

afterEach(() => {
  loader.destroy();
  root.remove();
});

test("only what is near the screen is loaded, four at a time", async () => {
  let release = () => {};
  // Holds every answer back, so the first four requests stay open and the fifth can't start until
  // release. The mark 9000px down is never asked for, which makes five requests for six marks.
  const gate = new Promise<void>((resolve) => (release = resolve));
  answer = async () => gate.then(photo);
  const far = avatar("far");
  far.style.marginTop = "9000px";
  root.append(...["a", "b", "c", "d", "e"].map(avatar), far);
  await vi.waitFor(() => expect(asked).toEqual(["a", "b", "c", "d"]));
  release();
  await vi.waitFor(() => expect(photos()).toEqual([1, 1, 1, 1, 1, 0]));
  expect(asked).toHaveLength(5);
});

test("somebody who stands in many places is asked for once", async () => {
  root.append(avatar("a"));
  await vi.waitFor(() => expect(photos()).toEqual([1]));
  const first = root.querySelector("img");
  root.append(avatar("a"), avatar("a"));
  await vi.waitFor(() => expect(photos()).toEqual([1, 1, 1]));
  expect(asked).toEqual(["a"]);
  expect(root.querySelector("img")).toBe(first);
});

test("somebody without a photo is asked for once, until he gets one", async () => {
  answer = async () => new Response("", { status: 404 });
  root.append(avatar("a"));
  await vi.waitFor(() => expect(asked).toEqual(["a"]));
  // b serves as a probe: once it has been asked for, the second a has had its turn too, and the
  // list still names a only once.
  root.append(avatar("a"), avatar("b"));
  await vi.waitFor(() => expect(asked).toContain("b"));
  expect(asked).toEqual(["a", "b"]);
  answer = photo;
  inbox("a", "1");
  await vi.waitFor(() => expect(photos()).toEqual([1, 1, 0]));
});

test("one's own new photo is seen at once", async () => {
  root.append(avatar(owner));
  await vi.waitFor(() => expect(photos()).toEqual([1]));
  const old = root.querySelector("img");
  window.dispatchEvent(new CustomEvent("quilba-own-profile-updated", { detail: { owner, kind: "avatar" } }));
  await vi.waitFor(() => expect(root.querySelector("img")).not.toBe(old));
  expect(asked).toEqual([owner, owner]);
});

test("a photo that comes before the rest of its card outlives that", async () => {
  const card = (city: string) => html`<p id="card"><span data-peer-avatar="a">ИО</span>${city}</p>`;
  root.append(elementOf(card("Ждём данных")));
  await vi.waitFor(() => expect(photos()).toEqual([1]));
  // The template knows nothing of the image that the loader has put into the span. Patching under
  // the same key must change the city and leave that image alone.
  patchList(root, ["Казань"], "id", () => "card", card);
  expect([root.textContent, photos()]).toEqual(["ИОКазань", [1]]);
});

test("a new revision brings the new photo, an empty one takes it away", async () => {
  root.append(avatar("a"));
  await vi.waitFor(() => expect(photos()).toEqual([1]));
  const first = root.querySelector("img");
  inbox("a", "2");
  await vi.waitFor(() => expect(root.querySelector("img")).not.toBe(first));
  // The same revision again causes no request, so asked ends at two: the first load and revision
  // 2. The empty revision removes the photo at once, hence no wait before the check.
  inbox("a", "2");
  inbox("a", "");
  expect(photos()).toEqual([0]);
  expect(asked).toHaveLength(2);
});

test("whoever has blocked the reader shows him no photo any more, wherever he stands", async () => {
  root.append(avatar("a"), avatar("b"), avatar("a"));
  const rows = ["a", "b"].map((peer) => ({ scope: "chat", peer, avatar_revision: "1" }) as InboxRow);
  loader.refreshFromInbox(owner, rows);
  await vi.waitFor(() => expect(photos()).toEqual([1, 1, 1]));
  answer = async () => new Response("", { status: 403 });
  // The new list lacks a, which makes the loader ask for a again and meet the 403. b keeps its
  // photo although answer would now refuse it too, because its revision is unchanged.
  loader.refreshFromInbox(owner, rows.slice(1));
  await vi.waitFor(() => expect(photos()).toEqual([0, 1, 0]));
});

test("what was answered holds only until the page is hidden", async () => {
  root.append(avatar("a"));
  await vi.waitFor(() => expect(photos()).toEqual([1]));
  answer = async () => new Response("", { status: 403 });
  // Simulates leaving the page and coming back: the first event sees hidden as true, the second
  // the real value again.
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
  hidden.mockRestore();
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.waitFor(() => expect(asked).toEqual(["a", "a"]));
  expect(photos()).toEqual([0]);
});

test("the first photo comes also when the list has changed its row in place", async () => {
  const row = { scope: "chat", peer: "a", avatar_revision: "" } as InboxRow;
  loader.refreshFromInbox(owner, [row]);
  root.append(avatar("a"));
  // Changes the very object handed over before. A loader that kept the row and not its revision
  // would compare "1" with itself and miss the photo.
  row.avatar_revision = "1";
  loader.refreshFromInbox(owner, [row]);
  await vi.waitFor(() => expect(photos()).toEqual([1]));
});

// 204 and 404 say that there is no photo, so the old one goes. A 500 says nothing about it, so the
// old one stays.
for (const [status, left] of [
  [204, 0],
  [404, 0],
  [500, 1],
] as const) {
  test(`an answer of ${status} leaves ${left} photos`, async () => {
    root.append(avatar("a"));
    await vi.waitFor(() => expect(photos()).toEqual([1]));
    // Response throws when a 204 is given a body, even an empty string, so it gets null.
    answer = async () => new Response(status === 204 ? null : "", { status });
    inbox("a", "2");
    // Waits for the second request first, since with 500 the expected count of 1 already holds
    // before it.
    await vi.waitFor(() => expect(asked).toHaveLength(2));
    await vi.waitFor(() => expect(photos()).toEqual([left]));
  });
}

test("another account and another peer never see an old photo", async () => {
  root.append(avatar("a"), avatar("b"));
  await vi.waitFor(() => expect(photos()).toEqual([1, 1]));
  answer = async () => new Response("", { status: 404 });
  root.firstElementChild?.setAttribute("data-peer-avatar", "c");
  await vi.waitFor(() => expect(photos()).toEqual([0, 1]));
  owner = "other";
  // Changing the variable touches nothing on the page, so the loader has to be told to look again;
  // the former account's photos are gone as soon as scan returns.
  loader.scan();
  expect(photos()).toEqual([0, 0]);
});
