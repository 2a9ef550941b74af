import { tidyPhone } from "../kit/phone-number";

/** Finds a number however it is stored and however it is typed: "+7916…", "8 (916) …", "916-12". */

const digitsOf = (text: string): string => text.replace(/\D/g, "");

/** The digits of a stored number, for comparison. */
export const numberDigits = (phone: string): string => digitsOf(tidyPhone(phone));

/** Returns a function that tells whether a number's digits match; null when the query isn't a number. */
export function numberSearch(query: string): ((number: string) => boolean) | null {
  const text = query.normalize("NFKC").trim();
  const digits = digitsOf(text);
  if (!digits || !/^[+\d\s().-]+$/.test(text)) return null;
  // within Russia, numbers begin with 8 instead of +7
  const fromAbroad = text.startsWith("8") ? `7${digits.slice(1)}` : digits;
  return (number) => number.includes(digits) || number.startsWith(fromAbroad);
}
