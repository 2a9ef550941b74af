/*
 * Checks when the stored copy of the phone's address book may stand in for a reading, and when a
 * reading may replace it. `openDevice` makes a copy dated 1000 for "anna" by a normal read;
 * `phoneWith` then plays a phone that answers, fails, stays silent or has changed its access. Each
 * test reads again and compares both the result and what is kept.
 */
import { expect, test } from "vitest";
import { type PhonebookReadResult, readPhonebookWithCache } from "./phonebook-cache";
import { openTestDevice } from "./phonebook-testing";

const book = [{ deviceId: "1", name: "Мама", phones: ["8 916 123-45-67"] }];
const newBook = [{ deviceId: "1", name: "Мама", phones: ["8 999 000-00-00"] }];

/** A phone whose plugin gives this address book. */
function phoneWith(answer: unknown, access = "granted") {
  // The plugin reads these fields at each call, so a test can still change them after the plugin
  // is made.
  const phone = { access, answer, wait: Promise.resolve() };
  const plugin: QuilbaPhoneContacts = {
    openSettings: async () => undefined,
    checkPermissions: async () => ({ contacts: phone.access }),
    async read() {
      await phone.wait;
      // An `Error` as the answer makes the read fail; a promise as the answer is waited for, so
      // one that never settles makes the phone silent.
      if (phone.answer instanceof Error) throw phone.answer;
      return phone.answer;
    },
  };
  return { phone, plugin };
}

/** A device that has a copy of the phone's address book. */
async function openDevice(clock = 1000) {
  const device = await openTestDevice();
  const kept = async () => (await device.store.loadSnapshot("anna", "phonebook/device-v1"))?.value;
  await readPhonebookWithCache({ plugin: phoneWith(book).plugin, loadStore: device.loadStore, clock: () => clock });
  // Polled, because the copy may be written only after the read has returned its result.
  await expect.poll(kept).toEqual({ version: 1, updated: clock, contacts: book });
  return { ...device, kept };
}

test("while the phone reads, its last complete book stands there", async () => {
  const { loadStore, kept } = await openDevice();
  const { phone, plugin } = phoneWith({ contacts: newBook });
  let finish = () => {};
  // Holds the read back until `finish` is called, which leaves time to see the preview.
  phone.wait = new Promise((resolve) => {
    finish = resolve;
  });
  const shown: PhonebookReadResult[] = [];
  const result = readPhonebookWithCache({ plugin, loadStore, onPreview: (copy) => shown.push(copy) });
  // Still the old book, marked as cached, although the phone has not answered yet.
  await expect.poll(() => shown).toEqual([{ contacts: book, complete: true, cached: true }]);
  finish();
  expect(await result).toMatchObject({ contacts: newBook, complete: true });
  await expect.poll(kept).toMatchObject({ contacts: newBook });
});

/**
 * Never settles, so only the time limit can end such a read.
 */
const silent = new Promise<never>(() => undefined);
const changed = "Доступ к контактам изменился. Обновите список или проверьте разрешение в настройках телефона.";
// The last column is the expected error; null means that the copy is given instead. Only "granted"
// allows that: with "denied" or "limited" the copy could show entries that the user no longer
// shares.
test.each<[string, string, unknown, string | null]>([
  ["the phone fails", "granted", new Error("Память телефона занята"), null],
  ["the phone is silent", "granted", silent, null],
  ["the phone gives no list", "granted", {}, null],
  ["access was refused", "denied", new Error("Нет доступа к контактам"), "Нет доступа к контактам"],
  ["access has gone meanwhile", "denied", book, changed],
  [
    "a part was allowed, and the phone is silent",
    "limited",
    silent,
    "Телефонная книга не ответила. Повторите обновление",
  ],
  ["a part was allowed, and the phone gives all", "limited", book, changed],
])("%s: the copy stands in only while the whole book may be seen", async (_, access, answer, error) => {
  const { loadStore } = await openDevice();
  const { plugin } = phoneWith(answer, access);
  // The short limit keeps the cases with a silent phone quick.
  const reading = readPhonebookWithCache({ plugin, loadStore, readTimeoutMs: 50 });
  // The copy comes from a complete read, yet it is given as incomplete and with `readFailed`, so a
  // caller can tell it from a fresh book.
  if (error) await expect(reading).rejects.toThrow(error);
  else expect(await reading).toEqual({ contacts: book, complete: false, cached: true, readFailed: true });
});

test("the copy is nobody else's", async () => {
  const { store, loadStore } = await openDevice();
  // After the change of owner no copy is found for the new one, so the phone's own error comes
  // through.
  await store.activateOfflineOwner("boris", undefined, true);
  const { plugin } = phoneWith(new Error("Память телефона занята"));
  await expect(readPhonebookWithCache({ plugin, loadStore })).rejects.toThrow("Память телефона занята");
});

// The last column is the time of the second read. At 2000 it is newer than the copy, so only its
// content or access can keep it from being written; at 500 it is older than the copy's 1000, and
// that alone must be enough.
test.each<[string, unknown, string, number]>([
  ["half of the book", { contacts: newBook, complete: false }, "granted", 2000],
  ["chosen entries", { contacts: newBook, complete: false, permission: "limited" }, "limited", 2000],
  ["a read that began before the kept one", newBook, "granted", 500],
  ["the same book", structuredClone(book), "granted", 2000],
])("%s: shown, but not written over the copy", async (_, answer, access, clock) => {
  const { store, loadStore, kept } = await openDevice();
  const before = await store.loadSnapshot("anna", "phonebook/device-v1");
  const result = await readPhonebookWithCache({
    plugin: phoneWith(answer, access).plugin,
    loadStore,
    clock: () => clock,
  });
  // The result must show the new reading even though it isn't kept.
  expect(result.contacts).toEqual(Array.isArray(answer) ? answer : newBook);
  // Writing isn't part of the awaited result, so a wrong write gets 100 ms to happen before the
  // check.
  await new Promise((done) => setTimeout(done, 100));
  expect(await kept()).toEqual(before?.value);
  // Equal values alone wouldn't reveal that the same content had been written again.
  expect((await store.loadSnapshot("anna", "phonebook/device-v1"))?.etag).toBe(before?.etag);
});
