import { Refusal } from "../refusal";
import type { Service } from "../service";
import { worksIn } from "./beauty-business";

/**
 * The times at which masters and rooms are occupied. Whoever writes a future visit, in a salon's journal or as a
 * booking, has to reserve its time here in the same transaction. A master can't be in two places, so the time counts
 * for all salons.
 */
export const tables = `
  create table if not exists beauty_times (
    visit text primary key,
    master text not null references accounts (id) on delete cascade,
    -- null for a private master
    org text references beauty_orgs (id) on delete cascade,
    branch text not null default '',
    service text not null,
    -- a room that exists in every branch counts separately in each
    room text,
    start integer not null,
    "end" integer not null
  );
  create index if not exists beauty_times_master on beauty_times (master, "end");
  create index if not exists beauty_times_room on beauty_times (room, "end");
  create index if not exists beauty_times_service on beauty_times (service, "end");`;

/** SQL: whether a time takes its master's own. Whoever has left a salon is free, while the visits stay with the salon. */
export const isMastersOwn = (time: string) => `(${time}.org is null or ${worksIn(`${time}.org`, `${time}.master`)})`;

export interface Time {
  master: string;
  room?: string | null;
  /** The branch of the room. */
  branch?: string;
  start: number;
  end: number;
  /** The visit that may occupy this time itself. */
  visit?: string;
}

export const isFree = ({ one }: Service, { master, room = null, branch = "", start, end, visit = "" }: Time): boolean =>
  !one(
    `select 1 from beauty_times where visit <> @visit and "end" > @start and start < @end
       and ((master = @master and ${isMastersOwn("beauty_times")}) or (room = @room and branch = @branch))`,
    { master, room, branch, start, end, visit },
  );

export interface VisitTime extends Time {
  visit: string;
  org: string | null;
  branch: string;
  /** The id of an assigned service or of one in the price list. */
  service: string;
  /** Use `roomOf` for a new visit. An existing one keeps its room as long as service and branch stay the same. */
  room: string | null;
}

/** Reserves the time, also when a visit moves. Fails when master or room are occupied. */
export function takeTime(service: Service, time: VisitTime): void {
  const { one, run } = service;
  const kept = one<{ room: string }>(
    "select room from beauty_times where visit = ? and service = ? and branch = ? and room is not null",
    time.visit,
    time.service,
    time.branch,
  );
  const next = { ...time, room: kept?.room ?? time.room };
  if (!isFree(service, { ...next, room: null })) throw new Refusal(422, "Мастер в это время занят. Выберите другое.");
  if (!isFree(service, next)) throw new Refusal(422, "Кабинет в это время занят. Выберите другое.");
  run(
    `insert or replace into beauty_times (visit, master, org, branch, service, room, start, "end")
     values (@visit, @master, @org, @branch, @service, @room, @start, @end)`,
    next,
  );
}

/** Frees the time of a visit that won't take place. */
export const giveTimeBack = ({ run }: Service, visit: string): void =>
  void run("delete from beauty_times where visit = ?", visit);

const isUnplaced = `service = @service and branch = @branch and room is null and "end" > @now`;

/** Counts future visits without a room. */
export const countUnplaced = ({ one, now }: Service, service: string, branch: string): number =>
  one<{ count: number }>(`select count(*) as count from beauty_times where ${isUnplaced}`, {
    service,
    branch,
    now: now(),
  })?.count ?? 0;

/** Gives all of these visits a room, or none if one of them doesn't fit. */
export function placeVisits({ one, run, now }: Service, service: string, branch: string, room: string): void {
  const place = { service, branch, room, now: now() };
  if (run(`update beauty_times set room = @room where ${isUnplaced}`, place) === 0) return;
  const clash = one(
    `select 1 from beauty_times one join beauty_times other on other.room = one.room and other.branch = one.branch
       and other.visit <> one.visit and other."end" > one.start and other.start < one."end"
     where one.room = @room and one.branch = @branch and one.service = @service and one."end" > @now`,
    place,
  );
  if (clash) throw new Refusal(422, "Записи в этом кабинете пересекаются. Кабинет услуги не изменён.");
}
