import { unnamedAttachment } from "../model/attachment-names";
import { safeFileName } from "../store/attachment-file-name";

/** The name for a saved file. Phones take an audio file for a video when its name ends like one. */
export function mediaExportName(name: string, mime: string): string {
  const safe = safeFileName(name, unnamedAttachment);
  const type = mime.split(";", 1)[0]?.trim().toLowerCase();
  if (type === "audio/webm") return `${safe.replace(/\.(webm|weba)$/i, "")}.weba`;
  return type === "audio/mp4" ? safe.replace(/\.(mp4|m4a)$/i, ".m4a") : safe;
}
