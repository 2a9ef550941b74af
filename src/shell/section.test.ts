/*
 * Checks when the code of a section is loaded, how often, and what happens if it comes late or not
 * at all. `setUp` builds one section whose load, draw, action and reload write to a shared log, so
 * most expectations are about the content of that log. Its `setOnline` decides whether the next
 * load fails, which lets a test lose the connection and get it back with the same sections.
 */
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { testApp } from "../app/app-testing";
import { createLifetime } from "../kit/lifetime";
import { createSections, type Section, SectionMissing, section } from "./section";

const button = document.createElement("button");

function setUp(more: Partial<Section> = {}) {
  const log: string[] = [];
  let isOnline = true;
  const app = testApp({});
  const line = section({
    routes: { notebook: { busyTitle: "Блокнот" } },
    actions: ["note"],
    async load() {
      log.push("load");
      // Stands for a failed import in the browser. The callers see a `SectionMissing` instead.
      if (!isOnline) throw new TypeError("Failed to fetch dynamically imported module");
      return {
        openSection: (given) => ({
          screens: { notebook: () => void log.push(given === app ? "draw" : "another app") },
          actions: { note: (value) => void log.push(`note ${value}`) },
        }),
      };
    },
  });
  const reload = () => void log.push("reload");
  const { screens, actions, openEarly } = createSections([{ ...line, ...more }], { getApp: () => app, reload });
  const setOnline = (now: boolean) => {
    isOnline = now;
  };
  return { app, log, setOnline, openEarly, screen: screens.notebook, press: async () => actions.note?.("n1", button) };
}

afterEach(() => {
  // Dialogs and links in the document would otherwise be found by the next test.
  for (const left of document.querySelectorAll("dialog, link")) left.remove();
});

test("a section is known at once and loaded once, at its first use", async () => {
  const { log, screen, press, openEarly } = setUp();
  expect(screen?.busyTitle).toBe("Блокнот");
  await openEarly();
  expect(log).toEqual([]);
  // The press and the draw start together and share one stored promise, so "load" is logged once.
  // The log is sorted because their order doesn't matter.
  await Promise.all([press(), screen?.draw(createLifetime())]);
  expect(log.sort()).toEqual(["draw", "load", "note n1"]);
});

test("whoever has gone on before the code came sees nothing of it", async () => {
  const { log, screen } = setUp();
  const life = createLifetime();
  const drawn = screen?.draw(life);
  // The load has already begun and isn't called off, but `draw` looks at the visit again once the
  // code is there.
  life.end();
  await drawn;
  expect(log).toEqual(["load"]);
});

test("a press opens nothing over another screen; a deed is done all the same", async () => {
  for (const [opensHere, log] of [
    [true, ["load"]],
    [undefined, ["load", "note n1"]],
  ] as const) {
    const late = setUp(opensHere && { opensHere });
    const pressed = late.press();
    // The press has noted the route before its first wait. Whatever route the test app starts
    // with, this picks a different one while the code is still on its way.
    late.app.state.route = late.app.state.route === "market" ? "chats" : "market";
    await pressed;
    expect(late.log).toEqual(log);
  }
});

test("a press whose section doesn't come offers a new page; the next press tries again", async () => {
  const { log, setOnline, press, screen } = setUp();
  setOnline(false);
  await expect(screen?.draw(createLifetime())).rejects.toThrow(SectionMissing);
  // The log is kept between the rounds: cancelling leaves the count of reloads at 0, and accepting
  // raises it to 1.
  for (const [answer, reloads] of [
    ["Отмена", 0],
    ["Обновить страницу", 1],
  ] as const) {
    const pressed = press();
    await userEvent.click(page.getByRole("button", { name: answer }));
    await pressed;
    expect(log.filter((one) => one === "reload")).toHaveLength(reloads);
  }
  // A failed load is removed from the store, so this press calls `load` again instead of getting
  // the old error.
  setOnline(true);
  await press();
  expect(log.at(-1)).toBe("note n1");
});

test("a press whose section is long on its way is seen to be heard", async () => {
  const notices: string[] = [];
  let arrive = () => {};
  const sent = new Promise<void>((done) => (arrive = done));
  const line = section({
    actions: ["note"],
    async load() {
      await sent;
      return { openSection: () => ({ actions: { note: () => void notices.push("opened") } }) };
    },
  });
  const app = testApp({ notice: (text) => void notices.push(text) });
  const pressed = createSections([line], { getApp: () => app }).actions.note?.("n1", button);
  // The notice comes after 400 ms, within the time that `waitFor` allows by default. The load is
  // held back until `arrive`, so "opened" can't come first.
  await vi.waitFor(() => expect(notices).toEqual(["Открываем…"]));
  arrive();
  await pressed;
  expect(notices).toEqual(["Открываем…", "opened"]);
});

test("without its style sheet a section doesn't open", async () => {
  const { screen } = setUp({ style: "no-such-sheet" });
  // The module itself loads, but it is awaited together with its style sheet, and one failure
  // rejects both.
  await expect(screen?.draw(createLifetime())).rejects.toThrow(SectionMissing);
});

test("a section with work of its own comes by itself, later when the network was away", async () => {
  const { log, setOnline, openEarly } = setUp({ early: true });
  setOnline(false);
  await openEarly();
  setOnline(true);
  // The first call failed without an error for the caller and kept nothing, so this one loads
  // again. The third finds the section opened, which makes two loads in all.
  await openEarly();
  await openEarly();
  expect(log).toEqual(["load", "load"]);
});

test("sections that come by themselves open in the order of the list, whichever file is the first to come", async () => {
  const order: string[] = [];
  const line = (name: string, delayMs: number, isThere = true) =>
    section({
      early: true,
      async load() {
        await new Promise((done) => setTimeout(done, delayMs));
        if (!isThere) throw new TypeError("Failed to fetch dynamically imported module");
        return { openSection: () => order.push(name) };
      },
    });
  // The file of "notifications" comes about 60 ms before that of "updates" but waits for its turn.
  // The missing section between them settles as a failure and doesn't hold up the rest.
  const list = [line("updates", 60), line("missing", 0, false), line("notifications", 0)];
  await createSections(list, { getApp: () => testApp({}) }).openEarly();
  expect(order).toEqual(["updates", "notifications"]);
});
