import { demoOfflineRequest } from "../kit/demo-offline-request";
import { isRecord } from "../kit/records";
import { type Fetcher, readFailed } from "../kit/request-json";
import { bytesDigest } from "../kit/text-digest";
import type { PieceUploadOptions } from "../outbox/queued-message-transport";
import { storedName, storedType } from "./large-file-parts";
import { refusal } from "./large-file-refusal";
import type { UploadJob } from "./large-files";
import { sendMissingPieces } from "./missing-pieces";
import { type PieceSender, senderFor } from "./piece-sending";
import { createPieceSize } from "./piece-size";
import { createStagingRequests, isUnanswered } from "./staging-requests";

export interface MessageFileOptions extends PieceUploadOptions {
  owner: string;
  fetcher?: Fetcher;
  sender?: PieceSender;
}

/** How long a request may be silent. */
const timeoutMs = 30_000;
/** How often a server may drop the same file before that counts as a refusal. */
const mostDropped = 10;

/**
 * Sends a photo or another file of a message in pieces, and answers the server's name for it. The id of the message is
 * all that one needs to go on: a page that is loaded anew and the service worker continue where the other has ended.
 */
export async function uploadMessageFile(
  file: Blob,
  { owner, uploadId, name, signal, fetcher = demoOfflineRequest, sender = senderFor(fetcher) }: MessageFileOptions,
): Promise<string> {
  const server = createStagingRequests({ owner, fetcher, sender, timeoutMs });
  const pieces = createPieceSize(timeoutMs);
  const call = { check: () => signal?.throwIfAborted(), signal };
  const { size } = file;
  const sha256 = await bytesDigest(await file.arrayBuffer());
  const described = { owner, filename: storedName(name), mime: storedType(file), size, sha256 };

  async function upload(requestId: string): Promise<string> {
    const job: UploadJob = { ...described, requestId, state: "uploading" };
    const { piece: limit } = await server.limits(call);
    const begun = await server.create(call, job);
    const { id, state } = await sendMissingPieces(call, begun, { server, source: file, job, limit, pieces });
    if (state !== "published") await server.seal(call, id);
    if (!(await server.publish(call, id, job))) throw refusal(409, "Публикация файла не подтверждена");
    return id;
  }

  // the server refuses the name of an upload that it has dropped, so each new one has the next number
  for (let dropped = 0; ; dropped += 1) {
    try {
      return await upload(dropped ? `${uploadId}-${dropped}` : uploadId);
    } catch (error) {
      // a status would say that the server has refused the file
      if (isUnanswered(error)) throw new Error(readFailed, { cause: error });
      if (!isRecord(error) || error.code !== "UPLOAD_EXPIRED" || dropped === mostDropped) throw error;
    }
  }
}
