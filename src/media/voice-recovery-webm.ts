import { reportFault } from "../kit/faults";
import { ElementCursor, ebml } from "./ebml";
import { inspectMedia, MEDIA_BYTES } from "./media-policy";
import { finalizeVoiceDuration } from "./voice-duration";

/** Repairs a recording that a crash has cut off in the middle of an element. */

const mostElements = 100_000;

/** When the last sound of a whole recording ends; 0 when this is none. */
function secondsOf(bytes: Uint8Array): number {
  try {
    const media = inspectMedia(bytes);
    return media?.mime === "audio/webm" ? media.seconds : 0;
  } catch (error) {
    reportFault(error);
    return 0;
  }
}

/** The offset after the last complete element. */
function findCut(bytes: Uint8Array): number {
  const element = new ElementCursor(bytes, { left: mostElements });

  /** Answers false when the element is missing or incomplete. */
  function readElement(at: number): boolean {
    element.budget.left -= 1;
    if (element.budget.left < 0) throw new Error("Слишком сложная структура аудио");
    let isThere: boolean;
    try {
      isThere = element.read(at);
    } catch (cause) {
      throw new Error("Повреждён заголовок восстановленного аудио", { cause });
    }
    if (isThere && !Number.isSafeInteger(element.end)) throw new Error("Повреждён размер восстановленного аудио");
    return isThere && element.end <= bytes.length;
  }

  if (!readElement(0) || element.id !== ebml.header || element.isOpenEnded) throw new Error("Нет заголовка WebM");
  const cantFinish = "Не удалось завершить восстановленное аудио";
  if (!readElement(element.end) || element.id !== ebml.segment || !element.isOpenEnded) throw new Error(cantFinish);

  let at = element.data;
  while (element.id !== ebml.cluster) {
    if (at === bytes.length) throw new Error(cantFinish);
    if (!readElement(at)) throw new Error("Неполные сведения восстановленного аудио");
    if (element.isOpenEnded && element.id !== ebml.cluster) throw new Error("Неизвестная структура аудио");
    at = element.end;
  }
  if (!element.isOpenEnded) throw new Error(cantFinish);

  at = element.data;
  while (at < bytes.length) {
    if (!readElement(at)) return at;
    if (element.isOpenEnded) throw new Error("Неизвестная структура блока аудио");
    at = element.end;
  }
  throw new Error("Повреждённая запись не может быть завершена автоматически");
}

/** Returns the recording to send. The copy on the device isn't changed. */
export async function finishRecoveredVoice(file: File): Promise<File> {
  if (file.type !== "audio/webm") return file;
  if (file.size > MEDIA_BYTES) throw new Error("Голосовая запись слишком большая");
  const bytes = new Uint8Array(await file.arrayBuffer());
  let seconds = secondsOf(bytes);
  if (seconds > 0) return finalizeVoiceDuration(file, { seconds });
  const whole = bytes.subarray(0, findCut(bytes));
  seconds = secondsOf(whole);
  if (seconds === 0) throw new Error("Не удалось проверить восстановленное аудио");
  const voice = new File([whole], file.name, { type: file.type, lastModified: file.lastModified });
  return finalizeVoiceDuration(voice, { seconds });
}
