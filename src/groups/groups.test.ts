/*
 * Tests the section of communities through its screens and actions, on a page with a real main
 * element and dialog. The server is a table of answers by path, and a path without an entry fails
 * as if the network were gone. The route is a mock that draws the groups screen itself, so tests
 * can move between catalogue and forum and also check where the app was sent. State is shared by
 * the tests and partly reset before each of them.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { announce } from "../kit/announce";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { ApiError } from "../kit/request-json";
import { createModal } from "../shell/modal";
import { activateOfflineOwner } from "../store/offline-store";
import { openSection } from "./groups";

/**
 * An open chat of another person, to which the user doesn't belong. Tests override just the fields
 * that matter to them.
 */
const group = (id: string, more: object = {}) => ({
  id,
  title: `Сообщество ${id}`,
  topic: "Спорт",
  format: "Чат",
  access: "open",
  owner: "boris",
  author: "Борис",
  description: "По субботам",
  rules: "",
  city: "Казань",
  district: "",
  membership: null,
  ...more,
});

let life: Lifetime;
let main: HTMLElement;
let dialog: HTMLDialogElement;
/**
 * Keys are decoded paths with their query; a test may replace entries, or the whole table, while
 * the section is running.
 */
let answers: Record<string, (body?: Record<string, unknown>) => unknown>;
let section: ReturnType<typeof openSection>;
const route = vi.fn();
/**
 * Created once for all tests, so a test that changes a further field has to add it to the reset
 * below.
 */
const state = testState("anna", { route: "groups" });

beforeEach(async () => {
  localStorage.clear();
  // The fixed height makes main scroll, on which the test of the long catalogue depends.
  document.body.innerHTML = `<main style="height:600px;overflow:auto"></main><dialog><div></div></dialog>`;
  main = document.querySelector("main") as HTMLElement;
  dialog = document.querySelector("dialog") as HTMLDialogElement;
  life = createLifetime();
  answers = {};
  state.group = null;
  state.chats = [];
  state.me = { id: "anna", profile: {} as never };
  // Other routes are merely recorded. The section is assigned further down, which works because
  // this function reads it when it is called.
  route.mockReset().mockImplementation(async (name: string, { chat }: { chat?: string } = {}) => {
    if (name !== "groups") return;
    state.group = chat ?? null;
    await section.screens.groups(life);
  });
  const modal = createModal(dialog, dialog.firstElementChild as HTMLElement);
  // As the function is async, a missing answer becomes a rejected promise and not an error thrown
  // at the caller.
  const api = async (path: string, body?: unknown) => {
    const answer = answers[decodeURIComponent(path)];
    if (!answer) throw new Error(`nobody answers ${path}`);
    return answer(body as Record<string, unknown>);
  };
  section = openSection(testApp({ state, main, api, modal, route }));
});
afterEach(() => life.end());

/**
 * Replaces the answer for the catalogue as well, so a second call within a test shows other
 * communities.
 */
const draw = (groups: object[]) => {
  answers.groups = () => groups;
  return section.screens.groups(life);
};

test("each card says how one comes in, and to whom one can write", async () => {
  // Membership, access and expected words. A pending request to an open community still offers
  // joining, because openness is looked at before the pending state.
  const ways = [
    ["accepted", "closed", "Открыть"],
    ["pending", "closed", "Заявка на рассмотрении"],
    ["pending", "open", "Посмотреть и вступить"],
    [null, "open", "Посмотреть и вступить"],
    ["rejected", "closed", "Посмотреть и постучаться"],
  ];
  await draw(ways.map(([membership, access], index) => group(`g${index}`, { membership, access })));
  const words = [...main.querySelectorAll("[data-group]")].map((button) => button.textContent);
  expect(words).toEqual(ways.map(([, , word]) => word));
  await draw([group("own", { owner: "anna" }), group("other")]);
  // The user is anna, so her own community has no button to write to its creator; the other one
  // leads to boris.
  expect([...main.querySelectorAll<HTMLElement>("[data-peer]")].map(({ dataset }) => dataset.peer)).toEqual(["boris"]);
  // An id that the catalogue doesn't have is ignored without a panel.
  await section.actions.group("unknown");
  expect(dialog.open).toBe(false);
});

// A new member goes straight to the conversation; with any other answer the app returns to the
// catalogue. The comparison with the full list of calls also rules out a second route.
test.each([
  ["accepted", ["chats", { chat: "a" }]],
  ["pending", ["groups"]],
])("joining an open community that answers %s", async (membership, way) => {
  await draw([group("a")]);
  answers["groups/join"] = () => ({ ok: true, membership });
  await section.actions.group("a");
  dialog.querySelector<HTMLButtonElement>(".primary")?.click();
  await vi.waitFor(() => expect(route.mock.calls).toEqual([way]));
  expect(dialog.open).toBe(false);
});

test("who goes to the end of the catalogue reads on, and finds his place after a forum", async () => {
  // The catalogue comes in pages of 100, 100 and 50. A page is asked for by the last id before it,
  // hence g99 and g199.
  const all = Array.from({ length: 250 }, (_, index) =>
    group(`g${index}`, { format: "Форум", membership: "accepted" }),
  );
  answers["groups?after=g99"] = () => all.slice(100, 200);
  answers["groups?after=g199"] = () => all.slice(200);
  answers["discussions?group=g240"] = () => [];
  await draw(all.slice(0, 100));
  const button = (id: string) => main.querySelector<HTMLElement>(`[data-group="${id}"]`);
  await vi.waitFor(() => {
    // Scrolls anew on each try, because a page that has arrived moves the end further down.
    main.scrollTop = main.scrollHeight;
    expect(button("g249")).toBeTruthy();
  });
  const place = main.scrollTop;
  await section.actions.group("g240");
  expect(main.querySelector("h1")?.textContent).toBe("Сообщество g240");
  // The forum begins at its top although the same element was scrolled far down. The place has to
  // be restored on return, with the later pages still there.
  expect(main.scrollTop).toBe(0);
  await route("groups");
  expect(main.scrollTop).toBe(place);
  expect(button("g249")).toBeTruthy();
});

test("a topic is sent under one id until the server has answered for it", async () => {
  await draw([group("a", { format: "Форум", membership: "accepted" })]);
  // One topic, a reply and a reply to that reply. Just the first has no parent, so a single entry
  // is expected.
  const rows = [
    { id: "t", parent: "", title: "Тема", name: "Борис", created: 1, body: "Текст" },
    { id: "r", parent: "t", title: "", name: "Вера", created: 2, body: "Ответ" },
    { id: "rr", parent: "r", title: "", name: "Глеб", created: 3, body: "Ответ на ответ" },
  ];
  answers["discussions?group=a"] = () => rows;
  await section.actions.group("a");
  await vi.waitFor(() => expect(main.querySelectorAll(".entry")).toHaveLength(1));

  const form = main.querySelector("#discussionForm") as HTMLFormElement;
  // Without an implementation the mock returns undefined, which the form takes as success.
  // Failures are queued for one call at a time.
  const write = vi.fn();
  answers.discussions = write;
  // Fills in and submits the form, then returns the id that went out with the request.
  async function send(title: string): Promise<string> {
    for (const [name, value] of [
      ["title", title],
      ["body", "Текст"],
    ] as const)
      (form.elements.namedItem(name) as HTMLInputElement).value = value;
    // Counting from here makes the wait end with this request and not with an earlier one. The
    // enabled button then shows that the run is over.
    const before = write.mock.calls.length;
    form.requestSubmit();
    await vi.waitFor(() => expect(write.mock.calls.length).toBe(before + 1));
    await vi.waitFor(() => expect(form.querySelector("button")?.disabled).toBe(false));
    return write.mock.lastCall?.[0].id;
  }
  // A plain error leaves open whether the topic was stored, so the next attempt must keep the id,
  // even with a changed title.
  write.mockRejectedValueOnce(new Error("Нет подтверждения"));
  const first = await send("Томаты");
  expect(form.querySelector(".form-error")?.textContent).toBe("Нет подтверждения");
  // This refusal settles the first id: the server already has a topic under it. The attempt itself
  // still used that id, and the one after it gets a new id.
  write.mockRejectedValueOnce(new ApiError("Прежняя версия уже сохранена.", 409, "request-taken"));
  expect(await send("Огурцы")).toBe(first);
  const second = await send("Огурцы");
  expect(second).not.toBe(first);
  expect(form.querySelector("input")?.value).toBe("");
  // A success settles the id too, so the next topic gets its own.
  expect(await send("Перцы")).not.toBe(second);
});

test("a forum closes in time, though the network went as soon as its topics were there", async () => {
  const hour = 3_600_000;
  // Taken before the spy is set; calling Date.now inside the mock would call the mock again
  // without end.
  const { now } = Date;
  let passed = 0;
  // The clock keeps running and is merely shifted by passed, so timers and waits still see time go
  // by.
  vi.spyOn(Date, "now").mockImplementation(() => now() + passed);
  onTestFinished(() => void vi.restoreAllMocks());
  await activateOfflineOwner("anna", undefined, true);
  await draw([group("a", { format: "Форум", membership: "accepted" })]);
  answers["discussions?group=a"] = () => [{ id: "t", parent: "", title: "Тема", name: "Борис", created: 1, body: "" }];
  // The term ends one hour after the check. Moving the clock by the same hour reaches its end.
  answers["group-topics?group=a"] = () => ({ topics: [], access: { checkedAt: 0, expiresAt: hour } });
  await section.actions.group("a");
  await vi.waitFor(() => expect(main.querySelector("[data-topic]")).toBeTruthy());
  // From here on every request fails, so the forum has to close by the clock of the device,
  // without word from the server.
  answers = {};
  passed = hour;
  await expect.poll(() => main.querySelector(".empty")?.textContent).toContain("Срок доступа закончился");
  expect(main.querySelector("[data-topic]")).toBeNull();
});

/**
 * The unread count of 2 is the digit at the end of the expected text of the conversation button.
 */
const forumRow = {
  id: "f",
  scope: "group",
  name: "Сад",
  format: "Форум",
  owner: "boris",
  unread: 2,
  updated: 1,
} as const;

// In the first case the catalogue can't be read at all; in the second it still calls the member
// pending, and the chat list has to outweigh it.
test.each([
  ["no copy of the catalogue", undefined],
  ["a copy that is older than the membership", () => [group("f", { format: "Форум", membership: "pending" })]],
])("a forum opens from the chat list without a network, with %s, and is whole with the line back", async (_, copy) => {
  state.chats = [forumRow];
  if (copy) answers.groups = copy;
  await route("groups", { chat: "f" });
  // The title of the catalogue wins over the name from the chat list, even when its membership is
  // out of date.
  expect(main.querySelector("h1")?.textContent).toBe(copy ? "Сообщество f" : "Сад");
  await vi.waitFor(() => expect(main.querySelector("[data-conversation]")?.textContent).toBe("Переписка участников2"));
  // The topics have no answer yet, so their part shows an alert while the rest of the page stands.
  await vi.waitFor(() => expect(main.querySelector(".forum-topics [role=alert]")).toBeTruthy());

  answers["discussions?group=f"] = () => [{ id: "t", parent: "", title: "Тема", name: "Борис", created: 1, body: "" }];
  answers.groups = () => [group("f", { format: "Форум", membership: "accepted" })];
  // The answers are in place before the event, because it sets off the reading.
  window.dispatchEvent(new Event("quilba-online"));
  await vi.waitFor(() => expect(main.querySelector("[data-topic] h3")?.textContent).toBe("Тема"));
  expect(main.querySelector(".forum-topics [role=alert]")).toBeNull();
  // Without a copy the page began with an empty description, so this text shows that the catalogue
  // was read afterwards.
  await vi.waitFor(() => expect(main.querySelector(".forum-about")?.textContent).toContain("По субботам"));
});

test("whoever is let into a community finds it open in the catalogue that he is looking at", async () => {
  await draw([group("f", { access: "closed", membership: "pending" }), group("b")]);
  const words = () => [...main.querySelectorAll("[data-group]")].map(({ textContent }) => textContent);
  expect(words()).toEqual(["Заявка на рассмотрении", "Посмотреть и вступить"]);
  state.chats = [{ ...forumRow }];
  // The redraw depends on the list having grown, here from 0 rows to 1. The words change with no
  // new request for the catalogue.
  announce(window, "quilba-inbox-changed", { before: [], after: state.chats });
  expect(words()).toEqual(["Открыть", "Посмотреть и вступить"]);
  // This community has the format of a chat, so it opens as a conversation and not as a forum
  // page.
  await section.actions.group("f");
  expect(route).toHaveBeenCalledWith("chats", { chat: "f" });
});

test("a member without a profile isn't a question mark", async () => {
  state.chats = [{ id: "g", name: "Двор", owner: "boris" } as never];
  // The name of the member is empty, so the letter in the avatar has to come from a substitute.
  answers["group-info?scope=group&target=g"] = () => ({
    group: { owner: "boris", format: "Чат", description: "", rules: "" },
    members: [{ id: "vera", name: "", role: "Участник" }],
  });
  await section.actions.groupInfo("g");
  await expect.poll(() => dialog.querySelector(".avatar")?.textContent).toBe("У");
});
