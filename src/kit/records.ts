import { reportFault } from "./faults";

/** Whether the value is an object with fields. Use it to check data from the server, the device and other windows. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The objects in a list. Other entries are left out, and a value that is no list gives an empty one. */
export const recordsOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

/** The value if it is a text, else an empty text. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** Whether the message is written for users. Ours are in Russian; those of browsers and libraries are not. */
const isSentence = ({ name, message }: Error): boolean =>
  /[а-яё]/i.test(message) && !/^(Eval|Range|Reference|Syntax|Type|URI)Error$/.test(name);

/** Whether the error means that the device has no free space. */
export const isOutOfRoom = (error: unknown): boolean =>
  error instanceof DOMException && error.name === "QuotaExceededError";

/** The text that tells the user about an error: its own message if that is written for users, else `fallback`. */
export function messageOf(error: unknown, fallback = "Не удалось выполнить действие. Повторите."): string {
  reportFault(error);
  if (error instanceof DOMException)
    return isOutOfRoom(error)
      ? "На устройстве закончилось место. Освободите память и повторите."
      : "Устройство не смогло выполнить действие. Повторите.";
  return error instanceof Error && isSentence(error) ? error.message : fallback;
}

/** Whether the error means that the user or the code has cancelled the operation. */
export const isAbort = (error: unknown): boolean => isRecord(error) && error.name === "AbortError";

/** The HTTP status if the server has refused a request; 0 for other errors. */
export const statusOf = (error: unknown): number =>
  isRecord(error) && typeof error.status === "number" ? error.status : 0;

/** Parses a JSON text with a list. Anything else gives an empty list. */
export function readList(value: unknown): unknown[] {
  try {
    const list: unknown = JSON.parse(textOf(value));
    return Array.isArray(list) ? list : [];
  } catch (error) {
    reportFault(error);
    return [];
  }
}
