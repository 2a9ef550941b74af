/*
 * Checks how a missing profile is asked for and what follows once there is one. The app is faked,
 * but address, document and window events are the real ones, so each test sets up the query or
 * dialog it needs.
 */
import { expect, test } from "vitest";
import type { OwnProfile } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { createProfileNeed } from "./profile-need";

// One address that can't be parsed, one of another origin and one with a scheme that would run
// code.
test.each(["http://[", "https://other.example/app", "javascript:alert(1)"])(
  "the way back %s leads nowhere, and the start goes on",
  async (way) => {
    const { pathname } = location;
    history.replaceState(null, "", `?${new URLSearchParams({ "after-profile": way })}`);
    const state = testState("anna", { me: { id: "anna", profile: {} as OwnProfile } });
    await createProfileNeed(testApp({ state })).greetNewAccount();
    expect([location.pathname, location.search]).toEqual([pathname, ""]);
  },
);

test("a profile that another window has filled in isn't asked for; two presses go on once", async () => {
  const done: string[] = [];
  const app = testApp({
    state: testState("anna"),
    api: async (path) => path === "me" && { id: "anna", profile: { name: "Анна" } },
    // Stands for opening the form: an open dialog with the profile form appears in the document.
    async press() {
      document.body.innerHTML = '<dialog id="modal" open><form id="profileForm"></form></dialog>';
    },
    notice: (text) => void done.push(text),
  });
  const { needProfile } = createProfileNeed(app);
  const wish = async () => void done.push("joined");
  // False means that the wish has to wait. The second press must not add a second run.
  expect([needProfile(wish), needProfile(wish)]).toEqual([false, false]);
  await expect.poll(() => done).toEqual(["joined"]);
  // With the profile known, the answer is true at once, and the dialog that had the form in it has
  // been closed.
  expect([needProfile(wish), document.querySelector("dialog")?.open]).toEqual([true, false]);
});

test("what was begun before the form could come stays open when there is a profile after all", async () => {
  const app = testApp({
    state: testState("anna"),
    api: async (path) => path === "me" && { id: "anna", profile: { name: "Анна" } },
    async press() {
      // No profileForm in this dialog: it holds something the user has begun, so it must not be
      // closed.
      document.body.innerHTML = '<dialog id="modal" open><textarea></textarea></dialog>';
    },
  });
  const { needProfile } = createProfileNeed(app);
  needProfile();
  // The listener is added in the same turn as the call, ahead of the answer from the api.
  await new Promise((ready) => window.addEventListener("quilba-profile-ready", ready, { once: true }));
  expect(document.querySelector("dialog")?.open).toBe(true);
});
