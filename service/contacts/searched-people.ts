/*
 * Keeps two tables for the search beside `accounts` and fills them by triggers alone. An insert
 * into `accounts` sets the nickname to itself, which fires the update trigger; that one deletes
 * the person's old rows and writes new ones from `searched_person`. This SQL function is written
 * in JavaScript and belongs to a connection, so `addSearchedPerson` must run before `triggers` and
 * before any change of a profile or nickname on that connection.
 */
import type Database from "better-sqlite3";
import { isRecord, readList, textOf } from "../../src/kit/records";
import { roughPoint, vectorOf } from "../distances";
import { fold } from "../matches";
import { activeTerritories, type Territory } from "../searched-place";

/**
 * What a search for people looks at, stored beside their profiles: reading thousands of profiles for each search would
 * hold up everybody else.
 */
export const tables = `
  create table if not exists searched_people (
    account text not null unique references accounts (id) on delete cascade,
    name text not null,
    -- the name, the nickname and the text about themselves, folded for comparison
    words text not null,
    roles text not null,
    courier text not null,
    primary key (name, account)
  ) without rowid;
  -- the active territories of everybody, a row for each district
  create table if not exists searched_places (
    account text not null references accounts (id) on delete cascade,
    -- the names of country, city and district as JSON
    place text not null,
    -- the direction of its point from the centre of the earth
    x real,
    y real,
    z real
  );
  create index if not exists searched_places_account on searched_places (account, place, x, y, z);
  create index if not exists searched_places_place on searched_places (place);`;

/** The last line enters the people of a database that doesn't have these tables yet. */
export const triggers = `
  create trigger if not exists person_changed after update of profile, nickname on accounts begin
    delete from searched_people where account = new.id;
    delete from searched_places where account = new.id;
    insert into searched_people (account, name, words, roles, courier)
      select new.id, new.name, found ->> 'words', found ->> 'roles', found ->> 'courier'
      from (select searched_person(new.profile, new.nickname) as found) where new.profile is not null;
    insert into searched_places (account, place, x, y, z)
      select new.id, value ->> 'place', value ->> 'x', value ->> 'y', value ->> 'z'
      from json_each(searched_person(new.profile, new.nickname), '$.places') where new.profile is not null;
  end;
  create trigger if not exists person_added after insert on accounts begin
    update accounts set nickname = nickname where id = new.id;
  end;
  update accounts set nickname = nickname
    where profile is not null and id not in (select account from searched_people);`;

/**
 * Makes one row for each district, all with the same point: two districts give two rows. Without a
 * point the coordinates are missing and become null in the table, so a search by radius passes
 * over the row.
 */
function placesOf(territory: Territory): object[] {
  const { country, city, districts } = territory;
  const point = roughPoint(territory);
  // A territory without districts still needs a row, or its city couldn't be found; its district
  // is "". The search reads the distinct texts of `place`, so the fixed order of keys keeps equal
  // places equal as text.
  return (districts.length > 0 ? districts : [""]).map((district) => ({
    place: JSON.stringify({ country, city, districts: [district] }),
    ...(point && vectorOf(point)),
  }));
}

/** Adds `searched_person(profile, nickname)` to SQL: what the tables above store of a person, as JSON. */
export function addSearchedPerson(db: Database.Database): void {
  // `deterministic` promises SQLite the same result for the same arguments, so nothing in here may
  // depend on the time or on other rows.
  db.function("searched_person", { deterministic: true }, (text: unknown, nickname: unknown) => {
    // `JSON.parse` throws on an empty text, so "null" stands in and leads to an empty profile.
    // Damaged JSON does throw, and then the write to `accounts` that fired the trigger fails too.
    const value: unknown = JSON.parse(textOf(text) || "null");
    const profile = isRecord(value) ? value : {};
    // The triggers read these keys by name. The line breaks between the words keep the end of a
    // name and the start of a nickname from matching as one word. Roles stay JSON text because the
    // search looks for a role with its quotes, so "Мастер" isn't found inside a longer role.
    return JSON.stringify({
      words: [profile.name, nickname, profile.bio].map(fold).join("\n"),
      roles: JSON.stringify(readList(profile.roles)),
      courier: textOf(profile.courier),
      places: activeTerritories(profile).flatMap(placesOf),
    });
  });
}
