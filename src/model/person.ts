import { isRecord, textOf } from "../kit/records";

type Field =
  | "name"
  | "nickname"
  /** "personal" or "business". */
  | "account_type"
  | "bio"
  | "phone"
  | "public_email"
  | "country"
  | "city"
  | "district"
  | "territories"
  | "roles"
  /** The only role, from older servers. */
  | "role"
  | "courier"
  /** How far a courier travels, in kilometres. */
  | "radius"
  /** In kilometres, from the centre of the search. */
  | "distance"
  | "allow_calls"
  | "allow_messages";

/**
 * The public data of a member. Any field but the id may be missing or of another type. They are checked only where they
 * are shown, because a list can have thousands of people.
 */
export type PublicPerson = { id: string } & Partial<Record<Field, unknown>>;

/** What somebody is called in a list: without a profile he has no name yet. */
export const memberName = (name: unknown): string => textOf(name) || "Участник";

/** How many people the server answers at once; the next request continues `after` the last id. */
export const peopleAtOnce = 100;

const isPerson = (row: unknown): row is PublicPerson => isRecord(row) && typeof row.id === "string" && row.id !== "";

/** The people in a reply; rows without an id are left out. */
export const readPeople = (reply: unknown): PublicPerson[] => (Array.isArray(reply) ? reply.filter(isPerson) : []);

/** A person in a list to choose from. The name may be empty: each list shows its own text then. */
export interface NamedPerson {
  id: string;
  name: string;
  nickname: string;
}

export const readNames = (reply: unknown): NamedPerson[] =>
  readPeople(reply).map(({ id, name, nickname }) => ({ id, name: textOf(name), nickname: textOf(nickname) }));
