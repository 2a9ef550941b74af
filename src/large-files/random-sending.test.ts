import { expect, test } from "vitest";
import { createDice } from "../../tests/dice";
import { uuid } from "../kit/ids";
import { createTestServer } from "../outbox/outbox-testing";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createLargeAttachmentSupport } from "./large-attachment-support";
import { createStagingServer } from "./staging-testing";

/**
 * The windows of one device send texts and files of every size, and take some back, while the line breaks by chance and the
 * device is slow. In the end everything has arrived once, in its order and with its file. `seeds` can be hundreds.
 */
const seeds = Array.from({ length: 4 }, (_, index) => index + 1);

const troubles = ["lost", "down", { status: 500 }, { status: 503 }] as const;
const writes = ["GET /api/me", "POST /api/thread", "POST /api/thread", "POST /api/upload", "POST /api/message-cancel"];
const pieces = ["POST ", "POST /chunk", "POST /seal", "POST /publish"];
const people = ["anna", "boris", "vera"];

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const fileOf = (bytes: number) => new File([new Uint8Array(bytes).fill(bytes % 251)], `${bytes}.zip`);

async function run(seed: number): Promise<void> {
  const dice = createDice(seed);
  const [owner, device] = [uuid(), uuid()];
  const server = createTestServer(owner);
  const staging = createStagingServer();
  staging.chunkBytes = 4096;

  async function openWindow() {
    const store = createOfflineStore({ name: device, ownerStorageKey: device });
    await store.activateOfflineOwner(owner);
    const slow: OfflineStore = {
      ...store,
      async loadSnapshot(...question) {
        const record = await store.loadSnapshot(...question);
        if (dice.chance(0.2)) await pause(dice.upTo(30));
        return record;
      },
    };
    const { controller, forOwner } = createLargeAttachmentSupport({
      getOwner: () => owner,
      store: slow,
      async fetcher(url, options) {
        await pause(dice.upTo(4));
        return (url.startsWith("/api/upload-staging") ? staging : server).fetcher(url, options);
      },
    });
    return { store, controller, files: await forOwner(owner) };
  }

  const windows = [await openWindow()];
  const sent: Record<string, string[]> = { anna: [], boris: [], vera: [] };
  for (let step = 1; step <= 20; step += 1) {
    const { controller, files } = dice.pick(windows);
    const target = dice.pick(people);
    const [body, revision] = [`${step}`, uuid()];
    const message = { owner, scope: "chat", target, body, revision } as const;
    const kind = dice.pick(["text", "text", "small", "large", "trouble", "trouble", "window", "cancel"]);
    const isSent = kind === "text" || kind === "small" || kind === "large";
    if (kind === "text") await controller.enqueue(message);
    if (kind === "small") await controller.enqueue({ ...message, file: fileOf(1000 + step) });
    if (kind === "large") {
      await files.draft.save("chat", target, fileOf(9000 + step), revision);
      await files.enqueueCached({ ...message, attachmentRevision: revision });
    }
    if (isSent) sent[target]?.push(kind === "text" ? body : `${body} + ${kind}`);
    if (kind === "trouble" && dice.chance(0.5)) server.next(dice.pick(writes), dice.pick(troubles));
    else if (kind === "trouble") staging.next(dice.pick(pieces), dice.pick(troubles));
    if (kind === "window" && windows.push(await openWindow()) > 2) windows.shift();
    if (kind === "cancel") {
      const waiting = await controller.queue.read(owner);
      const unwanted = waiting.length > 0 ? dice.pick(waiting) : null;
      if (unwanted && unwanted.status !== "cancelled") {
        await controller.cancel(owner, unwanted.id, unwanted);
        const others = sent[unwanted.target]?.filter((text) => text.split(" + ")[0] !== unwanted.body) ?? [];
        sent[unwanted.target] = others;
      }
    }
    if (dice.chance(0.6)) controller.sync(owner).catch(() => undefined);
    if (dice.chance(0.3)) await pause(dice.upTo(60));
  }

  const { store, controller } = await openWindow();
  const arrived = () => {
    const lists: Record<string, string[]> = { anna: [], boris: [], vera: [] };
    for (const { target, body, media, deleted } of server.messages.values()) {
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
  await expect.poll(left, { timeout: 20_000 }).toEqual([]);
  expect(arrived()).toEqual(sent);
}

test.each(seeds)("what is sent arrives once, in its order and with its file, whatever breaks: seed %i", run);
