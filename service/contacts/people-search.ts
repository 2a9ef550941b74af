import { searchedParts } from "../../src/kit/search-text";
import { peopleAtOnce } from "../../src/model/person";
import { earthRadiusKm, vectorOf } from "../distances";
import { visiblePhone } from "../privacy";
import { meets, type Search } from "../searched-place";
import type { Service } from "../service";

/** Finds people by words, roles and places in the tables of `searched-people`. */

/** SQL: the people whom the reader has blocked, and those who have blocked him. */
const apart = `select peer from relations where account = @account and kind = 'blocks'
  union all select account from relations where peer = @account and kind = 'blocks'`;

/** SQL: the reader, his contacts, and those with whom he has a conversation. */
const known = `select @account union all select peer from relations where account = @account and kind = 'contacts'
  union all select iif(first = @account, second, first) from members join chats on chats.id = chat
    where members.account = @account and scope = 'chat'`;

/** SQL: whether the reader sees a number with these digits. */
const hasNumber = `(account in (select account from logins where instr(contact, @number)) and exists (
  select 1 from accounts one where one.id = searched_people.account and instr(${visiblePhone("one")}, @number)))`;

/** A name has no more words, and SQLite takes no condition of any length. */
const mostParts = 20;

export interface PeopleSearch extends Search {
  words: string;
  roles: readonly string[];
  courier: string;
  /** The last person of the page before. */
  after: string;
}

/** SQL: how near the nearest wanted place of a person is: the cosine of the angle between two points on the globe. */
const nearness = (inPlaces: string) => `(select max(x * @x + y * @y + z * @z) from searched_places
  where account = searched_people.account and ${inPlaces})`;

/** The ids of the next people: those whom the reader knows come first, or with a radius the nearest ones. */
export function findPeople({ one, all }: Service, account: string, search: PeopleSearch): string[] {
  const { words, place, from, radius, courier, after } = search;
  const places =
    place &&
    all<{ names: string }>("select distinct place as names from searched_places").filter(({ names }) =>
      meets(JSON.parse(names), place),
    );
  const inPlaces = places ? "place in (select value from json_each(@places))" : "true";
  // there are five roles, so nobody has a sixth
  const wantedRoles = [...new Set(search.roles)].slice(0, 6);
  const roles = wantedRoles.map((role, index) => [`role${index}`, JSON.stringify(role)] as const);
  const number = words.replace(/[\s()+-]/g, "").replace(/^8(?=\d{10}$)/, "7");
  const isNumber = /^\d{4,}$/.test(number);
  // the stored words are folded already: folding them for each search would take ten times as long
  const parts = searchedParts(words)
    .slice(0, mostParts)
    .map((part, index) => [`part${index}`, part] as const);
  const hasWords = `(${parts.map(([name]) => `instr(words, @${name})`).join(" and ")})`;
  const isFound = [
    `account not in (${apart})`,
    ...roles.map(([name]) => `instr(roles, @${name})`),
    courier && "courier = @courier",
    parts.length > 0 && (isNumber ? `(${hasWords} or ${hasNumber})` : hasWords),
    places &&
      radius === null &&
      `exists (select 1 from searched_places where account = searched_people.account and ${inPlaces})`,
  ]
    .filter(Boolean)
    .join(" and ");
  const values = {
    account,
    number,
    courier,
    after,
    most: peopleAtOnce,
    places: JSON.stringify(places?.map(({ names }) => names)),
    ...Object.fromEntries([...roles, ...parts]),
  };
  const read = (sql: string, more: object): string[] =>
    all<{ account: string }>(sql, { ...values, ...more }).map((row) => row.account);

  if (from && radius !== null) {
    return read(
      `with found as materialized (select account, ${nearness(inPlaces)} as nearness from searched_people where ${isFound})
       select account from found where nearness >= @least
         ${after && "and (-nearness, account) > (select -nearness, account from found where account = @after)"}
       order by -nearness, account limit @most`,
      // the farthest point is half a turn away
      { ...vectorOf(from), least: Math.cos(Math.min(radius / earthRadiusKm, Math.PI)) },
    );
  }

  const last = one<{ name: string; isKnown: number }>(
    `select name, account in (${known}) as isKnown from searched_people where account = @after`,
    values,
  );
  const readNext = (isKnown: boolean, most: number, from = { name: "", after: "" }) =>
    read(
      `select account from searched_people where account ${isKnown ? "" : "not"} in (${known}) and ${isFound}
         and (name, account) > (@name, @after) order by name, account limit @most`,
      { ...from, most },
    );
  if (last && !last.isKnown) return readNext(false, peopleAtOnce, { name: last.name, after });
  const acquaintances = readNext(true, peopleAtOnce, last && { name: last.name, after });
  return [...acquaintances, ...readNext(false, peopleAtOnce - acquaintances.length)];
}
