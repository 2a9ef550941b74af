/** A telephone number as it is stored and sent: plus, country code, number, 8 to 15 digits in all (E.164). */
export const isPhoneNumber = (value: unknown): value is string =>
  typeof value === "string" && /^\+[1-9]\d{7,14}$/.test(value);

const separators = /[\s().\u00a0\u2010-\u2015-]/g;

/** A typed number without its separators; a plus sign leads when the country code is known to be there. */
export function tidyPhone(value: unknown, { isRussian = true } = {}): string {
  const text = String(value ?? "").replace(separators, "");
  if (/^00[1-9]\d{7,14}$/.test(text)) return `+${text.slice(2)}`;
  if (isRussian && /^8\d{10}$/.test(text)) return `+7${text.slice(1)}`;
  if (isRussian && /^7\d{10}$/.test(text)) return `+${text}`;
  return text;
}

/** A typed number that names its country itself. */
export function readFullPhone(value: unknown): string {
  const text = tidyPhone(value);
  if (isPhoneNumber(text)) return text;
  throw new Error("Введите полный номер с кодом страны");
}
