import { reportFault } from "../kit/faults";

/** Names for files that come from outside: sealed records, server replies, exports. */

const longestName = 240;

const extensions: Record<string, string> = {
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document": "docx",
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": "xlsx",
  "application/pdf": "pdf",
  "application/msword": "doc",
  "application/vnd.ms-excel": "xls",
  "image/jpeg": "jpg",
  "image/png": "png",
  "image/webp": "webp",
  "image/gif": "gif",
  "audio/mpeg": "mp3",
  "audio/wav": "wav",
  "audio/ogg": "ogg",
  "video/mp4": "mp4",
  "video/webm": "webm",
  "text/plain": "txt",
  "text/csv": "csv",
};

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** A name that can't lead out of its folder; the fallback when `name` holds none that could be used. */
export function safeFileName(name: unknown): string | null;
export function safeFileName<Fallback>(name: unknown, fallback: Fallback): string | Fallback;
export function safeFileName(name: unknown, fallback: unknown = null): unknown {
  if (typeof name !== "string" || name.trim() === "") return fallback;
  const cut = name
    .replace(/[/\\\u0000-\u001f\u007f]/g, "_")
    .trim()
    .slice(0, longestName);
  // the cut may have left half of a surrogate pair, which UTF-8 can't hold
  const plain = decoder.decode(encoder.encode(cut));
  return ["", ".", ".."].includes(plain) ? fallback : plain;
}

export function fallbackFileName(mime: string | null | undefined): string {
  const type = (mime ?? "").split(";", 1)[0]?.trim().toLowerCase() ?? "";
  return `file.${Object.hasOwn(extensions, type) ? extensions[type] : "bin"}`;
}

function extendedName(disposition: string): string | null {
  const value = /filename\*\s*=\s*utf-8'[^']*'([^;]+)/i.exec(disposition)?.[1];
  if (value === undefined) return null;
  try {
    return safeFileName(decodeURIComponent(value.trim().replace(/^"|"$/g, "")));
  } catch (error) {
    reportFault(error);
    return null;
  }
}

function plainName(disposition: string): string | undefined {
  const quoted = /filename\s*=\s*"((?:\\.|[^"\\])*)"/i.exec(disposition)?.[1]?.replace(/\\(.)/g, "$1");
  return quoted || /filename=([^;\s]+)/i.exec(disposition)?.[1];
}

export function responseFileName({ headers }: Pick<Response, "headers">): string {
  const disposition = headers.get("content-disposition") ?? "";
  return (
    extendedName(disposition) ?? safeFileName(plainName(disposition), fallbackFileName(headers.get("content-type")))
  );
}

/** The same bytes under the name that the reply gives them. */
export const namedMediaBlob = (blob: Blob, response: Pick<Response, "headers">): File =>
  new File([blob], responseFileName(response), { type: blob.type });
