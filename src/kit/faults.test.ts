import { afterEach, expect, test, vi } from "vitest";
import { orElse } from "./faults";

const absent = undefined as unknown as { id: string };

/** The compiler would look for it. */
const part: string = "http://127.0.0.1:9/part.js";

afterEach(() => void vi.restoreAllMocks());

test.each<[string, () => unknown, boolean]>([
  ["a field of nothing", () => absent.id, true],
  ["a function that isn't there", () => (absent as unknown as () => void)(), true],
  ["no line", () => fetch("http://127.0.0.1:9/"), false],
  ["a part that doesn't load", () => import(/* @vite-ignore */ part), false],
  ["a broken address", () => new URL("//"), false],
  ["an argument that the browser refuses", () => document.createElement("a b"), false],
  ["what the server refuses", () => Promise.reject(new Error("Нет доступа")), false],
])("%s is left to whoever caught it, and a fault of the code is reported", async (_, work, isReported) => {
  const report = vi.spyOn(window, "reportError").mockImplementation(() => undefined);
  expect(await (async () => work())().catch(orElse("instead"))).toBe("instead");
  expect(report).toHaveBeenCalledTimes(isReported ? 1 : 0);
});
