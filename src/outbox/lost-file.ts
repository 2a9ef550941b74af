import { isRecord } from "../kit/records";

/**
 * The server may lose a file before it gets what the file belongs to: its owner has deleted it on the storage page, or it
 * has waited for too long. The device still has it then, and uploads it again.
 */

/** Whether the server has refused something because it no longer has the file. */
export const isFileLost = (error: unknown): boolean => isRecord(error) && error.code === "file-lost";

/** Sends something that names an uploaded file. If the server has lost that one, `upload` brings it up once more. */
export async function sendWithFile<Named, Reply>(
  named: Named,
  send: (named: Named) => Promise<Reply>,
  upload: ((named: Named) => Promise<Named>) | null,
): Promise<Reply> {
  try {
    return await send(named);
  } catch (error) {
    if (!isFileLost(error) || !upload) throw error;
    return send(await upload(named));
  }
}
