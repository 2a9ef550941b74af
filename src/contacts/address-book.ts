import { isRecord, textOf } from "../kit/records";

/** The address book: whom somebody has written down for himself, and who of them is a member. */

/** Unset fields are empty. */
export interface AddressBookContact {
  id: string;
  name: string;
  /** As the number identifies a person: +79161234567. */
  phone: string;
  email: string;
  /** A private note. */
  comment: string;
  info: string;
}

/** An entry of the address book that is a member. */
export interface AddressBookMatch {
  /** The entry's id. */
  contact: string;
  /** The account's. */
  member: string;
  /** He takes calls from the reader. */
  canCall: boolean;
  allow_calls: boolean;
  allow_messages: boolean;
}

export function readContact(row: unknown): AddressBookContact | null {
  if (!isRecord(row) || !textOf(row.id)) return null;
  return {
    id: textOf(row.id),
    name: textOf(row.name),
    phone: textOf(row.phone),
    email: textOf(row.email),
    comment: textOf(row.comment),
    info: textOf(row.info),
  };
}

export function readContacts(reply: unknown): AddressBookContact[] {
  if (!Array.isArray(reply)) throw new Error("Не удалось загрузить контакты.");
  return reply.flatMap((row) => readContact(row) ?? []);
}

export function readMatches(reply: unknown): AddressBookMatch[] {
  if (!Array.isArray(reply)) throw new Error("Не удалось проверить участников QUILBA");
  return reply.filter(isRecord).flatMap(({ contact, member, canCall, allow_calls, allow_messages }) =>
    textOf(contact) && textOf(member)
      ? {
          contact: textOf(contact),
          member: textOf(member),
          canCall: Boolean(canCall),
          allow_calls: Boolean(allow_calls),
          allow_messages: Boolean(allow_messages),
        }
      : [],
  );
}
