/*
 * Drives the dating section through a browser page, with the app's router and the device's store
 * behind it and a small server in memory. A test changes the fields of `server` to play another
 * device, a slow line or a lost answer, and uses `other()` to write to the same store as a second
 * window would. What counts is what the page shows, what the server holds and what the store gives
 * back. A new owner and a new server for each test keep the drafts of one from reaching the next.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { testApp, testState } from "../app/app-testing";
import { isRecord } from "../kit/records";
import { ApiError } from "../kit/request-json";
import type { DatingFields } from "../model/dating-fields";
import { createRouter } from "../shell/router";
import { createOfflineStore } from "../store/offline-store";
import { fillDevice } from "../store/store-testing";
import { openSection } from "./dating";
import { readDatingFields } from "./dating-draft-records";
import { createDatingDurableDrafts } from "./dating-durable-drafts";

const empty: DatingFields = { name: "", about: "", country: "", city: "" };

/** The profile of one account, as any of its devices finds it. */
function openServer() {
  // An empty `pin` means that there is none. `isChosen` is false from the creation of a profile
  // until its owner decides for or against a PIN.
  const server = {
    age: 30,
    isDown: false,
    delayMs: 0,
    calls: [] as string[],
    enabled: true,
    isChosen: true,
    pin: "",
    text: { ...empty },
    profile: "first",
    /** Runs between a request and its answer. */
    meanwhile: async (_action: string): Promise<unknown> => undefined,
  };

  // The order of the cases is the order of the checks. `status` and `enable` work without a
  // profile, and the rest gets a 404; `setup` and `without-pin` come before the PIN is compared,
  // and whatever follows needs the right one. With the PIN 2714, a `save` with 1111 ends in a 403
  // and leaves the text as it was.
  function act(action: string, body: Record<string, unknown>): object {
    const { enabled, pin } = server;
    // Before the choice the answer is `has_pin: false` with `pin_required: true`, which leads the
    // section to the choice of protection and not to the unlock form.
    if (action === "status")
      return { enabled, has_pin: pin !== "", pin_required: pin !== "" || !server.isChosen, profile: server.profile };
    if (action === "enable") Object.assign(server, { enabled: true, isChosen: false });
    else if (!server.enabled) throw new ApiError("Анкеты знакомств больше нет. Откройте раздел заново.", 404);
    else if (action === "setup") Object.assign(server, { pin: body.pin, isChosen: true });
    else if (action === "without-pin") server.isChosen = true;
    else if (pin && body.pin !== pin) throw new ApiError("Неверный PIN.", 403);
    else if (action === "open") return server.text;
    else if (action === "save") server.text = readDatingFields(body);
    else if (action === "disable-pin") server.pin = "";
    else if (action === "delete") Object.assign(server, { enabled: false, pin: "", text: { ...empty } });
    return { ok: true };
  }

  async function api(path: string, body?: unknown): Promise<unknown> {
    if (path === "account-details") return { age: server.age };
    if (!isRecord(body) || typeof body.action !== "string") return {};
    // Noted before anything can fail, so `calls` also holds requests that got no answer.
    server.calls.push(body.action);
    if (server.delayMs > 0) await new Promise((done) => setTimeout(done, server.delayMs));
    // Read after the delay and before `act`: a server that is down changes nothing, and it may go
    // down while a request is waiting.
    if (server.isDown) throw new ApiError("Подтверждение отправки не получено. Текст остаётся в черновике.", 503);
    const answer = act(body.action, body);
    // The change is already made and the answer already fixed when this runs. A throw from here is
    // therefore a lost answer to a request that worked, and a change made here is news that the
    // answer doesn't contain yet.
    await server.meanwhile(body.action);
    return answer;
  }
  // The same object comes back, not a copy, so that a test which sets `server.pin` changes what
  // `act` reads.
  return Object.assign(server, { api });
}

let server: ReturnType<typeof openServer>;
let owner = "";
let notices: string[];
let isHidden = false;
/**
 * Does nothing until a page is opened, so the clean-up also works for a test that fails before
 * that.
 */
let leaveAll: () => Promise<void> = async () => undefined;

/** Another window of the same account. */
const other = () => createDatingDurableDrafts({ store: createOfflineStore() });

/** The app with its router: chats, and the dating section. */
function openPage() {
  const main = document.createElement("main");
  document.body.replaceChildren(main);
  const state = testState(owner);
  const app = testApp({ state, api: server.api, main, notice: (text) => void notices.push(text) });
  const { screens } = openSection(app);
  const router = createRouter({
    state,
    main,
    bar: document.createElement("nav"),
    getOwner: app.getOwner,
    departures: app.departures,
    screens: { chats: { draw: () => main.replaceChildren("Чаты") }, dating: { draw: screens.dating } },
    fallback: "chats",
    saveScreen: () => undefined,
    notice: app.notice,
  });
  // The router needs the departures and the owner from the app, so the app can get its `route`
  // only afterwards.
  app.route = router.route;
  // The account is taken out of the state before the route changes, as at a sign-out. A test may
  // therefore end inside the section.
  leaveAll = async () => {
    state.me = null;
    await router.route("chats");
  };
  return { ...router, state };
}

/**
 * Exact, because "PIN из четырёх цифр" is also a part of "Введите PIN из четырёх цифр".
 */
const field = (name: string) => page.getByLabelText(name, { exact: true });
const about = page.getByRole("textbox", { name: "О себе" });
/**
 * Part of a name is enough here, so a button of a dialog that shares its words with one of the
 * page has to be looked up inside the dialog.
 */
const button = (name: string) => page.getByRole("button", { name });
/**
 * Returns after the click, not after the opening: the tests wait for what appears next.
 */
const unlock = async (pin: string) => {
  await field("Введите PIN из четырёх цифр").fill(pin);
  await button("Открыть").click();
};

/** The section, with the profile behind its PIN open. */
async function openDating(pin = "") {
  const opened = openPage();
  // Set before the route, as the first `status` already tells whether there is a PIN.
  server.pin = pin;
  await opened.route("dating");
  if (pin) await unlock(pin);
  return opened;
}

const statusLine = () => document.querySelector("#datingLocalStatus")?.textContent;
/**
 * Reads as a second window does, so it sees only what has really reached the store. A draft
 * without protection is read with null.
 */
const stored = async (pin: string | null = null) => (await other().read(owner, pin)).value?.name;

function hidePage(hidden: boolean): void {
  // The flag goes first, because listeners read `document.hidden` during the event, and the event
  // itself doesn't change it.
  isHidden = hidden;
  document.dispatchEvent(new Event("visibilitychange"));
}

const device = createOfflineStore();
beforeEach(async () => {
  vi.spyOn(document, "hidden", "get").mockImplementation(() => isHidden);
  // The store outlives a test, and the random part of the name keeps older drafts out of sight.
  owner = `anna-${crypto.randomUUID()}`;
  await device.activateOfflineOwner(owner, undefined, true);
  server = openServer();
  notices = [];
});
afterEach(async () => {
  // The section is left while the mocks still stand; `restoreAllMocks` then gives back the real
  // `document.hidden`.
  await leaveAll();
  isHidden = false;
  vi.restoreAllMocks();
});

test("who isn't known to be 18 finds no profile by the address either", async () => {
  server.age = 17;
  await openDating();
  await expect.element(page.getByText("Раздел доступен с 18 лет")).toBeVisible();
  server.age = 18;
  // The section has to hear of the new age by itself: no route is called after the event.
  window.dispatchEvent(new CustomEvent("quilba-own-profile-updated", { detail: { owner, kind: "birth" } }));
  await expect.element(about).toBeVisible();
});

test("a new profile is closed by a PIN, which is asked for as soon as the page was hidden or left", async () => {
  server.enabled = false;
  const { route } = await openDating();
  await page.getByLabelText("Хочу создать отдельную пустую анкету знакомств").click();
  await button("Создать черновик").click();
  await expect.element(page.getByText("Защита раздела")).toBeVisible();
  // there is no PIN yet that could be asked for
  hidePage(true);
  // Hiding the page here must leave the choice on the screen, since the fields are filled right
  // afterwards.
  hidePage(false);
  await field("PIN из четырёх цифр").fill("2714");
  // One digit differs, so the form has to stop before any request; the PIN is set only by the
  // second press.
  await field("Повторите PIN").fill("2715");
  // Both forms of this screen have this checkbox, and the first belongs to the one with the PIN.
  await page.getByLabelText("Мне исполнилось 18 лет").first().click();
  await button("Использовать с PIN").click();
  await expect.element(page.getByText("Коды не совпадают")).toBeVisible();
  await field("Повторите PIN").fill("2714");
  await button("Использовать с PIN").click();

  await about.fill("Люблю горы");
  await button("Отключить PIN").click();
  hidePage(true);
  // There is no wait between hiding and this check: the text has to leave the document during the
  // event itself. The question about the PIN is still open at this moment.
  expect(document.body.innerHTML).not.toContain("горы");
  hidePage(false);
  // the question closes with the screen that it was about
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  await unlock("0000");
  await expect.element(page.getByText("Неверный PIN.")).toBeVisible();
  await unlock("2714");
  await expect.element(about).toHaveValue("Люблю горы");
  // the server gets the text only when somebody presses the button
  expect(server.text.about).toBe("");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => notices).toEqual(["Черновик сохранён. Он не опубликован."]);
  expect(server.text.about).toBe("Люблю горы");

  await route("chats");
  await route("dating");
  await expect.element(button("Открыть")).toBeVisible();
  expect(document.body.innerHTML).not.toContain("горы");
});

test("a page that is hidden during the check shows nothing when it comes back", async () => {
  // Long enough for the page to be hidden and shown again while `status` is still on its way.
  server.delayMs = 200;
  const { route } = openPage();
  const opening = route("dating");
  await expect.element(page.getByText("Проверяем доступ…")).toBeVisible();
  hidePage(true);
  hidePage(false);
  await opening;
  // No PIN is set here, and yet the section stays closed: the page was hidden before the answer
  // could tell whether there is one.
  await expect.element(page.getByText("Знакомства заблокированы")).toBeVisible();
  await expect.element(button("Ввести PIN")).toBeVisible();
});

test("without the server the draft goes on behind its PIN, and a press finds the server again, however slow", async () => {
  const { route } = await openDating("2714");
  await field("Отдельное имя / псевдоним").fill("Лиса");
  await route("chats");

  // The server would answer, but too late for the check of the access, so the section opens in the
  // offline mode. Nothing of "Лиса" has been sent until now.
  server.delayMs = 1700;
  await route("dating");
  await unlock("2714");
  // the check of the PIN may take longer than that of the access
  await expect.element(field("Отдельное имя / псевдоним")).toHaveValue("Лиса");
  await expect.element(page.getByText("Работа без интернета. Изменения сохраняются на устройстве.")).toBeVisible();
  await field("Отдельное имя / псевдоним").fill("Лисица");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => notices.at(-1)).toContain("Отправка на сервер доступна после подключения");

  server.isDown = true;
  // A failed press must leave the offline screen and its text in place.
  await button("Проверить соединение").click();
  await expect.poll(() => notices.at(-1)).toBe("Не удалось связаться с сервером. Проверьте интернет и повторите.");
  await expect.element(field("Отдельное имя / псевдоним")).toHaveValue("Лисица");
  server.isDown = false;
  // The delay is still 1700 ms: a press waits longer for the server than the opening did.
  await button("Проверить соединение").click();
  await expect.element(button("Открыть")).toBeVisible();
  server.delayMs = 0;
  await unlock("2714");
  await expect.element(field("Отдельное имя / псевдоним")).toHaveValue("Лисица");
  // The server still has an empty name, as both names were only kept on the device. The difference
  // is told, and the text of the device stays.
  await expect.poll(statusLine).toContain("Серверная версия отличается");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => server.text.name).toBe("Лисица");
});

test("what another device has saved replaces a text that was sent, and never one that wasn't", async () => {
  const name = field("Отдельное имя / псевдоним");
  const { route } = await openDating();
  await name.fill("Лиса");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => notices.length).toBe(1);
  await route("chats");
  server.text = { ...empty, name: "Волк" };
  await route("dating");
  // "Лиса" had reached the server, so the newer text from there may take its place, on the screen
  // and on the device.
  await expect.element(name).toHaveValue("Волк");
  await expect.poll(() => stored()).toBe("Волк");

  // Left without being sent, so this time the text of the server has to wait. The server keeps
  // "Барсук" as well, because opening the section sends nothing.
  await name.fill("Лось");
  await route("chats");
  server.text = { ...empty, name: "Барсук" };
  await route("dating");
  await expect.element(name).toHaveValue("Лось");
  expect(server.text.name).toBe("Барсук");
});

test.each(["", "2714"])("two devices change the profile, each another text (PIN %o): both stay", async (pin) => {
  const name = field("Отдельное имя / псевдоним");
  const { route } = await openDating(pin);
  await name.fill("Лиса");
  // The name was changed here and the text about oneself elsewhere, both starting from empty
  // fields. A save has to join the two instead of sending its own empty `about`.
  server.text = { ...empty, about: "Люблю горы" };
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => server.text).toEqual({ ...empty, name: "Лиса", about: "Люблю горы" });
  await expect.element(about).toHaveValue("Люблю горы");

  // the same when the text has waited on the device
  await name.fill("Лось");
  await route("chats");
  // Here only the name differs from what both sides last had in common; `about` and `city` are
  // news from the server and are taken over.
  server.text = { ...server.text, about: "Люблю море", city: "Казань" };
  await route("dating");
  if (pin) await unlock(pin);
  await expect.element(name).toHaveValue("Лось");
  await expect.element(about).toHaveValue("Люблю море");
  await route("chats");
  // "Люблю море" came from the server and wasn't typed here, so it must not count as a change of
  // this device: the next text from there replaces it again.
  server.text = { ...server.text, about: "Люблю лес" };
  await route("dating");
  if (pin) await unlock(pin);
  await expect.element(about).toHaveValue("Люблю лес");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => server.text).toEqual({ ...empty, name: "Лось", about: "Люблю лес", city: "Казань" });
});

test.each(["", "2714"])("a text that was withdrawn after a lost answer doesn't come back (PIN %o)", async (pin) => {
  const { route } = await openDating(pin);
  server.meanwhile = async (action) => {
    if (action !== "save") return;
    // The text has been saved when this runs. The server drops the space at its end, so what it
    // holds isn't letter for letter what was sent, and a city comes from elsewhere at the same
    // time.
    server.text = { ...server.text, about: server.text.about.trim(), city: "Казань" };
    throw new TypeError("Failed to fetch");
  };
  await about.fill("Люблю горы ");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => server.text.about).toBe("Люблю горы");
  server.meanwhile = async () => undefined;
  // The device never learned that its text had arrived. The text on the server must still be
  // recognised as its own earlier one, or it would look like news from another device and fill the
  // emptied field again.
  await about.fill("");
  await route("chats");
  await route("dating");
  if (pin) await unlock(pin);
  await expect.element(about).toHaveValue("");
  await button("Сохранить закрытый черновик").click();
  // The withdrawn text is gone, while the city, which this device never touched, stays.
  await expect.poll(() => server.text).toEqual({ ...empty, city: "Казань" });
});

test.each(["open", "save"])("what is typed during a save (at its %o) is on the device", async (step) => {
  const name = field("Отдельное имя / псевдоним");
  await openDating();
  await name.fill("Лиса");
  // Set only after the section is open, so it meets the requests of the save. A save sends `open`
  // before `save`, and the typing falls into the one or the other.
  server.meanwhile = async (action) => {
    if (action !== step) return;
    await name.fill("Лисица");
    // Holds the answer back until the store has the new name, so the end of the save meets a
    // device that is already ahead.
    await expect.poll(() => stored()).toBe("Лисица");
  };
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => notices).toEqual(["Черновик сохранён. Он не опубликован."]);
  // The server gets the name as it was at the press. The end of the save must not put that older
  // name over the newer one on the device.
  expect([server.text.name, await stored()]).toEqual(["Лиса", "Лисица"]);
});

/** What is sent from the profile, and how whoever has left the section learns that it has failed. */
const deeds = {
  save: ["Сохранить закрытый черновик", "Нет подтверждения, что черновик знакомств сохранён на сервере."],
  "disable-pin": ["Отключить PIN", "Нет подтверждения, что PIN знакомств отключён."],
  delete: ["Удалить анкету знакомств", "Нет подтверждения, что анкета знакомств удалена."],
} as const;

async function press(action: keyof typeof deeds): Promise<void> {
  await button(deeds[action][0]).click();
  // The save goes out at once; the other two ask first, and the pattern finds the button that
  // agrees in either dialog.
  if (action !== "save")
    await page
      .getByRole("dialog")
      .getByRole("button", { name: /^(Отключить|Удалить)/ })
      .click();
}

test.each(["save", "disable-pin"] as const)("the section is left before %s goes out: it does", async (action) => {
  const { route } = await openDating("2714");
  await about.fill("Люблю горы");
  // `open` is the request before the one that matters, so the section is already left when that
  // one is due.
  server.meanwhile = async (step) => step === "open" && route("chats");
  await press(action);
  await expect.poll(() => server.calls).toContain(action);
  // The text arrives in both cases, because the PIN is switched off only after the current text
  // has been saved.
  expect([server.text.about, server.pin]).toEqual(["Люблю горы", action === "save" ? "2714" : ""]);
});

test.each(Object.keys(deeds) as (keyof typeof deeds)[])(
  "the section is left and %s fails: that is told",
  async (action) => {
    const { route, state } = await openDating("2714");
    await about.fill("Люблю горы");
    // The section is left while the request runs, and only then does the request fail, so no
    // screen is left that could show the error.
    server.meanwhile = async (step) => {
      if (step !== action) return;
      await route("chats");
      throw new ApiError("Нет связи", 503);
    };
    await press(action);
    await expect.poll(() => notices.at(-1)).toContain(deeds[action][1]);
    // The failure is told where the person is now and doesn't bring the section back.
    expect(state.route).toBe("chats");
  },
);

test("the section is left before its PIN is set, and that fails: the failure names the section", async () => {
  // An existing profile without a decision opens with the choice of protection.
  server.isChosen = false;
  const { route } = await openDating();
  server.meanwhile = async (step) => {
    if (step !== "setup") return;
    await route("chats");
    throw new ApiError("Нет связи", 503);
  };
  for (const name of ["PIN из четырёх цифр", "Повторите PIN"]) await field(name).fill("2714");
  await page.getByLabelText("Мне исполнилось 18 лет").first().click();
  await button("Использовать с PIN").click();
  // The whole list is compared: one notice and no second one. It names the section, since by then
  // the chats are on the screen.
  await expect.poll(() => notices).toEqual([expect.stringMatching(/^«Знакомства · 18\+»: Не удалось связаться/)]);
});

test("a stranger's wrong PINs on the device take nothing from the owner", async () => {
  const { route } = await openDating("2714");
  await about.fill("Люблю горы");
  await route("chats");
  // Six tries are one more than the five that the unlock form allows. They go straight to the
  // store, past the server.
  for (let count = 0; count < 6; count += 1)
    await other()
      .read(owner, "0000")
      .catch(() => undefined);
  await route("dating");
  await unlock("2714");
  await expect.element(about).toHaveValue("Люблю горы");
  // The draft must not have been set aside either: the right PIN opens the same one as before.
  expect((await other().inspect(owner)).retained).toEqual([]);
});

test("after another window has written, nobody leaves with an unsaved text; a press keeps it, and lets him go", async () => {
  const name = field("Отдельное имя / псевдоним");
  const { route, state } = await openDating();
  await name.fill("Лиса");
  await expect.poll(() => stored()).toBe("Лиса");
  // A write has to name the state that it follows. With the token just read, the second window may
  // write, and the token that this window holds becomes outdated.
  const { token, epoch } = await other().inspect(owner);
  await other().save(owner, { ...empty, name: "Волк" }, null, token, epoch);

  // this window goes on with that text when somebody comes back to it
  window.dispatchEvent(new Event("focus"));
  await expect.element(name).toHaveValue("Волк");
  const newer = await other().inspect(owner);
  // The write of "Волк" has changed the token, so it is read again; the epoch of before still
  // holds. No `focus` follows, so this window doesn't know of "Лось".
  await other().save(owner, { ...empty, name: "Лось" }, null, newer.token, epoch);

  // With the server down, the device is the only place where the text can be kept.
  server.isDown = true;
  await name.fill("Лисица");
  await expect.poll(statusLine).toBe("Не удалось сохранить на устройстве: Черновик изменён в другом окне");
  // The typed text was refused and has not replaced that of the other window.
  expect(await stored()).toBe("Лось");
  await route("chats");
  expect(state.route).toBe("dating");
  expect(notices.at(-1)).toMatch(/^Локальная копия недоступна\..* Не закрывайте форму\.$/);
  // The press decides in favour of the text on the screen: it goes over "Лось" on the device
  // although the server can't be reached, and after that the section may be left.
  await button("Сохранить закрытый черновик").click();
  await expect.element(page.getByText("Подтверждение отправки не получено.")).toBeVisible();
  expect(await stored()).toBe("Лисица");
  await route("chats");
  expect(state.route).toBe("chats");
});

test("a lock doesn't let a text that stands in nobody's way write over that of another window", async () => {
  const { route, state } = await openDating("2714");
  await about.fill("Люблю горы");
  await expect.poll(async () => (await other().read(owner, "2714")).value?.about).toBe("Люблю горы");
  const { token, epoch } = await other().inspect(owner);
  // Written under the same PIN, so only the outdated token stands between the text of this window
  // and the store.
  await other().save(owner, { ...empty, about: "Люблю море" }, "2714", token, epoch);
  await about.fill("Люблю лес");
  await expect.poll(statusLine).toContain("Черновик изменён в другом окне");
  // The lock tries to keep "Люблю лес" on the device, and this must be refused like the typing
  // before it.
  await button("Заблокировать раздел").click();
  // neither the device nor the server has this text
  const leaving = route("chats");
  await page.getByRole("dialog").getByRole("button", { name: "Вернуться" }).click();
  // The route settles only after the dialog is answered, so it is awaited after the click.
  await leaving;
  expect(state.route).toBe("dating");
  await unlock("2714");
  // This text comes from the memory of the window, for the store has "Люблю море". Unlocking
  // settles nothing: the conflict is still told, and neither text has replaced the other.
  await expect.element(about).toHaveValue("Люблю лес");
  await expect.poll(statusLine).toContain("Черновик изменён в другом окне");
  expect((await other().read(owner, "2714")).value?.about).toBe("Люблю море");
});

test("a PIN that was changed on another device also opens on a slow line; the old text stays aside", async () => {
  const { route } = await openDating("2714");
  await about.fill("Люблю горы");
  await route("chats");
  // The device still has its draft closed with 2714, and the slow line leads to the offline mode,
  // where only that draft can be opened. The right new PIN fails there.
  Object.assign(server, { pin: "1111", delayMs: 1600 });
  await route("dating");
  await unlock("1111");
  await expect.element(page.getByText("Не удалось открыть локальный черновик с этим PIN")).toBeVisible();
  await button("Проверить соединение").click();
  // The unlock form has the button "Открыть" before and after, so the vanished reconnect button is
  // the sign that the section is online again.
  await expect.element(button("Проверить соединение")).not.toBeInTheDocument();
  server.delayMs = 0;
  await expect.element(button("Открыть")).toBeVisible();
  await unlock("1111");
  // "Люблю горы" was never sent, so the server has nothing to show. The draft that 1111 can't open
  // is kept among the retained ones.
  await expect.element(about).toHaveValue("");
  expect((await other().inspect(owner)).retained).toHaveLength(1);
});

test("a PIN that was set or changed elsewhere closes this window, too, and the text comes along", async () => {
  const name = field("Отдельное имя / псевдоним");
  await openDating();
  await name.fill("Лиса");
  await expect.poll(() => stored()).toBe("Лиса");
  server.pin = "2714";
  // The store and the server change together, as if the other window had set the PIN. This window
  // learns of it by the `focus` below.
  await other().changeProtection(owner, null, "2714", async () => ({ ok: true }));
  window.dispatchEvent(new Event("focus"));
  await unlock("2714");
  await expect.element(name).toHaveValue("Лиса");

  // This time only the server changes: the draft of the device stays closed with 2714, and the
  // save is the first to meet the new PIN.
  server.pin = "1111";
  await name.fill("Лисица");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => notices.at(-1)).toBe("«Знакомства · 18+»: Неверный PIN.");
  await unlock("1111");
  // The text was refused by the server and kept under the older PIN, and must still be there
  // behind the new one.
  await expect.element(name).toHaveValue("Лисица");

  server.enabled = false;
  const { token, epoch } = await other().inspect(owner);
  // The other window has deleted the profile and its draft, so going on here must not bring either
  // back.
  await other().clear(owner, token, epoch);
  window.dispatchEvent(new Event("focus"));
  await expect.element(button("Создать черновик")).toBeVisible();
});

test("a device that keeps nothing is told of, and the text still reaches the server", async () => {
  const name = field("Отдельное имя / псевдоним");
  const { route, state } = await openDating();
  await name.fill("Лиса");
  await expect.poll(() => stored()).toBe("Лиса");
  await route("chats");
  // The section opens in the offline mode, so a save at first has nowhere to go but the device.
  server.isDown = true;
  await route("dating");

  // From here to `clearUp` the store refuses to write; the draft "Лиса" from before stays in it.
  const clearUp = fillDevice();
  await name.fill("Лисица");
  await expect.poll(statusLine).toContain("Не удалось сохранить на устройстве: На устройстве закончилось место");
  await button("Сохранить закрытый черновик").click();
  await expect.element(page.getByRole("alert").getByText("закончилось место")).toBeVisible();
  // No notice may say that the text is kept on the device, as the one of an ordinary offline save
  // does.
  expect(notices).toEqual([]);

  server.isDown = false;
  await button("Проверить соединение").click();
  await expect.element(button("Проверить соединение")).not.toBeInTheDocument();
  // The device has only "Лиса", so the newer name has to be carried through the reconnection in
  // memory.
  await expect.element(name).toHaveValue("Лисица");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => server.text.name).toBe("Лисица");
  // The device is still full here. The text on the server is enough to let the person go.
  await route("chats");
  expect(state.route).toBe("chats");
  clearUp();
});

test("a sign-out in another window during the check isn't undone", async () => {
  // The device loses its owner between the request for the state and the answer to it.
  server.meanwhile = async (action) => action === "status" && device.suspendSnapshots();
  await openDating();
  await expect.element(page.getByText("Аккаунт изменился. Откройте знакомства заново")).toBeVisible();
  // Opening the section must not enter the account again as the owner of the device.
  expect((await device.offlineIdentity()).owner).toBe(null);
});

test("a page that was hidden without a PIN keeps what is typed afterwards, also when a PIN is set", async () => {
  await openDating();
  await about.fill("Люблю горы");
  // Without a PIN nothing is locked, but the text of this moment is written to the device. What is
  // typed afterwards must win over it.
  hidePage(true);
  hidePage(false);
  await about.fill("Люблю горы и лес");
  await button("Включить PIN").click();
  await field("PIN из четырёх цифр").fill("1111");
  await field("Повторите PIN").fill("1111");
  await page.getByLabelText("Мне исполнилось 18 лет").first().click();
  await button("Использовать с PIN").click();
  // Setting the PIN closes the draft and enters the section anew, so an older text on the device
  // would show here.
  await expect.element(about).toHaveValue("Люблю горы и лес");
});

test("who saves without a network finds the way back to the server beside the text", async () => {
  await openDating();
  await about.fill("Люблю горы");
  // Only the browser reports the loss: the server would answer all the time.
  const line = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => notices.at(-1)).toContain("Отправка на сервер доступна после подключения");
  line.mockReturnValue(true);
  await button("Проверить соединение").click();
  await expect.element(button("Проверить соединение")).not.toBeInTheDocument();
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => server.text.about).toBe("Люблю горы");
});

test("a PIN that another window sets during the check doesn't lock that window out of its draft", async () => {
  const { route } = await openDating();
  await about.fill("Люблю горы");
  await route("chats");
  server.meanwhile = async (action) => {
    // Runs once, at the first `status`. Its answer was fixed before the PIN was set and still says
    // that there is none, so the section meets a protected draft with outdated news.
    if (action !== "status" || server.pin) return;
    server.pin = "2714";
    await other().changeProtection(owner, null, "2714", async () => ({ ok: true }));
  };
  await route("dating");
  // The outdated answer must not take the protection off the draft or leave a change of it
  // pending.
  expect(await other().inspect(owner)).toMatchObject({ protected: true, protectionPending: false });
  await button("Попробовать снова").click();
  await unlock("2714");
  await expect.element(about).toHaveValue("Люблю горы");
});

test("a line that breaks before the PIN is typed leaves a way back to the server, also after a wrong one", async () => {
  const { route } = await openDating("2714");
  await about.fill("Люблю горы");
  await route("chats");
  await route("dating");
  // The access has been checked with the server, and the line breaks only now. The PIN is
  // therefore tried on the draft of the device, which 0000 doesn't open.
  server.isDown = true;
  await unlock("0000");
  await expect.element(page.getByText("Не удалось открыть локальный черновик с этим PIN")).toBeVisible();
  server.isDown = false;
  await button("Проверить соединение").click();
  await expect.element(button("Проверить соединение")).not.toBeInTheDocument();
  // Nothing is left of the wrong try: the right PIN opens the draft that was never sent.
  await unlock("2714");
  await expect.element(about).toHaveValue("Люблю горы");
});

test("the PIN is switched off and on again, also after a lost answer, and the text comes along", async () => {
  await openDating("2714");
  await about.fill("Люблю горы");
  const switchOff = async () => {
    await button("Отключить PIN").click();
    // The button on the page has the same name, hence the search inside the dialog.
    await page.getByRole("dialog").getByRole("button", { name: "Отключить PIN" }).click();
  };
  server.meanwhile = async (action) => {
    // The server has already dropped the PIN when this is thrown, so the change holds although it
    // looks like a failure.
    if (action === "disable-pin") throw new Error("Нет подтверждения от сервера.");
  };
  await switchOff();
  // The section has asked the server again and found no PIN. The draft must follow that state and
  // not the reported error.
  await expect.element(button("Включить PIN")).toBeVisible();
  await expect.element(about).toHaveValue("Люблю горы");
  expect(notices.at(-1)).toBe("Нет подтверждения от сервера.");

  server.meanwhile = async () => undefined;
  await button("Включить PIN").click();
  await field("PIN из четырёх цифр").fill("1111");
  await field("Повторите PIN").fill("1111");
  await page.getByLabelText("Мне исполнилось 18 лет").first().click();
  await button("Использовать с PIN").click();
  await expect.element(about).toHaveValue("Люблю горы");
  // The draft is closed again, and no change of protection is left open, which would keep it from
  // being edited.
  await expect.poll(() => other().inspect(owner)).toMatchObject({ protected: true, protectionPending: false });
  await switchOff();
  await expect.element(button("Включить PIN")).toBeVisible();
  // The second time the answer arrives, and the draft on the device can be read without a PIN.
  await expect.poll(async () => (await other().read(owner, null)).value?.about).toBe("Люблю горы");
});

test("a deleted profile is gone, here and on the device that hears of it later", async () => {
  const { route } = await openDating();
  await about.fill("Люблю горы");
  await button("Удалить анкету знакомств").click();
  await page.getByRole("dialog").getByRole("button", { name: "Удалить" }).click();
  await expect.element(button("Создать черновик")).toBeVisible();
  expect((await other().inspect(owner)).exists).toBe(false);

  // A new profile under another name, so that its draft has nothing to do with the deleted one.
  Object.assign(server, { enabled: true, isChosen: true, profile: "second" });
  await route("dating");
  await about.fill("Люблю море");
  await route("chats");
  // Deleted by another device while this one still holds an unsent text. The text belongs to a
  // profile that is gone, so it goes as well and isn't offered to a new one.
  server.enabled = false;
  await route("dating");
  await expect.element(button("Создать черновик")).toBeVisible();
  expect((await other().inspect(owner)).exists).toBe(false);
});

test("a draft that could not follow a new PIN is taken over with the old one, and never in the place of a typed text", async () => {
  const name = field("Отдельное имя / псевдоним");
  const { route } = await openDating("2714");
  await name.fill("Лиса");
  await route("chats");
  // The draft "Лиса" was never sent and is closed with 2714, while the server now has another PIN
  // and another text.
  Object.assign(server, { pin: "1111", text: { ...empty, name: "Волк" } });
  await route("dating");
  // The store is full just while the new PIN is entered, so the old draft can't be set aside and
  // stays in its place. The section goes on with the text of the server.
  const clearUp = fillDevice();
  await unlock("1111");
  await expect.element(name).toHaveValue("Волк");
  await expect.poll(statusLine).toContain("Локальная копия сохранена, но пока недоступна");
  clearUp();

  const recover = button("Открыть локальную копию прежним PIN");
  // A typed text that the server doesn't have blocks the recovery, which would replace it; after
  // the save the same button works.
  await name.fill("Волчица");
  await recover.click();
  await expect.poll(() => notices.at(-1)).toContain("Сначала сохраните текущий текст на сервер");
  await button("Сохранить закрытый черновик").click();
  await expect.poll(() => server.text.name).toBe("Волчица");
  await recover.click();
  // The present PIN comes first and must fail, because the copy is still closed with the former
  // one. The form stays usable for the second try.
  for (const pin of ["1111", "2714"]) {
    await field("Прежний PIN").fill(pin);
    await button("Восстановить локальную копию").click();
    if (pin === "1111") await expect.element(page.getByRole("alert")).toHaveTextContent("Не удалось открыть");
  }
  await expect.element(name).toHaveValue("Лиса");
  // The recovered text is now closed with 1111 on the device, and nothing of it has been sent.
  expect([await stored("1111"), server.text.name]).toEqual(["Лиса", "Волчица"]);
  await route("chats");
  await route("dating");
  await unlock("1111");
  // It counts as unsent, so the "Волчица" of the server doesn't replace it at the next opening.
  await expect.element(name).toHaveValue("Лиса");
});
