/*
 * Drives `followAdultAge` with a replaceable answer and window events, and compares the whole list
 * of results it has reported. A surplus report would therefore fail a test just as a wrong one
 * does.
 */
import { expect, test } from "vitest";
import { createLifetime } from "../kit/lifetime";
import { ApiError } from "../kit/request-json";
import { followAdultAge } from "./adult-age";

function follow(answer: () => unknown) {
  const life = createLifetime();
  const shown: boolean[] = [];
  followAdultAge({ api: async () => answer(), getOwner: () => "anna" }, life, (isAdult) => shown.push(isAdult));
  return { life, shown };
}

/**
 * Stands for a read that fails, which must be reported as not adult rather than leave `show`
 * uncalled.
 */
const refuse = () => {
  throw new ApiError("Ошибка сервера", 500);
};

test.each([
  ["18", () => ({ age: 18 }), true],
  ["17", () => ({ age: 17 }), false],
  ["unknown", () => ({ age: null }), false],
  ["missing", () => ({}), false],
  ["not a number", () => ({ age: "30" }), false],
  ["not to be had", refuse, false],
])("an age that is %s", async (_, answer, isAdult) => {
  const { life, shown } = follow(answer);
  await expect.poll(() => shown).toEqual([isAdult]);
  life.end();
});

test("a failed read is repeated when the network is back, a changed birth date counts at once", async () => {
  let answer: () => unknown = refuse;
  // The wrapper looks up `answer` at each call, so the assignments below change what the next read
  // gets.
  const { life, shown } = follow(() => answer());
  await expect.poll(() => shown).toEqual([false]);
  answer = () => ({ age: 30 });
  // The failed read left the age unanswered, so this event asks again and adds the `true`.
  window.dispatchEvent(new Event("quilba-online"));
  await expect.poll(() => shown).toEqual([false, true]);
  answer = () => ({ age: 12 });
  // a known age isn't asked for again when the network returns
  window.dispatchEvent(new Event("quilba-online"));
  window.dispatchEvent(new CustomEvent("quilba-own-profile-updated", { detail: { owner: "anna", kind: "birth" } }));
  await expect.poll(() => shown).toEqual([false, true, false]);
  // Takes the listeners off the window, which the tests share.
  life.end();
});
