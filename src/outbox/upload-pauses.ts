import { messageOf, statusOf } from "../kit/records";
import type { AttachmentUploads } from "./attachment-upload";
import { HeldMessageError } from "./held-message";

/** What a refused file may cost its sender; half as much after each further refusal. */
const bytesPerMs = 100;
const longestPauseMs = 3_600_000;

/**
 * The server refuses a file only when it has all of it, and every new text is a reason to try what waits. So a refused
 * one rests for a time that grows with its size, or until a person wants it sent.
 */
export function createUploadPauses(now = () => performance.now()) {
  const refusals = new Map<string, { error: unknown; pauseMs: number; until: number }>();

  return {
    guard:
      (upload: AttachmentUploads["upload"]): AttachmentUploads["upload"] =>
      async (bytes, file, signal) => {
        const last = refusals.get(file.uploadId);
        if (last && now() < last.until) throw new HeldMessageError(messageOf(last.error), statusOf(last.error));
        try {
          return await upload(bytes, file, signal);
        } catch (error) {
          const pauseMs = Math.min(last ? 2 * last.pauseMs : bytes.size / bytesPerMs, longestPauseMs);
          // without an answer it was the network, which may be back at once
          if (statusOf(error) > 0) refusals.set(file.uploadId, { error, pauseMs, until: now() + pauseMs });
          throw error;
        }
      },
    end: (): void => refusals.clear(),
  };
}

export type UploadPauses = ReturnType<typeof createUploadPauses>;
