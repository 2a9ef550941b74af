import type { Chain } from "../kit/chain";
import { heldNames, holdName } from "../kit/held-names";
import { recordingOf } from "../store/file-departure";
import { SMALL_ATTACHMENT_BYTES } from "../store/kept-file";

/**
 * A recording exists only in the memory of the page until it is attached. Meanwhile a copy on the device is updated,
 * so that a crash costs only the last seconds.
 */
export interface CaptureRecoveryHandle<Copy = unknown> {
  /** The id of this recording. A file that is attached as this recording takes the place of the copy. */
  token: string;
  /**
   * Replaces the copy by this snapshot. Answers false when another recording has taken its place or the account has
   * changed.
   */
  checkpoint(file: Blob): Promise<boolean>;
  /** Ends the recording and keeps its copy. */
  finish(): Promise<Copy | null>;
  /** Removes the copy, because the recording is safe elsewhere or not wanted. It may be called after `finish`. */
  discard(): Promise<boolean>;
}

export interface CaptureSteps<Copy> extends Omit<CaptureRecoveryHandle<Copy>, "checkpoint"> {
  save(file: Blob, revision: string): Promise<boolean>;
}

export const isRecording = (file: Blob, kind: "audio" | "video"): boolean =>
  file.type.startsWith(`${kind}/`) && file.size > 0 && file.size <= SMALL_ATTACHMENT_BYTES;

const nameOf = (token: string) => `quilba-recording-${token}`;

/** Whether some window is still making the recording that this revision is a copy of. */
export async function isBeingRecorded(revision: string): Promise<boolean> {
  return (await heldNames()).includes(nameOf(recordingOf(revision)));
}

/** Runs the steps of one recording in order, and takes no snapshot after its end. */
export function createCaptureHandle<Copy>(
  queue: Chain,
  { token, save, finish, discard }: CaptureSteps<Copy>,
): CaptureRecoveryHandle<Copy> {
  let isOpen = true;
  let count = 0;
  // while the name is held, other windows don't offer to recover the copy
  const end = holdName(nameOf(token));
  return {
    token,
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
