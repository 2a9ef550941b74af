import { tidyPhone } from "../kit/phone-number";

/** A number is found however it is written down and however it is typed: "+7916…", "8 (916) …", "916-12". */

const digitsOf = (text: string): string => text.replace(/\D/g, "");

/** What a search compares of a number. */
export const numberDigits = (phone: string): string => digitsOf(tidyPhone(phone));

/** Tells of a number's digits whether they are searched for; null when the search is for something else. */
export function numberSearch(query: string): ((number: string) => boolean) | null {
  const text = query.normalize("NFKC").trim();
  const digits = digitsOf(text);
  if (!digits || !/^[+\d\s().-]+$/.test(text)) return null;
  // who dials within Russia begins with 8 where others begin with +7
  const fromAbroad = text.startsWith("8") ? `7${digits.slice(1)}` : digits;
  return (number) => number.includes(digits) || number.startsWith(fromAbroad);
}
