/*
 * Tests two layers. The first reads members' names from the address book kept on the device and,
 * on request, from the phone; `openDevice` prepares it with a test store and a simple plugin
 * object. The second holds those names for a page; `openNames` builds it with its own events,
 * page, clock and owner. Both helpers return the objects they use, so that a test can change them
 * afterwards.
 */
import { expect, test, vi } from "vitest";
import {
  createDeviceContactNameStore,
  type DeviceContactAlias,
  type DeviceNamesOptions,
  readDeviceContactNames,
} from "./device-contact-names";
import { openPhonebookDevice, saveMembers, savePhonebook } from "./phonebook-device";
import { openTestDevice } from "./phonebook-testing";

/**
 * The first three rows share one number in two spellings. The row without a name is passed over,
 * and "Мама" comes before "Мария Петровна", so it is the name to expect.
 */
const book = [
  { name: "", phones: ["8 916 123-45-67"] },
  { name: "Мама", phones: ["8 916 123-45-67"] },
  { name: "Мария Петровна", phones: ["8 (916) 1234567", "доб. 5"] },
  { name: "Антон", phones: ["8 905 000-77-16"] },
];
/**
 * A null id stands for a number that was checked and belongs to no member.
 */
const member = (phones: string, id: string | null) => ({ phones, member: id === null ? null : { id } });
/**
 * The numbers come from all rows of the same person, also "доб. 5" from the third. They stay as
 * written: the repeated "8 916 123-45-67" appears once, while the other spelling of the same
 * digits is kept.
 */
const mother = { id: "mother", name: "Мама", phones: ["8 916 123-45-67", "8 (916) 1234567", "доб. 5"] };

/** Anna's device after she has opened the phone's address book. */
async function openDevice() {
  const { store, loadStore } = await openTestDevice();
  const device = await openPhonebookDevice(loadStore);
  if (!device) throw new Error("no device");
  await savePhonebook(device, 1000, book);
  await saveMembers(device, 1000, [member("89161234567", "mother"), member("89050007716", null)]);
  // The plugin reads this object at each call, so changing `access` or `answer` later changes what
  // the phone says.
  const phone = { access: "granted", answer: book as unknown };
  const plugin: QuilbaPhoneContacts = {
    openSettings: async () => undefined,
    checkPermissions: async () => ({ contacts: phone.access }),
    readGranted: async () => phone.answer,
  };
  return { store, phone, plugin, read: { owner: "anna", plugin, loadStore } satisfies DeviceNamesOptions };
}

test("a member has the first name that the phone knows for him, and all his numbers", async () => {
  const { read } = await openDevice();
  expect(await readDeviceContactNames(read)).toEqual([mother]);
});

// Each case alters one condition of a device that otherwise knows the name. The expected result is
// an empty list, even where the plugin rejects.
test.each<[string, (device: Awaited<ReturnType<typeof openDevice>>) => unknown]>([
  ["only a part of the book may be seen", ({ phone }) => Object.assign(phone, { access: "limited" })],
  ["the phone has another account", ({ store }) => store.activateOfflineOwner("boris", undefined, true)],
  ["there is no phone", ({ read }) => Object.assign(read, { plugin: undefined })],
  [
    "the phone fails",
    ({ plugin }) => Object.assign(plugin, { checkPermissions: () => Promise.reject(new Error("x")) }),
  ],
  [
    "he has another number now",
    ({ phone }) => Object.assign(phone, { answer: [{ name: "Мама", phones: ["112 000 0"] }] }),
  ],
])("%s: everybody has his own name", async (_, change) => {
  const device = await openDevice();
  await change(device);
  expect(await readDeviceContactNames({ ...device.read, refresh: true })).toEqual([]);
});

test.each<[string, unknown, string]>([
  ["the phone gives a new name", [{ name: "Мамочка", phones: ["89161234567"] }], "Мамочка"],
  ["it gives half of its book", { contacts: [{ name: "Мамочка", phones: ["89161234567"] }], complete: false }, "Мама"],
  ["it is silent", new Promise(() => undefined), "Мама"],
])("%s", async (_, answer, name) => {
  const { read, phone } = await openDevice();
  phone.answer = answer;
  // The silent phone never settles its promise, so the 50 ms limit has to end the wait; the stored
  // name is then used, as it is for an incomplete book.
  expect(await readDeviceContactNames({ ...read, refresh: true, timeoutMs: 50 })).toMatchObject([{ name }]);
  // the new name is also stored on the device
  await expect.poll(() => readDeviceContactNames(read)).toMatchObject([{ name }]);
});

function openNames() {
  const events = new EventTarget();
  // Takes the place of the document, so that `hidden` can be switched by hand.
  const page = Object.assign(new EventTarget(), { hidden: false });
  // Read through functions at each call, so a changed owner, time or list affects the store that
  // already exists.
  const state = { owner: "anna" as string | null, now: 0, aliases: [mother] as DeviceContactAlias[] };
  const onChange = vi.fn();
  const readFresh = vi.fn(async () => state.aliases);
  const names = createDeviceContactNameStore({
    events,
    onChange,
    readFresh,
    document: page as unknown as Document,
    getOwner: () => state.owner,
    read: async () => state.aliases,
    clock: () => state.now,
  });
  const name = () => names.name("mother", "Мария");
  return { events, page, state, onChange, readFresh, names, name };
}

test("names are there while somebody sees the page, and never for another account", async () => {
  const { events, page, state, names, name, onChange } = openNames();
  await names.refresh();
  expect(name()).toBe("Мама");
  // Every plain object inherits a property called "constructor". A careless lookup by member id
  // would return that instead of the fallback name.
  expect(names.name("constructor", "Кто-то")).toBe("Кто-то");
  // unchanged names cause no redraw
  events.dispatchEvent(new Event("focus"));
  await names.refresh();
  expect(onChange).toHaveBeenCalledTimes(1);
  // No event announces the new owner, so the owner has to be compared whenever a name is asked
  // for.
  state.owner = "boris";
  expect(name()).toBe("Мария");
  state.owner = "anna";
  page.hidden = true;
  page.dispatchEvent(new Event("visibilitychange"));
  // The second call comes from hiding the page, which drops the names; the change of owner caused
  // none.
  expect([name(), onChange.mock.calls.length]).toEqual(["Мария", 2]);
  page.hidden = false;
  page.dispatchEvent(new Event("visibilitychange"));
  await expect.poll(name).toBe("Мама");
  names.stop();
  // After `stop`, coming back to the page must not bring the names back.
  events.dispatchEvent(new Event("focus"));
  expect(name()).toBe("Мария");
});

test("the phone's whole book is read once a minute, and at once when it has changed", async () => {
  const { events, state, names, readFresh } = openNames();
  // The first refresh reads, the one at 59,999 ms is too early, and the one at 60,000 ms reads
  // again: two calls.
  for (const now of [0, 59_999, 60_000]) {
    state.now = now;
    await names.refresh();
  }
  expect(readFresh).toHaveBeenCalledTimes(2);
  // The clock still stands at 60,000, so only the event can explain the third read.
  events.dispatchEvent(new Event("quilba-phonebook-changed"));
  await expect.poll(() => readFresh).toHaveBeenCalledTimes(3);
});
