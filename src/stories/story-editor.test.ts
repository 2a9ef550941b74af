/*
 * Checks the choice of a film's part on two levels: `storyClip` alone with plain numbers, and the
 * whole editor driven through its sliders, fields and buttons. `open` starts the editor, waits
 * until it can be used, and returns its controls with the unsettled result, so a test acts first
 * and awaits the choice afterwards.
 */
import { afterEach, expect, test, vi } from "vitest";
import { mediaFile, recordVideo } from "../media/media-testing";
import { editStoryVideo, storyClip } from "./story-editor";

// `open` searches the whole document, so an editor left by a failed test would be found in place
// of the new one.
afterEach(() => {
  for (const dialog of document.querySelectorAll("dialog")) dialog.close();
});

const refusal = "Выберите фрагмент длительностью до 1 минуты 30 секунд";

// Null means a refusal. Several rows sit around the margin of 0.01: a length of 90.005 passes,
// 90.02 doesn't, and an end of 50.005 in a film of 50 is cut to 50.
test.each([
  [{ duration: 100 }, { start: 0, end: 90 }],
  [
    { duration: 200, start: 150 },
    { start: 150, end: 200 },
  ],
  [
    { duration: 100, start: 0, end: 90.005 },
    { start: 0, end: 90.005 },
  ],
  [
    { duration: 50, start: 0, end: 50.005 },
    { start: 0, end: 50 },
  ],
  [{ duration: 100, start: 0, end: 90.02 }, null],
  [{ duration: 100, start: 5, end: 5 }, null],
  [{ duration: 100, start: -1, end: 5 }, null],
  [{ duration: Infinity, start: 0, end: 5 }, null],
])("a part of a film: %j", (given, expected) => {
  if (expected) expect(storyClip(given)).toEqual({ ...expected, duration: given.duration });
  else expect(() => storyClip(given)).toThrow(refusal);
});

/** Opens the editor, and returns its controls. */
async function open(file: File, start?: number) {
  const result = editStoryVideo(file, start);
  // a failure that comes before the wait below must not count as unhandled
  result.catch(() => undefined);
  const find = <Found extends HTMLElement>(selector: string) =>
    document.querySelector(`.clip-editor ${selector}`) as Found;
  // The button is enabled only after the duration is known and the handlers are set, so it shows
  // that the sliders work.
  await vi.waitFor(() => expect(find<HTMLButtonElement>(".primary").disabled).toBe(false), { timeout: 10_000 });
  const [from, to] = document.querySelectorAll<HTMLInputElement>(".clip-editor [type=range]");
  // Setting a value from a script fires no event. The sliders listen for `input`, the length field
  // for `change`.
  const move = (field: HTMLInputElement | undefined, value: number, event = "input") => {
    if (field) field.value = String(value);
    field?.dispatchEvent(new Event(event));
  };
  return {
    result,
    find,
    says: () => find("[role=status]").textContent,
    moveStart: (value: number) => move(from, value),
    moveEnd: (value: number) => move(to, value),
    setLength: (value: number) => move(find<HTMLInputElement>("[type=number]"), value, "change"),
  };
}

test("somebody chooses a part of a long film, and goes on to the next one", async () => {
  const { result, find, says, moveStart, moveEnd, setLength } = await open(await mediaFile("long.mp4", "video/mp4"));
  const next = find<HTMLButtonElement>(".secondary");
  const length = find<HTMLInputElement>("[type=number]");
  expect([says(), length.value, next.disabled]).toEqual(["0:00 — 1:30 · 90,0 с из 5:10", "90.0", false]);
  // Keeping the start at 0 would make 100 seconds, so the start is pushed to 10.
  moveEnd(100);
  expect(says()).toBe("0:10 — 1:40 · 90,0 с из 5:10");
  moveEnd(60);
  moveStart(50);
  expect(says()).toBe("0:50 — 1:00 · 10,0 с из 5:10");
  // 120 is cut to 90, and 50 + 90 gives 140, or 2:20.
  setLength(120);
  expect(says()).toBe("0:50 — 2:20 · 90,0 с из 5:10");
  // The clicks give 140–230, then 230–310. The button is disabled by then, so the third one does
  // nothing.
  next.click();
  next.click();
  next.click();
  expect([says(), next.disabled]).toEqual(["3:50 — 5:10 · 80,0 с из 5:10", true]);
  find(".primary").click();
  expect(await result).toEqual({ start: 230, end: 310, duration: 310 });
  await expect.poll(() => document.querySelector(".clip-editor")).toBeNull();
});

test("a recording that doesn't say how long it is can be cut, too", async () => {
  // A start of 500 lies far behind the end, so it is pulled back to 0.1 second before it. Both
  // times round down to 0:01.
  const { find, says, result } = await open(await recordVideo(1500), 500);
  expect(says()).toMatch(/^0:01 — 0:01 · 0,1 с из 0:01$/);
  find("[data-close]").click();
  expect(await result).toBeNull();
});

test("a file that is no film, or too large, is refused in words", async () => {
  await expect(editStoryVideo(new File(["text"], "a.mp4", { type: "video/mp4" }))).rejects.toThrow(
    "Видео не открывается. Выберите MP4 или WebM.",
  );
  await expect.poll(() => document.querySelector("dialog")).toBeNull();
  const large = new File([], "a.mp4");
  // An empty file claims to be one byte over the limit. The size is checked before the dialog
  // opens, so its content doesn't matter.
  Object.defineProperty(large, "size", { value: 500 * 1024 * 1024 + 1 });
  await expect(editStoryVideo(large)).rejects.toThrow("Выберите видео до 500 МиБ");
});
