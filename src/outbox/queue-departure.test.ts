/*
 * Puts two sent messages, the first with a large file, into a freshly named offline store beside a
 * saved history page, then lets the queue decide which may leave. `historyReady` picks the entries
 * whose outcome the page settles, and `forget` receives just those and replaces them by proofs.
 * The two hooks for large files record their calls, so each case also shows whether the file had
 * to be readable first and whether it was released.
 */
import { expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { createOfflineStore } from "../store/offline-store";
import { rememberMessageAction } from "../worker/offline-message-marks";
import { createMessageQueue } from "./message-queue";
import { queuedMessage } from "./outbox-testing";
import { queuePath } from "./queued-message";

const file = { kind: "resumable-v1", name: "Отпуск.mp4", type: "video/mp4", size: 9, sha256: "0".repeat(64) } as const;
const sent = { status: "sent", created: 1000, sentAt: 1500 } as const;
const large = queuedMessage({
  ...sent,
  media: "film",
  deliveredMedia: "film",
  externalFile: { ...file, id: `large-${"0".repeat(64)}` },
});
const later = queuedMessage({ ...sent, id: "m2", revision: "draft-2", body: "Посмотри", created: 2000 });
/**
 * `older` was created before both entries and comes from the other person, so it can show how far
 * back a page reaches but never counts as an own message.
 */
const shown = { m1: { media: "film" }, m2: { body: "Посмотри" }, older: { created: 500, sender: "boris" } };

interface Saved {
  /** The messages of the page. */
  page: (keyof typeof shown)[];
  /**
   * Fields of the page beside its messages. With `m2` alone (created 3000) and a `nextCursor`, the
   * page doesn't reach back to `m1` (1000), so `m1` counts as further up and its file is asked
   * for. Without the cursor the page is the whole conversation, and `m1` counts as gone.
   */
  more?: object;
  isHidden?: boolean;
  isKept?: boolean;
}

test.each<[what: string, saved: Saved, leaving: string[], isFileAsked: boolean]>([
  ["the history shows it", { page: ["m1", "m2"] }, ["m1", "m2"], true],
  ["its file is not ready yet", { page: ["m1"], isKept: false }, [], true],
  ["it stands above the page", { page: ["m2"], more: { nextCursor: "c" } }, ["m1", "m2"], true],
  ["it stands above the window", { page: ["m2"], more: { window: { atOldest: false } } }, ["m1", "m2"], true],
  ["it has expired in a short conversation", { page: ["m2"] }, ["m1", "m2"], false],
  ["it has expired in a long one", { page: ["older", "m2"], more: { nextCursor: "c" } }, ["m1", "m2"], false],
  ["it was hidden as the newest one", { page: ["older"], isHidden: true }, ["m1"], false],
  ["it has expired as the newest one", { page: ["older"], more: { ttl: 5000 } }, ["m1", "m2"], false],
  ["it is not there yet, and will not last", { page: ["older"], more: { ttl: 1e15 } }, [], false],
  ["it is not there yet", { page: ["older"] }, [], false],
])("a message with a large file: %s", async (_, { page, more, isHidden, isKept = true }, leaving, isFileAsked) => {
  const store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
  // The order matters: an entry missing from the page is judged by whether a later one is shown.
  await store.saveSnapshot("anna", queuePath, { version: 1, entries: [large, later] });
  const common = { sender: "anna", body: "Привет", created: 3000, media: null, reply_to: null };
  const messages = page.map((id) => ({ ...common, ...shown[id], id }));
  await store.saveSnapshot("anna", "/api/thread?scope=chat&target=boris", { messages, ...more });
  const conversation = { owner: "anna", epoch: 0, scope: "chat", target: "boris" };
  if (isHidden) await rememberMessageAction(store, { ...conversation, message: "m1", action: "hide" });

  const asked: string[] = [];
  const released: string[] = [];
  const queue = createMessageQueue({
    store,
    async largeHistoryReady(_owner, _epoch, { id }) {
      asked.push(id);
      return isKept;
    },
    async releaseLargeReceipt(owner, _epoch, { id }, proofPath) {
      // The proof must already be stored when the file is released.
      expect((await store.loadSnapshot(owner, proofPath))?.value).toMatchObject({ id, status: "sent" });
      released.push(id);
      return true;
    },
  });
  const ready = await queue.historyReady("anna", 0, await queue.read("anna"));
  const gone = await queue.forget("anna", 0, ready);
  expect(gone.map(({ id }) => id)).toEqual(leaving);
  expect(asked).toEqual(isFileAsked ? ["m1"] : []);
  expect(released).toEqual(leaving.filter((id) => id === "m1"));
});
