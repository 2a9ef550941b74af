import { onDemand } from "../kit/on-demand";
import type { Fetcher } from "../kit/request-json";
import { createQueuedMessageTransport } from "../outbox/queued-message-transport";

/**
 * Sends what people write in the app with its files: messages, statuses and publications. A file whose loss would cost
 * too much leaves in pieces, and goes on after a reload.
 */
export const createFileTransport = (owner: string, fetcher?: Fetcher) =>
  createQueuedMessageTransport({
    owner,
    fetcher,
    async uploadInPieces(file, upload) {
      const { uploadMessageFile } = await onDemand(import("./message-file-upload"));
      return uploadMessageFile(file, { ...upload, owner, fetcher });
    },
  });
