/*
 * Plays the sign-in routes through from the browser's side, with a new test service in each test,
 * and compares statuses, reply bodies and cookies. Codes are read back by contact from the test
 * service, and the tests move its clock by hand, so waits and expiry can be checked to the
 * millisecond. Most flows go through `confirm`, which asks for a code and sends it back;
 * `accountOf` then tells which account the browser has open. Many steps are sent twice on purpose,
 * because a browser that lost a reply must get the same result again.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { consentRecord } from "../../src/model/consent-record";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

/**
 * Has to be a record that the service accepts as it is: the refusal tests spread it and spoil a
 * single field, such as `terms` or `version`.
 */
const consents = consentRecord(true, true);
/**
 * In milliseconds, like `world.clock.now`. The wait between two codes for a contact and the pause
 * after five wrong codes or PINs both last this long, so one step of the clock gets past either.
 */
const minute = 60_000;

/** The answer to a registration by number. The page must say in time that the number alone won't do elsewhere. */
const byNumber = {
  ok: true,
  newAccount: true,
  warning: expect.stringMatching(/^На другом устройстве этот аккаунт откроют только PIN или резервная почта/),
  warningAfterReserve: "",
};

type World = ReturnType<typeof openTestService>;

/** Requests a code for a contact and returns the reply to the correct code. */
async function confirm(world: World, browser: TestBrowser, contact: string, more: Record<string, unknown> = {}) {
  // Gets past the wait of a minute between two codes, so a test can confirm the same contact
  // several times in a row. Tests that measure time must allow for this step.
  world.clock.now += minute;
  const channel = contact.startsWith("+") ? "phone" : "email";
  // `more` is spread last so that its fields win: `{ purpose: "link" }` replaces the login
  // purpose, and `enrollment` and `nickname` are added to the rest.
  const asked = await browser.post("/auth/request", { channel, contact, purpose: "login", consents, ...more });
  expect(asked.status).toBe(200);
  // The body is returned along with the reply, so that a test can send exactly the same step
  // again, from this browser or another.
  const body = { challenge: asked.body.challenge, code: world.codeFor(contact) };
  return { body, reply: (await browser.post("/auth/verify", body)).body };
}

/**
 * Doesn't look at the status, so it suits browsers that are signed in. Where a browser should be
 * signed out, the tests check for 401 themselves.
 */
const accountOf = async (browser: TestBrowser) => (await browser.get("/api/me")).body.id;

test("an e-mail makes an account once and opens it from then on", async () => {
  const world = openTestService();
  const first = world.browser();
  const register = { enrollment: "register", nickname: "@Anya_Kazan" };
  const { body, reply } = await confirm(world, first, "anya@mail.example", register);
  // `toEqual` would fail on an additional text, so this also shows that an account made by e-mail
  // comes without the warning that `byNumber` expects.
  expect(reply).toEqual({ ok: true, newAccount: true });
  const account = await accountOf(first);

  // after a lost reply, the same step succeeds again; in another browser the code is useless
  expect((await first.post("/auth/verify", body)).body).toEqual({ ok: true, newAccount: true });
  expect(await accountOf(first)).toBe(account);
  expect((await world.browser().post("/auth/verify", body)).status).toBe(400);

  // A browser without any history: the e-mail code alone is enough to open the existing account,
  // and `newAccount` is missing from the reply.
  const second = world.browser();
  expect((await confirm(world, second, "Anya@mail.example".toLowerCase())).reply).toEqual({ ok: true });
  expect(await accountOf(second)).toBe(account);
});

test("a sign-in gives the browser a new cookie, and the old one opens nothing", async () => {
  const world = openTestService();
  const browser = world.browser();
  await browser.post("/auth/request", { channel: "email", contact: "early@mail.example", purpose: "login", consents });
  const stolen = world.browser();
  // Copies the cookie that the browser held before its sign-in. If the sign-in merely upgraded
  // that cookie, the copy would be signed in as well, and the 401 below would become a 200.
  stolen.cookie = browser.cookie;
  await confirm(world, browser, "one@mail.example");
  expect((await stolen.get("/api/me")).status).toBe(401);
  const first = await accountOf(browser);

  // the reply with the new cookie is lost: the browser keeps the old one, and repeating the step gives the same new
  // cookie
  const { cookie } = browser;
  const { body } = await confirm(world, browser, "two@mail.example");
  // Keeps the cookie of the reply that counts as lost, then puts the browser back to the previous
  // one. That one must still open the first account, or the browser would be signed out by a reply
  // it never got.
  const lost = browser.cookie;
  browser.cookie = cookie;
  expect(await accountOf(browser)).toBe(first);
  expect((await browser.post("/auth/verify", body)).body.ok).toBe(true);
  expect(browser.cookie).toBe(lost);
  expect(await accountOf(browser)).not.toBe(first);
  // Both accounts are on this browser, but the current one has a single session: the repeated step
  // took up the session of the first try instead of adding another.
  expect((await browser.get("/auth/accounts")).body.items).toHaveLength(2);
  expect((await browser.get("/auth/sessions")).body).toHaveLength(1);
  // The previous cookie worked while the new one might have been lost. Now that the browser has
  // received and used the new one, the previous one lists no accounts.
  stolen.cookie = cookie;
  expect((await stolen.get("/auth/accounts")).body.items).toEqual([]);
});

test("codes are kept as hashes only", async () => {
  const world = openTestService();
  await world.browser().post("/auth/request", { channel: "email", contact: "a@b.example", purpose: "login", consents });
  const code = world.codeFor("a@b.example");
  expect(code).toMatch(/^\d{8}$/);
  const { data } = world.service.settings;
  // In its write-ahead mode SQLite puts fresh changes into the `-wal` file and moves them to the
  // main file later, so searching the main file alone could miss a code that was just written.
  for (const file of ["quilba.sqlite", "quilba.sqlite-wal"])
    expect(readFileSync(join(data, file)).includes(code)).toBe(false);
});

// Each row replaces or adds fields in a request that would otherwise succeed. The status is part
// of the rule: 400 for input that can't be accepted, 409 for a conflict with another account, 401
// where a session is needed.
test.each([
  ["no consent", { consents: { ...consents, terms: false } }, 400],
  ["an old edition of the documents", { consents: { ...consents, version: "2020" } }, 400],
  ["a phone as e-mail", { contact: "+79001234567" }, 400],
  ["an unknown channel", { channel: "push" }, 400],
  ["a channel that is not offered", { channel: "telegram", contact: "+79001234567" }, 400],
  ["a recovery by phone", { channel: "phone", contact: "+79001234567", purpose: "recover" }, 400],
  ["a nickname that begins with a digit", { enrollment: "register", nickname: "1anna" }, 400],
  ["a taken nickname", { enrollment: "register", nickname: "@TAKEN" }, 409],
  ["a link without a session", { purpose: "link" }, 401],
])("a code request with %s is refused", async (_, more, status) => {
  const world = openTestService();
  world.service.run("insert into accounts (id, created, nickname) values ('t', 0, 'taken')");
  const body = { channel: "email", contact: "a@b.example", purpose: "login", consents, ...more };
  expect((await world.browser().post("/auth/request", body)).status).toBe(status);
  expect(world.codeFor("a@b.example")).toBe("");
});

test("a contact gets one code a minute, whoever asks", async () => {
  const world = openTestService();
  const body = { channel: "email", contact: "a@b.example", purpose: "login", consents };
  const asked = await world.browser().post("/auth/request", body);
  // Of the 60,000 ms, 15,500 have passed, so 44,500 remain. The body gives them exactly, while the
  // sentence and the `retry-after` header round up to 45 seconds; rounding down would invite a
  // request that is still too early.
  world.clock.now += 15_500;
  const refused = await world.browser().post("/auth/request", body);
  expect(refused.status).toBe(429);
  expect(refused.body).toEqual({ error: "Повторный код можно запросить через 45 секунд", retryAfterMs: 44_500 });
  expect(refused.headers.get("retry-after")).toBe("45");
  expect(asked.body.expires - asked.body.issuedAt).toBe(300_000);
  // Exactly 60,000 ms after the first request. The refused request in between must not have
  // started the wait anew.
  world.clock.now += 44_500;
  expect((await world.browser().post("/auth/request", body)).status).toBe(200);
});

test("a stranger who asks for codes doesn't keep out a browser that the account knows", async () => {
  const world = openTestService();
  const owner = world.browser();
  const contact = "anya@mail.example";
  await confirm(world, owner, contact);
  world.clock.now += minute;
  const body = { channel: "email", contact, purpose: "login", consents };
  // A known browser has a wait of its own, so the stranger's request doesn't use up the owner's.
  // Each side still gets one code a minute, and strangers share theirs: another new browser is
  // refused as well.
  expect((await world.browser().post("/auth/request", body)).status).toBe(200);
  expect((await owner.post("/auth/request", body)).status).toBe(200);
  expect((await owner.post("/auth/request", body)).status).toBe(429);
  expect((await world.browser().post("/auth/request", body)).status).toBe(429);
});

test("a sender gets 60 codes in ten minutes, and leaves nothing behind", async () => {
  const world = openTestService();
  // Signed in from the start, to show at the end that the hourly cleanup spares a browser that is
  // in use.
  const member = world.person("Анна");
  const ask = async (number: number, sender: string) => {
    const body = { channel: "email", contact: `a${number}@mail.example`, purpose: "login", consents };
    // Every request has a new browser and comes from the same first address; only the last address
    // in the header differs. The limit must follow that last one, since the second sender is
    // served while the first is refused.
    return (await world.browser().post("/auth/request", body, { "x-forwarded-for": `10.0.0.1, ${sender}` })).status;
  };
  // The clock stands still in this loop and each contact is new, so neither the wait per contact
  // nor the passing of time can affect the count of 60.
  for (let number = 0; number < 60; number += 1) expect(await ask(number, "192.0.2.1")).toBe(200);
  expect(await ask(60, "192.0.2.1")).toBe(429);
  expect(world.codeFor("a60@mail.example")).toBe("");
  expect(await ask(60, "192.0.2.2")).toBe(200);
  world.clock.now += 10 * minute;
  expect(await ask(61, "192.0.2.1")).toBe(200);

  world.clock.now += 60 * minute;
  // Called directly instead of waiting for a timer. The browsers that only asked for codes are
  // gone afterwards, and the one row left belongs to the member.
  runHourly(world.service);
  expect(world.service.all("select hash from browsers")).toHaveLength(1);
  expect((await member.get("/api/me")).status).toBe(200);
});

test("the number of a call is four digits, and five guesses a day are all that a contact has", async () => {
  const world = openTestService();
  const browser = world.browser();
  const body = { channel: "call", contact: "+79001234567", purpose: "login", consents };
  const asked = await browser.post("/auth/request", body);
  expect(asked.body.codeLength).toBe(4);
  const right = world.codeFor(body.contact);
  expect(right).toMatch(/^\d{4}$/);
  // Falls back to 0001 only when the right number happens to be 0000, so the guess is wrong
  // whatever number was drawn.
  const wrong = { challenge: asked.body.challenge, code: right === "0000" ? "0001" : "0000" };
  for (let tries = 0; tries < 5; tries++) await browser.post("/auth/verify", wrong);
  // Two minutes are more than the short pause after five wrong codes, so the 429 for the right
  // number comes from the daily limit. The day runs from the guesses: 86,400,000 − 120,000 =
  // 86,280,000 ms remain.
  world.clock.now += 2 * minute;
  expect((await browser.post("/auth/verify", { ...wrong, code: right })).status).toBe(429);
  expect((await browser.post("/auth/request", body)).body.retryAfterMs).toBe(86_400_000 - 2 * minute);
  // The daily limit belongs to calls. The same number can still get a code through the `phone`
  // channel at once.
  expect((await browser.post("/auth/request", { ...body, channel: "phone" })).status).toBe(200);
  world.clock.now += 86_400_000;
  expect((await browser.post("/auth/request", body)).status).toBe(200);
});

test("wrong codes cost a pause, and a late code is refused", async () => {
  const world = openTestService();
  const browser = world.browser();
  const asked = await browser.post("/auth/request", {
    channel: "email",
    contact: "a@b.example",
    purpose: "login",
    consents,
  });
  const { challenge } = asked.body;
  const right = { challenge, code: world.codeFor("a@b.example") };
  const wrong = { challenge, code: right.code === "00000000" ? "00000001" : "00000000" };
  // Four wrong codes are simply refused; the fifth starts the pause of a minute. During it even
  // the right code gets 429, and after 20 of the 60 seconds the pause status reports 40,000 ms.
  for (let tries = 0; tries < 4; tries++) expect((await browser.post("/auth/verify", wrong)).status).toBe(400);
  expect((await browser.post("/auth/verify", wrong)).body.retryAfterMs).toBe(minute);
  expect((await browser.post("/auth/verify", right)).status).toBe(429);
  world.clock.now += 20_000;
  expect((await browser.post("/auth/pause-status", { challenge })).body).toEqual({ remainingMs: 40_000 });
  world.clock.now += 40_000;
  expect((await browser.post("/auth/verify", right)).body).toEqual({ ok: true, newAccount: true });
  // The code lives five minutes, and this is ten minutes after its success. Repeating a step works
  // only for a while, not for good.
  world.clock.now += 600_000;
  expect((await browser.post("/auth/verify", right)).status).toBe(400);
});

test("a call confirms a number, and asking too early changes nothing", async () => {
  const world = openTestService();
  const browser = world.browser();
  const phone = "+79001234567";
  const asked = await browser.post("/auth/request", {
    channel: "callcheck",
    contact: phone,
    purpose: "login",
    consents,
  });
  expect(asked.body.callPhone).toMatch(/^\+[1-9]\d{7,14}$/);
  const status = { challenge: asked.body.challenge, code: "" };
  // Asking before the call has come must neither fail nor use up the challenge, because the page
  // keeps asking with the same body until the answer changes.
  expect((await browser.post("/auth/call-status", status)).body).toEqual({ pending: true });
  expect((await browser.post("/auth/verify", status)).status).toBe(400);
  world.call(world.codeFor(phone));
  // The second round stands for a lost reply: it must again say `newAccount` and carry the
  // warning, although the account exists by then.
  for (const _ of ["first", "repeated"]) {
    expect((await browser.post("/auth/call-status", status)).body).toEqual(byNumber);
  }
});

test("a number alone opens its account only in a browser that had it open", async () => {
  const world = openTestService();
  const phone = "+79001234567";
  const old = world.browser();
  await confirm(world, old, phone);
  const account = await accountOf(old);
  const [session] = (await old.get("/auth/sessions")).body;
  // Ends all sessions, so what lets this browser in again below is not a session but that it had
  // the account open before.
  await old.post("/auth/logout", { all: true, expectedSession: session.id });
  expect((await old.get("/api/me")).status).toBe(401);
  expect((await confirm(world, old, phone)).reply).toEqual({ ok: true });
  expect(await accountOf(old)).toBe(account);

  const stranger = world.browser();
  const { reply } = await confirm(world, stranger, phone);
  expect(reply).toMatchObject({ accountChoiceRequired: true, existingWithPin: false });
  const { choiceTicket } = reply;
  // The account has no PIN, so nothing but the number could prove ownership, and that isn't enough
  // in a new browser. Taking the ticket straight to the PIN step must not get around this.
  expect((await stranger.post("/auth/phone-account-choice", { choiceTicket, action: "existing" })).status).toBe(403);
  expect((await stranger.post("/auth/pin-verify", { pinTicket: choiceTicket, pin: "" })).status).toBe(400);
  expect((await stranger.get("/api/me")).status).toBe(401);

  const anew = { choiceTicket, action: "new", confirmNewAccount: true, consents };
  // Refused for the missing consent, but the ticket stays usable: the loop below succeeds with the
  // same one.
  expect((await stranger.post("/auth/phone-account-choice", { ...anew, consents: null })).status).toBe(400);
  for (const _ of ["first", "repeated"]) {
    expect((await stranger.post("/auth/phone-account-choice", anew)).body).toEqual(byNumber);
  }
  expect(await accountOf(stranger)).not.toBe(account);
  expect(await accountOf(old)).toBe(account);
  // The first account and one new one. Had the repeated choice been carried out again, there would
  // be three.
  expect(world.service.all("select id from accounts")).toHaveLength(2);
});

test("a PIN stands behind every road, and its wrong tries count for the account", async () => {
  const world = openTestService();
  const phone = "+79001234567";
  const owner = world.browser();
  await confirm(world, owner, phone);
  const account = await accountOf(owner);
  const pinForm = { account, currentPin: "", newPin: "2468" };
  // The form names the account it was opened for. If another one is open by now, the PIN must not
  // be set there.
  expect((await owner.post("/auth/pin", { ...pinForm, account: "other" })).status).toBe(409);
  expect((await owner.post("/auth/pin", pinForm)).body).toEqual({ enabled: true });
  expect((await owner.post("/auth/pin", { account, currentPin: "0000", newPin: null })).status).toBe(403);

  const thief = world.browser();
  const { choiceTicket } = (await confirm(world, thief, phone)).reply;
  const asked = await thief.post("/auth/phone-account-choice", { choiceTicket, action: "existing" });
  expect(asked.body.pinRequired).toBe(true);
  const { pinTicket } = asked.body;
  // The owner's wrong 0000 above was the first try, these are the second to fourth, and 0004 is
  // the fifth, which starts the pause. Counted per browser, it would be only the fourth and get a
  // plain 403.
  for (const pin of ["0001", "0002", "0003"]) {
    expect((await thief.post("/auth/pin-verify", { pinTicket, pin })).status).toBe(403);
  }
  expect((await thief.post("/auth/pin-verify", { pinTicket, pin: "0004" })).body.retryAfterMs).toBe(minute);
  expect((await thief.post("/auth/pin-verify", { pinTicket, pin: "2468" })).status).toBe(429);
  expect((await thief.get("/api/me")).status).toBe(401);
  world.clock.now += minute;
  expect((await thief.post("/auth/pin-verify", { pinTicket, pin: "2468" })).body).toEqual({ ok: true });
  expect(await accountOf(thief)).toBe(account);

  // an old ticket for the phone number opens nothing after the PIN was switched off
  const late = world.browser();
  const ticket = (await confirm(world, late, phone)).reply.choiceTicket;
  await late.post("/auth/phone-account-choice", { choiceTicket: ticket, action: "existing" });
  expect((await owner.post("/auth/pin", { account, currentPin: "2468", newPin: null })).status).toBe(200);
  expect((await late.post("/auth/pin-verify", { pinTicket: ticket, pin: "0000" })).status).toBe(400);
  expect((await late.get("/api/me")).status).toBe(401);
});

test("a change of the PIN that the browser repeats is answered alike; anything else is checked as ever", async () => {
  const world = openTestService();
  const anna = world.person("Анна");
  const { account } = anna;
  const change = async (currentPin: string, newPin: string | null, who = anna) => {
    const { status, body } = await who.post("/auth/pin", { account, currentPin, newPin });
    // `??` and not `||`, because `enabled` is false after the PIN is switched off and must not
    // give way to `error`.
    return [status, body.enabled ?? body.error];
  };
  const [on, off, wrong] = [
    [200, true],
    [200, false],
    [403, "Неверный PIN."],
  ];
  const steps: [string, string | null, unknown][] = [
    ["", "2468", on],
    ["2468", "1357", on],
    ["1357", null, off],
  ];
  for (const [current, next, answer] of steps) {
    // Both are sent at once. Whichever is handled second finds its current PIN already replaced,
    // as with 2468 after the change to 1357, and would be refused if it weren't recognized as a
    // repetition.
    expect(await Promise.all([change(current, next), change(current, next)])).toEqual([answer, answer]);
  }

  // a guess at what was just set is a try, and the only one
  await change("", "2468");
  // Differs from the last change in the new PIN, so it is no repetition. It also ends the
  // allowance: the exact repetition that follows is refused too.
  expect((await change("", "2469"))[0]).toBe(400);
  expect((await change("", "2468"))[0]).toBe(400);
  await change("2468", "1357");
  // A second browser of the same account. Repetition is granted only to the browser that made the
  // change, so 2468 is checked here as an ordinary PIN and is wrong.
  expect(await change("2468", "1357", world.person("Анна"))).toEqual(wrong);
  expect(await change("1357", "2468")).toEqual(on);
  // After a minute the same body no longer counts as a repetition, and 1357 is checked against the
  // PIN now in force. The count is 1 in the end because the right PIN in between cleared the
  // earlier wrong try.
  world.clock.now += minute;
  expect(await change("1357", "2468")).toEqual(wrong);
  expect(world.service.one("select wrong from pins")).toEqual({ wrong: 1 });
});

test("whoever sends many right PINs holds up nobody else, and none of them counts as wrong", async () => {
  const world = openTestService();
  const [anna, elsewhere, boris] = [world.person("Анна"), world.person("Анна"), world.person("Борис")];
  await anna.post("/auth/pin", { account: anna.account, currentPin: "", newPin: "2468" });
  const answered: string[] = [];
  // Current and new PIN are the same, so each of the eight changes is right in whatever order they
  // are handled.
  const change = { account: anna.account, currentPin: "2468", newPin: "2468" };
  const changes = Array.from({ length: 8 }, async (_, index) => {
    // in turns, so that none is taken for a repetition of the last
    const { status } = await (index % 2 ? anna : elsewhere).post("/auth/pin", change);
    answered.push(`Anna ${status}`);
  });
  const reads = Array.from({ length: 3 }, async () => {
    await boris.get("/api/me");
    answered.push("Boris");
  });
  await Promise.all([...changes, ...reads]);
  // Boris asks after the eight changes were sent and is still answered before all of them. If
  // checking a PIN blocked the service, his reads would have to queue behind Anna's.
  expect(answered).toEqual([...Array(3).fill("Boris"), ...Array(8).fill("Anna 200")]);
});

test("a confirmed reserve e-mail recovers the account and ends its other sessions", async () => {
  const world = openTestService();
  const owner = world.browser();
  await confirm(world, owner, "+79001234567");
  const account = await accountOf(owner);
  expect((await confirm(world, owner, "reserve@mail.example", { purpose: "link" })).reply).toEqual({ ok: true });

  // an unknown address gets the same answer, but no code
  const lost = world.browser();
  const recovery = { channel: "email", purpose: "recover", consents };
  const unknown = await lost.post("/auth/request", { ...recovery, contact: "nobody@mail.example" });
  expect(unknown.body.challenge).toBeTruthy();
  expect(world.codeFor("nobody@mail.example")).toBe("");

  expect((await confirm(world, lost, "reserve@mail.example", { purpose: "recover" })).reply).toEqual({ ok: true });
  expect(await accountOf(lost)).toBe(account);
  expect((await owner.get("/api/me")).status).toBe(401);
  // Before the recovery this browser could open the account with the number alone. The recovery
  // takes that away along with the session, so it now gets the same choice as a stranger.
  expect((await confirm(world, owner, "+79001234567")).reply.accountChoiceRequired).toBe(true);
});

test("a contact is added only to the account that asked, and never taken from another", async () => {
  const world = openTestService();
  const browser = world.person("Анна");
  await confirm(world, world.browser(), "taken@mail.example");
  world.clock.now += minute;
  const link = { channel: "email", purpose: "link", consents };
  const asked = await browser.post("/auth/request", { ...link, contact: "new@mail.example" });
  // Signs the browser in to another account between request and code. The code belongs to Anna's
  // request, so it must not add the contact to the account that is open now.
  await confirm(world, browser, "other@mail.example");
  const code = world.codeFor("new@mail.example");
  expect((await browser.post("/auth/verify", { challenge: asked.body.challenge, code })).status).toBe(409);

  // The request still gets a challenge; that the contact belongs to another account comes out only
  // with the right code.
  const taken = await browser.post("/auth/request", { ...link, contact: "taken@mail.example" });
  const body = { challenge: taken.body.challenge, code: world.codeFor("taken@mail.example") };
  expect((await browser.post("/auth/verify", body)).status).toBe(409);
});

test("a page that names its account changes no other one, and an older page names none", async () => {
  const world = openTestService();
  const browser = world.browser();
  await confirm(world, browser, "one@mail.example");
  // This header names the account that the page believes to be open. It stays at the first account
  // while the browser moves on to the second.
  const first = { "x-quilba-account": await accountOf(browser) };
  const contact = "new@mail.example";
  const link = { channel: "email", contact, purpose: "link", consents };
  const asked = await browser.post("/auth/request", link, first);
  const code = { challenge: asked.body.challenge, code: world.codeFor(contact) };
  await confirm(world, browser, "two@mail.example");
  const account = await accountOf(browser);
  const [{ id: session }] = (await browser.get("/auth/sessions")).body;
  const refused = { status: 409, body: { error: "Аккаунт изменился. Обновите экран." } };
  // The forms for PIN, session and logout carry the current account or session, so the header is
  // the only thing in them that doesn't fit. The requests after the loop send no header and show
  // that nothing was changed and the session still lives.
  for (const [path, body] of [
    ["request", link],
    ["verify", code],
    ["pin", { account, currentPin: "", newPin: "2468" }],
    ["session-revoke", { id: session, expectedSession: session }],
    ["logout", { all: true, expectedSession: session }],
  ] as const)
    expect(await browser.post(`/auth/${path}`, body, first), path).toMatchObject(refused);
  for (const path of ["sessions", "contacts", "pin"])
    expect(await browser.get(`/auth/${path}`, first), path).toMatchObject(refused);
  expect((await browser.get("/auth/contacts")).body).toEqual(["two@mail.example"]);
  expect((await browser.get("/auth/pin")).body).toEqual({ account, enabled: false });
  expect((await confirm(world, browser, contact, { purpose: "link" })).reply).toEqual({ ok: true });
});

test("an address that opens the account already isn't asked for again", async () => {
  const world = openTestService();
  const browser = world.browser();
  const contact = "main@mail.example";
  await confirm(world, browser, contact);
  const link = { channel: "email", contact, purpose: "link", consents };
  // Refused at the request, before any code, unlike a contact of another account, which is refused
  // only once its code is entered.
  expect(await browser.post("/auth/request", link)).toMatchObject({
    status: 409,
    body: { error: "Этот контакт уже открывает этот аккаунт. Укажите другой." },
  });
});

test("several accounts stay signed in on one browser", async () => {
  const world = openTestService();
  const browser = world.browser();
  await confirm(world, browser, "one@mail.example");
  const first = await accountOf(browser);
  await confirm(world, browser, "two@mail.example");
  const second = await accountOf(browser);
  const { items } = (await browser.get("/auth/accounts")).body;
  expect(items.map((item: { current: boolean }) => item.current)).toEqual([false, true]);
  // The id of an entry in this list, not of the account, which is `owner`. It works only in the
  // browser that has the entry: elsewhere the same id gets 404.
  expect(items[0].id).toMatch(/^[0-9a-f]{64}$/);
  expect(items.map((item: { owner: string }) => item.owner)).toEqual([first, second]);

  // after the switch, the page still expects the second account
  expect((await browser.post("/auth/account-switch", { id: items[0].id })).body).toEqual({ ok: true });
  expect(await accountOf(browser)).toBe(first);
  expect((await browser.get("/api/me", { "x-quilba-account": second })).status).toBe(409);
  expect((await world.browser().post("/auth/account-switch", { id: items[0].id })).status).toBe(404);

  const [session] = (await browser.get("/auth/sessions")).body;
  const forget = { id: items[0].id, expectedSession: "old" };
  expect((await browser.post("/auth/account-forget", forget)).status).toBe(409);
  // Forgetting the current account signs the browser out instead of moving it to the other account
  // by itself. That one stays in the list and opens with an explicit switch.
  expect((await browser.post("/auth/account-forget", { ...forget, expectedSession: session.id })).body.current).toBe(
    true,
  );
  expect((await browser.get("/api/me")).status).toBe(401);
  expect((await browser.get("/auth/accounts")).body.items).toHaveLength(1);
  expect((await browser.post("/auth/account-switch", { id: items[1].id })).status).toBe(200);
});

test("a session that was ended elsewhere cannot be taken up with the old code", async () => {
  const world = openTestService();
  const [owner, stolen] = [world.browser(), world.browser()];
  await confirm(world, owner, "+79001234567");
  // With the e-mail linked, the second browser can enter the same account by it; the number alone
  // would only lead to the choice between accounts.
  await confirm(world, owner, "a@mail.example", { purpose: "link" });
  const { body } = await confirm(world, stolen, "a@mail.example");
  const sessions = (await owner.get("/auth/sessions")).body;
  const current = sessions.find((one: { current: boolean }) => one.current).id;
  const other = sessions.find((one: { current: boolean }) => !one.current).id;
  const revoked = await owner.post("/auth/session-revoke", { id: other, expectedSession: current });
  expect(revoked.body).toEqual({ current: false });
  expect((await stolen.get("/api/me")).status).toBe(401);
  // Normally the same code can be sent again after a lost reply. Once the session has been ended,
  // that repetition must not bring it back.
  expect((await stolen.post("/auth/verify", body)).status).toBe(400);
});

test.each([
  ["/auth/session-revoke", "id"],
  ["/auth/phone-account-choice-cancel", "choiceTicket"],
])("%s takes no list for its %s", async (path, field) => {
  // The session named below is the right one, so the 400 is due to the list and not to a session
  // that doesn't match.
  const anna = openTestService().person("Анна");
  const [session] = (await anna.get("/auth/sessions")).body;
  expect((await anna.post(path, { expectedSession: session.id, [field]: ["a", "b"] })).status).toBe(400);
});
