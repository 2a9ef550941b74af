/** Values for date and time fields, in the time zone of this device. */

/** "2025-01-03T09:05" */
export function localDateInput(ms: number): string {
  const offset = new Date(ms).getTimezoneOffset() * 60_000;
  return new Date(ms - offset).toISOString().slice(0, 16);
}

/** "2025-01-03" */
export const localDay = (ms = Date.now()): string => localDateInput(ms).slice(0, 10);
