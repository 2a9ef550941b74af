/*
 * Defines the tables for offered hours and booked visits, and ends a visit. endVisit reads the
 * visit, refuses one that is missing or has already ended the other way, stores the new status and
 * then hands over to a follow-up: giveTimeBack after a cancellation, writeOff after a completion.
 * From 'confirmed' a visit moves to one of two final statuses, and nothing here moves it back. The
 * status and its follow-up belong together, so the caller has to supply the transaction.
 */
import { writeOff } from "./beauty-stock";
import { giveTimeBack } from "./beauty-times";
import { Refusal } from "./refusal";
import type { Service } from "./service";

/** The hours that masters open, and the visits that clients have booked there. */
export const tables = `
  create table if not exists beauty_slots (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    service text not null references beauty_services (id) on delete cascade,
    start integer not null,
    "end" integer not null,
    -- new visits can be booked
    active integer not null default 1
  );
  create index if not exists beauty_slots_service on beauty_slots (service, start);
  create index if not exists beauty_slots_owner on beauty_slots (owner, start);
  create table if not exists beauty_visits (
    id text primary key,
    slot text not null references beauty_slots (id) on delete cascade,
    service text not null references beauty_services (id) on delete cascade,
    client text not null references accounts (id) on delete cascade,
    master text not null references accounts (id) on delete cascade,
    -- null: a private master's own
    org text references beauty_orgs (id) on delete cascade,
    branch text not null default '',
    start integer not null,
    "end" integer not null,
    -- whole rubles, by the price of the day when it was booked
    price integer not null,
    status text not null default 'confirmed' check (status in ('confirmed', 'completed', 'cancelled'))
  );
  create index if not exists beauty_visits_org on beauty_visits (org, start);
  create index if not exists beauty_visits_client on beauty_visits (client, start);
  create index if not exists beauty_visits_master on beauty_visits (master, start);
  create index if not exists beauty_visits_slot on beauty_visits (slot);`;

export type VisitEnd = "completed" | "cancelled";

/**
 * Whoever may do it: the client, the master or the salon. Call it in a transaction. What
 * stands already is a success; gives whether it is new.
 */
export function endVisit(service: Service, id: string, end: VisitEnd): boolean {
  const { one, run } = service;
  const visit = one<{ id: string; service: string; org: string | null; branch: string; status: string }>(
    "select * from beauty_visits where id = ?",
    id,
  );
  if (!visit) throw new Refusal(404, "Запись не найдена. Обновите страницу.");
  // Stands before the two refusals, so a repeated request gets false and the follow-up doesn't run
  // a second time. A completed visit asked to be 'completed' stops here, while asked to be
  // 'cancelled' it goes on to the second refusal below.
  if (visit.status === end) return false;
  if (visit.status === "cancelled") throw new Refusal(422, "Эта запись уже отменена.");
  if (visit.status === "completed") throw new Refusal(422, "Этот визит уже завершён.");
  run("update beauty_visits set status = ? where id = ?", end, id);
  // The status is already written here. If the follow-up throws, just the rollback of the caller's
  // transaction takes it back.
  if (end === "cancelled") giveTimeBack(service, id);
  else writeOff(service, { ...visit, source: "online" });
  return true;
}
