import { cutText } from "../kit/cut-text";
import { reportFault } from "../kit/faults";
import { statusOf } from "../kit/records";
import type { AddressBookContact } from "./address-book";
import type { ImportRow } from "./contact-vcard-import";
import { formatPhoneInput } from "./phone-format";

/** Brings the entries of a phone into the address book. Whoever is there already, by number or e-mail, stays as he is. */

export interface ImportOptions {
  rows: readonly ImportRow[];
  /** What the book holds at the moment. */
  contacts: readonly AddressBookContact[];
  /** For numbers that name no country: "+375". */
  countryCode: string;
  save: (entry: Pick<AddressBookContact, "name" | "phone" | "email">) => Promise<unknown>;
  /** Before each row: how many are done. */
  onProgress: (done: number) => unknown;
}

export interface ImportResult {
  imported: number;
  failed: number;
}

export const canBeReached = ({ phone, email }: Pick<ImportRow, "phone" | "email">): boolean => Boolean(phone || email);

/** Two ways to write a number have one key. What is no number is known by its digits. */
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
  // one after the other: thousands at once would keep the line from everything else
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
      // somebody else is signed in: nothing more can be written for this one
      if ([401, 409].includes(statusOf(error))) throw error;
      result.failed += 1;
    }
  }
  return result;
}
