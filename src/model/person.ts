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
  /** Older services give one role. */
  | "role"
  | "courier"
  /** How far a courier goes, in km. */
  | "radius"
  /** Kilometres from the point that was searched around. */
  | "distance"
  | "allow_calls"
  | "allow_messages";

/**
 * A member as he shows himself to the others. Any field may be missing, and is read where it is shown: a list may have
 * thousands of people.
 */
export type PublicPerson = { id: string } & Partial<Record<Field, unknown>>;

const isPerson = (row: unknown): row is PublicPerson => isRecord(row) && typeof row.id === "string" && row.id !== "";

/** The rows of a reply that name somebody. */
export const readPeople = (reply: unknown): PublicPerson[] => (Array.isArray(reply) ? reply.filter(isPerson) : []);

/** Somebody to choose from a list. Each list has its own words for one without a name. */
export interface NamedPerson {
  id: string;
  name: string;
  nickname: string;
}

export const readNames = (reply: unknown): NamedPerson[] =>
  readPeople(reply).map(({ id, name, nickname }) => ({ id, name: textOf(name), nickname: textOf(nickname) }));
