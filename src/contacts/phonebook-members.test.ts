/*
 * Checks when a search for members may rely on what the device has stored, and what is stored
 * after a search. Several tests first run a complete search through `openDevice`, which fills the
 * store of the account "anna", and then a second one with other options against the same store.
 * What `onBatch` receives is recorded, since it tells stored matches from fresh answers. Saving
 * goes on after a search has returned, so a test that looks into the store has to wait.
 */
import { expect, test } from "vitest";
import type { PhonebookMatch } from "./phonebook-batches";
import { matchPhonebookWithCache, type PhonebookMatchOptions, phonebookMemberSignature } from "./phonebook-members";
import { openTestDevice } from "./phonebook-testing";

/**
 * Its signature is "89161234567": the second text leaves only the digits 12, and fewer than seven
 * digits are dropped.
 */
const mother = { key: "0", phones: ["8 (916) 123-45-67", "доб. 12"] };
const plumber = { key: "1", phones: ["+7 905 000-77-16"] };
const nameless = { key: "2", phones: [] };
const contacts = [mother, plumber, nameless];
const found: PhonebookMatch[] = [
  ["0", { id: "mother" }],
  ["1", null],
  ["2", null],
];

/** The device after a search for members that began at this time. */
async function openDevice(clock = 1000) {
  const device = await openTestDevice();
  const kept = async () => (await device.store.loadSnapshot("anna", "phonebook/members-v1"))?.value;
  await matchPhonebookWithCache({ contacts, match: async () => found, ...device, clock: () => clock });
  // The search doesn't wait for its own save, hence the polling. Three contacts give two items,
  // because the nameless one has an empty signature.
  await expect.poll(kept).toMatchObject({ updated: clock, items: [{ member: { id: "mother" } }, { member: null }] });
  return { ...device, kept };
}

/**
 * Counted from the first search at 1000 ms. Nine minutes give an age of 540,000 ms, below the
 * limit of 600,000; ten minutes reach it exactly, which is already too old.
 */
const minutes = (count: number) => 1000 + count * 60_000;
const moved = { ...mother, phones: ["8 916 123 45 68"] };
test.each<[string, Partial<PhonebookMatchOptions>, number, boolean]>([
  ["nine minutes later", { mayKeep: true }, minutes(9), false],
  [
    "written in another way, in another order",
    { mayKeep: true, contacts: [plumber, { ...mother, phones: ["89161234567"] }] },
    minutes(9),
    false,
  ],
  ["a number has changed", { mayKeep: true, contacts: [moved, plumber] }, minutes(9), true],
  ["ten minutes later", { mayKeep: true }, minutes(10), true],
  ["the clock was put back", { mayKeep: true }, minutes(-1), true],
  ["somebody presses", {}, minutes(1), true],
])("%s: the numbers go out again only when they have to", async (_, options, clock, isAsked) => {
  const device = await openDevice();
  let asked = false;
  const seen: unknown[] = [];
  const matches = await matchPhonebookWithCache({
    contacts,
    async match() {
      asked = true;
      return [];
    },
    onBatch: (batch, known) => seen.push([Object.fromEntries(batch), known]),
    ...options,
    ...device,
    clock: () => clock,
  });
  expect(asked).toBe(isAsked);
  if (isAsked) return;
  expect(Object.fromEntries(matches)).toMatchObject({ [mother.key]: { id: "mother" }, [plumber.key]: null });
  expect(seen).toEqual([[Object.fromEntries(matches), { owner: "anna", cached: true }]]);
});

test("members that are known stand there at once, also without a network; who was none is asked about", async () => {
  const device = await openDevice();
  const seen: unknown[] = [];
  const onBatch = (...batch: unknown[]) => seen.push(batch);
  const match = () => Promise.reject(new Error("Нет сети"));
  // The failing search waits for the preview before it rejects, so the stored member has been
  // shown by then.
  await expect(matchPhonebookWithCache({ contacts, match, onBatch, ...device })).rejects.toThrow("Нет сети");
  expect(seen).toEqual([[[["0", { id: "mother" }]], { owner: "anna", cached: true }]]);
});

test("a fresh answer is never overwritten by an old one", async () => {
  const device = await openDevice();
  const seen: unknown[] = [];
  await matchPhonebookWithCache({
    contacts,
    async match(emit) {
      // Comes before the preview has read the store, so key "0" counts as answered.
      emit([["0", null]]);
      // Keeps the search open while the preview finishes. An immediate return would stop the
      // preview by itself, whatever had been answered.
      await new Promise((done) => setTimeout(done, 100));
      return [["0", null]];
    },
    onBatch: (batch) => seen.push(...batch),
    ...device,
  });
  expect(seen).toEqual([["0", null]]);
});

test.each<[string, Partial<PhonebookMatchOptions>]>([
  ["the screen has gone", { isCurrent: () => false }],
  ["nobody waits for more", { onBatch: () => false }],
])("%s: half an answer is not kept", async (_, options) => {
  const device = await openTestDevice();
  await matchPhonebookWithCache({
    contacts,
    async match(emit) {
      emit(found.slice(0, 1));
      return found.slice(0, 1);
    },
    ...options,
    ...device,
  });
  // Nothing reports that a save was left out, so it gets time to appear.
  await new Promise((done) => setTimeout(done, 100));
  expect(await device.store.loadSnapshot("anna", "phonebook/members-v1")).toBeNull();
});

test("the signature of an entry", () => {
  // The first two are one number in two spellings; 3 digits are too few and 16 too many.
  const phones = ["+7 916 123-45-67", "7 (916) 1234567", "112", "8 800 555 35 35", "1234567890123456"];
  expect(phonebookMemberSignature({ phones })).toBe("79161234567|88005553535");
});
