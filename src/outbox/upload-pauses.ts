import { messageOf, statusOf } from "../kit/records";
import type { AttachmentUploads } from "./attachment-upload";
import { HeldMessageError, holdsConversation } from "./held-message";

/** What a refused file may cost its sender; half as much after each further refusal. */
const bytesPerMs = 100;
/** A server that restarts is back soon, and the conversation behind the file waits for it. */
const bytesPerMsWhileAway = 1000;
const longestPauseMs = 3_600_000;

const isAway = (error: unknown): boolean => [502, 503, 504].includes(statusOf(error));

/**
 * The server refuses a file only when it has all of it, and every new text is a reason to try what waits. So a refused
 * one rests for a time that grows with its size, or until a person wants it sent.
 */
export function createUploadPauses(now = () => performance.now()) {
  const refusals = new Map<string, { error: unknown; pauseMs: number; until: number }>();

  async function attempt(
    { id, size }: { id: string; size: number },
    isRefusal: (error: unknown) => boolean,
    upload: () => Promise<string>,
  ): Promise<string> {
    const last = refusals.get(id);
    if (last && now() < last.until) throw new HeldMessageError(messageOf(last.error), statusOf(last.error));
    try {
      return await upload();
    } catch (error) {
      const firstPauseMs = size / (isAway(error) ? bytesPerMsWhileAway : bytesPerMs);
      const pauseMs = Math.min(last ? 2 * last.pauseMs : firstPauseMs, longestPauseMs);
      if (isRefusal(error)) refusals.set(id, { error, pauseMs, until: now() + pauseMs });
      throw error;
    }
  }

  return {
    guard: ({ upload, uploadExternal }: AttachmentUploads): AttachmentUploads => ({
      // without an answer it was the network, which may be back at once
      upload: (bytes, file, signal) =>
        attempt(
          { id: file.uploadId, size: bytes.size },
          (error) => statusOf(error) > 0,
          () => upload(bytes, file, signal),
        ),
      // a large one goes on where it was, unless the server wants nothing of it
      uploadExternal:
        uploadExternal &&
        ((file, signal) =>
          attempt(
            file,
            (error) => holdsConversation(error) || statusOf(error) === 409,
            () => uploadExternal(file, signal),
          )),
    }),
    end: (): void => refusals.clear(),
  };
}

export type UploadPauses = ReturnType<typeof createUploadPauses>;
