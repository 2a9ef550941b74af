/** The address that opens the phone's dialler with this number; null when nobody could dial it. */
export function simPhoneUri(value: unknown): string | null {
  if (typeof value !== "string" || value.length > 80 || !/^[\d+\s().-]+$/.test(value)) return null;
  const number = value.replace(/[\s().-]/g, "");
  return /^\+?\d{7,15}$/.test(number) ? `tel:${number}` : null;
}
