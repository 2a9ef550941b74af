import type { Hono } from "hono";
import { isRecord } from "../../src/kit/records";
import type { PublicPerson } from "../../src/model/person";
import { visiblePhone } from "../chats/inbox";
import { fold } from "../matches";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import { activeTerritories, reach, readSearch } from "../searched-place";
import type { Service } from "../service";
import type { Env } from "../session";

interface Person {
  id: string;
  nickname: string;
  phone: string;
  account_type: string;
  profile: string;
}

/** Members with a profile whom the reader may see. A block hides both people from each other. */
const visiblePeople = `
  select people.id, coalesce(nickname, '') as nickname, ${visiblePhone("people")} as phone, account_type, profile
  from accounts people
  where profile is not null and not ${isApart("people.id", "@account")}`;

type ShownPerson = PublicPerson & { roles: string[]; distance?: number };

function readProfile({ id, profile: text }: Person): Record<string, unknown> {
  const profile: unknown = JSON.parse(text);
  if (!isRecord(profile)) throw new Error(`The profile of ${id} is damaged.`);
  return profile;
}

/** The profile for other people: lists as lists, and without the exact place. */
function publicPerson({ profile: _, ...person }: Person, profile: Record<string, unknown>) {
  const { lat, lng, invite_policy, invite_allow, roles, territories, ...shown } = profile;
  return {
    ...person,
    ...shown,
    roles: JSON.parse(String(roles ?? "[]")) as string[],
    territories:
      territories === "[]" ? [] : activeTerritories(profile).map(({ city, districts }) => ({ city, districts })),
  } as ShownPerson;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all } = service;

  app.get("/api/people", (context) => {
    const query = context.req.query();
    const roles = context.req.queries("role")?.filter(Boolean) ?? [];
    const search = readSearch(service, context.var.account, query);
    const text = fold(query.q).replace(/^@/, "");
    const digits = text.replace(/[\s()+-]/g, "");

    const people = all<Person>(`${visiblePeople} order by name`, { account: context.var.account })
      .flatMap((row) => {
        const profile = readProfile(row);
        const reached = reach(profile, search);
        return reached ? [{ ...publicPerson(row, profile), ...reached } as ShownPerson] : [];
      })
      .filter((person) => {
        // people describe their offers in the text about themselves
        const isNamed = [person.name, person.nickname, person.bio].some((field) => fold(field).includes(text));
        const isNumber = /^\d{4,}$/.test(digits) && String(person.phone).includes(digits.replace(/^8(?=\d{10}$)/, "7"));
        return (
          (isNamed || isNumber) &&
          roles.every((role) => person.roles.includes(role)) &&
          (!query.courier || person.courier === query.courier)
        );
      });
    if (search.radius !== null) people.sort((a, b) => (a.distance ?? 0) - (b.distance ?? 0));
    return context.json(people);
  });

  app.get("/api/peer-contact", (context) => {
    const row = one<Person>(`${visiblePeople} and people.id = @peer`, {
      account: context.var.account,
      peer: context.req.query("peer") ?? "",
    });
    if (!row) throw new Refusal(404, "Данные контакта больше недоступны.");
    const { id, name, nickname, phone, city, country, bio, allow_calls, allow_messages } = publicPerson(
      row,
      readProfile(row),
    );
    return context.json({ id, name, nickname, phone, city, country, bio, allow_calls, allow_messages });
  });
}
