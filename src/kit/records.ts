/** For the readers at the door: data from the server, the device store and other windows enters as `unknown`. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The sentence for the user. The browser's own words are none: it names the trouble, in English. */
export function messageOf(error: unknown, fallback = ""): string {
  if (error instanceof DOMException)
    return error.name === "QuotaExceededError"
      ? "На устройстве закончилось место. Освободите память и повторите."
      : "Устройство не смогло выполнить действие. Повторите.";
  return error instanceof Error && error.message ? error.message : fallback;
}

/** The HTTP status of a refusal; 0 for an error of another kind. */
export const statusOf = (error: unknown): number =>
  isRecord(error) && typeof error.status === "number" ? error.status : 0;
