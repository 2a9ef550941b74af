/*
 * Replaces a forgotten PIN by way of a six-digit code that goes to a contact of the account. The
 * GET route tells which contact that would be, and the POST route either requests a code or resets
 * the PIN with it. Both actions share one row per account: `request` writes a challenge and the
 * hash of the code, and `reset` compares against them, counts wrong tries and marks the code as
 * used. The new PIN goes through `setPin`, which also lifts a lock of the section itself.
 */
import { randomBytes, randomInt, timingSafeEqual } from "node:crypto";
import type { Hono } from "hono";
import { choiceOf, readBody, textOf } from "../body";
import { pause, Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, hashOf } from "../session";
import { inTurn, isRightPin, needPinText, pauseAfter, sealPin, tooManyTries } from "../sign-in/pin-codes";
import { needAdult, needProfile, setPin } from "./dating";

/** Resets a forgotten PIN of the dating section with a code for the owner's confirmed phone, else for his mail. */
export const tables = `
  create table if not exists dating_pin_resets (
    account text primary key references accounts (id) on delete cascade,
    challenge text not null,
    code text not null,
    created integer not null,
    is_used integer not null default 0,
    -- wrong tries with all codes since the last correct one; otherwise a new code would allow further guesses
    wrong integer not null default 0,
    paused_until integer not null default 0
  ) without rowid;`;

interface Reset {
  challenge: string;
  /**
   * The hash of `challenge:code`. The digits themselves are only delivered, never stored.
   */
  code: string;
  created: number;
  is_used: number;
  wrong: number;
  paused_until: number;
}

/**
 * A code of exactly this age still counts, because `reset` refuses only when the sum is less than
 * the current time.
 */
const codeLifeMs = 300_000;
const requestPauseMs = 60_000;

/**
 * The same rule as `like '+%'` in the queries below, so both have to change together.
 */
const isPhone = (contact: string) => contact.startsWith("+");

/** The number or the address, so that only its owner knows it. */
function masked(contact: string): { maskedPhone: string; maskedEmail?: string } {
  if (contact === "") return { maskedPhone: "" };
  // "+79001234567" becomes "+7 ••••• 67".
  if (isPhone(contact)) return { maskedPhone: `${contact.slice(0, 2)} ••••• ${contact.slice(-2)}` };
  return { maskedPhone: "", maskedEmail: `${contact.slice(0, 1)}•••${contact.slice(contact.indexOf("@"))}` };
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, now, deliver } = service;

  /**
   * The owner's first number, else his first address. What was confirmed after the PIN was set proves nothing: whoever
   * holds the unlocked phone can add his own.
   */
  const readContact = (account: string) =>
    one<{ contact: string }>(
      `select contact from logins left join dating_profiles using (account)
       where account = ? and (hash is null or confirmed <= pin_set) order by contact like '+%' desc, confirmed limit 1`,
      account,
    )?.contact ?? "";
  /** Whether the account has a number, but none that can receive a code. */
  const hasLatePhone = (account: string) =>
    readContact(account) === "" &&
    one("select 1 from logins where account = ? and contact like '+%'", account) !== undefined;
  const readReset = (account: string) => one<Reset>("select * from dating_pin_resets where account = ?", account);

  // Gives the current salt and hash, and refuses with 409 when there is no PIN that could be
  // reset.
  function needPin(account: string) {
    const { salt, hash } = needProfile(service, account);
    if (!hash) throw new Refusal(409, "PIN уже отключён. Откройте раздел заново.");
    return { salt, hash };
  }

  function request(account: string) {
    needPin(account);
    const contact = readContact(account);
    if (hasLatePhone(account)) throw new Refusal(403, "Номер подтверждён позже, чем установлен PIN.");
    // This also meets an account whose only contact is an address confirmed after the PIN.
    if (!contact) throw new Refusal(403, "Сначала подтвердите свой номер телефона.");
    const last = readReset(account);
    // Looked at before anything is created, so no new code goes out during a pause for wrong
    // tries.
    const pausedMs = (last?.paused_until ?? 0) - now();
    if (pausedMs > 0) throw tooManyTries(pausedMs);
    // A code created 20 seconds ago leaves 40,000 ms to wait. Without a row there is nothing to
    // wait for, hence the check of `last` below.
    const waitMs = (last?.created ?? 0) + requestPauseMs - now();
    if (last && waitMs > 0) {
      // A used code can't serve again, so here the rest of the minute has to pass.
      if (last.is_used) throw pause("Повторный код можно запросить", waitMs);
      // the answer was lost or the form was closed: the code that was sent stays valid
      return { challenge: last.challenge, ...masked(contact) };
    }
    // A new challenge replaces the one in the row, which makes forms with the previous one fail in
    // `reset`.
    const challenge = randomBytes(24).toString("base64url");
    // The range is 0 to 999999, and 42 becomes "000042".
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    // The update doesn't name `wrong` and `paused_until`, so both carry over from one code to the
    // next.
    run(
      `insert into dating_pin_resets (account, challenge, code, created) values (?, ?, ?, ?)
       on conflict (account) do update set
         challenge = excluded.challenge, code = excluded.code, created = excluded.created, is_used = 0`,
      account,
      challenge,
      hashOf(`${challenge}:${code}`),
      now(),
    );
    deliver(isPhone(contact) ? "phone" : "email", contact, code);
    return { challenge, ...masked(contact) };
  }

  // Checks the challenge and its age first, then the pause, then the code. A request with an old
  // challenge therefore counts as no wrong try.
  async function reset(account: string, body: Record<string, unknown>) {
    const pin = needPinText(body.new_pin);
    const row = readReset(account);
    const lost = new Refusal(400, "Код истёк. Запросите новый.");
    if (!row || row.challenge !== body.challenge || row.created + codeLifeMs < now()) throw lost;
    if (row.paused_until > now()) throw tooManyTries(row.paused_until - now());
    // Built in the same way as in `request`. `timingSafeEqual` throws when the lengths differ, so
    // both sides have to come from `hashOf`.
    const hash = hashOf(`${row.challenge}:${textOf(body.code, 100).trim()}`);
    if (!timingSafeEqual(Buffer.from(hash), Buffer.from(row.code))) {
      // The row was read before this try, hence the 1. A result of 0 means that no pause is due
      // yet.
      const ms = pauseAfter(row.wrong + 1);
      run("update dating_pin_resets set wrong = wrong + 1, paused_until = ? where account = ?", now() + ms, account);
      throw ms ? tooManyTries(ms) : new Refusal(400, "Неверный код.");
    }
    // Read after the code has matched and before `setPin` runs, so it is the PIN that a repeated
    // form has to equal.
    const old = needPin(account);
    if (row.is_used) {
      // the answer was lost, and the same form is sent again
      if (await isRightPin(old, pin)) return { ok: true };
      // A used code with a different PIN is refused like an expired one, so one code sets one PIN.
      throw lost;
    }
    // Stored before the code is marked as used. If the service ends between the two writes, the
    // same form still works while the code lives.
    setPin(service, account, await sealPin(pin));
    run("update dating_pin_resets set is_used = 1, wrong = 0, paused_until = 0 where account = ?", account);
    return { ok: true };
  }

  app.get("/api/dating-pin-reset", (context) => {
    const { account } = context.var;
    needAdult(service, account);
    const contact = readContact(account);
    return context.json({
      enabled: true,
      hasPhone: isPhone(contact),
      ...(hasLatePhone(account) && { hasLatePhone: true }),
      ...masked(contact),
    });
  });

  app.post("/api/dating-pin-reset", async (context) => {
    const { account } = context.var;
    const body = await readBody(context);
    const action = choiceOf(body.action, ["request", "reset"]);
    needAdult(service, account);
    // One after the other for each account: otherwise a second form could still find the code
    // unused while `sealPin` is running.
    return context.json(
      await inTurn(account, async () => (action === "request" ? request(account) : reset(account, body))),
    );
  });
}
