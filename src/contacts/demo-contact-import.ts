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

/** Brings rows into the book on the device: whoever has the same number or e-mail is the same. */

export interface ImportCounts {
  added: number;
  updated: number;
  skipped: number;
}

export const newContactId = () => `demo-contact-${uuid()}`;

/** The number that a written one stands for; what is none stays as it was written. */
function readNumber(phone: string, countryCode: string | undefined): string {
  try {
    return formatPhoneInput(phone, countryCode);
  } catch (error) {
    reportFault(error);
    return phone;
  }
}

/** The ids of the visible entries by number, and by e-mail. */
function createIndex(rows: Iterable<LocalContact>) {
  const ids = new Map<string, Set<string>>();
  const keysOf = ({ phone, email }: Pick<AddressBookContact, "phone" | "email">) => ({
    phone: phone.replace(/\D/g, ""),
    email: email.trim().toLowerCase(),
  });
  function change(row: LocalContact, step: (set: Set<string>) => void): void {
    for (const [kind, key] of Object.entries(keysOf(row))) {
      if (!key || row.hidden) continue;
      const place = `${kind} ${key}`;
      const set = ids.get(place) ?? new Set();
      step(set);
      ids.set(place, set);
    }
  }
  const add = (row: LocalContact) => change(row, (set) => set.add(row.id));
  for (const row of rows) add(row);

  function only(kind: string, key: string): string | undefined {
    const found = ids.get(`${kind} ${key}`) ?? new Set();
    if (found.size > 1)
      throw new Error("Найдено несколько контактов с одним телефоном или почтой. Проверьте записи перед импортом.");
    return [...found][0];
  }

  return {
    /** Undefined: nobody has this number or e-mail. Null: there is neither. */
    find(row: Pick<AddressBookContact, "phone" | "email">): string | undefined | null {
      const { phone, email } = keysOf(row);
      if (!phone && !email) return null;
      const [byPhone, byEmail] = [phone && only("phone", phone), email && only("email", email)];
      if (byPhone && byEmail && byPhone !== byEmail)
        throw new Error("Телефон и почта относятся к разным контактам. Проверьте импортируемую запись.");
      return byPhone || byEmail || undefined;
    },
    replace(old: LocalContact | undefined, row: LocalContact): void {
      if (old) change(old, (set) => set.delete(row.id));
      add(row);
    },
  };
}

/** Notes that are there stay; name, number and e-mail follow the import. */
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

/** Throws when a row fits two entries. */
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
    // what the server has alone is taken over once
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
