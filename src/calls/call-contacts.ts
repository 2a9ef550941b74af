import type { AddressBookContact, AddressBookMatch } from "../contacts/address-book";
import { numberDigits, numberSearch } from "../contacts/number-search";
import { simPhoneUri } from "./sim-phone";

export interface PublicPerson {
  id: string;
  name?: string;
  allow_calls?: boolean | 0 | 1;
}

/** Of an entry of the address book what a call needs. It may name more numbers. */
export type CalledEntry = Pick<AddressBookContact, "id"> &
  Partial<Pick<AddressBookContact, "name" | "phone">> & { phones?: string[] };
export type CalledMatch = Pick<AddressBookMatch, "contact" | "member" | "canCall">;

/** Somebody who can be called. */
export interface CallContact {
  id: string;
  name: string;
  allow_calls: boolean;
  /** He is in the own address book. */
  contact: boolean;
  /** How many of the last calls were with him. */
  frequency: number;
  /** The first of the own numbers for him that a phone can dial. */
  simPhone: string | null;
  simPhones: string[];
}

export interface CallContactsOptions {
  me: string;
  people?: readonly PublicPerson[];
  book?: readonly CalledEntry[];
  matches?: readonly CalledMatch[];
  history?: readonly { peer: string }[];
  /** Members under their names in the phone's own book. */
  deviceContacts?: readonly { id: string; name: string; phones: readonly string[] }[];
}

const dialable = (phones: readonly (string | undefined)[]): string[] => [
  ...new Set(phones.filter((phone) => phone !== undefined && simPhoneUri(phone) !== null) as string[]),
];

const inRussian = new Intl.Collator("ru");

/** The own contacts first, then those who are called most. A number that a member shows of himself is never dialled. */
export function callContacts({
  me,
  people = [],
  book = [],
  matches = [],
  history = [],
  deviceContacts = [],
}: CallContactsOptions) {
  const entries = new Map<string, CalledEntry>();
  for (const entry of book) if (!entries.has(entry.id)) entries.set(entry.id, entry);

  const found = new Map<string, CallContact>();
  const strange = { contact: false, frequency: 0, simPhone: null, simPhones: [] };
  for (const { id, name, allow_calls } of people)
    if (id !== me) found.set(id, { id, name: name ?? "", allow_calls: Boolean(allow_calls), ...strange });

  for (const { contact, member, canCall } of matches) {
    const entry = entries.get(contact);
    if (!entry || member === me) continue;
    const simPhones = dialable([entry.phone, ...(entry.phones ?? [])]);
    found.set(member, {
      id: member,
      name: entry.name || found.get(member)?.name || "Контакт",
      allow_calls: Boolean(canCall),
      contact: true,
      frequency: 0,
      simPhone: simPhones[0] ?? null,
      simPhones,
    });
  }

  for (const { id, name, phones } of deviceContacts) {
    const person = found.get(id);
    if (!person) continue;
    const simPhones = dialable([...phones, ...person.simPhones]);
    Object.assign(person, { name, contact: true, simPhone: simPhones[0] ?? null, simPhones });
  }

  for (const { peer } of history) {
    const person = found.get(peer);
    if (person) person.frequency += 1;
  }
  return [...found.values()].sort(
    (one, other) =>
      Number(other.contact) - Number(one.contact) ||
      other.frequency - one.frequency ||
      inRussian.compare(one.name, other.name),
  );
}

/** By a part of the name, or of a number. */
export function filterCallContacts(contacts: readonly CallContact[], search: string): readonly CallContact[] {
  const query = search.trim().toLocaleLowerCase("ru");
  if (!query) return contacts;
  const isSearched = numberSearch(query);
  return contacts.filter(
    ({ name, simPhones }) =>
      name.toLocaleLowerCase("ru").includes(query) ||
      (isSearched !== null && simPhones.some((phone) => isSearched(numberDigits(phone)))),
  );
}
