import type { PageAccount } from "../frame/page-account";
import { orElse, reportFault } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import type { AddressBookContact, AddressBookMatch } from "./address-book";
import { readMatches } from "./address-book";
import { matchPublicContactProfiles } from "./demo-contact-matching";

/** What is known about members among the entries. */
export interface MemberCheck {
  /** The server has just answered, so an entry without a match is certainly no member. */
  checked: boolean;
  matches: AddressBookMatch[];
  people: unknown;
}

/**
 * Finds out which entries are members. The people whom the user knows are read only once while the page is open.
 */
export function createMemberCheck({ owner, api }: Pick<PageAccount, "owner" | "api">): () => Promise<MemberCheck> {
  const path = "address-book/members";
  let people: Promise<unknown> | undefined;

  async function readPeople(): Promise<unknown> {
    people ??= api("people");
    try {
      return await people;
    } catch (error) {
      reportFault(error);
      people = undefined;
      return [];
    }
  }

  async function readMembers(): Promise<Pick<MemberCheck, "checked" | "matches">> {
    try {
      return { checked: true, matches: readMatches(await readFresh(path, owner)) };
    } catch (error) {
      reportFault(error);
      // an old copy can still show who is a member, but not who isn't
      const matches = await api(path).then(readMatches).catch(orElse([]));
      return { checked: false, matches };
    }
  }

  return async () => {
    const [members, everybody] = await Promise.all([readMembers(), readPeople()]);
    return { ...members, people: everybody };
  };
}

/** The match of each entry. Matches from the server take precedence over those found through public profiles. */
export function joinMatches(contacts: readonly AddressBookContact[], { matches, people }: MemberCheck) {
  const found = new Map<string, AddressBookMatch>();
  for (const match of [...matches, ...matchPublicContactProfiles(contacts, people)])
    if (!found.has(match.contact)) found.set(match.contact, match);
  return found;
}
