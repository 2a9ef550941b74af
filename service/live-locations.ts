/*
 * Lets an account share its position in a conversation for a limited time. Creating one writes a
 * message and a row with the same id; updates overwrite the point in that row, and stopping sets a
 * flag, upon which a trigger clears the point. Every reply with a sharing is built on the
 * `visible` query, which hides rows whose message the reader can't see and leaves out the point
 * once the time is over. The end of a sharing therefore takes effect at once when read, even
 * before `hourly` clears the disk.
 */
import type { Hono } from "hono";
import { choiceOf, idOf, numberOf, readBody } from "./body";
import { countCard } from "./chat-cards";
import { addMessage, openChat } from "./chats";
import { isVisible } from "./inbox";
import { once } from "./once";
import { Refusal } from "./refusal";
import type { Service } from "./service";
import { type Env, needCurrent, type Session } from "./session";

/**
 * Places that people share for some hours, each on a message of its own id. Of a way only the last point is kept, and with
 * the end of a sharing it is gone: the row then only tells that there was one.
 */
export const tables = `
  create table if not exists live_locations (
    id text primary key references messages (id) on delete cascade,
    owner text not null references accounts (id) on delete cascade,
    -- who signs out there shares no longer, whoever ends the session
    session text not null,
    hours integer not null,
    ends_at integer not null,
    sequence integer not null default 0,
    stopped integer not null default 0,
    updated integer not null,
    lat real,
    lng real,
    accuracy real
  );
  create index if not exists live_locations_running on live_locations (session) where stopped = 0;

  create trigger if not exists live_location_deleted after update of deleted on messages when new.deleted = 1 begin
    update live_locations set stopped = 1 where id = new.id and stopped = 0;
  end;
  create trigger if not exists live_location_stopped after update of stopped on live_locations when new.stopped = 1 begin
    update live_locations set lat = null, lng = null, accuracy = null where id = new.id;
    insert into card_changes (chat, kind, revision) select chat, 'places', 1 from messages where id = new.id
      on conflict (chat, kind) do update set revision = revision + 1;
  end;`;

/**
 * A row of `visible`. `scope`, `target` and `expires` come from the chat and the message, not from
 * the sharing's own table; `active` is worked out at the time of the query.
 */
interface Sharing {
  id: string;
  owner: string;
  scope: "chat" | "group";
  target: string;
  hours: number;
  endsAt: number;
  sequence: number;
  /**
   * 0 or 1, as SQLite has no booleans; `reply` turns it and `stopped` into real ones. Both can be
   * 0: the time ran out and nobody stopped it.
   */
  active: number;
  stopped: number;
  updated: number;
  expires: number | null;
  lat: number | null;
  lng: number | null;
  accuracy: number | null;
}

/**
 * Narrower than the range check in `create`: 3 lies between 1 and 24 but is refused.
 */
const hoursToChoose = new Set([1, 2, 5, 8, 24]);
const hourMs = 3_600_000;

const isRunning = "stopped = 0 and ends_at > @now";

/** Those whose messages the reader can see. */
const visible = `
  select shared.id, shared.owner, chats.scope, chats.id as target, hours, ends_at as endsAt, sequence,
    ${isRunning} as active, stopped, updated, shown.expires,
    case when ${isRunning} then shared.lat end as lat, case when ${isRunning} then shared.lng end as lng,
    case when ${isRunning} then accuracy end as accuracy
  from live_locations shared join messages shown on shown.id = shared.id join chats on chats.id = shown.chat
  where shown.deleted = 0 and ${isVisible("shown")}`;

const reply = ({ active, stopped, ...sharing }: Sharing) => ({
  ...sharing,
  active: active === 1,
  stopped: stopped === 1,
});

/** The points of those that are simply over leave the disk. */
export function hourly({ run, now }: Service): void {
  // `stopped` isn't touched, so the trigger that clears points doesn't run and the statement has
  // to empty the columns itself. Rows without a point are skipped, so each is cleared once. An
  // expired message ends the storage of its point even if hours are left.
  run(
    `update live_locations set lat = null, lng = null, accuracy = null
     where lat is not null and (ends_at <= @now or id in (select id from messages where expires <= @now))`,
    { now: now() },
  );
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, atomic, now } = service;
  const notFound = () => new Refusal(404, "Трансляция не найдена.");

  /** One that the account may see: it is in the conversation, too. */
  function find(account: string, id: unknown): Sharing {
    // `notFound` goes to `idOf` too, so that an id of the wrong form can get the same answer as
    // one that is absent or hidden from the reader.
    const found = one<Sharing>(`${visible} and shared.id = @id`, { account, now: now(), id: idOf(id, notFound) });
    if (!found) throw notFound();
    // The result isn't used; the call is made for its check of the conversation, which the query
    // doesn't replace.
    openChat(service, account, found.scope, found.target);
    return found;
  }

  // Latitude and longitude are required. An accuracy that is missing or null is stored as null,
  // while 0 is kept as a real value.
  const pointOf = ({ lat, lng, accuracy }: Record<string, unknown>) => ({
    lat: numberOf(lat, -90, 90),
    lng: numberOf(lng, -180, 180),
    accuracy: (accuracy ?? null) === null ? null : numberOf(accuracy, 0, Number.MAX_VALUE),
  });

  function create(form: Record<string, unknown>, session: Session): Sharing {
    const { account } = session;
    const id = idOf(form.id);
    const hours = numberOf(form.hours, 1, 24);
    if (!hoursToChoose.has(hours)) throw new Refusal(400, "Выберите срок из списка.");
    const point = pointOf(form);
    // the point is another one with each try
    const body = { scope: form.scope, target: form.target, hours };
    // The key is the message id under the call name "live-location", the same pair that `stop`
    // writes to `calls_done`. Changing either here means changing it there.
    once(service, { account, call: "live-location", key: id, body }, () => {
      // with a session that has just ended nothing would end the sharing
      needCurrent(service, session);
      const chat = openChat(service, account, form.scope, form.target);
      // The message comes first, because the row's id refers to it.
      addMessage(service, account, chat, { id, body: `Геопозиция в реальном времени на ${hours} ч` });
      // The end is fixed here and updates never extend it: 2 hours give now + 2 * 3,600,000 = now
      // + 7,200,000 ms.
      run(
        `insert into live_locations (id, owner, session, hours, ends_at, updated, lat, lng, accuracy)
         values (@id, @account, @session, @hours, @endsAt, @now, @lat, @lng, @accuracy)`,
        { id, account, session: session.id, hours, endsAt: now() + hours * hourMs, now: now(), ...point },
      );
      // The triggers count a change of the card only when a sharing stops, so a creation and a new
      // point have to do it themselves.
      countCard(service, chat.id, "places");
      return { ok: true };
    });
    // The reply is read from the table, not from what the callback returned, so a repeated request
    // gets the present state of the sharing.
    return find(account, id);
  }

  function update(form: Record<string, unknown>, account: string): Sharing {
    const sequence = numberOf(form.sequence, 1, Number.MAX_SAFE_INTEGER);
    const point = pointOf(form);
    // Reading the last sequence and writing the new one belong in one transaction, or an older
    // point could slip in between.
    return atomic(() => {
      const sharing = find(account, form.id);
      // Somebody who can see the sharing gets 403; who can't has already been told by `find` that
      // there is none.
      if (sharing.owner !== account) throw new Refusal(403, "Это не ваша трансляция.");
      // A point that arrives after the end is no error: it is dropped, and the reply shows the
      // sender that the sharing is over.
      if (!sharing.active) return sharing;
      // Points may arrive out of order. After 7, both 6 and a second 7 are refused, while 9 is
      // taken even if 8 never came. A new row has 0, so the first point may be 1.
      if (sequence <= sharing.sequence) throw new Refusal(409, "Более новая точка уже получена.");
      run(
        `update live_locations set sequence = @sequence, updated = @now, lat = @lat, lng = @lng, accuracy = @accuracy
         where id = @id`,
        { id: sharing.id, sequence, now: now(), ...point },
      );
      countCard(service, sharing.target, "places");
      // Puts the reply together from what was just written, without a second query.
      return { ...sharing, ...point, sequence, updated: now() };
    });
  }

  /** Always done, also where the conversation is closed by now: nobody has to ask again. */
  function stop(form: Record<string, unknown>, account: string): void {
    const id = idOf(form.id);
    atomic(() => {
      // The owner is part of the condition, so somebody else's id changes nothing and raises no
      // error. `stopped = 0` keeps a repeated stop from running the trigger and counting the
      // change again.
      run("update live_locations set stopped = 1 where id = ? and owner = ? and stopped = 0", id, account);
      // its creation may still be on the way: it must find the id used up
      run(
        `insert or ignore into calls_done (account, call, key, hash, reply) values (?, 'live-location', ?, '', '{}')`,
        account,
        id,
      );
    });
  }

  app.get("/api/chat-live-locations", (context) => {
    const { account } = context.var;
    const { id, scope, target } = context.req.query();
    // An id takes precedence over scope and target, and finds sharings that have ended too; the
    // list below holds only running ones.
    if (id !== undefined) return context.json(reply(find(account, id)));
    // a device that prepares for offline use names none
    if (scope === undefined && target === undefined) return context.json([]);
    const chat = openChat(service, account, scope, target);
    const rows = all<Sharing>(`${visible} and shown.chat = @chat and ${isRunning} order by shown.created`, {
      account,
      now: now(),
      chat: chat.id,
    });
    return context.json(rows.map(reply));
  });

  app.post("/api/chat-live-locations", async (context) => {
    const form = await readBody(context);
    const { account, session } = context.var;
    switch (choiceOf(form.action, ["create", "update", "stop"])) {
      case "create":
        return context.json(reply(create(form, session)));
      case "update":
        return context.json(reply(update(form, account)));
      case "stop":
        stop(form, account);
        return context.json({ ok: true });
    }
  });
}
