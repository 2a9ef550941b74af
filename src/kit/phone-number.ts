/** Whether the value is a complete phone number: a plus sign and 8 to 15 digits (E.164). */
export const isPhoneNumber = (value: unknown): value is string =>
  typeof value === "string" && /^\+[1-9]\d{7,14}$/.test(value);

/** Whether a complete number can't belong to anybody: in Russia and Kazakhstan ten digits follow the code. */
export const isNobodysPhone = (phone: string): boolean => phone.startsWith("+7") && phone.length !== 12;

/** Also the marks of direction that phones put around a copied number. */
const separators = /[\s().\u00a0\u2010-\u2015\u200e\u200f\u202a-\u202e\u2066-\u2069-]/g;

/** Removes the separators from a typed number, and adds the plus sign if it begins with a country code. */
export function tidyPhone(value: unknown, { isRussian = true } = {}): string {
  const typed = String(value ?? "").replace(separators, "");
  // fields begin with "+7": behind it people write or paste the whole number, as they are used to
  const text = typed.replace(/^\+7(?=\+|00)/, "").replace(/^\+7[78](?=\d{10}$)/, "+7");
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
