/*
 * Keeps a separate dating profile for an account and serves the actions on it through one POST
 * route. A request names its action, has to come from an adult, and then waits for its turn among
 * the requests of the same account. Whatever shows, changes or deletes the texts goes through
 * `checkPin`, which keeps the count of wrong tries and the lock in the profile's row. The reset of
 * a forgotten PIN works on the same row through `needProfile` and `setPin`.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { type DatingFields, datingFieldLengths } from "../../src/model/dating-fields";
import { readAge } from "../account/profile";
import { choiceOf, readBody, textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { inTurn, isRightPin, needPinText, type SealedPin, sealPin } from "../sign-in/pin-codes";

/**
 * The separate profile for the dating section: one for each account, protected by its own PIN, and not shown to
 * anybody yet.
 */
export const tables = `
  create table if not exists dating_profiles (
    account text primary key references accounts (id) on delete cascade,
    -- new with each profile, so that a device notices when its old profile was deleted
    id text not null,
    name text not null default '',
    about text not null default '',
    country text not null default '',
    city text not null default '',
    -- whether the owner has chosen between a PIN and none
    is_chosen integer not null default 0,
    salt blob,
    hash blob,
    wrong integer not null default 0,
    locked_until integer not null default 0,
    -- when the PIN was set
    pin_set integer not null default 0
  ) without rowid;`;

interface Profile extends SealedPin, DatingFields {
  id: string;
  is_chosen: number;
  /**
   * Tries since the last right one or the last lock, from 0 to 4: the fifth puts it back to 0 and
   * sets `locked_until` instead.
   */
  wrong: number;
  /**
   * A time in milliseconds. Zero or a past time means that there is no lock.
   */
  locked_until: number;
  /**
   * A reset code goes only to contacts confirmed no later than this.
   */
  pin_set: number;
}

const mostTries = 5;
const lockMs = 900_000;

/** Fails for accounts that aren't known to be 18 or older. */
export function needAdult(service: Service, account: string): void {
  // An unknown age counts as 0 and is refused.
  if ((readAge(service, account) ?? 0) < 18)
    throw new Refusal(403, "Раздел доступен с 18 лет. Укажите дату рождения в профиле.");
}

/**
 * Undefined when the section isn't enabled. `hash` is null without a PIN, so a row has to pass
 * `hasPin` before it serves as a `SealedPin`.
 */
const findProfile = ({ one }: Service, account: string) =>
  one<Omit<Profile, "hash"> & { hash: Buffer | null }>("select * from dating_profiles where account = ?", account);

export function needProfile(service: Service, account: string) {
  const profile = findProfile(service, account);
  if (!profile) throw new Refusal(404, "Анкеты знакомств больше нет. Откройте раздел заново.");
  return profile;
}

const hasPin = (profile: { hash: Buffer | null }): profile is SealedPin => profile.hash !== null;

/** Sets the PIN, and also ends a lock after wrong tries. */
export function setPin({ run, now }: Service, account: string, { salt, hash }: SealedPin): void {
  run(
    `update dating_profiles set is_chosen = 1, salt = ?, hash = ?, pin_set = ?, wrong = 0, locked_until = 0
     where account = ?`,
    salt,
    hash,
    now(),
    account,
  );
}

/**
 * The text rounds up, so 61,000 ms reads as 2 minutes, while `retryAfterMs` keeps the exact value.
 */
const locked = (ms: number) =>
  new Refusal(429, `Слишком много неверных попыток. Повторите через ${Math.ceil(ms / 60_000)} мин.`, {
    retryAfterMs: ms,
  });

const closed = () => new Refusal(403, "Раздел закрыт PIN. Откройте его заново.");

/** Fails unless the PIN is correct or there is none. */
async function checkPin(service: Service, account: string, pin: unknown): Promise<void> {
  const { run, now } = service;
  const profile = needProfile(service, account);
  // Without a PIN, whatever was sent as one is ignored.
  if (!hasPin(profile)) return;
  // a device that doesn't know of the PIN yet hasn't guessed, so this counts as no try
  if (!pin) throw closed();
  const { wrong, locked_until } = profile;
  if (locked_until > now()) throw locked(locked_until - now());
  // Read before the try is counted, so a text that is refused here costs none.
  const text = needPinText(pin);
  // With 4 wrong tries so far this is the fifth. The lock is then stored even before the
  // comparison, and a right PIN lifts it again below.
  const isLast = wrong + 1 >= mostTries;
  // counted before the check, so that no try is free when the service ends meanwhile
  run(
    "update dating_profiles set wrong = ?, locked_until = ? where account = ?",
    isLast ? 0 : wrong + 1,
    isLast ? now() + lockMs : 0,
    account,
  );
  if (!(await isRightPin(profile, text))) throw isLast ? locked(lockMs) : new Refusal(403, "Неверный PIN.");
  // Takes back the try counted above, together with those before it.
  run("update dating_profiles set wrong = 0, locked_until = 0 where account = ?", account);
}

function readFields(body: Record<string, unknown>) {
  const field = (name: keyof DatingFields) => textOf(body[name], datingFieldLengths[name]);
  return { name: field("name"), about: field("about"), country: field("country"), city: field("city") };
}

type Action = (service: Service, account: string, body: Record<string, unknown>) => object | Promise<object>;

const done = { ok: true };

/**
 * Only the boolean counts: 1 or "true" is refused.
 */
const needAge = (value: unknown) => {
  if (value !== true) throw new Refusal(400, "Подтвердите, что вам исполнилось 18 лет.");
};

const actions = {
  // Needs no PIN and therefore gives none of the texts. `pin_required` is also true while the
  // owner has still to choose, so it doesn't prove that there is a PIN.
  status(service, account) {
    const profile = findProfile(service, account);
    if (!profile) return { enabled: false, has_pin: false, pin_required: false };
    const has_pin = hasPin(profile);
    return { enabled: true, has_pin, pin_required: has_pin || !profile.is_chosen, profile: profile.id };
  },

  enable({ run }, account, { consent }) {
    if (consent !== true) throw new Refusal(400, "Подтвердите создание отдельной анкеты.");
    // A repeated request changes nothing: the existing row keeps its id, and the new one is
    // dropped.
    run("insert or ignore into dating_profiles (account, id) values (?, ?)", account, randomUUID());
    return done;
  },

  async open(service, account, { pin }) {
    await checkPin(service, account, pin);
    const { name, about, country, city } = needProfile(service, account);
    return { name, about, country, city };
  },

  async save(service, account, body) {
    // Comes before the PIN check, so a body that fails here costs no try.
    const fields = readFields(body);
    await checkPin(service, account, body.pin);
    service.run(
      "update dating_profiles set name = @name, about = @about, country = @country, city = @city where account = @account",
      { ...fields, account },
    );
    return done;
  },

  async setup(service, account, { pin, adult }) {
    needAge(adult);
    // Awaited before the row is read. Nothing can then come between finding no PIN and setting
    // this one.
    const sealed = await sealPin(pin);
    // the first answer was lost, or another device has set a PIN: then this one has to be the same
    if (hasPin(needProfile(service, account))) await checkPin(service, account, pin);
    else setPin(service, account, sealed);
    return done;
  },

  "without-pin"(service, account, { adult }) {
    needAge(adult);
    // Otherwise this would be a way around the PIN. Removing one is up to "disable-pin", which
    // asks for it.
    if (hasPin(needProfile(service, account))) throw closed();
    service.run("update dating_profiles set is_chosen = 1 where account = ?", account);
    return done;
  },

  async "disable-pin"(service, account, { pin }) {
    await checkPin(service, account, pin);
    // `is_chosen` has to be 1 here, or `status` would ask for the choice again. `pin_set` can
    // stay, since it plays no part without a hash.
    service.run("update dating_profiles set is_chosen = 1, salt = null, hash = null where account = ?", account);
    return done;
  },

  async delete(service, account, { pin }) {
    // A repeated deletion is answered like the first. `checkPin` alone would fail with 404.
    if (!findProfile(service, account)) return done;
    await checkPin(service, account, pin);
    service.run("delete from dating_profiles where account = ?", account);
    return done;
  },
} satisfies Record<string, Action>;

const names = Object.keys(actions) as (keyof typeof actions)[];

export function routes(app: Hono<Env>, service: Service): void {
  app.post("/api/dating", async (context) => {
    const { account } = context.var;
    const body = await readBody(context);
    const action: Action = actions[choiceOf(body.action, names)];
    needAdult(service, account);
    // In turn, because `checkPin` reads the count, writes it and then waits for the comparison.
    // Right PINs sent together would otherwise add up to a lock. The async wrapper makes an error
    // from a synchronous action reject like the others.
    return context.json(await inTurn(account, async () => action(service, account, body)));
  });
}
