/*
 * Stores how long accounts use the sections of the app and what they write to the operator, and
 * gives the owner a summary of one day in Moscow. The POST routes and the two newcomer functions
 * record the data, and the summary adds counts from accounts, logins, reports and event_counts.
 * Usage and events are filed under a date text, other rows under a time in milliseconds, so a
 * requested day is needed in both forms. The tables must exist before routes is called, because it
 * writes the start time at once.
 */
import type { Context, Hono } from "hono";
import { moscowAheadMs, moscowDay } from "../../src/kit/moscow-day";
import { feedbackKinds } from "../../src/model/feedback-kinds";
import { longestFeedback } from "../../src/model/longest-texts";
import { appSections, pageSections } from "../../src/statistics/section-names";
import { choiceOf, neededText, numberOf, readBody } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { countEvent, countFailures } from "./event-counts";

/** Statistics for the operator of the service, and the feedback of users. */
export const tables = `
  create table if not exists statistics_start (at integer not null);
  create table if not exists section_visits (
    -- the date in Moscow
    day text not null,
    account text not null references accounts (id) on delete cascade,
    section text not null,
    visits integer not null,
    seconds integer not null,
    primary key (day, account, section)
  ) without rowid;
  -- codes that were sent to a new contact and haven't been confirmed
  create table if not exists waiting_newcomers (
    sign_in text primary key,
    channel text not null,
    asked integer not null
  ) without rowid;
  create table if not exists owner_messages (
    id integer primary key,
    account text not null references accounts (id) on delete cascade,
    kind text not null,
    body text not null,
    created integer not null
  );
  create index if not exists owner_messages_created on owner_messages (created);`;

/** SQL: the sample people don't count as users. */
const isUser = "id not like 'sample-%'";

const sections = { ...appSections, ...pageSections };
const sectionKeys = Object.keys(sections);
const dayMs = 86_400_000;
/**
 * Codes younger than these five minutes may still be confirmed, so the summary leaves them out of
 * the unfinished ones: a code asked for at 12:00 appears from 12:05 on.
 */
const confirmMs = 300_000;

/** Notes that an unknown contact has asked for a code. */
export function awaitNewcomer({ run, now }: Service, signIn: string, channel: string): void {
  run("insert into waiting_newcomers (sign_in, channel, asked) values (?, ?, ?)", signIn, channel, now());
}

/**
 * Removes the note once the contact is confirmed, so that the rows left over are the unfinished
 * sign-ins. Without such a row nothing happens.
 */
export function greetNewcomer({ run }: Service, signIn: string): void {
  run("delete from waiting_newcomers where sign_in = ?", signIn);
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, settings } = service;
  // This runs at each start, but the condition keeps the time of the first one.
  run("insert into statistics_start (at) select ? where not exists (select 1 from statistics_start)", now());

  /** Whether the account has confirmed the contact that the setting names. */
  const isOwner = (account: string): boolean =>
    Boolean(settings.owner) &&
    one("select 1 from logins where contact = ? and account = ?", settings.owner, account) !== undefined;

  /** The beginning and end of the requested day. For today, the end is now. */
  function readPeriod(context: Context): { day: string; from: number; to: number } {
    const day = context.req.query("date") ?? "";
    // The date is read as midnight in UTC and then moved back by Moscow's lead: 2026-03-10 begins
    // at 21:00 UTC on 9 March.
    const from = /^\d{4}-\d\d-\d\d$/.test(day) ? Date.parse(`${day}T00:00:00Z`) - moscowAheadMs : Number.NaN;
    // JavaScript accepts the 31st of February
    if (Number.isNaN(from) || moscowDay(from) !== day || from > now()) throw new Refusal(400, "Выберите другую дату.");
    // The queries use "between", which includes both ends, so the day stops one millisecond before
    // the next one begins. Otherwise a row made exactly at midnight would count on two days.
    return { day, from, to: Math.min(from + dayMs - 1, now()) };
  }

  // The query has to name its result n, or the count would silently be 0.
  const count = (sql: string, ...values: unknown[]): number => one<{ n: number }>(sql, ...values)?.n ?? 0;

  app.get("/api/project-statistics/access", (context) => context.json({ allowed: isOwner(context.var.account) }));

  app.get("/api/project-statistics/summary", (context) => {
    if (!isOwner(context.var.account)) throw new Refusal(403, "Статистика доступна только владельцу QUILBA");
    const { day, from, to } = readPeriod(context);
    // The inner select gives one row for each account with 0 or 1 for each sort of contact, where
    // a leading "+" means a phone number. An account with an address and a number therefore adds 1
    // to email, phone and both, but also just 1 to users. The left join keeps accounts without any
    // login.
    const totals = one(
      `select count(*) as users, coalesce(sum(email), 0) as email, coalesce(sum(phone), 0) as phone,
         coalesce(sum(email and phone), 0) as both
       from accounts left join
         (select account, max(contact not like '+%') as email, max(contact like '+%') as phone from logins group by account)
         on account = id
       where ${isUser}`,
    );
    // The totals and inactive7days describe the present, whichever day is asked for. On 10 March,
    // inactive7days looks for visits after 3 March, which is seven dates including today;
    // comparing the texts works because the year comes first, then month and day.
    return context.json({
      from,
      to,
      started: one<{ at: number }>("select at from statistics_start")?.at,
      totals,
      newUsers: count(`select count(*) as n from accounts where created between ? and ? and ${isUser}`, from, to),
      activeUsers: count("select count(distinct account) as n from section_visits where day = ?", day),
      inactive7days: count(
        `select count(*) as n from accounts
         where ${isUser} and id not in (select account from section_visits where day > ?)`,
        moscowDay(now() - 7 * dayMs),
      ),
      sections,
      usage: all(
        `select section, count(*) as users, sum(visits) as visits, sum(seconds) as seconds
         from section_visits where day = ? group by section`,
        day,
      ),
      events: all("select kind, channel, section, reason, count from event_counts where day = ?", day),
      unfinishedProspectFlows: all(
        `select channel, count(*) as count from waiting_newcomers where asked between ? and ? group by channel`,
        from,
        Math.min(to, now() - confirmMs),
      ),
      complaints: count("select count(*) as n from reports where created between ? and ?", from, to),
      feedback: all(
        "select kind, created as at, body from owner_messages where created between ? and ? order by id desc",
        from,
        to,
      ),
      recordingFailures: countFailures(service),
    });
  });

  app.post("/api/project-statistics/usage", async (context) => {
    const body = await readBody(context);
    // Both kinds go through the same statement: a visit adds 1 visit and 0 seconds, activity adds
    // 0 visits and its seconds. The first report of a day creates the row, and later ones add to
    // it.
    const isVisit = choiceOf(body.kind, ["visit", "active"]) === "visit";
    run(
      `insert into section_visits (day, account, section, visits, seconds) values (?, ?, ?, ?, ?)
       on conflict do update set visits = visits + excluded.visits, seconds = seconds + excluded.seconds`,
      moscowDay(now()),
      context.var.account,
      choiceOf(body.section, sectionKeys),
      isVisit ? 1 : 0,
      isVisit ? 0 : Math.round(numberOf(body.seconds, 1, 30)),
    );
    return context.json({ ok: true });
  });

  app.post("/api/project-statistics/client-error", async (context) => {
    const body = await readBody(context);
    // The two choices are made only for their checks; neither value is stored with the event.
    choiceOf(body.kind, ["script", "unhandled"]);
    choiceOf(body.section, sectionKeys);
    countEvent(service, { kind: "client_error" });
    return context.json({ ok: true });
  });

  app.post("/api/project-statistics/feedback", async (context) => {
    const form = await readBody(context);
    const message = {
      account: context.var.account,
      kind: choiceOf(form.kind, Object.keys(feedbackKinds)),
      body: neededText(form.text, longestFeedback, "Сообщение"),
      now: now(),
    };
    if (message.body.length < 5) throw new Refusal(400, "Сообщение: не меньше 5 знаков.");
    // the same feedback again, because its reply was lost
    run(
      `insert into owner_messages (account, kind, body, created) select @account, @kind, @body, @now
       where not exists (select 1 from owner_messages where account = @account and kind = @kind and body = @body
         and created > @now - ${dayMs})`,
      message,
    );
    // The reply is the same whether the message was stored or recognised as a repetition, so a
    // device that sends it again sees a success. After a day the same text is stored anew.
    return context.json({ ok: true });
  });
}
