import { onDemand } from "../kit/on-demand";
import type { UploadSource } from "../outbox/upload-source";
import { refusal } from "./large-file-refusal";
import type { RunningDigest } from "./running-digest";

/** Computes the digest of a file that is never whole in memory. The library for it is loaded at its first use. */

const blockBytes = 256 * 1024;
const largestBlock = 4 * 1024 * 1024;

export const startDigest = async (): Promise<RunningDigest> =>
  (await onDemand(import("./running-digest"))).createRunningDigest();

/** Lets the page draw and react. A timer would wait 4 ms each time, and a second in a background window. */
const giveWay = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });

/** Adds the bytes in small blocks, since a cheap phone needs 50 ms for 4 MiB. */
export async function addToDigest(digest: RunningDigest, bytes: Uint8Array): Promise<void> {
  for (let start = 0; start < bytes.length; start += blockBytes) {
    digest.add(bytes.subarray(start, start + blockBytes));
    await giveWay();
  }
}

export interface HashOptions {
  blockBytes?: number;
  /** Called between blocks. It throws when the digest is no longer needed. */
  check?: () => void;
  yieldTask?: () => Promise<void>;
}

/** The SHA-256 of a file, as 64 lowercase hex digits. */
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
