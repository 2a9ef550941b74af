/*
 * Indexes the people by the digits of their phone and by their lower-cased e-mail address, then
 * looks up each entry under both keys. Only an entry that leads to exactly one person gives a
 * match.
 */
import { type PublicPerson, readPeople } from "../model/person";
import type { AddressBookContact, AddressBookMatch } from "./address-book";

/**
 * Finds members among the entries by what they publish in their profiles. A name proves nothing, and an entry that
 * matches two members counts as no match.
 */

const phoneKey = (phone: unknown): string => (typeof phone === "string" ? phone.replace(/\D/g, "") : "");
const emailKey = (email: unknown): string => (typeof email === "string" ? email.trim().toLowerCase() : "");

const isTrue = (value: unknown): boolean => value === true || value === 1;

export function matchPublicContactProfiles(
  contacts: readonly AddressBookContact[],
  people: unknown,
): AddressBookMatch[] {
  const byKey = new Map<string, Map<string, PublicPerson>>();
  function enter(key: string, person: PublicPerson): void {
    // Without this, an entry that has no phone would match whoever publishes none.
    if (!key) return;
    const persons = byKey.get(key) ?? new Map();
    // Keyed by id, so a person listed twice under one number still counts once.
    byKey.set(key, persons.set(person.id, person));
  }
  for (const person of readPeople(people)) {
    enter(phoneKey(person.phone), person);
    enter(emailKey(person.public_email), person);
  }
  return contacts.flatMap(({ id, phone, email }) => {
    // Merged by id as well: phone and address of the same person give a size of 1, those of two
    // people give 2.
    const found = new Map([...(byKey.get(phoneKey(phone)) ?? []), ...(byKey.get(emailKey(email)) ?? [])]);
    const [first] = found;
    if (!first || found.size > 1) return [];
    const [member, { allow_calls, allow_messages }] = first;
    const allowsCalls = isTrue(allow_calls);
    return {
      contact: id,
      member,
      canCall: allowsCalls,
      allow_calls: allowsCalls,
      allow_messages: isTrue(allow_messages),
    };
  });
}
