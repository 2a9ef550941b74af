import { createHmac, randomBytes, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import type { Hono } from "hono";
import { readBody } from "../body";
import { accountChanged, pause, Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, needSession, type Session } from "../session";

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

const derive = promisify<string, Buffer, number, Buffer>(scrypt);

/** A hash takes a thread for some 50 ms. Files are read by the same four threads, so one of them stays free. */
let freeThreads = 3;
const waiting: (() => void)[] = [];

async function hashPin(pin: string, salt: Buffer): Promise<Buffer> {
  if (freeThreads > 0) freeThreads -= 1;
  else await new Promise<void>((begin) => waiting.push(begin));
  try {
    return await derive(pin, salt, 32);
  } finally {
    const next = waiting.shift();
    if (next) next();
    else freeThreads += 1;
  }
}

/** Refuses text that can't be a PIN, which doesn't count as a try. */
export function needPinText(value: unknown): string {
  if (typeof value === "string" && /^\d{4}$/.test(value)) return value;
  throw new Refusal(400, "PIN должен состоять из четырёх цифр.");
}

/** What the service stores of a new PIN. */
export async function sealPin(pin: unknown): Promise<SealedPin> {
  const text = needPinText(pin);
  const salt = randomBytes(16);
  return { salt, hash: await hashPin(text, salt) };
}

export async function isRightPin({ salt, hash }: SealedPin, pin: unknown): Promise<boolean> {
  return timingSafeEqual(await hashPin(needPinText(pin), salt), hash);
}

/** Ends with the newest request with a PIN of each account. */
const turns = new Map<string, Promise<void>>();

/**
 * Runs the requests with a PIN of one account one after the other. So nobody guesses in parallel, a PIN can't change
 * between its check and the work behind it, and whoever asks often waits only for himself.
 */
export async function inTurn<Result>(account: string, work: () => Promise<Result>): Promise<Result> {
  const before = turns.get(account);
  let end = () => {};
  const own = new Promise<void>((done) => {
    end = done;
  });
  turns.set(account, own);
  try {
    await before;
    return await work();
  } finally {
    end();
    if (turns.get(account) === own) turns.delete(account);
  }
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

/**
 * Fails unless the PIN is correct or the account has none. Wrong tries count for the account. Needs a turn of
 * `inTurn`.
 */
export async function checkPin({ one, run, now }: Service, account: string, pin: unknown): Promise<void> {
  const row = one<SealedPin & { wrong: number; paused_until: number }>(
    "select salt, hash, wrong, paused_until from pins where account = ?",
    account,
  );
  if (!row) return;
  if (row.paused_until > now()) throw tooManyTries(row.paused_until - now());
  const text = needPinText(pin);
  // counted before the check, so that no try is free when the service ends meanwhile
  const ms = pauseAfter(row.wrong + 1);
  run("update pins set wrong = wrong + 1, paused_until = ? where account = ?", now() + ms, account);
  if (!(await isRightPin(row, text))) throw ms ? tooManyTries(ms) : new Refusal(403, "Неверный PIN.");
  run("update pins set wrong = 0, paused_until = 0 where account = ?", account);
}

const repeatMs = 60_000;
const changeKey = randomBytes(32);

/** Tells changes of a PIN apart without keeping one. */
const digestOf = (session: Session, currentPin: unknown, newPin: unknown): string =>
  createHmac("sha256", changeKey)
    .update(JSON.stringify([session.id, currentPin, newPin]))
    .digest("hex");

export function routes(app: Hono<Env>, service: Service): void {
  const { run, now } = service;
  /** The last change of each account, as long as it may be repeated. */
  const changes = new Map<string, { digest: string; until: number }>();

  /**
   * Whether this session has just made the same change: a browser repeats a request by itself when its answer is lost,
   * and the old PIN isn't the right one any more. Anything else ends that, so nobody can try out what was set.
   */
  function isRepeated(account: string, digest: string): boolean {
    for (const [one, { until }] of changes) if (until <= now()) changes.delete(one);
    if (changes.get(account)?.digest === digest) return true;
    changes.delete(account);
    return false;
  }

  app.get("/auth/pin", (context) => {
    const { account } = needSession(service, context);
    return context.json({ enabled: hasPin(service, account), account });
  });

  app.post("/auth/pin", async (context) => {
    const { account, currentPin, newPin } = await readBody(context);
    const session = needSession(service, context);
    if (account !== session.account) throw accountChanged();
    if (newPin !== null) needPinText(newPin);
    await inTurn(session.account, async () => {
      const digest = digestOf(session, currentPin, newPin);
      if (isRepeated(session.account, digest)) return;
      await checkPin(service, session.account, currentPin);
      if (newPin === null) {
        run("delete from pins where account = ?", account);
        return;
      }
      const { salt, hash } = await sealPin(newPin);
      run("insert or replace into pins (account, salt, hash) values (?, ?, ?)", account, salt, hash);
      changes.set(session.account, { digest, until: now() + repeatMs });
    });
    return context.json({ enabled: newPin !== null });
  });
}
