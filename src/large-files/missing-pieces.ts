import type { UploadSource } from "../outbox/upload-source";
import type { UploadJob } from "./large-files";
import type { createPieceSize } from "./piece-size";
import { createReadAhead } from "./read-ahead";
import { type createStagingRequests, isUnanswered, type UploadCall, type UploadStage } from "./staging-requests";

export interface PieceUpload {
  server: ReturnType<typeof createStagingRequests>;
  source: UploadSource;
  job: UploadJob;
  /** The largest piece that the server takes. */
  limit: number;
  pieces: ReturnType<typeof createPieceSize>;
  /** Called after each piece. The next one waits for it. */
  onStage?: (stage: UploadStage) => Promise<void>;
}

/** Sends the pieces that the server doesn't have. While one is being sent, the next one is read. */
export async function sendMissingPieces(
  call: UploadCall,
  first: UploadStage,
  { server, source, job, limit, pieces, onStage }: PieceUpload,
): Promise<UploadStage> {
  const readPiece = createReadAhead(source);
  let stage = first;
  while (stage.offset < source.size) {
    const piece = await readPiece(stage.offset, pieces.atMost(limit));
    call.check();
    const bytes = piece.end - piece.start;
    const begun = performance.now();
    try {
      stage = await server.send(call, job, stage.id, piece);
      pieces.arrived(bytes, performance.now() - begun);
    } catch (error) {
      // only a piece without an answer may have been too large
      if (!isUnanswered(error) || !pieces.lost(bytes, performance.now() - begun)) throw error;
      // the piece may have arrived, and only its answer was lost
      stage = await server.rejoin(call, job);
    }
    await onStage?.(stage);
  }
  return stage;
}
