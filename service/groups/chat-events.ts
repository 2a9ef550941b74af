/*
 * Keeps events with a start and an end beside the chat messages that announce them, and connects
 * them to the shared card routes. A creation form becomes a message text and a table row, while
 * later changes are either an answer or a cancellation. Each change reports whether anything
 * really changed, and cardRoutes raises the revision that devices watch only in that case. Answers
 * live in a table of their own and are added to the events when these are read.
 */
import type { Hono } from "hono";
import { chatEventPrefix, chatEventRule } from "../../src/groups/chat-event-rule";
import { eventAnswers } from "../../src/model/conversation-cards";
import { choiceOf, lastTime, textOf } from "../body";
import { oneOf } from "../database";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { type CardRow, cardRoutes, clearCards } from "./chat-cards";

/** Events in conversations. Each belongs to the message that announces it, and disappears with it. */
export const tables = `
  create table if not exists chat_events (
    id text primary key references messages (id) on delete cascade,
    chat text not null references chats (id) on delete cascade,
    title text not null,
    starts_at integer not null,
    ends_at integer not null,
    location text not null,
    description text not null,
    cancelled integer not null default 0
  ) without rowid;
  create index if not exists chat_events_chat on chat_events (chat);
  create table if not exists event_answers (
    event text not null references chat_events (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    status text not null ${oneOf("status", eventAnswers)},
    primary key (event, account)
  ) without rowid;`;

/**
 * Removes the events whose message is deleted or has expired. The answers refer to the event with
 * a cascading key, so they need no step of their own.
 */
export const hourly = (service: Service): void => clearCards(service, "chat_events");

/**
 * The columns of chat_events without id and chat, which cardRoutes adds when it inserts the row.
 * The property names must therefore stay equal to the column names. Times are in milliseconds, and
 * cancelled is 0 or 1.
 */
interface Event {
  title: string;
  starts_at: number;
  ends_at: number;
  location: string;
  description: string;
  cancelled: number;
}

/**
 * The announcement is written once and then read in any time zone, so it needs one fixed zone,
 * which the text also names.
 */
const inMoscow = new Intl.DateTimeFormat("ru", { dateStyle: "long", timeStyle: "short", timeZone: "Europe/Moscow" });

/** What remains of an event where its card can't come along: in forwarded messages, notes and exports. */
const announcement = ({ title, starts_at, location }: Event): string =>
  [`${chatEventPrefix}${title}`, `${inMoscow.format(starts_at)} по Москве`, location].filter(Boolean).join("\n");

/** Whoever mistypes the year of the end gets at least one year too much. */
const longestMs = 365 * 86_400_000;

/**
 * Anything but a safe integer becomes 0. That is never later than the present, so the checks in
 * create refuse a missing or malformed time with the ordinary rule text.
 */
const timeOf = (value: unknown): number => (Number.isSafeInteger(value) ? Number(value) : 0);

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  /** Reads the answers to all events with a single query. */
  function show(events: (CardRow & Event)[], account: string): object[] {
    // Gives one row per event and status that has answers. The comparison yields 0 or 1, so its
    // maximum is 1 exactly when the reader is among those counted.
    const answers = all<{ event: string; status: string; count: number; mine: number }>(
      `select event, status, count(*) as count, max(account = ?) as mine from event_answers
       where event in (select value from json_each(?)) group by event, status`,
      account,
      JSON.stringify(events.map(({ id }) => id)),
    );
    return events.map(({ id, scope, target, owner, expires, title, location, description, ...event }) => {
      // An account has one answer per event at most, because both form the primary key. So no more
      // than one of these rows has mine = 1. Statuses without a row count as 0.
      const its = answers.filter((answer) => answer.event === id);
      const countOf = (status: string) => its.find((answer) => answer.status === status)?.count ?? 0;
      return {
        id,
        scope,
        target,
        owner,
        expires,
        title,
        location,
        description,
        startsAt: event.starts_at,
        endsAt: event.ends_at,
        cancelled: event.cancelled === 1,
        counts: Object.fromEntries(eventAnswers.map((status) => [status, countOf(status)])),
        response: its.find(({ mine }) => mine === 1)?.status ?? null,
      };
    });
  }

  // Sets, replaces or, with null, withdraws the answer of one account. The refusals come before
  // the first write, and false tells cardRoutes that there is nothing to count.
  function respond({ id, cancelled, ends_at }: CardRow & Event, account: string, status: unknown): boolean {
    const wanted = status === null ? null : choiceOf(status, eventAnswers);
    const given = one<{ status: string }>(
      "select status from event_answers where event = ? and account = ?",
      id,
      account,
    );
    // a repeated answer changes nothing, and is accepted even after the end of the event
    if ((given?.status ?? null) === wanted) return false;
    if (cancelled) throw new Refusal(409, "Мероприятие отменено.");
    // The end itself is already too late, but answers are still taken while the event is running.
    if (ends_at <= now()) throw new Refusal(409, "Мероприятие завершено.");
    // The primary key of event and account makes this replace an earlier answer instead of adding
    // a second one.
    if (wanted)
      run("insert or replace into event_answers (event, account, status) values (?, ?, ?)", id, account, wanted);
    else run("delete from event_answers where event = ? and account = ?", id, account);
    return true;
  }

  cardRoutes<Event>(app, service, {
    path: "/api/chat-events",
    kind: "events",
    table: "chat_events",
    missing: "Мероприятие не найдено.",
    show,
    create(form) {
      const title = textOf(form.title, 150).trim();
      const [startsAt, endsAt] = [timeOf(form.startsAt), timeOf(form.endsAt)];
      // Trimming comes first, so a title of spaces is refused as empty. The start needs no upper
      // limit of its own, since it must lie before an end that is at most lastTime.
      if (!title || startsAt <= now() || endsAt <= startsAt || endsAt > lastTime) throw new Refusal(400, chatEventRule);
      // Exactly 365 days are still allowed. An event of two hours whose end is typed one year late
      // lasts at least 365 days and two hours, and is refused.
      if (endsAt - startsAt > longestMs)
        throw new Refusal(400, "Мероприятие не может длиться дольше года. Проверьте год окончания.");
      // Both may be empty. An empty location then leaves no blank line in the announcement.
      const [location, description] = [textOf(form.location, 500).trim(), textOf(form.description, 2000).trim()];
      const row = { title, starts_at: startsAt, ends_at: endsAt, location, description, cancelled: 0 };
      return { body: announcement(row), row };
    },
    change(event, { account, isManager }, { action, status }) {
      // Everybody who can see the card may answer, so the check for managers comes only after this
      // line.
      if (choiceOf(action, ["respond", "cancel"]) === "respond") return respond(event, account, status);
      if (!isManager) throw new Refusal(403, "Отменить мероприятие может его организатор или создатель группы.");
      // The condition on cancelled makes a second cancellation change no row. It returns false,
      // and devices aren't told to read the card again.
      return run("update chat_events set cancelled = 1 where id = ? and cancelled = 0", event.id) > 0;
    },
  });
}
