/*
 * Drives several draft stores over one database to show which text stays current, which becomes a
 * copy and which goes when windows, sends and account switches interleave. `here` and `there` each
 * remember the revision that they last read or wrote, and a save based on an outdated one is kept
 * as a copy and rejected. `now` looks through `inspect`, which leaves that memory alone, so a
 * check doesn't alter what the next save of `here` is based on. `device` reaches the same records
 * directly.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createTextDraftStore, DraftConflictError, type TextDraftStore, type TextDraftView } from "./draft-store";
import { createOfflineStore, type OfflineStore } from "./offline-store";
import { countTransactions } from "./store-testing";

const chat = ["anna", "chat", "Мама/1"] as const;
/**
 * The slash and the Cyrillic letters show the difference between the two paths: the first holds
 * the target as it is, the second percent-encoded.
 */
const paths = ["draft/chat/Мама/1", "draft/versions-v1/chat/%D0%9C%D0%B0%D0%BC%D0%B0%2F1"] as const;

let name = "";
let device: OfflineStore;
/** The note of the last letter, for which a save doesn't wait. */
let noted: Promise<void> | undefined;
/** Every draft store here has a device store of its own, as every window has. */
function openWindow(): TextDraftStore {
  const store = createOfflineStore({ name });
  // `save` doesn't hand out the promise of its note, so it is kept here; a count of transactions
  // could otherwise end before the note is written.
  const noteTyped: typeof store.noteTyped = (...note) => {
    noted = store.noteTyped(...note);
    return noted;
  };
  return createTextDraftStore({ ...store, noteTyped });
}
let here: TextDraftStore;
let there: TextDraftStore;

beforeEach(() => {
  name = `drafts-${crypto.randomUUID()}`;
  device = createOfflineStore({ name });
  here = openWindow();
  there = openWindow();
});
afterEach(() => {
  void deleteDB(name);
});

/**
 * The current text comes first and the copies follow, so a list of one means that no copy is left.
 */
const bodies = (view: TextDraftView | null) => view && [view.body, ...view.conflicts.map((copy) => copy.body)];
const now = async () => bodies(await here.inspect(...chat));

describe("a draft typed in two windows", () => {
  test("survives as the newest text and one copy of each window that was behind", async () => {
    await here.save(...chat, "Привет", "r1");
    await there.read(...chat);
    await here.save(...chat, "Привет, мама", "r2");
    await expect(there.save(...chat, "Привет!", "r3")).rejects.toThrow(DraftConflictError);
    // A conflict doesn't move the revision that `there` is based on, so this save fails as well.
    // Its text replaces the earlier copy of the same window instead of adding a second one.
    await expect(there.save(...chat, "Привет!!", "r4")).rejects.toMatchObject({ copySaved: true });
    expect(await now()).toEqual(["Привет, мама", "Привет!!"]);
    // a window that has read the current text can go on with it
    await there.read(...chat);
    await there.save(...chat, "Привет, мама!", "r5", undefined, "m1");
    expect(await now()).toEqual(["Привет, мама!", "Привет!!"]);
    expect((await here.inspect(...chat))?.replyTo).toBe("m1");
  });

  test("goes on in the other window once the text here was sent", async () => {
    await there.read(...chat);
    await here.save(...chat, "Привет", "r1");
    await expect(there.save(...chat, "Ты до", "r2")).rejects.toThrow(DraftConflictError);
    await here.sent(...chat, "r1");
    // `there` still hasn't seen the newer revision, but the field is empty after the send, so its
    // text may become the current one, and its copy "Ты до" goes.
    await there.save(...chat, "Ты дома?", "r3");
    expect(await now()).toEqual(["Ты дома?"]);
    // a reply without any text yet is a draft, too
    await there.save(...chat, "", "r4", undefined, "m1");
    await expect(here.save(...chat, "Да", "r5")).rejects.toThrow(DraftConflictError);
  });

  test("loses no text when both windows write at the same moment", async () => {
    await here.save(...chat, "0", "start");
    const type = async (store: TextDraftStore, letter: string) => {
      await store.read(...chat);
      for (let count = 1; count <= 15; count += 1)
        await store.save(...chat, letter.repeat(count), `${letter}${count}`).catch((error: unknown) => {
          // Conflicts are expected while both windows type; another failure must still fail the
          // test.
          if (!(error instanceof DraftConflictError)) throw error;
        });
    };
    await Promise.all([type(here, "a"), type(there, "b")]);
    const texts = await now();
    // Either window may end up with the current text. The last text of the other one must then be
    // there as a copy.
    expect(texts).toContain("a".repeat(15));
    expect(texts).toContain("b".repeat(15));
  });

  test("restoring exchanges the texts under a new revision", async () => {
    await here.save(...chat, "главный", "r1", undefined, "m1");
    await expect(there.save(...chat, "отдельный", "r2")).rejects.toThrow();
    const restored = await there.restore(...chat, "r2", "r1");
    expect(bodies(restored)).toEqual(["отдельный", "главный"]);
    expect(restored.conflicts[0]?.replyTo).toBe("m1");
    // The new revision must differ from both old ones, or a window that knows one of them would
    // take the exchanged text for its own.
    expect(["r1", "r2"]).not.toContain(restored.revision);
    // the window that has restored the text goes on, while the other one has an outdated revision
    await there.save(...chat, "отдельный текст", "r3");
    await expect(here.save(...chat, "главный текст", "r4")).rejects.toThrow(DraftConflictError);
    // The first refusal is for an outdated current revision (r1, while r3 is stored), the next for
    // a copy that doesn't exist. Restoring the text that is current already changes nothing and
    // keeps r3.
    await expect(here.restore(...chat, "r1", "r1")).rejects.toThrow("Черновик изменился. Откройте сохранённые");
    await expect(here.restore(...chat, "gone", "r3")).rejects.toThrow("Выбранная версия изменилась");
    expect((await here.restore(...chat, "r3", "r3")).revision).toBe("r3");
  });

  test("discarding takes one copy", async () => {
    await here.save(...chat, "главный", "r1");
    await expect(there.save(...chat, "отдельный", "r2")).rejects.toThrow();
    await expect(here.discard(...chat, "r1", "r1")).rejects.toThrow("Текущий текст нельзя удалить");
    await expect(here.discard(...chat, "r9", "r1")).rejects.toThrow("Эта копия уже изменилась");
    expect(bodies(await here.discard(...chat, "r2", "r1"))).toEqual(["главный"]);
  });

  test("twenty copies are the most, and none is dropped for a new one", async () => {
    // Each copy has a writer of its own, so the new text can't take the place of an earlier copy
    // of its window and would be the twenty-first.
    const copies = Array.from({ length: 20 }, (_, index) => copy(`c${index}`));
    await device.updateSnapshotPair(chat[0], paths, () => [text("r1"), { backup: null, copies }]);
    await expect(here.save(...chat, "ещё один", "r2")).rejects.toThrow("Слишком много сохранённых версий черновика");
    // The current text and the twenty copies make 21.
    expect(await now()).toHaveLength(21);
  });
});

test("a letter is noted, and saved in a single transaction", async () => {
  const transactionsOf = (save: () => Promise<unknown>) =>
    countTransactions(async () => {
      await save();
      await noted;
    });
  await here.save(...chat, "П", "r1");
  // One transaction is for the note, the other for the draft. The stored revision is compared
  // inside that write, so no separate read is needed.
  expect(await transactionsOf(() => here.save(...chat, "Пр", "r2"))).toBe(2);
  // nor does the first one in a conversation that this window has just opened
  await there.read(...chat);
  expect(await transactionsOf(() => there.save(...chat, "При", "r3"))).toBe(2);
  // what another window has written since is noticed in that transaction
  await expect(here.save(...chat, "Прощай", "r4")).rejects.toThrow(DraftConflictError);
  expect(await now()).toEqual(["При", "Прощай"]);
});

test("letters that come faster than the device writes are written together", async () => {
  await here.save(...chat, "П", "r0");
  const type = (leaving?: Set<string>) =>
    Promise.all(
      [..."ривет, мама"].map((letter, at) => here.save(...chat, `П${letter}`, `r${at}`, undefined, null, leaving)),
    );
  const saved = await type();
  // All eleven saves are called before the first is written, so each passes its turn on to the
  // next. They all resolve with the view of the last one, whose text is "П" and the final "а".
  expect(new Set(saved.map(({ revision }) => revision)).size).toBe(1);
  expect(await now()).toEqual(["Па"]);
  // except for one that is being sent, and one after which something else happens
  const [first] = await Promise.all([
    here.save(...chat, "Отправлено", "s1"),
    here.save(...chat, "Дальше", "s2", undefined, null, new Set(["s1"])),
  ]);
  // The second save names s1 as leaving, so the first isn't folded into it but written by itself,
  // and its text stays as a copy beside "Дальше".
  expect(first.body).toBe("Отправлено");
  expect(await now()).toEqual(["Дальше", "Отправлено"]);
});

test("letters that a killed page hadn't saved are there, and never come back once they were sent", async () => {
  await here.save(...chat, "Прив", "r1");
  const openKilled = () => {
    const store = createOfflineStore({ name });
    // The draft write never settles, as if the page had died before it, while `noteTyped` still
    // reaches the device.
    return createTextDraftStore({ ...store, updateSnapshotPair: () => new Promise(() => undefined) });
  };
  const killed = openKilled();
  await killed.read(...chat);
  // a busy device may be far behind
  for (let count = 1; count <= 40; count += 1) void killed.save(...chat, `Прив${"е".repeat(count)}т`, `k${count}`);
  // Notes aren't awaited, so the result is polled. A poll may already store an intermediate text
  // such as k7; later notes list k7 among their earlier revisions and so can still follow it.
  await expect.poll(now).toEqual([`Прив${"е".repeat(40)}т`]);
  await there.read(...chat);
  await there.sent(...chat, "k40");
  // The note of k40 may still lie on the device, but it must not bring the sent text back.
  expect(await now()).toEqual([""]);
  // the next text was begun while the one before it was still leaving
  await there.save(...chat, "Первое", "r4");
  const next = openKilled();
  await next.read(...chat);
  void next.save(...chat, "Второе", "r5", undefined, null, new Set(["r4"]));
  // The note carries the leaving revisions as well, so "Первое" is kept as a copy although the
  // save of r5 never finished.
  await expect.poll(now).toEqual(["Второе", "Первое"]);
});

/**
 * A test further up uses these helpers, which works because test bodies run after the whole module
 * has been evaluated.
 */
const text = (revision: string) => ({ body: `текст ${revision}`, revision, replyTo: null, updated: 1 });
const copy = (revision: string) => ({ ...text(revision), writer: revision });

describe("a sent text", () => {
  test("leaves the field, and its copies go", async () => {
    await here.save(...chat, "отправляю", "r1", undefined, "m1");
    await expect(there.save(...chat, "отправляю", "r2")).rejects.toThrow();
    const view = await here.sent(...chat, "r1");
    expect(bodies(view)).toEqual(["", "отправляю"]);
    expect(view?.replyTo).toBe(null);
    expect(bodies(await here.sent(...chat, "r2"))).toEqual([""]);
    // `sent` made this window go on from the cleared revision, so the save meets no conflict.
    await here.save(...chat, "следующий", "r3");
  });

  test("does not touch what was typed since", async () => {
    await here.save(...chat, "первый", "r1");
    await here.save(...chat, "второй", "r2");
    // The current revision is r2 by now, so the late report about r1 must leave the field alone.
    expect(bodies(await there.sent(...chat, "r1"))).toEqual(["второй"]);
    expect(await here.sent("anna", "chat", "nothing", "r1")).toBe(null);
  });
});

test("drafts of older releases keep their copies", async () => {
  // The older form holds the copies inside the first record. The empty one can't be read and is
  // left out.
  await device.saveSnapshot(chat[0], paths[0], { ...text("r1"), replyTo: undefined, conflicts: [copy("old"), {}] });
  expect(await now()).toEqual(["текст r1", "текст old"]);
  await here.read(...chat);
  await here.save(...chat, "новый", "r2");
  expect(await now()).toEqual(["новый", "текст old"]);
  const stored = await device.loadSnapshotPair(chat[0], paths);
  // After the save the first record has no `conflicts`; the copies have moved to the second path.
  expect(stored?.[0]).toEqual({ body: "новый", revision: "r2", replyTo: null, updated: expect.any(Number) });
});

test("an account switch stops what waits, and the owner finds everything again", async () => {
  await device.activateOfflineOwner("anna");
  await here.save(...chat, "моё", "r1");
  const waiting = [here.save(...chat, "поздно", "r2"), here.save(...chat, "слишком поздно", "r3")];
  const epoch = (await device.activateOfflineOwner("boris", undefined, true)) ?? 0;
  const results = await Promise.allSettled(waiting);
  // Only the last result is checked, since the first save may have been written before the switch.
  expect(results.at(-1)).toMatchObject({
    reason: new Error("Черновик не сохранён: аккаунт или хранилище изменились"),
  });
  expect(await here.read(...chat)).toBe(null);
  expect(await here.sent(...chat, "r1")).toBe(null);
  // `discard` has to return a view and so turns a refused write into an error, where `sent`
  // answers null.
  await expect(here.discard(...chat, "r1", "r2")).rejects.toThrow("Аккаунт или хранилище изменились");
  expect(await here.read("boris", chat[1], chat[2])).toBe(null);
  expect(await device.activateOfflineOwner("anna", undefined, true)).toBe(epoch + 1);
  // How much was stored or noted before the switch depends on timing, so each of the three texts
  // is accepted; "поздно" also matches "слишком поздно".
  expect((await now())?.[0]).toMatch(/моё|поздно/);
});

test("what cannot be a draft is refused at once", async () => {
  const long = createTextDraftStore(device, { maxLength: 5 });
  // The arguments are checked before anything is noted or queued. The limits are passed by one:
  // 201 characters for a target, 6 for a text of at most 5.
  for (const [attempt, message] of [
    [() => here.read("anna", "story" as "chat", "1"), "Неверная переписка"],
    [() => here.read("anna", "chat", "1".repeat(201)), "Неверная переписка"],
    [() => long.save(...chat, "123456", "r"), "Черновик слишком длинный"],
    [() => here.save(...chat, "", ""), "Некорректная версия черновика"],
    [() => here.save(...chat, "", "r", undefined, "m 1"), "Некорректное исходное сообщение ответа"],
  ] as const)
    await expect(attempt()).rejects.toThrow(message);
  // The size is checked when the store is created, so this throws at once instead of rejecting:
  // below 1, above 16,000 and not whole.
  for (const maxLength of [0, 16_001, 1.5])
    expect(() => createTextDraftStore(device, { maxLength })).toThrow("Неверный размер черновика");
});
