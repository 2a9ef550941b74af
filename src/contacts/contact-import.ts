import { cutText } from "../kit/cut-text";
import { reportFault } from "../kit/faults";
import { statusOf } from "../kit/records";
import type { AddressBookContact } from "./address-book";
import type { ImportRow } from "./contact-vcard-import";
import { formatPhoneInput } from "./phone-format";

/**
 * Imports the entries of a phone into the address book. Entries with the same number or e-mail address stay as they
 * are.
 */

export interface ImportOptions {
  rows: readonly ImportRow[];
  /** The current entries of the address book. */
  contacts: readonly AddressBookContact[];
  /** For numbers without a country code, such as "+375". */
  countryCode: string;
  save: (entry: Pick<AddressBookContact, "name" | "phone" | "email">) => Promise<unknown>;
  /** Called before each row with the number of finished ones. */
  onProgress: (done: number) => unknown;
}

export interface ImportResult {
  imported: number;
  failed: number;
}

export const canBeReached = ({ phone, email }: Pick<ImportRow, "phone" | "email">): boolean => Boolean(phone || email);

/**
 * A key that is the same for different spellings of a number. Anything that isn't a valid number is compared by its
 * digits.
 */
function numberKey(phone: string, countryCode: string): string {
  try {
    return formatPhoneInput(phone, countryCode).slice(1);
  } catch (error) {
    reportFault(error);
    return phone.replace(/\D/g, "");
  }
}

export async function importContacts({
  rows,
  contacts,
  countryCode,
  save,
  onProgress,
}: ImportOptions): Promise<ImportResult> {
  const keysOf = ({ phone, email }: Pick<ImportRow, "phone" | "email">) =>
    [numberKey(phone, countryCode), email.trim().toLowerCase()].filter(Boolean);
  const held = new Set(contacts.flatMap(keysOf));
  const result: ImportResult = { imported: 0, failed: 0 };
  // one request at a time: thousands at once would block every other request
  for (const [done, row] of rows.entries()) {
    await onProgress(done);
    const keys = keysOf(row);
    if (keys.some((key) => held.has(key))) continue;
    const { name, phone, email } = row;
    try {
      await save({
        name: cutText(name || phone || email, 100),
        phone: phone && formatPhoneInput(phone, countryCode),
        email: email.trim(),
      });
      for (const key of keys) held.add(key);
      result.imported += 1;
    } catch (error) {
      // the session has ended or belongs to another account, so no further row can be saved
      if ([401, 409].includes(statusOf(error))) throw error;
      result.failed += 1;
    }
  }
  return result;
}
