/*
 * Lets masters offer times and clients book them, and carries a visit to its end. A slot is just
 * an offer: booking copies its times, price and salon into a visit, and the functions of
 * beauty-times decide whether the master and the room are free. Routes check the form first and
 * then write, inside once for requests that create something and inside atomic for the end of a
 * visit. The slot list and the booking share one query, so both follow the same rules. endVisit is
 * the common last step for visits and relies on its caller for the transaction.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { bookingStatuses, type VisitStatus } from "../../src/beauty/booking-records";
import { needName } from "../account/profile";
import { choiceOf, idOf, lastTime, readBody, wholeOf } from "../body";
import { oneOf } from "../database";
import { once } from "../once";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { isPublicService, worksIn } from "./beauty-business";
import { roomOf } from "./beauty-rooms";
import { writeOff } from "./beauty-stock";
import { giveTimeBack, isFree, takeTime } from "./beauty-times";

/** The times that masters offer, and the visits that clients have booked. */
export const tables = `
  create table if not exists beauty_slots (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    service text not null references beauty_services (id) on delete cascade,
    start integer not null,
    "end" integer not null,
    -- 1 while new visits can be booked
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
    -- null for a private master
    org text references beauty_orgs (id) on delete cascade,
    branch text not null default '',
    start integer not null,
    "end" integer not null,
    -- the price in whole rubles at the time of the booking
    price integer not null,
    status text not null default 'confirmed' ${oneOf("status", bookingStatuses)}
  );
  create index if not exists beauty_visits_org on beauty_visits (org, start);
  create index if not exists beauty_visits_client on beauty_visits (client, start);
  create index if not exists beauty_visits_master on beauty_visits (master, start);
  create index if not exists beauty_visits_slot on beauty_visits (slot);`;

/** SQL: whether one of the two has booked a visit with the other. */
export const haveVisit = (one: string, other: string) =>
  `exists (select 1 from beauty_visits where (client, master) in (values (${one}, ${other}), (${other}, ${one})))`;

/** The title of a booked visit for the two people concerned, as the subject of their conversation. */
export const visitTitle = ({ one }: Service, id: string, account: string, peer: string): string | undefined =>
  one<{ title: string }>(
    `select title from beauty_visits join beauty_services on beauty_services.id = service
     where beauty_visits.id = @id and (client, master) in (values (@account, @peer), (@peer, @account))`,
    { id, account, peer },
  )?.title;

/** SQL: whether the account has left the salon. Then only the office decides about its visits. */
const isLocked = (account: string) =>
  `(beauty_visits.org is not null and master = ${account} and not ${worksIn("beauty_visits.org", account)})`;

/**
 * A status added to VisitStatus becomes a possible end as well. endVisit tells just 'cancelled'
 * apart, so a new one would be handled like a completion, with materials written off.
 */
export type VisitEnd = Exclude<VisitStatus, "confirmed">;

/**
 * The columns that endVisit works with. Its query selects the whole row, and the spread passes
 * that row on to writeOff.
 */
interface Visit {
  id: string;
  service: string;
  org: string | null;
  branch: string;
  start: number;
  status: VisitStatus;
}

/** A completed visit stays as it is: its materials are written off, and it counts for the master's pay. */
export function requireBegun({ now }: Service, start: number): void {
  // A visit that starts right now has begun. For a visit from 10:00 to 11:00 this lets a
  // completion through at 10:30, whereas the visit-action route makes the master wait until 11:00.
  if (start > now()) throw new Refusal(422, "Визит ещё не начался.");
}

/**
 * Ends a visit for the client, the master or the salon. Call it in a transaction. Returns false when the visit had
 * already ended in this way.
 */
export function endVisit(service: Service, id: string, end: VisitEnd): boolean {
  const { one, run } = service;
  const visit = one<Visit>("select * from beauty_visits where id = ?", id);
  if (!visit) throw new Refusal(404, "Запись не найдена. Обновите страницу.");
  // Checked before the refusals, so a request that is sent twice succeeds twice while the time is
  // given back, or the materials written off, once.
  if (visit.status === end) return false;
  if (visit.status === "cancelled") throw new Refusal(422, "Эта запись уже отменена.");
  if (visit.status === "completed") throw new Refusal(422, "Этот визит уже завершён.");
  // Runs before the update, so a visit that is too early keeps its status. Cancelling needs no
  // such check, as visits are mostly cancelled ahead of time.
  if (end === "completed") requireBegun(service, visit.start);
  run("update beauty_visits set status = ? where id = ?", end, id);
  // The new status is stored by now. Should the follow-up throw, the caller's transaction has to
  // undo both.
  if (end === "cancelled") giveTimeBack(service, id);
  else writeOff(service, { ...visit, source: "online" });
  return true;
}

/**
 * A row of openSlots: the slot's own columns joined with org, branch and price of its service. A
 * null org means a private master, and a null branch becomes '' before it is used.
 */
interface Slot {
  id: string;
  owner: string;
  service: string;
  org: string | null;
  branch: string | null;
  start: number;
  end: number;
  price: number;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;

  /** Free times of services that the account can find. */
  const openSlots = `select beauty_slots.*, org, branch, price
    from beauty_slots join beauty_services on beauty_services.id = service
      join accounts on accounts.id = beauty_slots.owner
    where active and start > @now and name <> '' and ${isPublicService("beauty_services")}
      and not ${isApart("beauty_slots.owner", "@account")}`;

  app.get("/api/beauty/slots", (context) => {
    const wanted = { service: context.req.query("service") ?? "", account: context.var.account, now: now() };
    const slots = all<Slot>(`${openSlots} and service = @service order by start, beauty_slots.id`, wanted);
    // The slots belong to one service, so they share its org and branch, and the room is looked up
    // once instead of for each slot. Without slots there is no room to find and the answer is an
    // empty list.
    const [first] = slots;
    const branch = first?.branch ?? "";
    const room = first?.org ? roomOf(service, wanted.service, branch) : null;
    // The query knows nothing of visits, so times that another visit fills are dropped here. A
    // booked hour from 10:00 also removes a two-hour offer of the same master from 10:00.
    const free = slots.filter(({ owner, start, end }) => isFree(service, { master: owner, room, branch, start, end }));
    return context.json(free.map(({ id, start }) => ({ id, start })));
  });

  // The master's view is wider than the clients': it keeps closed slots, marked by active, and
  // those that have started but not ended. The flag booked means a visit in this slot, and taken
  // that the master is busy then for whatever visit.
  app.get("/api/beauty/my-slots", (context) =>
    context.json(
      all<{ active: number; booked: number; start: number; end: number }>(
        `select beauty_slots.id, start, "end", title, active, exists (
           select 1 from beauty_visits where slot = beauty_slots.id and status = 'confirmed') as booked
         from beauty_slots join beauty_services on beauty_services.id = service
         where beauty_slots.owner = @account and "end" > @now and ${isPublicService("beauty_services")}
         order by start, beauty_slots.id`,
        { account: context.var.account, now: now() },
      ).map(({ end, ...row }) => ({
        ...row,
        active: Boolean(row.active),
        booked: Boolean(row.booked),
        taken: !isFree(service, { master: context.var.account, start: row.start, end }),
      })),
    ),
  );

  // Offers a start time for one of the account's own services, or reopens the slot that already
  // has this start. It returns nothing in either case, so the page has to read the list again to
  // learn which id the slot has.
  function openTime(id: string, account: string, wanted: { service: string; start: number }): void {
    const offered = one<{ duration: number }>(
      `select duration from beauty_services where id = ? and owner = ? and ${isPublicService("beauty_services")}`,
      wanted.service,
      account,
    );
    if (!offered) throw new Refusal(404, "Услуга не найдена. Обновите страницу.");
    // clients find no master without a name
    needName(service, account);
    if (wanted.start <= now()) throw new Refusal(422, "Это время уже прошло. Выберите другое.");
    // the time was offered before, on another device or until it was closed
    if (run("update beauty_slots set active = 1 where service = @service and start = @start", wanted)) return;
    // The duration is in minutes and times are in milliseconds: 60 minutes give 60 * 60_000 =
    // 3_600_000. The end is stored with the slot, so a later change of the duration doesn't move
    // it.
    const end = wanted.start + offered.duration * 60_000;
    // Other offers don't count here, just time that is really taken, so a master can offer a
    // haircut and a dyeing for the same hour. A reopened slot has returned above without this
    // check; the list and the booking make it again.
    if (!isFree(service, { master: account, start: wanted.start, end }))
      throw new Refusal(422, "В это время у вас уже есть запись. Выберите другое.");
    // once has already answered a repeated request, so an id found here belongs to some other one.
    // Without this check the insert would fail on the primary key; the code lets the page tell
    // this case from others.
    if (one("select 1 from beauty_slots where id = ?", id))
      throw new Refusal(409, "Такое время уже есть. Отправьте форму ещё раз.", { code: "request-taken" });
    insertRow(service, "beauty_slots", { id, owner: account, ...wanted, end });
  }

  app.post("/api/beauty/slots", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    const key = idOf(id);
    // Holds just the checked fields, and once gets the same object as openTime. Whatever else the
    // form contained goes no further.
    const body = {
      service: idOf(form.service, () => new Refusal(400, "Выберите услугу.")),
      start: wholeOf(form.start, 0, lastTime, "Укажите начало."),
    };
    // The key made by the page serves twice: it marks the request for once, and it becomes the id
    // of a new slot.
    const made = once(service, { account, call: "beauty-slot", key, body }, () => {
      openTime(key, account, body);
      return { ok: true };
    });
    return context.json(made);
  });

  app.post("/api/beauty/close-slot", async (context) => {
    const id = idOf((await readBody(context)).id);
    // The row is switched off and not deleted, because deleting a slot would delete its visits by
    // the cascade. An already closed slot still matches, so closing it twice succeeds, while a
    // stranger's slot looks like a missing one.
    if (!run("update beauty_slots set active = 0 where id = ? and owner = ?", id, context.var.account))
      throw new Refusal(404, "Время не найдено. Обновите страницу.");
    return context.json({ ok: true });
  });

  // Books a slot for the account. The checks go from the slot to the person, and nothing is
  // written until they have passed; then the time is taken and the visit stored. It has to run
  // within once, so that these two writes stay together.
  function book(account: string, id: string): void {
    // the answer was lost and the page has made a new request
    if (one("select 1 from beauty_visits where slot = ? and client = ? and status = 'confirmed'", id, account)) return;
    // Reads the slot afresh under the rules of the list, since it may have been closed, begun or
    // been blocked after the page showed it.
    const slot = one<Slot>(`${openSlots} and beauty_slots.id = @id`, { id, account, now: now() });
    if (!slot) throw new Refusal(422, "Это время больше недоступно. Выберите другое.");
    if (slot.owner === account) throw new Refusal(422, "К себе записаться нельзя.");
    needName(service, account);
    const { owner: master, service: offered, org, start, end, price } = slot;
    const branch = slot.branch ?? "";
    // The id is made here because takeTime needs it before the visit's row exists.
    const visit = randomUUID();
    const room = org ? roomOf(service, offered, branch) : null;
    // This decides between two clients who want the same hour. The query above finds the slot for
    // both; the second one is refused here, before a visit is inserted.
    takeTime(service, { visit, master, org, branch, service: offered, room, start, end });
    // Times, price, org and branch are copied, so a later change of the service leaves this visit
    // as it was booked.
    insertRow(service, "beauty_visits", {
      id: visit,
      slot: id,
      service: offered,
      client: account,
      master,
      org,
      branch,
      start,
      end,
      price,
    });
  }

  app.post("/api/beauty/book", async (context) => {
    const { id, slot } = await readBody(context);
    const { account } = context.var;
    const body = { slot: idOf(slot) };
    // Two kinds of repetition are covered. The same key gets its earlier answer, even if the visit
    // has been cancelled since, and a new key for a slot that the client already holds is caught
    // at the start of book.
    const booked = once(service, { account, call: "beauty-visit", key: idOf(id), body }, () => {
      book(account, body.slot);
      return { ok: true };
    });
    return context.json(booked);
  });

  app.get("/api/beauty/visits", (context) => {
    // an existing visit outlives a block, but the texts of the other side are hidden
    const heard = (field: string, author: string) =>
      `iif(${author} = @account or not ${isApart("client", "master")}, ${field}, null)`;
    // In SQL, joining text with null gives null. So a missing or hidden photo comes out as null
    // and not as an address without a file.
    const photo = (field: string, author: string) => `'/api/files/' || ${heard(field, author)}`;
    // The left join keeps visits without a review; their texts are null and published becomes 0.
    // The two joins with accounts are needed because a row names both the client and the master.
    return context.json(
      all<{ published: number; locked: number }>(
        `select beauty_visits.id, title, start, "end", beauty_visits.price, status, master as owner, client,
           coalesce(masters.name, '') as master_name, coalesce(clients.name, '') as client_name,
           ${heard("body", "client")} as review, ${heard("rating", "client")} as rating,
           ${photo("photo", "client")} as review_photo, ${heard("reply", "master")} as reply,
           ${photo("reply_photo", "master")} as reply_photo, coalesce(published, 0) as published,
           ${isLocked("@account")} as locked
         from beauty_visits join beauty_services on beauty_services.id = service
           join accounts masters on masters.id = master join accounts clients on clients.id = client
           left join beauty_reviews on visit = beauty_visits.id
         where @account in (client, master) order by start desc, beauty_visits.id`,
        { account: context.var.account },
      ).map((row) => ({ ...row, published: Boolean(row.published), locked: Boolean(row.locked) })),
    );
  });

  app.post("/api/beauty/visit-action", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const id = idOf(form.id);
    const end = choiceOf(form.action, ["complete", "cancel"]) === "complete" ? "completed" : "cancelled";
    // The checks, the new status and the follow-up share one transaction. A refusal thrown at any
    // step leaves the visit as it was.
    atomic(() => {
      const visit = one<{ master: string; end: number; locked: number }>(
        `select master, "end", ${isLocked("@account")} as locked
         from beauty_visits where id = @id and @account in (client, master)`,
        { id, account },
      );
      // The query finds the visit just for its client or its master, so anybody else gets the same
      // answer as for an id that doesn't exist.
      if (!visit) throw new Refusal(404, "Запись не найдена. Обновите страницу.");
      // This comes first among the rights, so a master who has left can neither complete nor
      // cancel. It can't hit the client, as isLocked requires the account to be the master.
      if (visit.locked)
        throw new Refusal(403, "Вы больше не работаете в этой организации: запись ведёт её администратор.");
      if (end === "completed" && visit.master !== account) throw new Refusal(403, "Визит завершает мастер.");
      // Stricter than requireBegun, which endVisit applies later: here the whole visit must have
      // passed. At exactly its end the completion is accepted.
      if (end === "completed" && visit.end > now()) throw new Refusal(422, "Визит ещё не закончился.");
      // The returned false for a repeated request is ignored on purpose of the answer: the page
      // gets ok both times.
      endVisit(service, id, end);
    });
    return context.json({ ok: true });
  });
}
