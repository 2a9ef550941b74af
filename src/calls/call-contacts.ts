import type { AddressBookContact, AddressBookMatch } from "../contacts/address-book";
import { numberDigits, numberSearch } from "../contacts/number-search";
import { textOf } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import type { PublicPerson } from "../model/person";
import { simPhoneUri } from "./sim-phone";

/** The part of an address book entry that a call needs. An entry may have further numbers. */
export type CalledEntry = Pick<AddressBookContact, "id"> &
  Partial<Pick<AddressBookContact, "name" | "phone">> & { phones?: string[] };
export type CalledMatch = Pick<AddressBookMatch, "contact" | "member" | "canCall">;

/** Somebody who can be called. */
export interface CallContact {
  id: string;
  name: string;
  allow_calls: boolean;
  /** This person is in the user's own address book. */
  contact: boolean;
  /** How many of the last calls were with this person. */
  frequency: number;
  /** The first number in the user's own entry for this person that a phone can dial. */
  simPhone: string | null;
  simPhones: string[];
}

export interface CallContactsOptions {
  me: string;
  people?: readonly PublicPerson[];
  book?: readonly CalledEntry[];
  matches?: readonly CalledMatch[];
  history?: readonly { peer: string }[];
  /** Names that the phone's own address book has for members. */
  deviceContacts?: readonly { id: string; name: string; phones: readonly string[] }[];
}

const dialable = (phones: readonly (string | undefined)[]): string[] => [
  ...new Set(phones.filter((phone) => phone !== undefined && simPhoneUri(phone) !== null) as string[]),
];

const inRussian = new Intl.Collator("ru");

/**
 * The user's own contacts first, then the people called most often. A number that members publish in their profile
 * is never dialled.
 */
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
    if (id !== me) found.set(id, { id, name: textOf(name), allow_calls: Boolean(allow_calls), ...strange });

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

/** Finds people by a part of their name or number. */
export function filterCallContacts(contacts: readonly CallContact[], search: string): readonly CallContact[] {
  if (!search.trim()) return contacts;
  const isFound = createTextSearch(search);
  const isSearched = numberSearch(search);
  return contacts.filter(
    ({ name, simPhones }) =>
      isFound(foldText(name)) || (isSearched !== null && simPhones.some((phone) => isSearched(numberDigits(phone)))),
  );
}
