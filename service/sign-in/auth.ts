import { randomBytes, randomInt, randomUUID, timingSafeEqual } from "node:crypto";
import { existsSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Context, Hono } from "hono";
import { isRecord } from "../../src/kit/records";
import { codeLifeMs } from "../../src/model/code-life";
import { consentsNeeded, consentVersion } from "../../src/model/consent-record";
import { readBody, textOf } from "../body";
import { accountChanged, pause, Refusal } from "../refusal";
import type { Service } from "../service";
import { browserOf, type Env, hashOf, needSession, openSession, readBrowser, renewBrowser } from "../session";
import { channelOf, countEvent } from "../statistics/event-counts";
import { awaitNewcomer, greetNewcomer } from "../statistics/statistics";
import { checkPin, hasPin, inTurn, pauseAfter, tooManyTries } from "./pin-codes";
import { endOtherSessions } from "./signed-in";

/**
 * The sign-in. One row stores everything from the request for a code to the opened account, and its id is the only
 * ticket for all steps. The row belongs to the browser that has asked. A step can be repeated after a lost reply.
 */
export const tables = `
  -- confirmed contacts for signing in: an e-mail address in lower case, or a phone number that begins with "+"
  create table if not exists logins (
    contact text primary key,
    account text not null references accounts (id) on delete cascade,
    confirmed integer not null
  );
  create index if not exists logins_account on logins (account);
  create table if not exists sign_ins (
    id text primary key,
    browser text not null references browsers (hash) on delete cascade,
    channel text not null,
    contact text not null,
    purpose text not null,
    nickname text,
    -- the account that adds this contact; null for a sign-in
    asker text references accounts (id) on delete cascade,
    -- null when no code was sent
    code text,
    call_phone text,
    wrong integer not null default 0,
    paused_until integer not null default 0,
    is_confirmed integer not null default 0,
    -- the account that this sign-in may open, and whether it was made for it
    opens text references accounts (id) on delete cascade,
    is_new integer not null default 0,
    is_done integer not null default 0,
    created integer not null,
    expires integer not null,
    sender text not null default ''
  );
  create index if not exists sign_ins_contact on sign_ins (contact, created);
  create index if not exists sign_ins_sender on sign_ins (sender, created);
  create table if not exists wrong_call_codes (contact text not null, at integer not null);
  create index if not exists wrong_call_codes_contact on wrong_call_codes (contact, at);`;

interface SignIn {
  id: string;
  browser: string;
  channel: string;
  contact: string;
  purpose: string;
  nickname: string | null;
  asker: string | null;
  code: string | null;
  call_phone: string | null;
  wrong: number;
  paused_until: number;
  is_confirmed: number;
  opens: string | null;
  is_new: number;
  is_done: number;
  expires: number;
}

const channels = { email: true, callcheck: true, phone: true, call: true };
const requestPauseMs = 60_000;
const dayMs = 86_400_000;

/**
 * The last digits of the calling number are easy to guess, so a contact has only this many tries a day. Other ways
 * to sign in aren't affected.
 */
const callTriesADay = 5;

/**
 * How many codes a sender can request within ten minutes. Many people can share one address, so this is far more than
 * one person needs.
 */
const codesForSender = 60;
const senderPauseMs = 600_000;

/**
 * The address that has sent a request. The service listens on its own machine only: others come through a proxy, which
 * adds their address at the end of this header.
 */
const senderOf = ({ req }: Context): string => req.header("x-forwarded-for")?.split(",").at(-1)?.trim() ?? "";

const isPhone = (contact: string) => contact.startsWith("+");
const lost = () => new Refusal(400, "Код истёк. Запросите новый.");

function checkConsents(value: unknown): void {
  const agreed =
    isRecord(value) && value.version === consentVersion && value.terms === true && value.personalData === true;
  if (!agreed) throw new Refusal(400, consentsNeeded);
}

function readContact(channel: unknown, value: unknown): string {
  if (typeof channel !== "string" || !Object.hasOwn(channels, channel)) {
    throw new Refusal(400, "Этот способ пока недоступен. Выберите почту или другой подключённый способ.");
  }
  const contact = typeof value === "string" ? value.trim().toLowerCase() : "";
  if (channel === "email") {
    if (contact.length <= 254 && /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/.test(contact)) return contact;
    throw new Refusal(400, "Укажите корректную почту.");
  }
  if (/^\+[1-9]\d{7,14}$/.test(contact)) return contact;
  throw new Refusal(400, "Укажите корректный номер телефона.");
}

/** Checks a nickname, with or without "@" and in any case. It must be free or belong to `account`. */
export function readNickname({ one }: Service, value: unknown, account: string | null = null): string {
  const nickname = typeof value === "string" ? value.trim().replace(/^@/, "").toLowerCase() : "";
  if (!/^[a-z][a-z0-9_]{2,29}$/.test(nickname)) {
    throw new Refusal(400, "Ник: 3–30 латинских букв, цифр или _. Первая — буква.");
  }
  const owner = one<{ id: string }>("select id from accounts where nickname = ?", nickname);
  if (owner && owner.id !== account) {
    throw new Refusal(409, `Этот ник уже занят. ${account ? "Выберите другой." : "Если он ваш, выберите «Войти»."}`);
  }
  return nickname;
}

function removeOld({ run, now }: Service): void {
  run("delete from sign_ins where expires < ?", now() - codeLifeMs);
  run("delete from wrong_call_codes where at < ?", now() - dayMs);
}

/** Also removes the browsers that have only asked for codes. */
export function hourly(service: Service): void {
  removeOld(service);
  service.run(
    `delete from browsers where hash not in (select browser from sessions union select browser from known_browsers
       union select browser from sign_ins union select hash from next_browsers union select old from next_browsers)`,
  );
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic, now, settings, deliver } = service;

  /** The file that stands for a call between two numbers. Only somebody who works on this machine can create it. */
  const callFile = (from: string, to: string) => join(settings.data, "calls", `${from}-${to}`);

  /** How long this contact must wait for another try with a call, in ms. */
  function callPause(contact: string): number {
    const counted = one<{ at: number }>(
      "select at from wrong_call_codes where contact = ? and at > ? order by at desc limit 1 offset ?",
      contact,
      now() - dayMs,
      callTriesADay - 1,
    );
    return counted ? counted.at + dayMs - now() : 0;
  }

  /** How long a sender must wait after many codes to any contacts, in ms. */
  function senderPause(sender: string): number {
    const counted = one<{ created: number }>(
      "select created from sign_ins where sender = ? and created > ? order by created desc limit 1 offset ?",
      sender,
      now() - senderPauseMs,
      codesForSender - 1,
    );
    return counted ? counted.created + senderPauseMs - now() : 0;
  }

  /**
   * How long to wait for the next code, in ms. A browser that the account knows has a pause of its own: otherwise a
   * stranger who asks again and again would keep the owner out.
   */
  function requestPause(context: Context, contact: string): number {
    const asked = { contact, browser: readBrowser(service, context) };
    const isKnown = one(
      "select 1 from logins join known_browsers using (account) where contact = @contact and browser = @browser",
      asked,
    );
    const last = one<{ created: number | null }>(
      `select max(created) as created from sign_ins where contact = @contact ${isKnown ? "and browser = @browser" : ""}`,
      asked,
    );
    const waitMs = (last?.created ?? 0) + requestPauseMs - now();
    return isKnown ? waitMs : Math.max(waitMs, senderPause(senderOf(context)));
  }

  function readSignIn(context: Context, id: unknown): SignIn {
    const row = one<SignIn>(
      "select * from sign_ins where id = ? and browser = ? and expires > ?",
      typeof id === "string" ? id : "",
      readBrowser(service, context),
      now(),
    );
    if (!row) throw lost();
    return row;
  }

  /** The answer to a registration. It is the same when the page asks again after a lost reply. */
  function welcomed({ opens, nickname, contact }: SignIn): Record<string, unknown> {
    const isTaken = nickname !== null && !one("select 1 from accounts where id = ? and nickname = ?", opens, nickname);
    const taken = isTaken ? `Ник @${nickname} уже занят. Выберите другой в профиле.` : "";
    const alone = isPhone(contact)
      ? "На другом устройстве этот аккаунт откроют только PIN или резервная почта, одного номера мало. Их можно добавить и позже в разделе «Вход и безопасность»."
      : "";
    const warning = [taken, alone].filter(Boolean).join(" ");
    return { ok: true, newAccount: true, ...(warning && { warning, warningAfterReserve: taken }) };
  }

  function createAccount(context: Context, row: SignIn): Record<string, unknown> {
    const account = randomUUID();
    const isTaken = row.nickname !== null && one("select 1 from accounts where nickname = ?", row.nickname);
    run("insert into accounts (id, created, nickname) values (?, ?, ?)", account, now(), isTaken ? null : row.nickname);
    run("insert or replace into logins (contact, account, confirmed) values (?, ?, ?)", row.contact, account, now());
    run("update sign_ins set opens = ?, is_new = 1 where id = ?", account, row.id);
    service.welcome(account);
    const created = { ...row, opens: account, is_new: 1 };
    finish(context, created);
    return welcomed(created);
  }

  function finish(context: Context, row: SignIn): void {
    if (!row.opens) throw lost();
    if (row.purpose === "recover") endOtherSessions(service, row.opens, row.browser);
    // the cookie changes only once for each sign-in: a late reply must not bring back an older one
    const isOpen = one("select 1 from sessions where browser = ? and account = ?", row.browser, row.opens);
    const browser = row.is_done && isOpen ? row.browser : renewBrowser(service, context, row.id);
    openSession(service, browser, row.opens);
    run("update sign_ins set is_done = 1 where id = ?", row.id);
    if (row.is_done) return;
    countEvent(service, { kind: row.is_new ? "registration" : "login_success", channel: channelOf(row.channel) });
  }

  /** Adds a confirmed contact to the account that has asked for it. */
  function link(context: Context, { asker, contact }: SignIn): void {
    if (needSession(service, context).account !== asker) throw accountChanged();
    const owner = one<{ account: string }>("select account from logins where contact = ?", contact);
    if (owner && owner.account !== asker) throw new Refusal(409, "Этот контакт уже привязан к другому аккаунту.");
    if (!owner) run("insert into logins (contact, account, confirmed) values (?, ?, ?)", contact, asker, now());
  }

  /** Opens the account after the contact was confirmed, or returns the missing step. */
  function enter(context: Context, row: SignIn): Record<string, unknown> {
    return atomic(() => {
      // the next step gets additional time, but only once
      run(
        "update sign_ins set is_confirmed = 1, expires = ? where id = ? and is_confirmed = 0",
        now() + codeLifeMs,
        row.id,
      );
      greetNewcomer(service, row.id);
      if (row.purpose === "link") {
        link(context, row);
        return { ok: true };
      }
      if (row.is_done) {
        finish(context, row);
        return row.is_new ? welcomed(row) : { ok: true };
      }
      const owner = one<{ account: string }>("select account from logins where contact = ?", row.contact)?.account;
      if (!owner) {
        if (row.purpose === "recover") throw lost();
        return createAccount(context, row);
      }
      const needsPin = hasPin(service, owner);
      // a phone number may have a new owner, so it opens the account by itself only in browsers that have used it
      // before
      const isKnown = one("select 1 from known_browsers where account = ? and browser = ?", owner, row.browser);
      if (isPhone(row.contact) && !isKnown) {
        return { accountChoiceRequired: true, choiceTicket: row.id, existingWithPin: needsPin };
      }
      run("update sign_ins set opens = ? where id = ?", owner, row.id);
      if (needsPin) return { pinRequired: true, pinTicket: row.id };
      finish(context, { ...row, opens: owner });
      return { ok: true };
    });
  }

  app.get("/auth/config", (context) => context.json(channels));

  app.post("/auth/request", async (context) => {
    const body = await readBody(context);
    const { channel, purpose } = body;
    checkConsents(body.consents);
    const contact = readContact(channel, body.contact);
    if (purpose !== "login" && purpose !== "recover" && purpose !== "link") throw new Refusal(400, "Неверный запрос.");
    if (purpose === "recover" && isPhone(contact)) {
      throw new Refusal(400, "Для восстановления укажите подтверждённую резервную почту.");
    }
    const asker = purpose === "link" ? needSession(service, context).account : null;
    if (asker && one("select 1 from logins where contact = ? and account = ?", contact, asker)) {
      throw new Refusal(409, "Этот контакт уже открывает этот аккаунт. Укажите другой.");
    }
    const isRegistration = purpose === "login" && body.enrollment === "register";
    const nickname = isRegistration ? readNickname(service, body.nickname) : null;

    const issuedAt = now();
    const waitMs = requestPause(context, contact);
    if (waitMs > 0) throw pause("Повторный код можно запросить", waitMs);
    const callPauseMs = channel === "call" ? callPause(contact) : 0;
    if (callPauseMs > 0) throw pause("Выберите другой способ. Новый звонок можно запросить", callPauseMs);
    removeOld(service);

    const id = randomBytes(24).toString("base64url");
    const codeLength = channel === "call" ? 4 : 8;
    const code = channel === "callcheck" ? null : String(randomInt(10 ** codeLength)).padStart(codeLength, "0");
    const callPhone = channel === "callcheck" ? `+7800555${String(randomInt(10_000)).padStart(4, "0")}` : null;
    // the answer doesn't reveal whether an address can recover an account
    const isSent = purpose !== "recover" || one("select 1 from logins where contact = ?", contact) !== undefined;
    run(
      `insert into sign_ins (id, browser, channel, contact, purpose, nickname, asker, code, call_phone, created, expires, sender)
       values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      browserOf(service, context),
      channel,
      contact,
      purpose,
      nickname,
      asker,
      code && isSent ? hashOf(`${id}:${code}`) : null,
      callPhone,
      issuedAt,
      issuedAt + codeLifeMs,
      senderOf(context),
    );
    const way = channelOf(channel);
    countEvent(service, { kind: "auth_request", channel: way, reason: "accepted" });
    if (callPhone || isSent) countEvent(service, { kind: "code_dispatched", channel: way });
    const isNewcomer = purpose === "login" && !one("select 1 from logins where contact = ?", contact);
    if (isNewcomer) awaitNewcomer(service, id, way);
    if (callPhone) {
      const file = callFile(contact, callPhone);
      mkdirSync(join(settings.data, "calls"), { recursive: true });
      rmSync(file, { force: true });
      deliver("callcheck", contact, file);
    } else if (code && isSent) {
      deliver(String(channel), contact, code);
    }
    return context.json({
      challenge: id,
      codeLength,
      issuedAt,
      expires: issuedAt + codeLifeMs,
      ...(callPhone && { callPhone }),
    });
  });

  app.post("/auth/verify", async (context) => {
    const { challenge, code } = await readBody(context);
    const row = readSignIn(context, challenge);
    const pausedMs = Math.max(row.paused_until - now(), row.channel === "call" ? callPause(row.contact) : 0);
    if (pausedMs > 0) throw tooManyTries(pausedMs);
    const hash = hashOf(`${row.id}:${typeof code === "string" ? code : ""}`);
    if (!row.code || !timingSafeEqual(Buffer.from(hash), Buffer.from(row.code))) {
      const ms = pauseAfter(row.wrong + 1);
      run("update sign_ins set wrong = wrong + 1, paused_until = ? where id = ?", now() + ms, row.id);
      if (row.channel === "call") run("insert into wrong_call_codes (contact, at) values (?, ?)", row.contact, now());
      throw ms ? tooManyTries(ms) : new Refusal(400, "Неверный код.");
    }
    return context.json(enter(context, row));
  });

  app.post("/auth/call-status", async (context) => {
    const row = readSignIn(context, (await readBody(context)).challenge);
    if (!row.call_phone) throw lost();
    const isCalled = row.is_confirmed || existsSync(callFile(row.contact, row.call_phone));
    return context.json(isCalled ? enter(context, row) : { pending: true });
  });

  app.post("/auth/pause-status", async (context) => {
    const row = readSignIn(context, (await readBody(context)).challenge);
    return context.json({ remainingMs: Math.max(0, row.paused_until - now()) });
  });

  app.post("/auth/pin-verify", async (context) => {
    const { pinTicket, pin } = await readBody(context);
    function readOpened(): SignIn & { opens: string } {
      const { opens, ...row } = readSignIn(context, pinTicket);
      // the ticket is only for accounts with a PIN, which may have been switched off meanwhile
      if (!row.is_confirmed || !opens || !hasPin(service, opens)) throw lost();
      return { ...row, opens };
    }
    const { opens } = readOpened();
    await inTurn(opens, async () => {
      await checkPin(service, opens, pin);
      atomic(() => finish(context, readOpened()));
    });
    return context.json({ ok: true });
  });

  app.post("/auth/phone-account-choice", async (context) => {
    const { choiceTicket, action, confirmNewAccount, consents } = await readBody(context);
    const row = readSignIn(context, choiceTicket);
    if (!row.is_confirmed || row.purpose !== "login" || !isPhone(row.contact)) {
      throw new Refusal(400, "Подтвердите номер заново.");
    }
    if (action === "existing") {
      const owner = one<{ account: string }>("select account from logins where contact = ?", row.contact)?.account;
      if (!owner || !hasPin(service, owner)) {
        throw new Refusal(403, "Войдите на доверенном устройстве или восстановите доступ по резервной почте.");
      }
      run("update sign_ins set opens = ? where id = ?", owner, row.id);
      return context.json({ pinRequired: true, pinTicket: row.id });
    }
    if (action !== "new" || confirmNewAccount !== true) throw new Refusal(400, "Подтвердите создание нового аккаунта.");
    checkConsents(consents);
    if (row.is_done) {
      if (!row.is_new) throw new Refusal(400, "Подтвердите номер заново.");
      return context.json(enter(context, row));
    }
    return context.json(atomic(() => createAccount(context, row)));
  });

  app.post("/auth/phone-account-choice-cancel", async (context) => {
    const { choiceTicket } = await readBody(context);
    // the row stays, because it enforces the pause between two requests
    run(
      "update sign_ins set expires = ? where id = ? and browser = ?",
      now(),
      textOf(choiceTicket, 100),
      readBrowser(service, context),
    );
    return context.json({ ok: true });
  });
}
