/*
 * Drives the profile form in a real browser, from the press that opens it to the requests that its
 * saving sends. The helper open puts a dialog on the page, answers reads from a table of replies
 * and records writes and notices; a test then awaits the opening, changes fields and presses save.
 * The table is asked anew at each read, so a test can play another device by changing its server
 * between the opening and the saving. The dialog is shared through one variable, so a second call
 * of open turns the helpers to the new dialog.
 */
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import type { App, OwnProfile } from "../app/app";
import { testApp } from "../app/app-testing";
import { tellFieldRules } from "../forms/field-rules";
import { hasUnsavedForm } from "../kit/edited-forms";
import { html } from "../kit/html";
import { ApiError, readFailed } from "../kit/request-json";
import { createModal } from "../shell/modal";
import { createTextDraftStore } from "../store/draft-store";
import * as store from "../store/offline-store";
import { createProfileEditor } from "./profile-editor";
import { createProfileNeed } from "./profile-need";

// Runs once, before any form is submitted: the tests expect the form's own sentences for a broken
// field rule, not the browser's.
tellFieldRules();

/**
 * The helpers below read this when they are called, so they look into the dialog that was opened
 * last.
 */
let dialog: HTMLDialogElement;
/**
 * The cast hides null: a selector without a match gives null in spite of the type, so some tests
 * still use "?." or toBeNull.
 */
const find = <Kind extends Element = HTMLInputElement>(selector: string) => dialog.querySelector(selector) as Kind;
/**
 * Typed as inputs for value and checked, although some selectors reach rows, buttons and lines of
 * text.
 */
const all = (selector: string) => [...dialog.querySelectorAll<HTMLInputElement>(selector)];

// Takes away only the dialog opened last; a test that opens two has to remove the first itself.
afterEach(() => dialog.remove());

/** Opens the form of this profile, over a server that takes everything and afterwards no longer says who is signed in. */
async function open(
  profile: Partial<OwnProfile> | null,
  answers: Record<string, () => unknown> = {},
  { isOffline = false } = {},
) {
  dialog = document.createElement("dialog");
  const body = document.createElement("div");
  dialog.append(body);
  document.body.append(dialog);
  // Holds the last body by path. The order of its keys is the order in which the paths were first
  // written to, and some tests check that order.
  const sent: Record<string, Record<string, unknown>> = {};
  const notices: string[] = [];
  const state = { me: { id: "anna", profile }, route: "chats" } as App["state"];
  const notice = (text: string) => void notices.push(text);
  let isSaved = false;
  // Replies are functions, so they are worked out at each read. A key that begins with "POST" runs
  // on a write to that path, and by throwing or hanging it plays a refusal or a slow line.
  const replies: Record<string, () => unknown> = {
    // Fails once the profile is saved, so the form has to go on with the profile that it has sent.
    me: () => (isSaved ? Promise.reject(new Error("offline")) : { id: "anna", profile }),
    "public-identity": () => ({ nickname: "anna", phone_visibility: "all", phone: "" }),
    privacy: () => ({ contacts: [{ id: "boris", name: "<b>Борис</b>" }] }),
    "account-details": () => ({ caption: "", avatar: false }),
    "communication-preferences?peer=*": () => ({ peer: "*", calls: true, voice: true }),
    ...answers,
  };
  const app = testApp({
    state,
    async api(path, data) {
      // A call without data is a read, and an unknown path gives undefined.
      if (data === undefined) return replies[path]?.();
      // Noted before the reply is awaited, so a refused or hanging write is in the record too.
      sent[path] = data as Record<string, unknown>;
      await replies[`POST ${path}`]?.();
      // Reached only if the reply didn't throw. The flag follows the last write: when "dating" is
      // written after "profile", reads of "me" succeed again.
      isSaved = path === "profile";
      return { ok: true };
    },
    notice,
    modal: createModal(dialog, body),
  });
  // Cuts "/api/" off the front, so "/api/me" asks for the reply "me". The header marks an answer
  // as an old copy, which can't be edited.
  const fetcher = async (url: string) =>
    Response.json(await replies[url.slice("/api/".length)]?.(), {
      headers: isOffline ? { "x-quilba-offline": "1" } : {},
    });
  const editProfile = createProfileEditor({ app, site: "https://quilba.example", fetcher });
  // Not awaited, so a test can act while the form is still on its way.
  const opened = editProfile();
  return { app, sent, notices, editProfile, opened };
}

/**
 * Waits until the details have come, as the caption is disabled before that, and fills in the name
 * only where it is empty. It ends right after the click, so the outcome has to be polled.
 */
async function save(): Promise<void> {
  await expect.poll(() => find("[data-profile-caption]").disabled).toBe(false);
  if (!find('[name="name"]').value) find('[name="name"]').value = "Анна";
  find<HTMLButtonElement>('[type="submit"]').click();
}

/**
 * The radius 7 differs from the 5 of an empty place, so a mix-up of the two would show.
 */
const place = { country: "Россия", city: "Казань", districts: [], lat: null, lng: null, radius: 7, active: true };
/**
 * What the fields of the main place hold when no territory is active.
 */
const nowhere = { country: "", city: "", district: "", lat: null, lng: null, radius: 5 };

// The columns are the title, the stored profile, the number of rows and the main place that is
// sent. An empty stored list outweighs the city beside it. Of two rows the active one, Пермь,
// counts, and its first district is sent. In the last case "Россия · Россия · Казань" loses the
// country in front and becomes "Казань".
test.each([
  ["a new profile", null, 1, nowhere],
  ["no row at all", { territories: "[]", city: "Казань" }, 0, nowhere],
  [
    "the first active row, not the first",
    {
      territories: JSON.stringify([
        { ...place, active: false },
        { ...place, city: "Пермь", districts: ["Центр"] },
      ]),
    },
    2,
    { ...nowhere, country: "Россия", city: "Пермь", district: "Центр", radius: 7 },
  ],
  [
    "one place in fields of its own",
    { country: "Россия", city: "Россия · Россия · Казань", district: "Центр", radius: 9, lat: 55.7, lng: 49.1 },
    1,
    { country: "Россия", city: "Казань", district: "Центр", radius: 9, lat: 55.7, lng: 49.1 },
  ],
])("the main place of %s", async (name, profile, rows, expected) => {
  const { opened, sent, app } = await open(profile as Partial<OwnProfile> | null);
  await opened;
  if (rows === 0) for (const button of all(".remove-territory")) button.click();
  expect(all(".territory-row"), name).toHaveLength(rows);
  await save();
  // The state gets the new profile before the dialog closes, so both can be checked from here on.
  await expect.poll(() => dialog.open).toBe(false);
  expect(sent.profile).toMatchObject(expected);
  expect(sent.profile?.territories).toHaveLength(rows);
  // the server didn't answer the read after the saving: then what was saved counts
  expect(app.state.me?.profile).toMatchObject({ ...expected, name: "Анна", roles: '["Клиент"]' });
});

test("whoever comes for one field finds it unfolded, with the focus", async () => {
  const { opened, editProfile } = await open({ name: "Анна", allow_calls: 0 });
  await opened;
  expect(find("[name=allow_calls]").checkVisibility()).toBe(false);
  // The first opening has ended, so this press starts a new one instead of joining it, and draws
  // the form again.
  await editProfile("allow_calls");
  expect([document.activeElement, find("[name=allow_calls]").checkVisibility()]).toEqual([
    find("[name=allow_calls]"),
    true,
  ]);
});

// Status 400 is a refusal that belongs to the caption, so its fold opens and the form's own
// sentence is told. Status 503 belongs to no field: the fold stays closed.
test.each([
  ["a broken line", 503, readFailed, false],
  ["a caption that the server refuses", 400, "Проверьте тип аккаунта и лимит сведений.", true],
])("%s is called by its name", async (_, status, text, isAtCaption) => {
  const fail = () => {
    throw new ApiError("Нет связи", status);
  };
  const { opened, sent } = await open({ name: "Анна" }, { "POST account-details": fail });
  await opened;
  await expect.poll(() => find("[data-profile-caption]").disabled).toBe(false);
  find("[data-profile-caption]").value = "Стригу и крашу";
  await save();
  await expect.poll(() => all(".form-error.error").map((line) => line.textContent)).toEqual([text]);
  expect(find("[data-profile-caption]").closest("details")?.open).toBe(isAtCaption);
  // The caption is sent ahead of the nickname and the profile, so its failure keeps both from
  // being written.
  expect(Object.keys(sent)).toEqual(["account-details"]);
});

test("details that didn't come at first are read again when the profile is saved", async () => {
  let isBroken = true;
  const details = () => {
    if (isBroken) throw new ApiError("Нет связи", 503);
    return { caption: "Стригу", avatar: false };
  };
  const { opened, sent } = await open({ name: "Анна" }, { "account-details": details });
  await opened;
  // The retry button appears because the first read has failed. It isn't pressed: the saving has
  // to read the details without it.
  await expect.poll(() => find("[data-profile-retry]").hidden).toBe(false);
  isBroken = false;
  // Pressed directly, because save would first wait for the caption to be enabled.
  find<HTMLButtonElement>('[type="submit"]').click();
  await expect.poll(() => dialog.open).toBe(false);
  // The caption wasn't changed here, so the details are read again but not written.
  expect(Object.keys(sent)).toEqual(["public-identity", "profile"]);
});

test("a point with one coordinate and a profile without a role are refused before anything is saved", async () => {
  const { opened, sent } = await open(null);
  await opened;
  // A new profile comes with «Клиент» ticked, so this click takes away its only role.
  find('[value="Клиент"]').click();
  await save();
  await expect.poll(() => find(".form-error").textContent).toBe("Выберите хотя бы одну роль");
  find('[value="Мастер"]').click();
  // A latitude without a longitude is half a point.
  find(".territory-lat").value = "55.7";
  await save();
  await expect.poll(() => find(".form-error").textContent).toBe("Для точки нужны и широта, и долгота");
  // Both refusals arise while the values are collected, which is before the first request.
  expect(sent).toEqual({});
});

test("a newcomer has in view what he needs, and what is wrong unfolds with a sentence of our own", async () => {
  // The empty reply leaves the nickname empty as well, so the first complaint is about that field.
  const { opened, sent } = await open(null, { "public-identity": () => ({}) });
  await opened;
  // Fields in closed folds and in hidden parts aren't visible, so they drop out of this list.
  const seen = all("input, select, textarea").filter((field) => field.checkVisibility());
  // The territory fields have no name, so their class stands for them.
  expect(seen.map((field) => field.name || field.className)).toEqual([
    "nickname",
    "name",
    "territory-country",
    "territory-city",
  ]);
  const submit = find<HTMLButtonElement>('[type="submit"]');
  // A submit has to do three things: tell the sentence, move the focus to the field and open
  // whatever hides it.
  const told = async (text: string, field: string) => {
    submit.click();
    await expect.poll(() => find(".form-error.error")?.textContent).toBe(text);
    expect([document.activeElement, find(field).checkVisibility()]).toEqual([find(field), true]);
  };
  await told("Заполните поле «Уникальный ник».", '[name="nickname"]');
  // A single Cyrillic letter breaks the pattern, and the sentence told is then the field's title.
  find('[name="nickname"]').value = "я";
  await told(
    "Ник: 3–30 латинских букв, цифр или _. Первая — буква. Можно вводить с @ или без него.",
    '[name="nickname"]',
  );
  find('[name="nickname"]').value = "anna";
  await told("Заполните поле «Имя / название».", '[name="name"]');
  find('[name="name"]').value = "Анна";
  // 95 lies above the limit of 90. This field wasn't in view at first, so the complaint has to
  // unfold it.
  find(".territory-lat").value = "95";
  await told("Широта: нужно число от -90 до 90.", ".territory-lat");
  expect(sent).toEqual({});
});

test("an error stands at its field until that is changed", async () => {
  // 409 is one of the statuses that are tied to the nickname. No text is set for them, so the
  // server's own sentence is shown.
  const isTaken = () => Promise.reject(new ApiError("Этот ник уже занят.", 409));
  const { opened } = await open({ name: "Анна" }, { "POST public-identity": isTaken });
  await opened;
  await save();
  // The line has to be the next sibling of the label, not the general one at the end of the form.
  const line = () => find('label:has([name="nickname"]) + .form-error');
  await expect.poll(() => line()?.textContent).toBe("Этот ник уже занят.");
  expect(document.activeElement).toBe(find('[name="nickname"]'));
  // The value stays as it is: the input event alone takes the line away.
  find('[name="nickname"]').dispatchEvent(new Event("input", { bubbles: true }));
  expect(line()).toBeNull();
});

test("whoever names a new place works there", async () => {
  const stored = { ...place, active: false };
  // Both rows are switched off, and only the second has no city yet.
  const { opened } = await open({ name: "Анна", territories: JSON.stringify([stored, { ...stored, city: "" }]) });
  await opened;
  for (const city of all(".territory-city")) {
    city.value = "Пермь";
    city.dispatchEvent(new Event("input", { bubbles: true }));
  }
  // Naming a city in the empty row switches it on. Turning Казань into Пермь leaves the first row
  // off, as the reader had set it.
  expect(all(".territory-active").map(({ checked }) => checked)).toEqual([false, true]);
});

test("names stay text, and the invited people go along whatever the policy is", async () => {
  // No policy is stored, so «contacts» counts: the boxes are hidden, with boris ticked among them.
  const { opened, sent } = await open({ name: "Анна", invite_allow: '["boris"]', allow_calls: 0 });
  await opened;
  expect(find("#inviteChoices").textContent).toContain("<b>Борис</b>");
  expect(find<HTMLElement>("#inviteChoices").hidden).toBe(true);
  await save();
  // The hidden tick is sent all the same. A stored 0 comes back as false, and a missing
  // allow_messages as true.
  await expect
    .poll(() => sent.profile)
    .toMatchObject({ invite_allow: ["boris"], allow_calls: false, allow_messages: true });
});

// The columns are the age and the request that follows. At 17, or without an age, the part stays
// hidden and nothing is asked for.
test.each([
  [30, { action: "enable", consent: true }],
  [17, undefined],
  [null, undefined],
])("at the age of %s a profile for dating comes with the form: %o", async (age, request) => {
  const { opened, sent } = await open({ name: "Анна" }, { "account-details": () => ({ caption: "", age }) });
  await opened;
  const box = find('[name="dating_consent"]');
  await expect.poll(() => box.checkVisibility()).toBe(request !== undefined);
  expect(box.checked).toBe(false);
  // In a disabled fieldset this click does nothing, so the younger cases send no "dating" request.
  box.click();
  await save();
  await expect.poll(() => dialog.open).toBe(false);
  expect(sent.dating).toEqual(request);
});

test("no more than 20 places and 30 districts", async () => {
  // One district too many in the first of 20 places, and no room for another place.
  const many = { ...place, districts: Array.from({ length: 31 }, (_, index) => `Район ${index}`) };
  const { opened, notices } = await open({ territories: JSON.stringify(Array(20).fill(place).with(0, many)) });
  await opened;
  find("#addTerritory").click();
  expect([all(".territory-row").length, all(".territory-district").length]).toEqual([20, 30]);
  // The first notice comes while the stored rows are drawn and the 31st district is left out, the
  // second from the click that asks for a 21st row.
  expect(notices).toEqual(["До 30 районов в городе", "Можно добавить до 20 территорий"]);
});

test("only a saved nickname is copied", async () => {
  const { opened, notices } = await open({ name: "Анна" });
  await opened;
  const copy = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  for (const nickname of ["@Anna", "anna_2"]) {
    find('[name="nickname"]').value = nickname;
    find("[data-share-my-nick]").click();
  }
  // The refusal of the second click comes first, as the first click is still waiting for the
  // clipboard.
  await expect.poll(() => notices).toEqual(["Сначала сохраните профиль с этим ником", "Скопировано"]);
  // The nickname is copied with the capital letter that was typed.
  expect(copy.mock.calls).toEqual([["@Anna — найдите меня в QUILBA: https://quilba.example/#people"]]);
});

test("a switch of the account while the form is on its way shows no form", async () => {
  const answers: ((identity: object) => void)[] = [];
  // Holds the read back until the test answers it, which leaves time to switch the account.
  const reading = () => new Promise((resolve) => answers.push(resolve));
  const { opened, app } = await open({ name: "Анна" }, { "public-identity": reading });
  await expect.poll(() => answers.length).toBe(1);
  // The owner was fixed when the form was asked for. The check after the reply finds another one
  // and throws before a dialog is shown.
  app.state.me = { id: "boris", profile: null };
  answers[0]?.({});
  await expect(opened).rejects.toThrow("Аккаунт изменился. Откройте профиль заново.");
  expect(dialog.open).toBe(false);
});

test.each(["closes what he has begun", "asks for it there"])(
  "the form of a newcomer waits until he %s, and nothing else waits for that",
  async (deed) => {
    let answer = (_: unknown) => {};
    // The form can't be drawn before the contacts have answered, so this promise decides when it
    // arrives.
    const lists = new Promise((resolve) => {
      answer = resolve;
    });
    const { opened, app, editProfile } = await open(null, { privacy: () => lists });
    // Another form takes the dialog first. Its heading isn't the place where the profile was asked
    // for, so the arriving form holds back.
    app.modal("Быстрая запись", html`<form><textarea></textarea></form>`);
    find<HTMLTextAreaElement>("textarea").value = "Хлеб и соль";
    answer({ contacts: [] });
    // The press ends although no form was shown; the wait for closed dialogs goes on without it.
    await opened;
    expect(find<HTMLTextAreaElement>("textarea")?.value).toBe("Хлеб и соль");
    // A new press makes the present heading its place, so the form may now replace what stands
    // there. Closing brings the form without a press.
    if (deed === "asks for it there") void editProfile();
    else dialog.close();
    await expect.poll(() => find("#profileForm")).not.toBeNull();
  },
);

test("whoever saves before the caption has come loses neither", async () => {
  let answer = (_: unknown) => {};
  const details = new Promise((resolve) => {
    answer = resolve;
  });
  const { opened, sent } = await open({ name: "Анна" }, { "account-details": () => details });
  await opened;
  find('[name="bio"]').value = "Пеку хлеб";
  // Pressed while the details are on their way; save would wait for them and miss this case.
  find<HTMLButtonElement>('[type="submit"]').click();
  answer({ caption: "Пекарь", accountType: "business" });
  await expect.poll(() => dialog.open).toBe(false);
  expect(sent.profile).toMatchObject({ bio: "Пеку хлеб" });
  // "business" came from the server and wasn't changed here, so there is nothing to write back.
  expect(sent["account-details"]).toBeUndefined();
});

test("what another device has saved since the form was opened stays, unless it was changed here as well", async () => {
  const perm = { ...place, city: "Пермь" };
  // The replies below read this object at each call, so a change to it is what the next read
  // finds.
  const server = {
    profile: { name: "Анна", bio: "", roles: '["Клиент"]', territories: JSON.stringify([place]), invite_policy: "all" },
    identity: { nickname: "anna", phone_visibility: "all", phone: "" },
    details: { caption: "", accountType: "personal" },
  };
  const { opened, sent } = await open(server.profile, {
    me: () => ({ id: "anna", profile: server.profile }),
    "public-identity": () => server.identity,
    "account-details": () => server.details,
  });
  await opened;
  await expect.poll(() => find("[data-profile-caption]").disabled).toBe(false);
  // From here on the server holds what another device has saved: a name, a text, one more role, a
  // hidden phone and a caption.
  Object.assign(server, {
    profile: { ...server.profile, name: "Аня", bio: "Пеку хлеб", roles: '["Клиент","Курьер"]' },
    identity: { ...server.identity, phone_visibility: "none" },
    details: { caption: "Пекарь", accountType: "personal" },
  });
  server.profile.territories = JSON.stringify([place, perm]);
  find('[name="name"]').value = "Анна К.";
  // Sent as "anna_k": the "@" goes, and the letters become small.
  find('[name="nickname"]').value = "@Anna_K";
  find("[data-profile-account-type]").value = "business";
  find('[value="Мастер"]').click();
  // Removes Казань, the single row that this form was opened with.
  find(".remove-territory").click();
  await save();
  await expect.poll(() => dialog.open).toBe(false);
  // The name was changed on both sides, and the one typed here wins. «Мастер» from here and
  // «Курьер» from there both join «Клиент». Казань was removed here and Пермь added there, so
  // Пермь alone is left and gives the main city. The phone visibility wasn't touched here, so the
  // other device's "none" stays.
  expect(sent).toEqual({
    "account-details": { caption: "Пекарь", accountType: "business" },
    "public-identity": { nickname: "anna_k", phone_visibility: "none" },
    profile: expect.objectContaining({
      name: "Анна К.",
      bio: "Пеку хлеб",
      role: "Клиент",
      roles: ["Клиент", "Мастер", "Курьер"],
      territories: [perm],
      city: "Пермь",
      invite_policy: "all",
    }),
  });
});

test("a newcomer's first profile keeps what another window has saved meanwhile", async () => {
  let profile: object | null = null;
  const { opened, sent } = await open(null, { me: () => ({ id: "anna", profile }) });
  await opened;
  const bio = "Пеку хлеб";
  // Saved in the other window after this form was drawn; the read at the start of the saving finds
  // it.
  profile = { name: "Аня", bio, roles: '["Мастер"]', territories: JSON.stringify([place]), allow_calls: false };
  await save();
  await expect.poll(() => dialog.open).toBe(false);
  // The name typed here wins. «Клиент» was ticked by default and not changed, so it doesn't push
  // out the other window's «Мастер».
  const expected = { name: "Анна", bio, roles: ["Мастер"], territories: [place], city: "Казань", allow_calls: false };
  expect(sent.profile).toMatchObject(expected);
});

test("calls that were switched off above the form can be switched on again in it", async () => {
  let allow_calls = true;
  const { opened, sent } = await open(
    { name: "Анна" },
    { me: () => ({ id: "anna", profile: { name: "Анна", allow_calls } }) },
  );
  await opened;
  allow_calls = false;
  const box = find('[name="allow_calls"]');
  // Moves the box together with its default, as happens when the call settings draw it anew.
  box.checked = box.defaultChecked = false;
  // Now the box differs from its default, and that is the reader's change. Compared with the true
  // of the opening, there would be none.
  box.checked = true;
  await save();
  await expect.poll(() => dialog.open).toBe(false);
  expect(sent.profile).toMatchObject({ allow_calls: true });
});

// The columns are the title, whether calls were allowed at the opening, and whether the box was
// drawn anew afterwards.
test.each([
  ["before he opened the form", false, true],
  ["above the open form", true, true],
  ["in another window", true, false],
])("a newcomer who has switched his calls off %s finds that in his first profile", async (_, atFirst, isDrawn) => {
  let calls = atFirst;
  const { opened, sent } = await open(null, { "communication-preferences?peer=*": () => ({ peer: "*", calls }) });
  await opened;
  const box = find('[name="allow_calls"]');
  expect(box.checked).toBe(atFirst);
  calls = false;
  if (isDrawn) box.checked = box.defaultChecked = false;
  await save();
  await expect.poll(() => dialog.open).toBe(false);
  // In the last case the box still shows true, but nobody has touched it here, so the false of the
  // newest read wins.
  expect(sent.profile).toMatchObject({ allow_calls: false });
});

test("a caption that was saved here and changed elsewhere since is shown and stays", async () => {
  const server = { caption: "Пекарь", accountType: "personal" };
  const { opened, sent } = await open(
    { name: "Анна" },
    {
      "account-details": () => ({ ...server }),
      "POST account-details": () => void Object.assign(server, sent["account-details"]),
    },
  );
  await opened;
  const [caption, type] = [find("[data-profile-caption]"), find("[data-profile-account-type]")];
  // The panel's own button saves the caption without the rest of the form. Afterwards both fields
  // have to show what the server holds.
  const saveIt = async () => {
    await expect.poll(() => caption.disabled).toBe(false);
    find("[data-profile-caption-save]").click();
    await expect.poll(() => caption.disabled).toBe(false);
    expect([caption.value, type.value]).toEqual([server.caption, server.accountType]);
  };
  caption.value = "Кондитер";
  await saveIt();
  expect(server.caption).toBe("Кондитер");
  // Another device changes the caption while only the type is changed here: both changes have to
  // survive.
  server.caption = "Шоколатье";
  type.value = "business";
  await saveIt();
  // Nothing is changed here this time, so the server's "personal" replaces the "business" that was
  // saved a moment ago.
  server.accountType = "personal";
  await saveIt();
  expect(server).toEqual({ caption: "Шоколатье", accountType: "personal" });
});

test("a kept account type and caption come back although the details arrive after them", async () => {
  await store.activateOfflineOwner("anna", undefined, true);
  const details = { caption: "Пекарь", accountType: "personal" };
  await (await open({ name: "Анна" }, { "account-details": () => details })).opened;
  const [type, caption] = ["[data-profile-account-type]", "[data-profile-caption]"];
  await expect.poll(() => find(type).disabled).toBe(false);
  find(type).value = "business";
  // A value set by code fires no event, and it is the event that gets the change kept.
  find(type).dispatchEvent(new Event("input", { bubbles: true }));
  const kept = () => createTextDraftStore().read("anna", "chat", "own-profile");
  // Keeping takes a while, so the dialog may go only after the change has been stored.
  await expect.poll(async () => (await kept())?.body ?? "").toContain("business");
  // the phone kills the page
  dialog.remove();

  let answer = () => {};
  const late = new Promise((resolve) => {
    answer = () => resolve({ caption: "Кондитер", accountType: "personal" });
  });
  await (await open({ name: "Анна" }, { "account-details": () => late })).opened;
  await expect.poll(() => find(type).value).toBe("business");
  answer();
  // The caption wasn't changed before the page went, so it comes from the server: «Кондитер», not
  // the «Пекарь» of the first opening.
  await expect.poll(() => find(caption).value).toBe("Кондитер");
  expect(find(type).value).toBe("business");
  await store.clearSnapshots();
});

test("a form that is being saved takes no letter, and can be changed when that has failed", async () => {
  let refuse = () => {};
  const saving = new Promise((_, reject) => {
    refuse = () => reject(new Error("Нет связи"));
  });
  const { opened } = await open({ name: "Анна" }, { "POST profile": () => saving });
  await opened;
  await save();
  const bio = find('[name="bio"]');
  // Opens the fold first, since a field in a closed one can't take the focus. False then means
  // that the field itself is held.
  const isTaken = () => {
    bio.closest("details")?.setAttribute("open", "");
    bio.focus();
    return document.activeElement === bio;
  };
  await expect.poll(isTaken).toBe(false);
  refuse();
  await expect.poll(() => find(".form-error.error")?.textContent).toBe("Нет связи");
  expect(isTaken()).toBe(true);
});

test("a second press does not wipe what was typed", async () => {
  const { opened, editProfile } = await open({ name: "Анна" });
  // The first opening is still under way, so this press joins it and draws no second form.
  const second = editProfile();
  await opened;
  find('[name="name"]').value = "Анна К.";
  await second;
  expect(find('[name="name"]').value).toBe("Анна К.");
});

test("an old copy can be read, and nothing of it can be saved", async () => {
  const missing = () => Promise.reject(new Error("offline"));
  const answers = {
    "public-identity": missing,
    privacy: missing,
    "account-details": () => ({ caption: "Крашу заборы" }),
  };
  // The header of an old copy makes the form readable only, and the two missing replies leave out
  // their parts.
  const { opened } = await open({ name: "Анна", bio: "Беру заказы" }, answers, { isOffline: true });
  await opened;
  await expect.poll(() => find("[data-profile-caption]").value).toBe("Крашу заборы");
  expect(find('[name="bio"]').value).toBe("Беру заказы");
  expect(dialog.querySelector('[name="nickname"]')).toBeNull();
  // Options count as enabled even within a disabled select, so they are left out of the search.
  expect(all("form :enabled:not(option)")).toHaveLength(0);
});

test("who had to fill in the profile first comes to what he wanted, unless he closes the form", async () => {
  const { app, editProfile, opened } = await open(null);
  await opened;
  dialog.close();
  // The press that the need asks for is the editor's own, so its form opens in the same dialog.
  const { needProfile } = createProfileNeed({ ...app, press: () => editProfile() });
  const wishes: string[] = [];
  const wish = (name: string) => async () => void wishes.push(name);
  // False means that the profile has to be filled in first and the wish waits.
  expect(needProfile(wish("boris"))).toBe(false);
  // the form comes to the first thing that is missing: the nickname is there already
  await expect.poll(() => dialog.open && document.activeElement === find('[name="name"]')).toBe(true);
  // Closing the form drops the wish for boris, so only vera's is carried out after the saving.
  dialog.close();
  expect(needProfile(wish("vera"))).toBe(false);
  await expect.poll(() => dialog.open).toBe(true);
  await save();
  await expect.poll(() => wishes).toEqual(["vera"]);
  expect(needProfile(wish("gleb"))).toBe(true);
});

test("a caption that was taken back after a lost answer stays taken back, however often its saving fails", async () => {
  const server = { caption: "", accountType: "personal" };
  let isLost = true;
  const { opened, sent } = await open(
    { name: "Анна" },
    {
      "account-details": () => ({ ...server }),
      "POST account-details": () => {
        // While answers are lost, the first write still reaches the server, whose caption is empty
        // then. The second finds «Пекарь» there and isn't stored.
        if (!isLost || server.caption === "") Object.assign(server, sent["account-details"]);
        if (isLost) throw new ApiError("Нет связи", 503);
      },
    },
  );
  await opened;
  const caption = find("[data-profile-caption]");
  const press = async () => {
    await expect.poll(() => caption.disabled).toBe(false);
    find("[data-profile-caption-save]").click();
    await expect.poll(() => caption.disabled).toBe(false);
  };
  caption.value = "Пекарь";
  await press();
  expect(server.caption).toBe("Пекарь");
  caption.value = "";
  await press();
  // The server still holds «Пекарь». It must not return to the field as if another device had
  // written it.
  expect(caption.value).toBe("");
  isLost = false;
  await press();
  expect([caption.value, server.caption]).toEqual(["", ""]);
});

test("whoever closes the form while it is being sent isn't asked: after a failure his changes stand there again", async () => {
  await store.activateOfflineOwner("anna", undefined, true);
  let fail = (_: Error) => {};
  const saving = new Promise((_, reject) => {
    fail = reject;
  });
  const { opened } = await open({ name: "Анна" }, { "POST profile": () => saving });
  await opened;
  // Typed through the browser, so it counts as the reader's own edit.
  await userEvent.fill(find('[name="name"]'), "Анна К.");
  await expect.poll(() => hasUnsavedForm(dialog)).toBe(true);
  await save();
  // While the sending runs, the form is marked as a draft, so closing it asks nothing.
  await expect.poll(() => hasUnsavedForm(dialog)).toBe(false);
  fail(new ApiError("Нет связи", 503));
  // The failure takes the mark away, and the edit counts as unsaved again.
  await expect.poll(() => hasUnsavedForm(dialog)).toBe(true);
  await store.clearSnapshots();
});
