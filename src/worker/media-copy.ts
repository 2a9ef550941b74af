import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { largestUpload } from "../model/largest-files";
import { namedMediaBlob } from "../store/attachment-file-name";

/** The largest file that is copied to the device on its way to the page. */
export const mostMediaBytes = largestUpload;

/**
 * Reads the copy of a media reply; null when it is larger than the limit. The page's own stream is not touched.
 * The time limit counts only while no bytes arrive: on a slow line a whole file takes minutes.
 */
export async function readMediaCacheBlob(
  response: Response,
  limit = mostMediaBytes,
  { timeoutMs = 20_000, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<File | null> {
  const reader = response.body?.getReader();
  async function readAll(_: AbortSignal, more: () => void): Promise<File | null> {
    const chunks: Uint8Array<ArrayBuffer>[] = [];
    let size = 0;
    for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
      signal?.throwIfAborted();
      more();
      size += part.value.length;
      if (size > limit) return null;
      chunks.push(part.value);
    }
    return namedMediaBlob(new Blob(chunks, { type: response.headers.get("content-type") ?? "" }), response);
  }
  const late = () => new DOMException("Фоновая копия медиа не завершилась вовремя", "TimeoutError");
  try {
    return await withDeadline(timeoutMs, readAll, late);
  } finally {
    // a copy that nobody reads any more would keep the rest of the file in memory
    reader?.cancel().catch(unheard);
  }
}
