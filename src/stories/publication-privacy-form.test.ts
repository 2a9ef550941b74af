/*
 * Checks the audience setting of a publication form against a server played by hand: a test
 * decides when each load or save is answered, and with what. Requests collect in `asked`, where
 * entry 0 is the first load. The read that precedes a save isn't collected; it is answered at once
 * from `stored`, the last reply given. The tests bind the form, drive its controls, wait for the
 * next request and then judge the data flags, the controls and the status line.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { bindPublicationPrivacy, type PublicationPrivacyForm } from "./publication-privacy-form";

/**
 * The empty name brings out the fallback label. `gleb` isn't listed, so excluding him makes a
 * person without a contact.
 */
const contacts = [
  { id: "boris", name: "Борис" },
  { id: "vera", name: "" },
];

let form: HTMLFormElement;
let isCurrent: boolean;
let events: EventTarget;
const notice = vi.fn();
/** The setting as the server has it. */
let stored: { excluded?: unknown };
/** All requests but the read before a save, each with the functions that answer it. */
let asked: { body?: unknown; answer: (reply: unknown) => void; fail: (error: Error) => void }[];

beforeEach(() => {
  // The option `contacts_except` is added by the binding itself, which also puts its group of
  // exceptions after the label around the select.
  document.body.innerHTML = `<form><label>Кто увидит<select name="audience"><option value="all">Все</option><option value="contacts">Мои контакты</option></select></label><p>Дальше</p></form>`;
  form = document.querySelector("form") as HTMLFormElement;
  isCurrent = true;
  events = new EventTarget();
  asked = [];
  notice.mockClear();
});

const request = (path: string, body?: unknown) => {
  expect(path).toBe("publication-privacy");
  // The flag turns to "1" only after a load was answered, so `stored` is set by then. After a
  // failed load it is still "0", and the repeated load lands in `asked`.
  if (!body && form.dataset.privacyReady === "1") return Promise.resolve(stored);
  return new Promise<unknown>((resolve, fail) => {
    const answer = (reply: unknown) => {
      stored = reply as typeof stored;
      resolve(reply);
    };
    asked.push({ body, answer, fail });
  });
};
/** The next request after so many. */
const sent = (before: number) => vi.waitFor(() => expect(asked).toHaveLength(before + 1));
/**
 * `isCurrent` is read anew at each call, so a test can close the form while a request is under
 * way.
 */
const bind = () => bindPublicationPrivacy(form, { request, isCurrent: () => isCurrent, notice, events });
const choice = () => form.elements.namedItem("audience") as HTMLSelectElement;
const group = () => form.querySelector("fieldset") as HTMLElement;
const line = () => group().querySelector("[role=status]") as HTMLElement;
const boxes = () => [...group().querySelectorAll("input")];
const save = () => group().querySelector("button")?.click();
/**
 * Ready, busy, dirty, in this order: "100" may publish, "111" is saving, "101" still has something
 * to save.
 */
const flags = () => [form.dataset.privacyReady, form.dataset.privacyBusy, form.dataset.privacyDirty].join("");

async function open(setting: object): Promise<PublicationPrivacyForm> {
  const bound = bind();
  // Binding runs up to its first request before it returns, so the entry is already there. A save
  // reads first and posts later, which is why its request has to be awaited with `sent`.
  asked.at(-1)?.answer({ audience: "all", excluded: [], contacts, ...setting });
  return bound;
}
function choose(audience: string): void {
  choice().value = audience;
  // Setting the value fires no event; this one starts the save.
  choice().dispatchEvent(new Event("change", { bubbles: true }));
}

test.each([
  ["all", "all", "all"],
  ["contacts", "all", "contacts"],
  ["all", "contacts", "contacts"],
  ["contacts", "contacts_except", "contacts_except"],
])("of %s on the device and %s in the account the stricter one is chosen", async (device, account, shown) => {
  // Must precede the answer, which is compared with whatever the select holds at that moment.
  choice().value = device;
  const bound = bind();
  expect(flags()).toBe("000");
  expect(choice().disabled).toBe(true);
  asked[0]?.answer({ audience: account, excluded: [], contacts });
  await (await bound).needSaved();
  expect([choice().value, choice().disabled, flags()]).toEqual([shown, false, "100"]);
  expect(group().checkVisibility()).toBe(shown === "contacts_except");
});

test("whoever was excluded and is no contact any more can be let in again", async () => {
  const privacy = await open({ audience: "contacts_except", excluded: ["gleb", "boris"] });
  expect(boxes().map(({ value, checked, labels }) => [value, checked, labels?.[0]?.textContent])).toEqual([
    ["boris", true, "Борис"],
    ["vera", false, "Без имени"],
    ["gleb", true, "Ранее исключённый контакт"],
  ]);
  boxes()[2]?.click();
  expect(line().textContent).toBe("Сохраните изменённые исключения перед публикацией.");
  await expect(privacy.needSaved()).rejects.toMatchObject({
    message: "Сначала дождитесь сохранения настроек аудитории",
    field: group().querySelector("button"),
  });
  const heard = vi.fn();
  form.addEventListener("input", heard);
  save();
  // The first press has disabled the button, so this one sends nothing.
  save();
  await sent(1);
  expect(asked).toHaveLength(2);
  expect(asked[1]?.body).toEqual({ audience: "contacts_except", excluded: ["boris"] });
  expect(flags()).toBe("111");
  // one more box is ticked while the answer is on its way
  boxes()[1]?.click();
  // The click on the box fired an `input` event too; only the one that the save dispatches should
  // be counted.
  heard.mockClear();
  asked[1]?.answer({ audience: "contacts_except", excluded: ["boris"], contacts });
  await vi.waitFor(() => expect(flags()).toBe("101"));
  expect(heard).toHaveBeenCalledOnce();
  save();
  await sent(2);
  // The ticks made meanwhile were kept, and so was the base they are compared with: `vera` is
  // added to the `boris` that the server now has.
  expect(asked[2]?.body).toEqual({ audience: "contacts_except", excluded: ["boris", "vera"] });
  asked[2]?.answer({ audience: "contacts_except", excluded: ["boris", "vera"], contacts });
  await vi.waitFor(() => expect(flags()).toBe("100"));
  expect(line().textContent).toMatch(/^Список сохранён/);
});

test("a failed save says so, and leaves a way to repeat it without publishing to more people", async () => {
  const privacy = await open({});
  choose("contacts");
  await sent(1);
  expect([choice().disabled, flags()]).toEqual([true, "111"]);
  asked[1]?.fail(new Error("Нет связи."));
  await vi.waitFor(() => expect(flags()).toBe("101"));
  expect([choice().value, choice().disabled]).toEqual(["contacts", false]);
  // The chosen audience has no exceptions, yet the group stays open for the message and the button
  // while the change is unsaved.
  expect(line().checkVisibility()).toBe(true);
  expect(line().textContent).toBe("Не сохранено: Нет связи.");
  await expect(privacy.needSaved()).rejects.toThrow();
  save();
  await sent(2);
  expect(asked[2]?.body).toEqual({ audience: "contacts", excluded: [] });
  asked[2]?.answer({ audience: "contacts", excluded: [], contacts });
  await vi.waitFor(() => expect(group().checkVisibility()).toBe(false));
  await privacy.needSaved();
  choose("all");
  await sent(3);
  asked[3]?.fail(new Error("Нет связи."));
  // "contacts" was the last audience confirmed, so the failed widening to "all" is taken back.
  await vi.waitFor(() => expect([choice().value, flags()]).toEqual(["contacts", "101"]));
});

test("a failed load is repeated when the network is back, and at each submit", async () => {
  const bound = bind();
  asked[0]?.fail(new Error("Нет связи."));
  const privacy = await bound;
  expect(line().checkVisibility()).toBe(true);
  expect(line().textContent).toBe("Не удалось загрузить приватность: Нет связи.");
  events.dispatchEvent(new Event("quilba-online"));
  const submit = privacy.needSaved();
  // one request serves both calls
  expect(asked).toHaveLength(2);
  // The reply is no record, so it counts as a failed load and the form listens for the network
  // again.
  asked[1]?.answer("<html>");
  await expect(submit).rejects.toThrow("Сначала дождитесь сохранения настроек аудитории");
  const next = privacy.needSaved();
  asked[2]?.answer({ audience: "contacts", excluded: [], contacts: [] });
  await next;
  expect([choice().value, flags(), group().checkVisibility()]).toEqual(["contacts", "100", false]);
  events.dispatchEvent(new Event("quilba-online"));
  // That listener is still there, but finds the setting loaded and asks for nothing.
  expect(asked).toHaveLength(3);
});

test("an answer for a form that has gone changes nothing", async () => {
  await open({});
  choose("contacts_except");
  await sent(1);
  isCurrent = false;
  asked[1]?.answer({ audience: "all", excluded: [], contacts });
  await vi.waitFor(() => expect(flags()).toBe("101"));
  // The busy flag is cleared in any case, while the controls are released only in a current form.
  expect([choice().value, choice().disabled]).toEqual(["contacts_except", true]);
  expect(notice).not.toHaveBeenCalled();
});

test("whoever closes the form hears that his publications may still be seen by all", async () => {
  await open({});
  choose("contacts_except");
  await sent(1);
  isCurrent = false;
  asked[1]?.fail(new Error("Нет связи."));
  const told = "Нет подтверждения, что настройка «Кто увидит» сохранена. Нет связи.";
  await vi.waitFor(() => expect(notice.mock.lastCall?.[0]).toBe(told));
});

test("who was excluded on another device meanwhile stays so", async () => {
  await open({ audience: "contacts_except", excluded: ["boris"] });
  // Stands for a save from elsewhere: the form learns of it from the read before its own save.
  stored = { ...stored, excluded: ["boris", "gleb"] };
  boxes()[0]?.click();
  boxes()[1]?.click();
  save();
  await sent(1);
  // Only the differences are applied to the newest list: `boris` is taken out, `vera` put in, and
  // `gleb` remains.
  expect(asked[1]?.body).toEqual({ audience: "contacts_except", excluded: ["vera", "gleb"] });
  asked[1]?.answer({ audience: "contacts_except", excluded: ["gleb", "vera"], contacts });
  await vi.waitFor(() => expect(flags()).toBe("100"));
  // also by the next save of this form, which can't show him
  boxes()[1]?.click();
  save();
  await sent(2);
  // After a save the base is what the boxes show, here `vera` alone. With `gleb` in it, his
  // missing box would read as letting him in again.
  expect(asked[2]?.body).toEqual({ audience: "contacts_except", excluded: ["gleb"] });
});
