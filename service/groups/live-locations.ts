/*
 * Creates, moves, ends and reads shared positions, each reply going through replyFor. A sharing
 * runs while stopped is 0 and ends_at lies ahead; otherwise the reply carries no point, even if
 * the row still holds one. Setting stopped makes a trigger delete the point, while a sharing that
 * merely runs out is cleared by the hourly job. Creating, moving and stopping raise the 'places'
 * revision of the conversation, from which devices learn that something has changed.
 */
import type { Hono } from "hono";
import { sharingHours } from "../../src/model/conversation-cards";
import { choiceOf, idOf, numberOf, readBody } from "../body";
import { addMessage, openChat } from "../chats/chats";
import { once } from "../once";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, needCurrent, type Session } from "../session";
import { type CardRow, cardRows, countCard, openCard } from "./chat-cards";

/**
 * Live positions that people share for some hours, each on a message with the same id. Only the last point is
 * stored, and it is deleted at the end; the row remains to show that there was a sharing.
 */
export const tables = `
  create table if not exists live_places (
    id text primary key references messages (id) on delete cascade,
    chat text not null references chats (id) on delete cascade,
    -- the session that shares the position; its end also ends the sharing
    session text not null,
    hours integer not null,
    ends_at integer not null,
    sequence integer not null default 0,
    stopped integer not null default 0,
    updated integer not null,
    lat real,
    lng real,
    accuracy real
  ) without rowid;
  create index if not exists live_places_chat on live_places (chat);
  create index if not exists live_places_running on live_places (session) where stopped = 0;`;

/**
 * The two triggers form a chain: deleting the message sets stopped, and that clears the point and
 * raises the revision. Any statement that sets stopped to 1 gets this effect without further code.
 * SQLite fires on the assignment even if the value stays the same, so the condition stopped = 0 is
 * needed to keep an ended sharing from being counted again.
 */
export const triggers = `
  create trigger if not exists live_place_deleted after update of deleted on messages when new.deleted = 1 begin
    update live_places set stopped = 1 where id = new.id and stopped = 0;
  end;
  create trigger if not exists live_place_stopped after update of stopped on live_places when new.stopped = 1 begin
    update live_places set lat = null, lng = null, accuracy = null where id = new.id;
    insert into card_changes (chat, kind, revision) values (new.chat, 'places', 1)
      on conflict (chat, kind) do update set revision = revision + 1;
  end;`;

/**
 * All three are null once the point is deleted. Accuracy alone can also be null in a running
 * sharing, when the device gave none.
 */
interface Point {
  lat: number | null;
  lng: number | null;
  accuracy: number | null;
}

/**
 * Times are in milliseconds. Sequence is 0 until the first update, and stopped is 0 or 1.
 */
interface Place extends Point {
  hours: number;
  ends_at: number;
  sequence: number;
  stopped: number;
  updated: number;
}

const hourMs = 3_600_000;
const noPoint: Point = { lat: null, lng: null, accuracy: null };

/**
 * Latitude and longitude are required, so 90.5 or null is refused; a missing accuracy is stored as
 * null.
 */
const readPoint = ({ lat, lng, accuracy }: Record<string, unknown>): Point => ({
  lat: numberOf(lat, -90, 90),
  lng: numberOf(lng, -180, 180),
  accuracy: (accuracy ?? null) === null ? null : numberOf(accuracy, 0, Number.MAX_VALUE),
});

/** Deletes the points of finished sharings. */
export function hourly({ run, now }: Service): void {
  // Neither stopped nor the revision changes here. Points also go when their message has expired,
  // though the sharing would have lasted longer. Rows without a latitude are skipped, so each is
  // cleared once.
  run(
    `update live_places set lat = null, lng = null, accuracy = null
     where lat is not null and (ends_at <= @now or id in (select id from messages where expires <= @now))`,
    { now: now() },
  );
}

export function routes(app: Hono<Env>, service: Service): void {
  const { run, atomic, now } = service;

  // The end is exclusive: two hours started at 0 end at 7,200,000, and at that very millisecond
  // the sharing is over. The hourly job uses the same boundary.
  const isRunning = ({ stopped, ends_at }: Place) => !stopped && ends_at > now();

  function replyFor(place: CardRow & Place): object {
    const { id, scope, target, owner, expires, hours, sequence, updated, lat, lng, accuracy } = place;
    const active = isRunning(place);
    return {
      id,
      scope,
      target,
      owner,
      expires,
      hours,
      sequence,
      updated,
      endsAt: place.ends_at,
      active,
      stopped: place.stopped === 1,
      ...(active ? { lat, lng, accuracy } : noPoint),
    };
  }

  /** Finds a sharing that the account can see. */
  function findPlace(account: string, id: unknown): CardRow & Place {
    // The result isn't used; the call is there to throw when the account may not open this card.
    // The 404 below is left for a card that has no sharing.
    openCard(service, account, id);
    const [place] = cardRows<Place>(service, "live_places", account, { id: String(id) });
    if (!place) throw new Refusal(404, "Трансляция не найдена.");
    return place;
  }

  function create(form: Record<string, unknown>, session: Session): CardRow & Place {
    const { account } = session;
    const id = idOf(form.id);
    const hours = numberOf(form.hours, 1, 24);
    if (!sharingHours.some((one) => one === hours)) throw new Refusal(400, "Выберите срок из списка.");
    const point = readPoint(form);
    // the position is left out, because it differs with each try
    const body = { scope: form.scope, target: form.target, hours };
    once(service, { account, call: "places", key: id, body }, () => {
      // when the session has just ended, nothing would end the sharing later
      needCurrent(service, session);
      // The order matters: openChat checks access before anything is written, and the message must
      // exist before the row that refers to its id.
      const chat = openChat(service, account, form.scope, form.target);
      addMessage(service, account, chat, { id, body: `Геопозиция в реальном времени на ${hours} ч` });
      run(
        `insert into live_places (id, chat, session, hours, ends_at, updated, lat, lng, accuracy)
         values (@id, @chat, @session, @hours, @endsAt, @now, @lat, @lng, @accuracy)`,
        { id, chat: chat.id, session: session.id, hours, endsAt: now() + hours * hourMs, now: now(), ...point },
      );
      countCard(service, chat.id, "places");
      return { ok: true };
    });
    // The row is read again instead of using the reply kept by once, so a repeated creation shows
    // the present state, for example a newer point or an ended sharing.
    return findPlace(account, id);
  }

  function update(form: Record<string, unknown>, account: string): CardRow & Place {
    const sequence = numberOf(form.sequence, 1, Number.MAX_SAFE_INTEGER);
    const point = readPoint(form);
    // Reading the sequence and writing the point are one atomic step, so no other update can come
    // between the comparison and the write.
    return atomic(() => {
      const place = findPlace(account, form.id);
      if (place.owner !== account) throw new Refusal(403, "Это не ваша трансляция.");
      // a browser repeats a request by itself when its answer is lost
      if (!isRunning(place) || sequence === place.sequence) return place;
      // With 5 stored, another 5 returns the stored state, 4 is refused and 9 is taken, since gaps
      // are allowed. A finished sharing has already been returned unchanged, without an error.
      if (sequence < place.sequence) throw new Refusal(409, "Более новая точка уже получена.");
      run(
        `update live_places set sequence = @sequence, updated = @now, lat = @lat, lng = @lng, accuracy = @accuracy
         where id = @id`,
        { id: place.id, sequence, now: now(), ...point },
      );
      countCard(service, place.target, "places");
      return { ...place, ...point, sequence, updated: now() };
    });
  }

  /** Ends a sharing. This always succeeds, also in a closed conversation, so that no device has to repeat it. */
  function stop(form: Record<string, unknown>, account: string): void {
    const id = idOf(form.id);
    // Only the sender's own running sharing is changed; for a foreign or finished id the update
    // finds nothing, and the call still succeeds. The second statement takes the same account,
    // call and key that create passes to once, so a creation arriving later finds them used. If
    // the creation came first, its record stays as it is.
    atomic(() => {
      run(
        `update live_places set stopped = 1 where stopped = 0 and id = ?
           and (select sender from messages where messages.id = live_places.id) = ?`,
        id,
        account,
      );
      // the request that creates it may still be on its way, and must find the id used up
      run(
        "insert or ignore into calls_done (account, call, key, hash, reply) values (?, 'places', ?, '', '{}')",
        account,
        id,
      );
    });
  }

  app.get("/api/chat-live-locations", (context) => {
    const { account } = context.var;
    const { id, scope, target } = context.req.query();
    // An id asks for one sharing; without it, scope and target give the list of a whole
    // conversation.
    if (id !== undefined) return context.json(replyFor(findPlace(account, id)));
    const chat = openChat(service, account, scope, target);
    return context.json(cardRows<Place>(service, "live_places", account, { chat: chat.id }).map(replyFor));
  });

  app.post("/api/chat-live-locations", async (context) => {
    const form = await readBody(context);
    const { account, session } = context.var;
    // choiceOf refuses other actions, so the switch needs no default. Only create gets the whole
    // session, because the row stores its id.
    switch (choiceOf(form.action, ["create", "update", "stop"])) {
      case "create":
        return context.json(replyFor(create(form, session)));
      case "update":
        return context.json(replyFor(update(form, account)));
      case "stop":
        stop(form, account);
        return context.json({ ok: true });
    }
  });
}
