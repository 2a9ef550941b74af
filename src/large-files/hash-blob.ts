import { onDemand } from "../kit/on-demand";
import type { UploadSource } from "../outbox/upload-source";
import { refusal } from "./large-file-refusal";
import type { RunningDigest } from "./running-digest";

/** The digest of a file that is never whole in memory. The library for it comes when it is first needed. */

const blockBytes = 256 * 1024;
const largestBlock = 4 * 1024 * 1024;

export const startDigest = async (): Promise<RunningDigest> =>
  (await onDemand(import("./running-digest"))).createRunningDigest();

/** Lets the page draw and answer. A timer would wait 4 ms each time, and for a second in a window behind. */
const giveWay = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });

/** In small blocks: a cheap phone needs a twentieth of a second for 4 MiB. */
export async function addToDigest(digest: RunningDigest, bytes: Uint8Array): Promise<void> {
  for (let start = 0; start < bytes.length; start += blockBytes) {
    digest.add(bytes.subarray(start, start + blockBytes));
    await giveWay();
  }
}

export interface HashOptions {
  blockBytes?: number;
  /** Throws when nobody waits for the digest any more. */
  check?: () => void;
  yieldTask?: () => Promise<void>;
}

/** SHA-256 as 64 lowercase hex digits. */
export async function hashBlob(
  source: UploadSource,
  { blockBytes: step = blockBytes, check = () => undefined, yieldTask = giveWay }: HashOptions = {},
): Promise<string> {
  if (!Number.isSafeInteger(step) || step < 1 || step > largestBlock)
    throw refusal(400, "Неверный размер блока проверки");
  const digest = await startDigest();
  for (let start = 0; start < source.size; start += step) {
    check();
    const bytes = await source.slice(start, Math.min(start + step, source.size)).arrayBuffer();
    check();
    digest.add(new Uint8Array(bytes));
    await yieldTask();
  }
  check();
  return digest.soFar();
}
