import { reportFault } from "../kit/faults";
import { readFullPhone } from "../kit/phone-number";

/** What the start form of the login page says: the contact to confirm, and what is still missing. */

export interface LoginChoice {
  channel: string;
  contact: string;
}

export interface StartFields {
  phone: string;
  email: string;
  emailIsValid: boolean;
  /** Calling code, digits only. */
  country: string;
  channel: string;
}

/** Under this name the pauses of a contact are kept: it is the same on every page. */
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

/** A nickname as typed, with or without "@", in any case. */
export const isNickname = (text: string): boolean =>
  /^[a-z][a-z0-9_]{2,29}$/.test(text.trim().replace(/^@/, "").toLowerCase());

/** Null unless exactly one of the two fields holds a good contact. */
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
    // not offered: the list of countries lacks it too
    return contact.startsWith("+380") ? null : { channel, contact };
  } catch (error) {
    reportFault(error);
    return null;
  }
}
