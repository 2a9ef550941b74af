/*
 * Provokes real errors in the browser and checks which of them `orElse` reports as mistakes in the
 * code. Each row throws or rejects in its own way; the caller gets the substitute value in every
 * case, and the flag at the end of the row says whether `reportError` is called as well.
 */
import { afterEach, expect, test, vi } from "vitest";
import { orElse } from "./faults";

/**
 * Typed as an object, so that the compiler accepts uses that throw a `TypeError` at run time.
 */
const absent = undefined as unknown as { id: string };

/** The compiler would look for it. */
const part: string = "http://127.0.0.1:9/part.js";

afterEach(() => void vi.restoreAllMocks());

// The type of the error alone doesn't decide: a missing field and a lost connection both give a
// `TypeError`, and the message tells them apart. For a `DOMException` the name does: the wrong
// selector is a `SyntaxError` and reported, the broken Base64 an `InvalidCharacterError` and not.
test.each<[string, () => unknown, boolean]>([
  ["a field of nothing", () => absent.id, true],
  ["a function that isn't there", () => (absent as unknown as () => void)(), true],
  ["an element that isn't there", () => document.body.appendChild(absent as unknown as Node), true],
  ["half of a form's field", () => new FormData().append(...(["name"] as unknown as [string, string])), true],
  ["a text for a list", () => new Blob("text" as unknown as string[]), true],
  ["a number that isn't one", () => Object.assign(new Audio(), { currentTime: Number.NaN }), true],
  ["a wrong selector", () => document.querySelector("[data-id=1]"), true],
  ["a function in a record", () => structuredClone(() => undefined), true],
  ["a key that no database takes", () => IDBKeyRange.only({}), true],
  ["a parent inside its child", () => document.body.append(document.documentElement), true],
  ["no line", () => fetch("http://127.0.0.1:9/"), false],
  ["a part that doesn't load", () => import(/* @vite-ignore */ part), false],
  ["a broken address", () => new URL("//"), false],
  ["a request to a broken address", () => fetch("http://["), false],
  ["a broken text", () => new TextDecoder("utf-8", { fatal: true }).decode(new Uint8Array([255])), false],
  ["an unknown encoding", () => new TextDecoder("none"), false],
  ["a broken Base64", () => atob("?"), false],
  ["a broken part of an address", () => decodeURIComponent("%"), false],
  ["a broken answer", () => new Response("{").json(), false],
  ["a broken photo", () => createImageBitmap(new Blob(["photo"])), false],
  ["a broken sound", () => new OfflineAudioContext(1, 1, 8000).decodeAudioData(new ArrayBuffer(8)), false],
  ["an argument that the browser refuses", () => document.createElement("a b"), false],
  ["what the server refuses", () => Promise.reject(new Error("Нет доступа")), false],
])("%s is left to whoever caught it, and a fault of the code is reported", async (_, work, isReported) => {
  const report = vi.spyOn(window, "reportError").mockImplementation(() => undefined);
  // The async wrapper turns an error thrown at once into a rejection, so one `catch` serves both
  // kinds of work.
  expect(await (async () => work())().catch(orElse("instead"))).toBe("instead");
  expect(report).toHaveBeenCalledTimes(isReported ? 1 : 0);
});
