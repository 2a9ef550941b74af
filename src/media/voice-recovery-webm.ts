import { type ElementHead, ebml, readHead } from "./ebml";
import { inspectMedia, MEDIA_BYTES } from "./media-policy";
import { finalizeVoiceDuration } from "./voice-duration";

/** Makes a recording playable that a crash has cut off in the middle of an element. */

const mostElements = 100_000;

function isWholeVoice(bytes: Uint8Array): boolean {
  try {
    return inspectMedia(bytes)?.mime === "audio/webm";
  } catch {
    return false;
  }
}

/** Where the last whole element of the recording ends. */
function findCut(bytes: Uint8Array): number {
  let left = mostElements;

  function read(at: number): (ElementHead & { end: number }) | null {
    left -= 1;
    if (left < 0) throw new Error("Слишком сложная структура аудио");
    let head: ElementHead | null;
    try {
      head = readHead(bytes, at);
    } catch (cause) {
      throw new Error("Повреждён заголовок восстановленного аудио", { cause });
    }
    if (!head) return null;
    if (head.size === Infinity) return { ...head, end: bytes.length };
    if (!Number.isSafeInteger(head.size)) throw new Error("Повреждён размер восстановленного аудио");
    return { ...head, end: head.data + head.size };
  }

  const header = read(0);
  if (header?.id !== ebml.header || header.size === Infinity || header.end > bytes.length)
    throw new Error("Нет заголовка WebM");
  const segment = read(header.end);
  if (segment?.id !== ebml.segment || segment.size !== Infinity)
    throw new Error("Не удалось завершить восстановленное аудио");

  let at = segment.data;
  let cluster: ElementHead | undefined;
  while (!cluster && at < bytes.length) {
    const part = read(at);
    if (!part || part.end > bytes.length) throw new Error("Неполные сведения восстановленного аудио");
    if (part.id === ebml.cluster) cluster = part;
    else if (part.size === Infinity) throw new Error("Неизвестная структура аудио");
    at = part.end;
  }
  if (cluster?.size !== Infinity) throw new Error("Не удалось завершить восстановленное аудио");

  at = cluster.data;
  while (at < bytes.length) {
    const element = read(at);
    if (!element || element.end > bytes.length) return at;
    if (element.size === Infinity) throw new Error("Неизвестная структура блока аудио");
    at = element.end;
  }
  throw new Error("Повреждённая запись не может быть завершена автоматически");
}

/** The recording to send. The copy that it was made from stays as it is. */
export async function finishRecoveredVoice(file: File): Promise<File> {
  if (file.type !== "audio/webm") return file;
  if (file.size > MEDIA_BYTES) throw new Error("Голосовая запись слишком большая");
  const bytes = new Uint8Array(await file.arrayBuffer());
  if (isWholeVoice(bytes)) return finalizeVoiceDuration(file);
  const whole = bytes.subarray(0, findCut(bytes));
  if (!isWholeVoice(whole)) throw new Error("Не удалось проверить восстановленное аудио");
  return finalizeVoiceDuration(new File([whole], file.name, { type: file.type, lastModified: file.lastModified }));
}
