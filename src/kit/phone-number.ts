/** Whether the value is a complete phone number: a plus sign and 8 to 15 digits (E.164). */
export const isPhoneNumber = (value: unknown): value is string =>
  typeof value === "string" && /^\+[1-9]\d{7,14}$/.test(value);

const separators = /[\s().\u00a0\u2010-\u2015-]/g;

/** Removes the separators from a typed number, and adds the plus sign if it begins with a country code. */
export function tidyPhone(value: unknown, { isRussian = true } = {}): string {
  const text = String(value ?? "").replace(separators, "");
  if (/^00[1-9]\d{7,14}$/.test(text)) return `+${text.slice(2)}`;
  if (isRussian && /^8\d{10}$/.test(text)) return `+7${text.slice(1)}`;
  if (isRussian && /^7\d{10}$/.test(text)) return `+${text}`;
  return text;
}

/** Reads a typed number that includes the country code. */
export function readFullPhone(value: unknown): string {
  const text = tidyPhone(value);
  if (isPhoneNumber(text)) return text;
  throw new Error("Введите полный номер с кодом страны");
}
