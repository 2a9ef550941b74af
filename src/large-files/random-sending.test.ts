/*
 * Runs twenty random steps for one account and compares what the test servers hold in the end with
 * a list kept along the way. Windows share one device database, and each has a store that can be
 * cut off and a fetcher that goes silent with it. Steps go through `insist`, which repeats them in
 * a new window, while syncs run unawaited beside them. At the end a window that isn't cut off
 * syncs until the queue is empty, and only then are the lists compared.
 */
import { expect, test } from "vitest";
import { createDice } from "../../tests/dice";
import { uuid } from "../kit/ids";
import { createMessageQueue } from "../outbox/message-queue";
import { createMessageQueueController } from "../outbox/message-queue-controller";
import { createTestServer } from "../outbox/outbox-testing";
import { createQueuedMessageTransport } from "../outbox/queued-message-transport";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createLargeAttachmentSupport } from "./large-attachment-support";
import { createStagingServer } from "./staging-testing";

/**
 * The windows of one device send texts and files of every size, and take some back, while the line breaks by chance,
 * the device is slow, and a window or the service worker ends between any two writes. In the end everything has arrived
 * once, in its order and with its file. `seeds` can be hundreds.
 */
const seeds = Array.from({ length: 4 }, (_, index) => index + 1);

const troubles = ["lost", "down", { status: 500 }, { status: 503 }] as const;
/**
 * Sending a message stands here twice, so it is hit in two of five picks.
 */
const writes = ["GET /api/me", "POST /api/thread", "POST /api/thread", "POST /api/upload", "POST /api/message-cancel"];
const pieces = ["POST ", "POST /chunk", "POST /seal", "POST /publish"];
const people = ["anna", "boris", "vera"];

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
/** The life of a window. After its end its calls reach neither the device nor the network. */
function createWindowLife() {
  let left = Number.POSITIVE_INFINITY;
  const check = () => {
    if (left <= 0) throw new Error("the window has ended");
  };
  return {
    get isOver(): boolean {
      return left <= 0;
    },
    /** Ends the window after so many more calls of the device store. */
    endAfter(calls: number): void {
      left = calls;
    },
    // The count falls after the work, and the second check then hides the answer: with one call
    // left, the write is done but the window never learns of it. A repeat must therefore bear that
    // its first try has succeeded.
    async spend<Result>(work: () => Promise<Result>): Promise<Result> {
      check();
      const result = await work();
      left -= 1;
      check();
      return result;
    },
  };
}

const fileOf = (bytes: number) => new File([new Uint8Array(bytes).fill(bytes % 251)], `${bytes}.zip`);

async function run(seed: number): Promise<void> {
  // The steps, the store and the fetcher all roll this one dice, also after timers, so timing can
  // change who gets which roll and a seed may not repeat a run exactly.
  const dice = createDice(seed);
  const [owner, device] = [uuid(), uuid()];
  const server = createTestServer(owner);
  const staging = createStagingServer();
  staging.chunkBytes = 4096;

  async function openWindow() {
    const life = createWindowLife();
    const store = createOfflineStore({ name: device, ownerStorageKey: device });
    // Done on the bare store, so that opening a window uses up none of its calls.
    await store.activateOfflineOwner(owner);
    const mortal = Object.entries(store).map(([name, call]) => [
      name,
      async (...question: unknown[]) => {
        const answer = await life.spend(() => (call as (...all: unknown[]) => Promise<unknown>)(...question));
        // The answer is already taken when the pause begins, so another window can write in
        // between and this one goes on with an old value.
        if (name === "loadSnapshot" && dice.chance(0.2)) await pause(dice.upTo(30));
        return answer;
      },
    ]);
    const own: OfflineStore = Object.fromEntries(mortal);
    const fetcher = async (url: string, options?: RequestInit) => {
      await pause(dice.upTo(4));
      if (life.isOver) throw new TypeError("Failed to fetch");
      return (url.startsWith("/api/upload-staging") ? staging : server).fetcher(url, options);
    };
    const { controller, forOwner } = createLargeAttachmentSupport({ getOwner: () => owner, store: own, fetcher });
    const worker = createMessageQueueController({
      store: own,
      queue: createMessageQueue({ store: own }),
      transportFactory: () => createQueuedMessageTransport({ owner, fetcher }),
    });
    return { life, store, controller, worker, forOwner };
  }

  const windows = [await openWindow()];
  /**
   * Repeats `work` in a new window when one has ended in the middle, as a user does whose text is still in the field.
   */
  async function insist(work: (window: Awaited<ReturnType<typeof openWindow>>) => Promise<unknown>): Promise<void> {
    for (;;) {
      const window = dice.pick(windows);
      if (dice.chance(0.3)) window.life.endAfter(dice.upTo(60));
      try {
        await work(window);
        return;
      } catch (error) {
        // An error in a window that still lives is a real failure and must end the test.
        if (!window.life.isOver) throw error;
        windows[windows.indexOf(window)] = await openWindow();
      }
    }
  }

  const sent: Record<string, string[]> = { anna: [], boris: [], vera: [] };
  for (let step = 1; step <= 20; step += 1) {
    const target = dice.pick(people);
    // Made once for each step and outside `insist`, so a repeated enqueue brings the same revision
    // and must not become a second message.
    const [body, revision] = [`${step}`, uuid()];
    const message = { owner, scope: "chat", target, body, revision } as const;
    const kind = dice.pick(["text", "text", "small", "large", "large", "trouble", "trouble", "window", "cancel"]);
    const isSent = kind === "text" || kind === "small" || kind === "large";
    if (isSent) sent[target]?.push(kind === "text" ? body : `${body} + ${kind}`);
    if (kind === "text") await insist(({ controller }) => controller.enqueue(message));
    if (kind === "small")
      await insist(({ controller }) => controller.enqueue({ ...message, file: fileOf(1000 + step) }));
    if (kind === "large") {
      // Outlives a window: if one ends after `save` has answered, the next one skips the saving
      // and only enqueues.
      let attachmentRevision = "";
      await insist(async ({ forOwner }) => {
        const files = await forOwner(owner);
        // each choice has a revision of its own, until the device has the file
        if (!attachmentRevision)
          attachmentRevision = (await files.draft.save("chat", target, fileOf(9000 + step), uuid())).revision;
        await files.enqueueCached({ ...message, attachmentRevision });
      });
    }
    if (kind === "trouble" && dice.chance(0.5)) server.next(dice.pick(writes), dice.pick(troubles));
    else if (kind === "trouble") staging.next(dice.pick(pieces), dice.pick(troubles));
    // `push` answers the new length, so a third window drops the oldest from the list. That one
    // isn't ended, and its syncs run on.
    if (kind === "window" && windows.push(await openWindow()) > 2) windows.shift();
    if (kind === "cancel") {
      // A window outside the list is never given an end, so this read can't be cut off.
      const waiting = await (await openWindow()).controller.queue.read(owner);
      const unwanted = waiting.length > 0 ? dice.pick(waiting) : null;
      if (unwanted && unwanted.status !== "cancelled") {
        await insist(({ controller }) => controller.cancel(owner, unwanted.id, unwanted));
        // Bodies are step numbers and therefore unique: `12 + large` is found by its `12`.
        const others = sent[unwanted.target]?.filter((text) => text.split(" + ")[0] !== unwanted.body) ?? [];
        sent[unwanted.target] = others;
      }
    }
    const { controller, worker } = dice.pick(windows);
    // Not awaited, so that it overlaps the next steps. It may fail by chance, and a later sync has
    // to make up for it.
    if (dice.chance(0.6)) controller.sync(owner).catch(() => undefined);
    if (dice.chance(0.3)) worker.sync(owner).catch(() => undefined);
    if (dice.chance(0.3)) await pause(dice.upTo(60));
  }

  const { store, controller } = await openWindow();
  const arrived = () => {
    const lists: Record<string, string[]> = { anna: [], boris: [], vera: [] };
    for (const { target, body, media, deleted } of server.messages.values()) {
      // A file that came whole is in `server.files`; any other is taken for one sent in pieces.
      const kind = media && (server.files.has(media) ? "small" : "large");
      if (!deleted) lists[target]?.push(kind ? `${body} + ${kind}` : body);
    }
    return lists;
  };
  const left = async () => {
    await controller.sync(owner).catch(() => undefined);
    for (const target of people) {
      const messages = [...server.messages.values()].filter((message) => message.target === target);
      await store.saveSnapshot(owner, `/api/thread?scope=chat&target=${target}`, { messages });
    }
    return (await controller.queue.read(owner)).map(({ body, status }) => `${body} ${status}`);
  };
  // Troubles that are still waiting can break several syncs, so each poll syncs again.
  await expect.poll(left, { timeout: 20_000 }).toEqual([]);
  expect(arrived()).toEqual(sent);
}

test.each(seeds)("what is sent arrives once, in its order and with its file, whatever breaks: seed %i", run);
