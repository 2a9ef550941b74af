import { reportFault } from "../kit/faults";
import { isNobodysPhone, readFullPhone } from "../kit/phone-number";

/** The contact in the start form of the login page, and the way to confirm it. */

export interface LoginChoice {
  channel: string;
  contact: string;
}

export interface StartFields {
  phone: string;
  email: string;
  emailIsValid: boolean;
  /** The country code, only its digits. */
  country: string;
  channel: string;
}

/** The key under which the pauses of a contact are stored. It is the same on all pages. */
export function authRetryKey(channel: string, contact: string): string {
  const text = contact.trim();
  if (channel === "email") return text.toLowerCase();
  try {
    return readFullPhone(text);
  } catch (error) {
    reportFault(error);
    return text;
  }
}

/** Accepts a nickname in any case, with or without "@". */
export const isNickname = (text: string): boolean =>
  /^[a-z][a-z0-9_]{2,29}$/.test(text.trim().replace(/^@/, "").toLowerCase());

/** Null unless exactly one of the two fields contains a valid contact. */
export function readChoice(
  { phone, email, emailIsValid, country, channel }: StartFields,
  formatPhone: (value: string, countryCode: string) => string,
): LoginChoice | null {
  const number = phone.trim();
  const address = email.trim();
  if (number && address) return null;
  if (address) return emailIsValid ? { channel: "email", contact: address } : null;
  if (!number) return null;
  try {
    const contact = formatPhone(number, country);
    // this country isn't offered, and the list of countries lacks it, too
    return contact.startsWith("+380") || isNobodysPhone(contact) ? null : { channel, contact };
  } catch (error) {
    reportFault(error);
    return null;
  }
}
