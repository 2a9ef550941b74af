import { unheard } from "../kit/faults";
import { largestUpload } from "../model/largest-files";

export const previewLimit = largestUpload;

/**
 * Downloads the body of a reply. Returns null as soon as it exceeds the limit. `check` runs for each piece and can end
 * the download by throwing.
 */
export async function readPreviewBody(
  response: Response,
  limit = previewLimit,
  check: () => void = () => {},
): Promise<Blob | null> {
  const reader = response.body?.getReader();
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  try {
    if (Number(response.headers.get("content-length")) > limit) return null;
    for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
      check();
      size += part.value.length;
      if (size > limit) return null;
      parts.push(part.value);
    }
    check();
    return new Blob(parts, { type: response.headers.get("content-type") ?? "" });
  } finally {
    reader?.cancel().catch(unheard);
  }
}
