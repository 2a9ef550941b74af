/*
 * Runs the resolver and its page binding against a real store in a browser page. Each test gets
 * its own database with "anna" as the active account, saves blobs under the addresses that
 * elements then use as their source, and waits for the elements to change. Two tests go through
 * the binding, which reacts to load errors and page events; the last one calls `resolve` directly
 * to see its answer.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createNativeOfflineMedia } from "./native-offline-media";
import { bindNativeOfflineMedia } from "./native-offline-media-ui";

let name: string;
let store: OfflineStore;
let photo: Blob;
const end: (() => void)[] = [];

beforeEach(async () => {
  name = `media-${crypto.randomUUID()}`;
  store = createOfflineStore({ name, ownerStorageKey: name });
  await store.activateOfflineOwner("anna");
  const canvas = new OffscreenCanvas(3, 2);
  canvas.getContext("2d");
  // The blob is a PNG, a type that the resolver accepts for pictures. The width of 3 tells a shown
  // copy from a failed picture, whose `naturalWidth` is 0.
  photo = await canvas.convertToBlob();
});
afterEach(async () => {
  // Bindings go first, so that their timers and observers have ended before the page is emptied
  // and the database deleted. `splice(0)` also empties the list, so no binding is carried into the
  // next test.
  for (const close of end.splice(0)) close();
  document.body.replaceChildren();
  await deleteDB(name);
});

const address = (file: string) => `/api/chat-file?id=${file}`;
/**
 * Saved with the current epoch, because `resolve` refuses a copy whose epoch differs from the
 * store's.
 */
const keep = async (file: string, blob: Blob) =>
  store.saveBlobSnapshot("anna", address(file), blob, await store.offlineEpoch());

function show<Tag extends "img" | "audio" | "video">(tag: Tag, file: string): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  element.src = address(file);
  document.body.append(element);
  return element;
}

/**
 * Passes the two gates that `resolve` checks first: being in the shell and having no service
 * worker. `more` comes last, so a test can close one of them again.
 */
const openResolver = (more = {}) =>
  createNativeOfflineMedia({ store, native: () => true, controlled: () => false, ...more });

function bind() {
  const binding = bindNativeOfflineMedia({ resolver: openResolver(), getOwner: store.offlineOwner });
  end.push(binding.dispose);
}

test("a picture that fails to load shows its copy, until the account goes", async () => {
  await keep("lake", photo);
  const early = show("img", "lake");
  bind();
  const late = show("img", "lake");
  for (const image of [early, late]) await vi.waitFor(() => expect(image.naturalWidth).toBe(3));
  window.dispatchEvent(new Event("pagehide"));
  // Checked without waiting: `suspend` releases the copies while the event is still being
  // dispatched.
  expect([early.hasAttribute("src"), late.hasAttribute("src")]).toEqual([false, false]);
  window.dispatchEvent(new Event("pageshow"));
  for (const image of [early, late]) await vi.waitFor(() => expect(image.naturalWidth).toBe(3));

  await store.activateOfflineOwner("boris", undefined, true);
  // Nothing tells the binding about the new account; its timer notices at the next round, after up
  // to 1500 ms, hence the longer wait. One prune releases both pictures in the same loop, so the
  // other needs no wait of its own.
  await vi.waitFor(() => expect(late.hasAttribute("src")).toBe(false), 3000);
  expect(early.hasAttribute("src")).toBe(false);
});

test("whoever shows something else for a missing picture waits until it is known that there is no copy", async () => {
  await keep("lake", photo);
  bind();
  const missing: EventTarget[] = [];
  // The binding captures on the document, above the body, so it sees an error first and can stop
  // it. What arrives here is only what it lets through: the event it sends again for a picture
  // without a copy.
  document.body.addEventListener("error", ({ target }) => target && missing.push(target), { capture: true });
  const [lake, other] = [show("img", "lake"), show("img", "other")];
  await vi.waitFor(() => expect(lake.naturalWidth).toBe(3));
  await vi.waitFor(() => expect(missing).toEqual([other]));
});

test("nobody gets a copy that isn't meant for the element, the page or the account", async () => {
  await keep("drawing", new Blob(["<svg/>"], { type: "image/svg+xml" }));
  await keep("voice", new Blob(["voice"], { type: "audio/webm" }));
  await keep("lake", photo);
  const { resolve } = openResolver();
  expect(await resolve(show("img", "drawing"), "anna")).toBe(false);
  expect(await resolve(show("video", "voice"), "anna")).toBe(false);
  expect(await resolve(show("img", "lake"), "boris")).toBe(false);
  expect(await resolve(show("img", "missing"), "anna")).toBe(false);
  expect(await openResolver({ controlled: () => true }).resolve(show("img", "lake"), "anna")).toBe(false);
  expect(await openResolver({ native: () => false }).resolve(show("img", "lake"), "anna")).toBe(false);
  const moved = show("img", "lake");
  const resolving = resolve(moved, "anna");
  // The source changes while the run still waits for the store. The run compares addresses before
  // it writes, so it gives up and leaves the new source alone.
  moved.src = address("other");
  expect(await resolving).toBe(false);
  expect(moved.getAttribute("src")).toBe(address("other"));
  // The same blob was refused for a video above, so that refusal came from the element's kind and
  // not from a failed save.
  expect(await resolve(show("audio", "voice"), "anna")).toBe(true);
});
