/*
 * Builds one list of what an account has in its calendar and lets it write entries of its own.
 * Four queries, each over its own source, give rows that are wrapped as entries with a span of
 * time; the list is sorted by that span and only the bare rows are sent. Writing goes the other
 * way: a form is checked, compared with the owner's stored entries for overlap, and inserted under
 * a request id so that a repeated request adds nothing. A single setting for reminders is kept
 * beside it.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { choiceOf, idOf, lastTime, neededText, pointOf, readBody, textOf, wholeOf } from "../body";
import { isVisible } from "../chats/inbox";
import { once } from "../once";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";

/**
 * The calendar of an account. Only entries that its owner has written are stored here, and only they block time.
 * Stays, events of conversations and dated notes are read from their own tables.
 */
export const tables = `
  create table if not exists own_events (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    title text not null,
    starts_at integer not null,
    ends_at integer not null,
    country text not null,
    city text not null,
    district text not null,
    lat real,
    lng real
  ) without rowid;
  create index if not exists own_events_owner on own_events (owner, starts_at);
  create table if not exists calendar_preferences (
    account text primary key references accounts (id) on delete cascade,
    enabled integer not null
  ) without rowid;`;

/** An entry as it is sent, with the time that it takes. */
interface Entry {
  /**
   * The span, in ms, serves only to sort the list and to tell past from future; the reply carries
   * the row alone.
   */
  from: number;
  to: number;
  row: object;
}

interface Timed {
  start: number;
  end: number;
}

interface Stay {
  booking_id: string;
  title: string;
  city: string;
  district: string;
  /**
   * Both are plain days such as 2026-03-10, which Date.parse reads as midnight in UTC.
   */
  arrival: string;
  departure: string;
  isOwner: number;
}

const dayMs = 86_400_000;
const longestEventMs = 31 * dayMs;

/** A mistyped year would take the whole calendar until then. */
function needShortEvent(start: number, end: number): void {
  // Exactly 31 days still pass, because only a longer span is refused.
  if (end - start > longestEventMs)
    throw new Refusal(400, "Событие не может длиться дольше месяца. Проверьте год и месяц окончания.");
}

const timed = <Row extends Timed>(row: Row): Entry => ({ from: row.start, to: row.end, row });

/**
 * A stay becomes two entries, one for each end, and the days between them yield none. Each takes a
 * whole UTC day, so an arrival on 2026-03-10 counts as coming until that day ends. The remaining
 * fields, among them the booking's id, are copied into both rows.
 */
function daysOf({ arrival, departure, isOwner, title, ...stay }: Stay): Entry[] {
  const day = (kind: "checkin" | "checkout", date: string): Entry => {
    const from = Date.parse(date);
    const role = isOwner ? "Вы хозяин" : "Вы гость";
    const row = {
      ...stay,
      title: `${kind === "checkin" ? "Заезд" : "Выезд"}: ${title}`,
      calendar_date: date,
      role,
      kind,
    };
    return { from, to: from + dayMs, row };
  };
  return [day("checkin", arrival), day("checkout", departure)];
}

const timeOf = (value: unknown, name: string): number =>
  wholeOf(value, -lastTime, lastTime, `Укажите ${name} события.`);

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  const ownEvents = (account: string) =>
    all<Timed>(
      `select id, title, starts_at as start, ends_at as "end", city, district from own_events where owner = ?`,
      account,
    );

  const stays = (account: string) =>
    all<Stay>(
      `select rental_bookings.id as booking_id, title, city, district, arrival, departure, owner = @account as isOwner
       from rental_bookings join listings on listings.id = listing
       where @account in (owner, guest) and rental_bookings.status = 'confirmed'`,
      { account },
    );

  /** Events that the account organises or attends, as long as it can read the conversation. */
  const chatEvents = (account: string) =>
    all<Timed>(
      `select chat_events.title, starts_at as start, ends_at as "end", chat_events.id as chat_event_id, scope,
         chats.id as target, coalesce(min(messages.expires, members.expires), messages.expires, members.expires) as expires
       from members join chats on chats.id = members.chat join chat_events on chat_events.chat = chats.id
         join messages on messages.id = chat_events.id
       where members.account = @account and status = 'accepted' and (members.expires is null or members.expires > @now)
         and not ${isApart("chats.first", "chats.second")} and cancelled = 0 and deleted = 0 and ${isVisible("messages")}
         and (sender = @account or exists (select 1 from event_answers
           where event = chat_events.id and event_answers.account = @account and event_answers.status = 'going'))`,
      { account, now: now() },
    );

  /** Notes with a date; a list shows only the beginning of their text. */
  const datedNotes = (account: string) =>
    all<{ start: number }>(
      `select coalesce(nullif(substr(body, 1, 200), ''), 'Заметка с вложением') as title, due_at as start, id as note_id, notebook from notes
       where owner = ? and state = 'active' and due_at is not null`,
      account,
    );

  /** Future entries come first, the next one on top, followed by past ones with the latest on top. */
  app.get("/api/events", (context) => {
    const { account } = context.var;
    // A note takes no time: its span begins and ends at the due moment, so it is over as soon as
    // that moment comes.
    const entries = [
      ...[...ownEvents(account), ...chatEvents(account)].map(timed),
      ...stays(account).flatMap(daysOf),
      ...datedNotes(account).map((note) => ({ from: note.start, to: note.start, row: note })),
    ];
    const time = now();
    // An entry whose end equals the current time is already over; one that has begun but not ended
    // still counts as coming.
    const isOver = ({ to }: Entry) => to <= time;
    const coming = entries.filter((entry) => !isOver(entry)).sort((one, other) => one.from - other.from);
    const over = entries.filter(isOver).sort((one, other) => other.from - one.from);
    return context.json([...coming, ...over].map(({ row }) => row));
  });

  function add(account: string, form: Record<string, unknown>): void {
    const title = neededText(form.title, 120, "Название");
    const [start, end] = [timeOf(form.start, "начало"), timeOf(form.end, "конец")];
    if (end <= start) throw new Refusal(400, "Конец события должен быть позже начала.");
    needShortEvent(start, end);
    const [country, city, district] = [form.country, form.city, form.district].map((name) => textOf(name, 100).trim());
    // Two spans overlap when each begins before the other ends, hence the new end is bound before
    // the new start. Both comparisons are strict: beside an entry from 10:00 to 11:00, a new one
    // at 11:00 finds nothing in its way.
    const taken = one<Timed & { title: string }>(
      `select title, starts_at as start, ends_at as "end" from own_events
       where owner = ? and starts_at < ? and ends_at > ? and ends_at - starts_at <= ? order by starts_at limit 1`,
      account,
      end,
      start,
      // earlier versions took longer ones, which nobody can remove
      longestEventMs,
    );
    // a form that has lost its id sends the same entry again
    if (taken?.title === title && taken.start === start && taken.end === end) return;
    if (taken) throw new Refusal(409, `В это время у вас уже есть «${taken.title}». Выберите другое время.`);
    const row = { title, starts_at: start, ends_at: end, country, city, district, ...pointOf(form) };
    insertRow(service, "own_events", { id: randomUUID(), owner: account, ...row });
  }

  app.post("/api/events", async (context) => {
    // The id is taken out of the form so that the body kept with it holds only the entry. Without
    // an id a fresh one is made, and then a repeat is recognised only by the comparison of title,
    // start and end in add.
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    once(service, { account, call: "event", key: idOf(requestId), body: form }, () => {
      add(account, form);
      return { ok: true };
    });
    return context.json({ ok: true });
  });

  app.get("/api/calendar-preferences", (context) => {
    const row = one<{ enabled: number }>(
      "select enabled from calendar_preferences where account = ?",
      context.var.account,
    );
    // An account that has never saved the setting has no row and reads as off.
    return context.json({ enabled: row?.enabled === 1, channel: "in_app" });
  });

  app.post("/api/calendar-preferences", async (context) => {
    const { enabled, channel } = await readBody(context);
    // Comes before the write, so a refused channel leaves the stored setting as it was.
    choiceOf(channel, ["in_app"]);
    // The account is the primary key, so a replace leaves a single row for it. Anything but a true
    // boolean is stored as off.
    run(
      "insert or replace into calendar_preferences (account, enabled) values (?, ?)",
      context.var.account,
      enabled === true ? 1 : 0,
    );
    return context.json({ ok: true });
  });
}
