import { isRecord, textOf } from "../kit/records";

/** The entries of a user's address book, and which of them are members of QUILBA. */

/** Unset fields are empty. */
export interface AddressBookContact {
  id: string;
  name: string;
  /** The normalised number, such as +79161234567. */
  phone: string;
  email: string;
  /** A private note. */
  comment: string;
  info: string;
}

/** An entry of the address book that is a member. */
export interface AddressBookMatch {
  /** The id of the entry. */
  contact: string;
  /** The id of the member's account. */
  member: string;
  /** Whether this member accepts calls from the user. */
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
