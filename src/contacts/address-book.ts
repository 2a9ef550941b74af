import { isRecord } from "../kit/records";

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

const text = (value: unknown): string => (typeof value === "string" ? value : "");

export function readContact(row: unknown): AddressBookContact | null {
  if (!isRecord(row) || !text(row.id)) return null;
  return {
    id: text(row.id),
    name: text(row.name),
    phone: text(row.phone),
    email: text(row.email),
    comment: text(row.comment),
    info: text(row.info),
  };
}

export function readContacts(reply: unknown): AddressBookContact[] {
  if (!Array.isArray(reply)) throw new Error("Не удалось загрузить контакты.");
  return reply.flatMap((row) => readContact(row) ?? []);
}

export function readMatches(reply: unknown): AddressBookMatch[] {
  if (!Array.isArray(reply)) throw new Error("Не удалось проверить участников QUILBA");
  return reply.filter(isRecord).flatMap(({ contact, member, canCall, allow_calls, allow_messages }) =>
    text(contact) && text(member)
      ? {
          contact: text(contact),
          member: text(member),
          canCall: Boolean(canCall),
          allow_calls: Boolean(allow_calls),
          allow_messages: Boolean(allow_messages),
        }
      : [],
  );
}
