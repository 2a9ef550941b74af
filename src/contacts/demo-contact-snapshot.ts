import { isRecord } from "../kit/records";
import { mostCharacters } from "../model/address-book-limits";
import { type AddressBookContact, readContact } from "./address-book";

/** What the device stores of the address book during the trial at localhost. */
export interface DemoContactBookSnapshot {
  /** The entries as the server last sent them. */
  remote: AddressBookContact[];
  /** Entries that were written here, in the order of their creation. */
  local: LocalContact[];
}

export type LocalContact = AddressBookContact & {
  /** Deleted here, though the server still has it. */
  hidden: boolean;
};

export const contactFields = Object.keys(mostCharacters) as (keyof typeof mostCharacters)[];

export const emptySnapshot: DemoContactBookSnapshot = { remote: [], local: [] };

/** Rows keep all other fields that the server sends. */
export const readRows = (rows: unknown): AddressBookContact[] =>
  (Array.isArray(rows) ? rows : []).flatMap((row: unknown) => {
    const contact = readContact(row);
    return contact && isRecord(row) ? { ...row, ...contact } : [];
  });

export function readSnapshot(stored: unknown): DemoContactBookSnapshot {
  if (!isRecord(stored)) return emptySnapshot;
  const local = readRows(stored.local).map((row) => ({ ...row, hidden: "hidden" in row && row.hidden === true }));
  return { remote: readRows(stored.remote), local };
}

/** The server's entries in their order, with the changes made here, followed by new ones. */
export function mergeRows({ remote, local }: DemoContactBookSnapshot): Map<string, LocalContact> {
  const rows = new Map(remote.map((row) => [row.id, { ...row, hidden: false }]));
  for (const row of local) rows.set(row.id, row);
  return rows;
}

export const cutFields = <Row extends AddressBookContact>(row: Row): Row => ({
  ...row,
  ...Object.fromEntries(contactFields.map((field) => [field, row[field].slice(0, mostCharacters[field])])),
});
