import type { PageAccount } from "../frame/page-account";
import { orElse, reportFault } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import type { AddressBookContact, AddressBookMatch } from "./address-book";
import { readMatches } from "./address-book";
import { matchPublicContactProfiles } from "./demo-contact-matching";

/** What is known of the members among the entries. */
export interface MemberCheck {
  /** The server has said it just now: who isn't among the matches is no member. */
  checked: boolean;
  matches: AddressBookMatch[];
  people: unknown;
}

/** Asks who of the entries is a member. The list of all members is big: it is read once in the life of the page. */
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
      // an old copy still names members; that somebody is none, it can't tell
      const matches = await api(path).then(readMatches).catch(orElse([]));
      return { checked: false, matches };
    }
  }

  return async () => {
    const [members, everybody] = await Promise.all([readMembers(), readPeople()]);
    return { ...members, people: everybody };
  };
}

/** The match of each entry: what the server says comes before what profiles show. */
export function joinMatches(contacts: readonly AddressBookContact[], { matches, people }: MemberCheck) {
  const found = new Map<string, AddressBookMatch>();
  for (const match of [...matches, ...matchPublicContactProfiles(contacts, people)])
    if (!found.has(match.contact)) found.set(match.contact, match);
  return found;
}
