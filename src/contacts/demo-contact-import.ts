import { reportFault } from "../kit/faults";
import { uuid } from "../kit/ids";
import type { AddressBookContact } from "./address-book";
import type { ImportRow } from "./contact-vcard-import";
import {
  contactFields,
  cutFields,
  type DemoContactBookSnapshot,
  type LocalContact,
  mergeRows,
} from "./demo-contact-snapshot";
import { formatPhoneInput } from "./phone-format";

/**
 * Imports rows into the address book on the device. Rows with the same number or e-mail address are the same person.
 */

export interface ImportCounts {
  added: number;
  updated: number;
  skipped: number;
}

export const newContactId = () => `demo-contact-${uuid()}`;

/** The normalised number; text that isn't a number stays as it is. */
function readNumber(phone: string, countryCode: string | undefined): string {
  try {
    return formatPhoneInput(phone, countryCode);
  } catch (error) {
    reportFault(error);
    return phone;
  }
}

/** Finds the ids of visible entries by number and by e-mail address. */
function createIndex(rows: Iterable<LocalContact>) {
  const ids = new Map<string, Set<string>>();
  const keysOf = ({ phone, email }: Pick<AddressBookContact, "phone" | "email">) => ({
    phone: phone.replace(/\D/g, ""),
    email: email.trim().toLowerCase(),
  });
  function changeIndex(row: LocalContact, step: (set: Set<string>) => void): void {
    for (const [kind, key] of Object.entries(keysOf(row))) {
      if (!key || row.hidden) continue;
      const place = `${kind} ${key}`;
      const set = ids.get(place) ?? new Set();
      step(set);
      ids.set(place, set);
    }
  }
  const addToIndex = (row: LocalContact) => changeIndex(row, (set) => set.add(row.id));
  for (const row of rows) addToIndex(row);

  function only(kind: string, key: string): string | undefined {
    const found = ids.get(`${kind} ${key}`) ?? new Set();
    if (found.size > 1)
      throw new Error("Найдено несколько контактов с одним телефоном или почтой. Проверьте записи перед импортом.");
    return [...found][0];
  }

  return {
    /** Undefined when no entry matches; null when the row has neither number nor address. */
    find(row: Pick<AddressBookContact, "phone" | "email">): string | undefined | null {
      const { phone, email } = keysOf(row);
      if (!phone && !email) return null;
      const [byPhone, byEmail] = [phone && only("phone", phone), email && only("email", email)];
      if (byPhone && byEmail && byPhone !== byEmail)
        throw new Error("Телефон и почта относятся к разным контактам. Проверьте импортируемую запись.");
      return byPhone || byEmail || undefined;
    },
    replace(old: LocalContact | undefined, row: LocalContact): void {
      if (old) changeIndex(old, (set) => set.delete(row.id));
      addToIndex(row);
    },
  };
}

/** Existing notes are kept; name, number and e-mail address come from the import. */
const joinRow = (old: LocalContact | undefined, { name, phone, email, comment, info }: ImportRow): LocalContact =>
  cutFields({
    ...old,
    id: old?.id ?? newContactId(),
    name: name || old?.name || phone || email,
    phone: phone || old?.phone || "",
    email: email || old?.email || "",
    comment: old?.comment || comment,
    info: old?.info || info,
    hidden: false,
  });

/** Fails when a row matches two entries. */
export function importInto(
  old: DemoContactBookSnapshot,
  rows: readonly ImportRow[],
  countryCode: string | undefined,
): { next: DemoContactBookSnapshot; counts: ImportCounts } {
  const all = mergeRows(old);
  const local = new Map(old.local.map((row) => [row.id, row]));
  const index = createIndex(all.values());
  const counts = { added: 0, updated: 0, skipped: 0 };
  for (const written of rows) {
    const row = { ...written, phone: written.phone && readNumber(written.phone, countryCode) };
    const id = index.find(row);
    const known = id ? all.get(id) : undefined;
    const joined = id === null ? null : joinRow(known, row);
    // an entry that only the server has is copied to the device first
    const before = joined && local.get(joined.id);
    if (!joined || (before && contactFields.every((field) => before[field] === joined[field]))) {
      counts.skipped += 1;
      continue;
    }
    all.set(joined.id, joined);
    local.set(joined.id, joined);
    index.replace(known, joined);
    if (known) counts.updated += 1;
    else counts.added += 1;
  }
  return { next: { ...old, local: [...local.values()] }, counts };
}
