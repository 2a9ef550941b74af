/*
 * Checks the durable drafts through separately opened stores that stand for windows on one device.
 * Helpers write over the present draft and turn a read into a plain string, so that texts and
 * refusals compare alike. A clock that the tests move drives the locks. The cases cover PINs and
 * their changes, competing windows, set-aside copies, deletion, unsent texts and records in an
 * older shape.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { DatingFields } from "../model/dating-fields";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import type { DatingDraftRead } from "./dating-draft-records";
import { createDatingDurableDrafts, createUnsentDating } from "./dating-durable-drafts";

const owner = "anna";
const text: DatingFields = { name: "Лиса", about: "Люблю горы", country: "Россия", city: "Казань" };
const yes = async () => ({ ok: true });
const lostAnswer = () => Promise.reject(new Error("Нет ответа"));
const minute = 60_000;

const openDevice = useDevice();
let device: OfflineStore;
/**
 * The clock reads this variable at each call, so moving it also affects drafts that are already
 * open.
 */
let now = 1_000_000;
beforeEach(() => {
  now = 1_000_000;
  device = openDevice();
});

/** Opens the drafts as another window would. */
const open = () => createDatingDurableDrafts({ store: openDevice(), clock: () => now });

/**
 * Asks for the present token first, so this write fits whatever is stored. Tests of a stale window
 * call `save` with an older token instead.
 */
async function write(pin: string | null, value: DatingFields = text, more = {}): Promise<DatingDraftRead> {
  const drafts = open();
  const { token, epoch } = await drafts.inspect(owner);
  return drafts.save(owner, value, pin, token, epoch, more);
}

const unsent = () => createUnsentDating(device).count(owner);
/**
 * Gives the name on success, the message on failure, and null when there is no draft.
 */
const outcome = (run: Promise<DatingDraftRead>) =>
  run.then(
    ({ value }) => value?.name ?? null,
    (error: Error) => error.message,
  );

const wrongPin = "Не удалось открыть локальный черновик с этим PIN";
const tooMany = "Слишком много попыток. Повторите через 15 минут";
const elsewhere = "Черновик изменён в другом окне";
const unsettled = "Завершите смену защиты при подключении к интернету";

test("behind a PIN nothing of the text lies open, and only this PIN of this account opens it", async () => {
  await write("1234");
  // Looks at the raw snapshot, past the code that opens it.
  const stored = JSON.stringify((await device.loadSnapshot(owner, "draft/dating-private-v1"))?.value);
  expect(stored).not.toMatch(/Лиса|горы|1234/);
  expect(await outcome(open().read(owner, "123"))).toBe("Введите PIN");
  expect(await outcome(open().read(owner, "1234"))).toBe("Лиса");
  await write(null);
  // An open draft doesn't look at the PIN, so even a malformed one is fine.
  expect(await outcome(open().read(owner, "anything"))).toBe("Лиса");

  await write("1234");
  const record = (await device.loadSnapshot(owner, "draft/dating-private-v1"))?.value;
  await device.activateOfflineOwner("boris", undefined, true);
  expect(await outcome(open().read(owner, "1234"))).toBe("Аккаунт изменился");
  await device.saveSnapshot("boris", "draft/dating-private-v1", record);
  // The owner's name is authenticated along with the sealed text. Under another owner the right
  // PIN fails to decrypt, which is reported like a wrong one.
  expect(await outcome(open().read("boris", "1234"))).toBe(wrongPin);
});

// One case has an unknown field, one has a name of 81 characters, and the last lacks three texts,
// which become empty.
test.each([
  [{ ...text, phone: "+7" }, "Некорректный черновик"],
  [{ ...text, name: "я".repeat(81) }, "Некорректное поле анкеты"],
  [{ name: "Лиса" }, "Лиса"],
])("of %o the device says %s", async (value, answer) => {
  expect(await outcome(write(null, value as DatingFields))).toBe(answer);
});

test("tries of all windows count together: the fifth wrong one closes the draft for 15 minutes", async () => {
  await write("1234");
  const windows = [open(), open()];
  // Tries alternate between the two windows, so a count kept in one window's memory would fall
  // short.
  const tryPin = (count: number, pin: string) => outcome((windows[count % 2] ?? open()).read(owner, pin));
  for (let count = 0; count < 4; count += 1) expect(await tryPin(count, "0000")).toBe(wrongPin);
  // The fifth try is counted and sets the lock before it decrypts. As the PIN is right, count and
  // lock are cleared again.
  expect(await tryPin(4, "1234")).toBe("Лиса");
  // The count starts from zero here. The fifth wrong try sets the lock but still reports a wrong
  // PIN; the refusal comes with the sixth, even for the right PIN.
  for (let count = 0; count < 5; count += 1) expect(await tryPin(count, "0000")).toBe(wrongPin);
  expect(await tryPin(5, "1234")).toBe(tooMany);
  // the server has accepted this PIN, so the lock of the device doesn't count
  expect((await open().read(owner, "1234", { ignoresLock: true })).value).toEqual(text);
  // The read that passed over the lock has cleared it, so five new tries are needed to set it
  // again.
  for (let count = 0; count < 5; count += 1) await tryPin(count, "0000");
  // Lands exactly on `lockedUntil`, which is enough to end the lock. The count then restarts at 1,
  // so four wrong tries leave room for a right fifth.
  now += 15 * minute;
  for (let count = 0; count < 4; count += 1) expect(await tryPin(count, "0000")).toBe(wrongPin);
  expect(await tryPin(4, "1234")).toBe("Лиса");
});

test("a window never writes over what another one has saved or deleted", async () => {
  const { token, epoch } = await write("1234");
  // Replaces the first token, which makes the window that still holds it outdated.
  const second = await write("1234", { ...text, name: "Волк" });
  await expect(open().save(owner, text, "1234", token, epoch)).rejects.toThrow(elsewhere);
  expect(await outcome(open().read(owner, "1234"))).toBe("Волк");
  await expect(open().clear(owner, token, epoch)).rejects.toThrow(elsewhere);
  await open().clear(owner, second.token, epoch);
  // A deletion leaves a token behind. Neither the token of the deleted draft nor null, which
  // stands for no draft ever, matches it.
  for (const old of [second.token, null])
    await expect(open().save(owner, text, "1234", old, epoch)).rejects.toThrow(elsewhere);
  // Goes through because `write` reads the token of the deletion first.
  expect(await outcome(write(null))).toBe("Лиса");
});

/**
 * Each row holds the word for the title, the PIN before and the PIN after; null means no PIN.
 */
const changes: [string, string | null, string | null][] = [
  ["set", null, "1234"],
  ["switched off", "1234", null],
  ["replaced", "1234", "4321"],
];
test.each(changes)("a PIN that is %s takes the text along, also after a lost answer", async (_, before, after) => {
  // Marked as confirmed, to show below that a change of PIN keeps this mark.
  await write(before, text, { confirmed: true });
  const commit = vi.fn(yes);
  expect((await open().changeProtection(owner, before, after, commit)).value).toEqual(text);
  expect(commit).toHaveBeenCalledOnce();
  expect(await open().read(owner, after)).toMatchObject({ value: text, confirmed: true });

  // Puts the draft back under the earlier PIN, so the same change can be made again with a lost
  // answer.
  await open().reprotect(owner, after, before);
  await expect(open().changeProtection(owner, before, after, lostAnswer)).rejects.toThrow("Нет ответа");
  // nobody knows which PIN holds now: it is read and written again only when the server has told
  expect(await outcome(open().read(owner, before))).toBe(unsettled);
  // Writing is refused as well, since the text would have to be closed with a PIN that may not
  // hold.
  expect(await outcome(write(before))).toBe(unsettled);
  // An answer without a true `ok` is no confirmation: the change stays pending and can still be
  // finished.
  await expect(open().finishProtectionChange(owner, before, after, async () => ({ ok: false }))).rejects.toThrow();
  await open().finishProtectionChange(owner, before, after, yes);
  expect(await outcome(open().read(owner, after))).toBe("Лиса");
});

test("a text whose PIN was replaced elsewhere stays readable with that one, under a lock of its own", async () => {
  await write("1234");
  // Changes the protection without the old PIN, so the text remains closed with 1234. The new PIN
  // can't open it in the next line.
  await open().commitProtectionWithoutRead(owner, yes);
  expect(await outcome(open().finishProtectionChange(owner, "4321", "4321", yes))).toBe(wrongPin);
  // Without an answer nothing is set aside; the same call succeeds afterwards.
  expect(await outcome(open().archiveAndReplace(owner, { ...text, name: "Волк" }, "4321", lostAnswer))).toBe(
    "Нет ответа",
  );
  await open().archiveAndReplace(owner, { ...text, name: "Волк" }, "4321", yes, { confirmed: true });
  expect(await outcome(open().read(owner, "4321"))).toBe("Волк");
  // The new draft is confirmed and doesn't count. The one unsent text is the copy that was set
  // aside.
  expect(await unsent()).toBe(1);

  const { retained } = await open().inspect(owner);
  expect(retained).toMatchObject([{ saved: now }]);
  const id = retained[0]?.id ?? "";
  expect(await outcome(open().readRetained(owner, id, "1234"))).toBe("Лиса");
  for (let count = 0; count < 5; count += 1)
    expect(await outcome(open().readRetained(owner, id, "4321"))).toBe(wrongPin);
  // Five wrong tries have locked the copy, while the next line opens the current draft: the two
  // are counted apart.
  expect(await outcome(open().readRetained(owner, id, "1234"))).toBe(tooMany);
  expect(await outcome(open().read(owner, "4321"))).toBe("Волк");

  // An ordinary save leaves the copies in place, whereas `clear` below removes them together with
  // the draft.
  await write("4321", { ...text, name: "Лось" });
  expect((await open().inspect(owner)).retained).toHaveLength(1);
  const { token, epoch } = await open().inspect(owner);
  await open().clear(owner, token, epoch);
  expect(await outcome(open().readRetained(owner, id, "1234"))).toBe("Копия не найдена");
});

test("the fifty-first copy doesn't push out another one", async () => {
  await write("1234");
  // Each round sets the present draft aside, which makes 50 copies beside the current one.
  for (let count = 0; count < 50; count += 1) await open().archiveAndReplace(owner, text, "1234", yes);
  // A string given to `toThrow` need only occur in the message. The refused call changes nothing:
  // still 50 copies, and the current name isn't the new one.
  await expect(open().archiveAndReplace(owner, { ...text, name: "Волк" }, "1234", yes)).rejects.toThrow("50");
  expect((await open().inspect(owner)).retained).toHaveLength(50);
  expect(await outcome(open().read(owner, "1234"))).toBe("Лиса");
});

test("a deleted profile is gone from the device with its copies, whoever has deleted it", async () => {
  const profile = { enabled: true, profile: "first" };
  const exists = async () => (await open().inspect(owner)).exists;
  const follow = async (state: { enabled: boolean; profile?: string }) => {
    const drafts = open();
    return drafts.followProfile(owner, await drafts.inspect(owner), state);
  };
  // Ties the drafts to the profile "first" before saving. It returns the state from before the
  // save, which a later step uses as an outdated view.
  const writeFirst = async () => {
    const drafts = open();
    const seen = await drafts.inspect(owner);
    await drafts.followProfile(owner, seen, profile);
    await drafts.save(owner, text, "1234", seen.token, seen.epoch);
    return seen;
  };

  await writeFirst();
  await open().archiveAndReplace(owner, text, "1234", yes);
  await open().deleteWithServer(owner, yes);
  expect(await open().inspect(owner)).toMatchObject({ exists: false, retained: [] });

  // the answer was lost: the next opening learns it from the server
  await writeFirst();
  await expect(open().deleteWithServer(owner, lostAnswer)).rejects.toThrow("Нет ответа");
  // The server still has the same profile, so the draft stays. Only the next answer, that there is
  // none, deletes it.
  expect(await follow(profile)).toBe(false);
  expect(await follow({ enabled: false })).toBe(true);
  expect(await exists()).toBe(false);

  // another device has deleted the profile, and begun a new one
  const before = await writeFirst();
  // A later ordinary save still belongs to the first profile, so the answer naming a second one
  // removes this text too.
  await write("1234", { ...text, name: "Волк" });
  expect(await follow({ enabled: true, profile: "second" })).toBe(true);

  // a draft that was written while the server was being asked is newer than its answer
  await writeFirst();
  // `before` was read ahead of later writes, so its token is no longer the present one and the
  // answer can't apply to this draft.
  expect(await open().followProfile(owner, before, { enabled: false })).toBe(false);
  expect(await exists()).toBe(true);
});

test("only a text that the server doesn't have counts as unsent", async () => {
  expect(await unsent()).toBe(0);
  const { token, epoch } = await write(null);
  const newer = await write(null, { ...text, name: "Волк" });
  // Confirming the token of a replaced text is no error but has no effect: the newer text stays
  // unsent.
  await open().confirm(owner, token ?? "", epoch);
  expect([await unsent(), (await open().read(owner, null)).confirmed]).toEqual([1, false]);
  await open().confirm(owner, newer.token ?? "", epoch);
  expect([await unsent(), (await open().read(owner, null)).confirmed]).toEqual([0, true]);
});

test("a draft that an older release has closed opens with its PIN, and so do the earlier ones in it", async () => {
  const path = "draft/dating-private-v1";
  // Seals a text with the present code, then wraps the sealed parts in the older flat shape, which
  // has no list of drafts and no `shown`.
  const keep = async (pin: string, name: string) => {
    await write(pin, { ...text, name });
    const stored = (await device.loadSnapshot(owner, path))?.value as { drafts: Record<string, unknown>[] };
    const { salt, iv, cipher } = stored.drafts[0] ?? {};
    return { token: name, protected: true, attempts: 0, lockedUntil: 0, salt, iv, cipher };
  };
  const retained = [{ id: "Рысь", saved: 5, record: await keep("1111", "Рысь") }];
  // `keep` writes to the same path, so it has to finish before the older record is saved over it.
  // The copy made above is already held in memory.
  await device.saveSnapshot(owner, path, { ...(await keep("2222", "Лиса")), retained });
  expect(await open().inspect(owner)).toMatchObject({ protected: true, retained: [{ id: "Рысь", saved: 5 }] });
  expect(await outcome(open().readRetained(owner, "Рысь", "1111"))).toBe("Рысь");
  expect(await outcome(open().read(owner, "2222"))).toBe("Лиса");

  await device.saveSnapshot(owner, path, { token: "t", protected: false, attempts: 0, lockedUntil: 0, fields: text });
  expect(await outcome(open().read(owner, null))).toBe("Лиса");
  // Even without any text the old token is carried over, so windows can still tell that something
  // was deleted.
  await device.saveSnapshot(owner, path, { token: "t", deleted: true });
  expect(await open().inspect(owner)).toMatchObject({ exists: false, token: "t" });
});
