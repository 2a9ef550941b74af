/*
 * Checks that a revision goes on from another one only when its text really does, across windows
 * that open, write and close on one device. Each simulated window has its own store object and
 * writers, while the names in `held` stand for the locks that all windows compete for. A window
 * has to be prepared before it types under a writer of its own, and closing it frees that writer
 * for a later one.
 */
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { goesOnFrom } from "../model/draft-revision";
import { createDraftWriters } from "./draft-writers";
import { fillDevice, useDevice } from "./store-testing";

const openStore = useDevice();
let held: Set<string>;

beforeEach(() => {
  held = new Set();
});

/** A window, whose locks end with it. */
function openWindow() {
  const own = new Set<string>();
  const request = async (name: string, _: LockOptions, work: LockGrantedCallback<unknown>) => {
    // Plays a request with `ifAvailable`: a taken name is answered with null at once instead of
    // waiting.
    if (held.has(name)) return work(null);
    held.add(name);
    own.add(name);
    // The work of a window that got its writer never settles, so `close` frees the name; this
    // release serves work that fails or ends early.
    return Promise.resolve(work({ name, mode: "exclusive" })).finally(() => held.delete(name));
  };
  const writers = createDraftWriters({ store: openStore(), locks: { request: request as LockManager["request"] } });
  return {
    prepare: () => writers.prepare("anna"),
    type: (seen: string | null) => writers.next("anna", seen),
    close() {
      for (const name of own) held.delete(name);
    },
  };
}

async function openReady() {
  const window = openWindow();
  await window.prepare();
  return window;
}

test("a text that outlives many windows is still known to go on from what another device has", async () => {
  const desk = "desk_3_phone_1";
  let text = desk;
  const seen: string[] = [];
  for (let start = 0; start < 12; start += 1) {
    const [first, second] = [await openReady(), await openReady()];
    for (const { type } of [first, second, first]) {
      text = type(text);
      seen.push(text);
    }
    first.close();
    second.close();
  }
  expect(new Set(seen).size).toBe(seen.length);
  expect([desk, ...seen].filter((earlier) => !goesOnFrom(text, earlier))).toEqual([]);
});

test("two windows that write at the same time never count as one", async () => {
  // Leaves one known writer behind, so that the three windows compete for the same name.
  (await openReady()).close();
  const windows = await Promise.all([openReady(), openReady(), openReady()]);
  const texts = windows.map(({ type }) => type("desk_3"));
  for (const text of texts) expect(texts.filter((other) => goesOnFrom(text, other))).toEqual([text]);
});

test("a device without room remembers no window, and takes nobody's name for that", async () => {
  const first = await openReady();
  const text = first.type(null);
  first.close();
  const clearUp = fillDevice();
  onTestFinished(clearUp);
  const window = openWindow();
  await expect(window.prepare()).rejects.toThrow();
  const unnamed = window.type(text);
  expect([goesOnFrom(unnamed, text), held.size]).toEqual([true, 0]);
  clearUp();
  await window.prepare();
  const named = window.type(unnamed);
  // Four parts are two pairs of writer and number: the window took up the first one's writer,
  // whose new number replaces the old, beside the unnamed writer's pair.
  expect([goesOnFrom(named, unnamed), named.split("_").length]).toEqual([true, 4]);
});
