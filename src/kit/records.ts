import { reportFault } from "./faults";
/** For the readers at the door: data from the server, the device store and other windows enters as `unknown`. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The records of a list; whatever else it holds or is counts as nothing. */
export const recordsOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

/** A field of a record that should be a text: whatever else it is counts as empty. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** Ours are written for people. The engine and the libraries speak English, and may quote what they were given. */
const isSentence = ({ name, message }: Error): boolean =>
  /[а-яё]/i.test(message) && !/^(Eval|Range|Reference|Syntax|Type|URI)Error$/.test(name);

/** The device has no room left. */
export const isOutOfRoom = (error: unknown): boolean =>
  error instanceof DOMException && error.name === "QuotaExceededError";

/** The sentence for the user: that of the error, else that of the place where it was caught. */
export function messageOf(error: unknown, fallback = "Не удалось выполнить действие. Повторите."): string {
  if (error instanceof DOMException)
    return isOutOfRoom(error)
      ? "На устройстве закончилось место. Освободите память и повторите."
      : "Устройство не смогло выполнить действие. Повторите.";
  if (error instanceof Error && isSentence(error)) return error.message;
  reportFault(error);
  return fallback;
}

/** Called off: by the person, or by who had begun it. */
export const isAbort = (error: unknown): boolean => isRecord(error) && error.name === "AbortError";

/** The HTTP status of a refusal; 0 for an error of another kind. */
export const statusOf = (error: unknown): number =>
  isRecord(error) && typeof error.status === "number" ? error.status : 0;

/** A list that comes as JSON text; a broken one counts as empty. */
export function readList(value: unknown): unknown[] {
  try {
    const list: unknown = JSON.parse(textOf(value));
    return Array.isArray(list) ? list : [];
  } catch (error) {
    reportFault(error);
    return [];
  }
}
