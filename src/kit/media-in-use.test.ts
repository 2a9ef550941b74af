/*
 * Gives small parsed pages and a window object to `isMediaInUse`, and expects true for each sign
 * of a recording or a call, in the markup or from the window.
 */
import { expect, test } from "vitest";
import { isMediaInUse } from "./media-in-use";

/**
 * A parsed document has no window of its own, so the tests pass one; without a function in it, the
 * markup alone decides.
 */
const call = (quilbaCallInProgress?: () => boolean) => ({ quilbaCallInProgress }) as Window;
const broken = () => {
  throw new Error("the engine is gone");
};

test.each([
  ["nothing", '<dialog open></dialog><button id="recordVoice"></button>', call(() => false), false],
  ["a call on the screen", "<dialog open><video data-remote></video></dialog>", call(), true],
  ["a call put aside", "<button data-resume-call></button>", call(), true],
  ["a call that rings", "", call(() => true), true],
  ["a call that cannot be asked", "", call(broken), true],
  ["a voice message", '<button data-recording="1"></button>', call(), true],
  ["a recording by its button", '<button aria-label="Завершить запись"></button>', call(), true],
])("%s", (_, markup, events, expected) => {
  expect(isMediaInUse(new DOMParser().parseFromString(markup, "text/html"), events)).toBe(expected);
});
