/*
 * Runs the selection against an offline store with a database of its own for each test, and a
 * pretended server. `apply` drives a batch, notes each message in `sent` and then lets `answers`
 * decide how the server reacts. It turns success and failure alike into one plain result to
 * compare. Pages from `openPage` share the device but not their memory, so what one knows of
 * another's forwards comes from the journal.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { ApiError } from "../kit/request-json";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { fillDevice } from "../store/store-testing";
import { createForwardAttemptStore } from "./forward-attempt-store";
import {
  type BatchError,
  createMessageSelection,
  type MessageSelection,
  type SelectionAction,
} from "./message-selection";

const owner = "anna";
const target = "c1";

let name: string;
let device: OfflineStore;
/** What has reached the server: message and attempt. */
let sent: { id: string; attempt: string | null }[];
/** What the server answers about a message. */
let answers: Record<string, () => void>;
let open: string | null;

beforeEach(async () => {
  name = `selection-${crypto.randomUUID()}`;
  device = createOfflineStore({ name, ownerStorageKey: name });
  // The store must belong to the owner of the batch, or a forward fails before anything is sent.
  await device.activateOfflineOwner(owner, await device.offlineEpoch());
  sent = [];
  answers = {};
  open = target;
});
afterEach(() => deleteDB(name));

/** A page of its own over the same device. */
function openPage(...ids: string[]): MessageSelection {
  const selection = createMessageSelection({
    journal: createForwardAttemptStore({ store: device, epoch: device.offlineEpoch }),
  });
  // Must precede the toggles, since a new context clears the selection.
  selection.reset(owner, target);
  for (const id of ids) selection.toggle(id);
  return selection;
}

async function apply(selection: MessageSelection, action: SelectionAction = "forward") {
  const done: string[] = [];
  const failure = await selection
    .apply(action, {
      owner,
      target,
      getOwner: () => owner,
      // Read anew at each check, so a change of `open` in the middle of a batch is noticed.
      getTarget: () => open,
      async run(id, _, { attempt }) {
        // Noted before the answer, so a message counts as sent even when the answer is a failure.
        sent.push({ id, attempt });
        answers[id]?.();
      },
      onDone: (id) => done.push(id),
    })
    .then(() => null)
    .catch((error: BatchError) => error);
  // Holds for failures of every kind: what the error lists as processed is what `onDone` has
  // reported.
  if (failure) expect(failure.processed).toEqual(done);
  return { done, text: failure?.message ?? null, isUncertain: failure?.isUncertainForward ?? false };
}

const sentIds = () => sent.map(({ id }) => id).join(" ");
const refuse = (status: number) => () => {
  throw new ApiError("Не сейчас", status);
};

// The last value of a row tells what the failure leaves behind: null for no failure, false when
// the message has surely not arrived, true when it may have.
for (const [answer, fail, isUncertain] of [
  ["no trouble", () => undefined, null],
  ["a refusal", refuse(422), false],
  ["no access", refuse(403), false],
  ["a crash of the server", refuse(500), true],
  ["another account", refuse(409), true],
  [
    "a lost line",
    () => {
      throw new Error("Нет подтверждения");
    },
    true,
  ],
] as const) {
  test(`the second of three forwards meets ${answer}`, async () => {
    answers.m2 = fail;
    const selection = openPage("m1", "m2", "m3");
    const first = await apply(selection);
    if (isUncertain === null) {
      expect([sentIds(), selection.ids()]).toEqual(["m1 m2 m3", []]);
      return;
    }
    // The batch stops at m2. Only m1 leaves the selection, so a repeat begins with the message
    // that failed.
    expect(first).toMatchObject({ done: ["m1"], isUncertain });
    expect(selection.ids()).toEqual(["m2", "m3"]);

    answers = {};
    // also a page that has never heard of it knows what is open
    for (const page of isUncertain ? [selection, openPage("m3", "m2")] : []) {
      await page.prepareForward(owner, target);
      expect(page.uncertainForwardIds()).toEqual(["m2"]);
      // The open question stops the batch before its first message, so `sent` does not grow.
      expect(await apply(page)).toMatchObject({ done: [], isUncertain: true });
      expect(sentIds()).toBe("m1 m2");
    }
    if (isUncertain) await selection.confirmForwardReview();
    expect(await apply(selection)).toMatchObject({ done: ["m2", "m3"], text: null });
    expect(sentIds()).toBe("m1 m2 m2 m3");
    // Four sends carry four different attempts: the repeated m2 does not reuse its first one.
    expect(new Set(sent.map(({ attempt }) => attempt)).size).toBe(4);
  });
}

test("a device without room forwards, and asks before it repeats what may have arrived", async () => {
  onTestFinished(fillDevice());
  answers.m2 = refuse(500);
  const selection = openPage("m1", "m2");
  // The first round forwards m1 and fails at m2. The second is stopped before sending, hence its
  // empty list.
  for (const done of [["m1"], []]) expect(await apply(selection)).toMatchObject({ done, isUncertain: true });
  answers = {};
  // The same selection is used throughout, because it remembers the uncertain message in its own
  // memory.
  await selection.confirmForwardReview();
  expect(await apply(selection)).toMatchObject({ done: ["m2"], text: null });
  expect(sentIds()).toBe("m1 m2 m2");
});

test("a page that is killed between sending and answer leaves a question behind", async () => {
  const journal = createForwardAttemptStore({ store: device, epoch: device.offlineEpoch });
  // An attempt that is begun and never settled is what such a page leaves in the journal.
  await journal.begin(owner, target, "m1");
  const page = openPage("m1", "m2");
  expect(await apply(page)).toMatchObject({ done: [], isUncertain: true });
  expect(sent).toEqual([]);
});

test("a look counts only for the attempt that it followed", async () => {
  const journal = createForwardAttemptStore({ store: device, epoch: device.offlineEpoch });
  const earlier = await journal.begin(owner, target, "m1");
  const page = openPage("m1", "m2");
  // From here the page has observed `earlier`, and its confirmation will name that attempt.
  await page.prepareForward(owner, target);
  // another window looks, and sends again without an answer
  await journal.reviewed(owner, target, "m1", earlier);
  // Opens a newer attempt that the page has not observed yet.
  await journal.begin(owner, target, "m1");
  await expect(page.confirmForwardReview()).rejects.toThrow("Попытка изменилась. Проверьте получателя заново.");
  expect(await apply(page)).toMatchObject({ done: [], isUncertain: true });
  // Succeeds now, because the refused batch has looked into the journal again and observed the
  // newer attempt.
  await page.confirmForwardReview();
  expect(await apply(page)).toMatchObject({ done: ["m1", "m2"] });
});

test("a device that belongs to somebody else sends nothing", async () => {
  const page = openPage("m1");
  // The page still names the former owner through `getOwner`, so the refusal has to come from the
  // store and its journal.
  await device.activateOfflineOwner("boris", undefined, true);
  expect(await apply(page)).toMatchObject({ text: "Хранилище или аккаунт изменились: пересылка не начата" });
  expect(sent).toEqual([]);
});

test("who goes on to another conversation stops the rest", async () => {
  answers.m2 = () => {
    open = "c2";
  };
  for (const action of ["hide", "forward"] as const) {
    // The round before has left this at "c2".
    open = target;
    const { done, text } = await apply(openPage("m1", "m2", "m3"), action);
    expect(text).toBe("Переписка изменилась. Остальные сообщения не обработаны.");
    // m2 counts as done, since the conversation changes while it runs; the check before m3 stops
    // the batch.
    expect(done).toEqual(["m1", "m2"]);
  }
});

test("at most 100 messages are picked, and only in one conversation", () => {
  const selection = openPage(...Array.from({ length: 100 }, (_, index) => `m${index}`));
  expect(() => selection.toggle("one more")).toThrow("Выберите не больше 100 сообщений");
  // Deselecting m0 makes room for one. An id of 101 characters is turned down without an error,
  // and one of exactly 100 takes the free place.
  expect([selection.toggle("m0"), selection.toggle("x".repeat(101)), selection.toggle("x".repeat(100))]).toEqual([
    false,
    false,
    true,
  ]);
  // The same conversation again keeps the selection; another one empties it.
  selection.reset(owner, target);
  expect(selection.ids()).toHaveLength(100);
  selection.reset(owner, "c2");
  expect(selection.ids()).toEqual([]);
});
