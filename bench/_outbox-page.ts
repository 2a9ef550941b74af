/*
 * Compares sending through the app's message queue with plain requests for the same number of
 * texts. The queue is filled once, and its entries serve as a pattern: each round writes them back
 * with new ids and times one sync, between two halves of plain requests. The page's `measure`
 * returns both times per round.
 */
import { createMessageQueueController } from "../src/outbox/message-queue-controller";
import * as offlineStore from "../src/store/offline-store";

/** Runs in the page of `outbox.ts`: sends texts through the queue, and the same texts as plain requests. */

export interface Job {
  owner: string;
  target: string;
  count: number;
}

export interface Measurement {
  plain: number;
  queue: number;
}

const controller = createMessageQueueController();

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

function texts(count: number): string[] {
  return Array.from({ length: count }, (_, index) => `Сообщение ${index}: буду в семь у входа, жди меня там.`);
}

/**
 * Sends one text after another, and reads each reply to its end before the next request. The first
 * refused one ends the measurement with the service's reply as the error.
 */
async function sendPlain({ owner, target, count }: Job): Promise<void> {
  for (const body of texts(count)) {
    const message = {
      scope: "chat",
      target,
      id: crypto.randomUUID(),
      body,
      media: null,
      draftRevision: crypto.randomUUID(),
    };
    const response = await fetch("/api/thread", {
      method: "POST",
      headers: { "content-type": "application/json", "x-quilba-account": owner },
      body: JSON.stringify(message),
    });
    const reply: unknown = await response.json();
    if (!response.ok) throw new Error(JSON.stringify(reply));
  }
}

const queuePath = "pending-send/message-queue";

async function fillQueue({ owner, target, count }: Job): Promise<void> {
  const message = { owner, scope: "chat", target } as const;
  for (const body of texts(count)) await controller.queue.enqueue({ ...message, body, revision: crypto.randomUUID() });
}

async function measure(job: Job, rounds: number): Promise<Measurement[]> {
  const { owner, count } = job;
  // The owner is activated before anything is put into the queue or read from it.
  await offlineStore.activateOfflineOwner(owner, undefined, true);
  await fillQueue(job);
  const waiting = await controller.queue.read(owner);
  const results: Measurement[] = [];
  for (let round = 0; round < rounds; round += 1) {
    const entries = waiting.map((entry) => ({ ...entry, id: crypto.randomUUID(), revision: crypto.randomUUID() }));
    // Saving the snapshot replaces the queue directly, outside the measured time, so enqueueing
    // isn't part of the result. New ids keep a round from repeating messages of an earlier one.
    await offlineStore.saveSnapshot(owner, queuePath, { version: 1, entries });
    // half of them run before and half after, so that changes in the load of the machine affect both
    const half = () => sendPlain({ ...job, count: count / 2 });
    // Needs an even count to send as many texts as the queue: 100 becomes 50 before and 50 after.
    const before = await timeOf(half);
    const queue = await timeOf(async () => {
      const { sent } = await controller.sync(owner);
      // A sync that leaves messages behind would look too fast, so it fails the measurement
      // instead.
      if (sent !== count) throw new Error(`${sent} of ${count} sent`);
    });
    results.push({ queue, plain: before + (await timeOf(half)) });
  }
  return results;
}

Object.assign(globalThis, { measure });
