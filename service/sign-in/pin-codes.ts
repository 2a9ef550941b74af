import { randomBytes, scryptSync, timingSafeEqual } from "node:crypto";
import type { Hono } from "hono";
import { readBody } from "../body";
import { accountChanged, pause, Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, needSession } from "../session";

export const tables = `
  create table if not exists pins (
    account text primary key references accounts (id) on delete cascade,
    salt blob not null,
    hash blob not null,
    wrong integer not null default 0,
    paused_until integer not null default 0
  ) without rowid;`;

export interface SealedPin {
  salt: Buffer;
  hash: Buffer;
}

const isPin = (value: unknown): value is string => typeof value === "string" && /^\d{4}$/.test(value);

/** What the service stores of a new PIN. */
export function sealPin(pin: unknown): SealedPin {
  if (!isPin(pin)) throw new Refusal(400, "PIN должен состоять из четырёх цифр.");
  const salt = randomBytes(16);
  return { salt, hash: scryptSync(pin, salt, 32) };
}

/** Whether the PIN is correct. Text that can't be a PIN is refused and doesn't count as a try. */
export function isRightPin({ salt, hash }: SealedPin, pin: unknown): boolean {
  if (!isPin(pin)) throw new Refusal(400, "PIN должен состоять из четырёх цифр.");
  return timingSafeEqual(scryptSync(pin, salt, 32), hash);
}

/**
 * The pause after wrong tries, in ms. Every fifth one costs a pause, each four times as long as the last, up to a
 * day.
 */
export function pauseAfter(wrong: number): number {
  return wrong % 5 === 0 ? Math.min(60_000 * 4 ** (wrong / 5 - 1), 86_400_000) : 0;
}

export const tooManyTries = (ms: number) => pause("Слишком много неверных попыток. Повторите", ms);

export const hasPin = ({ one }: Service, account: string) =>
  one("select 1 from pins where account = ?", account) !== undefined;

/** Fails unless the PIN is correct or the account has none. Wrong tries count for the account. */
export function checkPin({ one, run, now }: Service, account: string, pin: unknown): void {
  const row = one<SealedPin & { wrong: number; paused_until: number }>(
    "select salt, hash, wrong, paused_until from pins where account = ?",
    account,
  );
  if (!row) return;
  if (row.paused_until > now()) throw tooManyTries(row.paused_until - now());
  if (isRightPin(row, pin)) {
    run("update pins set wrong = 0 where account = ?", account);
    return;
  }
  const ms = pauseAfter(row.wrong + 1);
  run("update pins set wrong = wrong + 1, paused_until = ? where account = ?", now() + ms, account);
  throw ms ? tooManyTries(ms) : new Refusal(403, "Неверный PIN.");
}

export function routes(app: Hono<Env>, service: Service): void {
  app.get("/auth/pin", (context) => {
    const { account } = needSession(service, context);
    return context.json({ enabled: hasPin(service, account), account });
  });

  app.post("/auth/pin", async (context) => {
    const { account, currentPin, newPin } = await readBody(context);
    if (account !== needSession(service, context).account) throw accountChanged();
    const sealed = newPin === null ? null : sealPin(newPin);
    checkPin(service, account, currentPin);
    if (sealed) {
      const { salt, hash } = sealed;
      service.run("insert or replace into pins (account, salt, hash) values (?, ?, ?)", account, salt, hash);
    } else {
      service.run("delete from pins where account = ?", account);
    }
    return context.json({ enabled: newPin !== null });
  });
}
