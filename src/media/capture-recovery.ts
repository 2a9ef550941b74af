import type { Chain } from "../kit/chain";
import { SMALL_ATTACHMENT_BYTES } from "../store/kept-file";

/**
 * A recording lives in the memory of the page until it is in the composer. A copy on the device follows it meanwhile, so
 * that a crash costs its last seconds only.
 */
export interface CaptureRecoveryHandle<Copy = unknown> {
  /** Makes this snapshot the copy. False: another recording has taken its place, or the account has changed. */
  checkpoint(file: Blob): Promise<boolean>;
  /** The recording has ended, and its copy stays. */
  finish(): Promise<Copy | null>;
  /** The recording is safe elsewhere, or nobody wants it: its copy goes. Also after `finish`. */
  discard(): Promise<boolean>;
}

export interface CaptureSteps<Copy> extends Pick<CaptureRecoveryHandle<Copy>, "finish" | "discard"> {
  /** Of this recording; each of its revisions begins with it. */
  token: string;
  save(file: Blob, revision: string): Promise<boolean>;
}

export const isRecording = (file: Blob, kind: "audio" | "video"): boolean =>
  file.type.startsWith(`${kind}/`) && file.size > 0 && file.size <= SMALL_ATTACHMENT_BYTES;

const lockOf = (token: string) => `quilba-recording-${token}`;

/** Whether a window still records what this revision is a copy of. It ends with the recording, and with its window. */
export async function isBeingRecorded(revision: string): Promise<boolean> {
  const { held = [] } = await navigator.locks.query();
  return held.some(({ name }) => name === lockOf(revision.split(":")[0] ?? ""));
}

/** Takes the steps one after another, and no snapshot after the end. */
export function createCaptureHandle<Copy>(
  queue: Chain,
  { token, save, finish, discard }: CaptureSteps<Copy>,
): CaptureRecoveryHandle<Copy> {
  let isOpen = true;
  let count = 0;
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  // other windows don't offer the copy meanwhile
  void navigator.locks.request(lockOf(token), () => ended);
  return {
    async checkpoint(file) {
      if (!isOpen) return false;
      count += 1;
      const revision = `${token}:${count}`;
      return queue(() => save(file, revision));
    },
    async finish() {
      isOpen = false;
      end();
      return queue(finish);
    },
    async discard() {
      isOpen = false;
      return queue(discard).finally(end);
    },
  };
}
