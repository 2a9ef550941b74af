import { messageOf, statusOf } from "../kit/records";
import type { AttachmentUploads } from "./attachment-upload";
import { HeldMessageError, holdsConversation } from "./held-message";

/** The first pause after a refusal is the size of the file divided by this. Each further refusal doubles it. */
const bytesPerMs = 100;
/** The same while the server restarts: it will soon be back, so the pause is shorter. */
const bytesPerMsWhileAway = 1000;
const longestPauseMs = 3_600_000;

const isAway = (error: unknown): boolean => [502, 503, 504].includes(statusOf(error));

/**
 * Pauses the upload of refused files. The server refuses a file only after it has received all of it, and each new
 * message tries the waiting ones again. The pause grows with the size of the file, and ends early when the user wants
 * it sent.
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
      // without an answer the network has failed, which may be back at once: no pause
      upload: (bytes, file, signal) =>
        attempt(
          { id: file.uploadId, size: bytes.size },
          (error) => statusOf(error) > 0,
          () => upload(bytes, file, signal),
        ),
      // a large file goes on where it was interrupted, so it pauses only after a refusal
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
