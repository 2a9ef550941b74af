/*
 * Tests the dating section and the reset of its PIN through HTTP requests to a test service, whose
 * clock the tests move by hand. Each test starts with a new world in which Anna is an adult and
 * has enabled her profile, but hasn't yet chosen between a PIN and none. Within a test the
 * requests build on each other, since wrong tries, locks and codes stay in the database, so their
 * order matters.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;

/**
 * Another person needs `more` spelled out, even if it is empty, because `who` comes last.
 */
const dating = (action: string, more = {}, who = anna) => who.post("/api/dating", { action, ...more });
const status = async () => (await dating("status")).body;
const text = { name: "Лиса", about: "Люблю горы", country: "Россия", city: "Казань" };

beforeEach(async () => {
  // Noon in UTC is 15:00 in Moscow, the same day in both. The birth dates below are chosen around
  // this day.
  world = openTestService({ now: Date.parse("2026-12-24T12:00:00Z") });
  anna = world.person("Анна");
  await anna.post("/api/account-details", { birth: "1990-05-01" });
  await dating("enable", { consent: true });
});

// Born on 2008-12-25, Boris comes of age on the day after the clock's.
test.each([
  ["unknown", ""],
  ["17 years and 364 days", "2008-12-25"],
])("an age that is %s gets in nowhere", async (_, birth) => {
  const boris = world.person("Борис");
  if (birth) await boris.post("/api/account-details", { birth });
  for (const action of ["status", "enable", "open"])
    expect((await dating(action, { consent: true }, boris)).status).toBe(403);
  expect((await boris.get("/api/dating-pin-reset")).status).toBe(403);
  // With this date he turns 18 on the very day of the clock. That `enabled` is false then shows
  // that the refused "enable" has created no profile.
  await boris.post("/api/account-details", { birth: "2008-12-24" });
  expect((await dating("status", {}, boris)).body.enabled).toBe(false);
});

test("whoever comes of age is let in from midnight on, by the clock of Moscow", async () => {
  const boris = world.person("Борис");
  await boris.post("/api/account-details", { birth: "2008-12-25" });
  const enter = async (time: string) => {
    world.clock.now = Date.parse(time);
    return (await dating("status", {}, boris)).status;
  };
  // Midnight in Moscow is 21:00 UTC on the 24th, so an age counted in UTC would still refuse the
  // second request.
  expect([await enter("2026-12-24T23:59+03:00"), await enter("2026-12-25T00:00+03:00")]).toEqual([403, 200]);
});

test("the choice of a protection is asked for until it is made, and a second enabling changes nothing", async () => {
  const { profile } = await status();
  expect(await status()).toMatchObject({ enabled: true, has_pin: false, pin_required: true });
  await dating("without-pin", { adult: true });
  // There is no PIN to compare with, so the one sent here is ignored and the text is saved.
  await dating("save", { ...text, pin: "9999" });
  await dating("enable", { consent: true });
  // `profile` is the id from before the second enabling. A new one would tell devices that the old
  // profile was deleted.
  expect(await status()).toEqual({ enabled: true, has_pin: false, pin_required: false, profile });
  expect((await dating("open", { pin: "" })).body).toEqual(text);

  // Having chosen no PIN doesn't rule out setting one later.
  await dating("setup", { adult: true, pin: "1234" });
  expect(await status()).toMatchObject({ has_pin: true, pin_required: true });
  expect((await dating("open", { pin: "" })).body.error).toBe("Раздел закрыт PIN. Откройте его заново.");
  // The choice stays made when the PIN goes, so the question doesn't come back.
  await dating("disable-pin", { pin: "1234" });
  expect(await status()).toMatchObject({ has_pin: false, pin_required: false });
});

test("a lost answer is made good by the same request, and none of them opens what a PIN closes", async () => {
  const setup = { adult: true, pin: "1234" };
  await dating("setup", setup);
  expect((await dating("setup", setup)).body).toEqual({ ok: true });
  // With a PIN in place, "setup" checks instead of setting. This is the first wrong try and the
  // deletion below the second, too few for a lock.
  expect((await dating("setup", { adult: true, pin: "0000" })).status).toBe(403);
  expect((await dating("without-pin", { adult: true })).status).toBe(403);
  expect((await dating("delete", { pin: "0000" })).status).toBe(403);
  const before = await status();
  expect(before.has_pin).toBe(true);

  // The second deletion finds no profile and gives the same answer as the first.
  for (let count = 0; count < 2; count += 1)
    expect((await dating("delete", { pin: "1234" })).body).toEqual({ ok: true });
  expect(await status()).toEqual({ enabled: false, has_pin: false, pin_required: false });
  expect((await dating("save", text)).status).toBe(404);
  await dating("enable", { consent: true });
  expect((await status()).profile).not.toBe(before.profile);
});

test("five wrong PINs close the section for 15 minutes, to every request that needs one", async () => {
  await dating("setup", { adult: true, pin: "1234" });
  const answers = [];
  // The body holds what any of these actions needs, so each gets as far as the PIN. They share one
  // counter, and the fifth try gets 429 instead of 403.
  for (const action of ["open", "save", "delete", "disable-pin", "setup"])
    answers.push((await dating(action, { ...text, adult: true, pin: "0000" })).status);
  expect(answers).toEqual([403, 403, 403, 403, 429]);
  expect((await dating("open", { pin: "1234" })).status).toBe(429);
  // Exactly the length of the lock, which is over at its last millisecond.
  world.clock.now += 900_000;
  // A 403 and not a 429: the count has started again from zero.
  expect((await dating("open", { pin: "0000" })).status).toBe(403);
  // The name is still the empty default, because the "save" with a wrong PIN wrote nothing.
  expect((await dating("open", { pin: "1234" })).body.name).toBe("");
});

const phone = "+79001234567";
const reset = (body: object) => anna.post("/api/dating-pin-reset", body);

/** Sets up a profile with a PIN and a confirmed phone, and requests a code. */
async function askForCode(): Promise<{ challenge: string; code: string }> {
  // Confirmed at 1, long before the PIN is set, so this number may receive a code.
  world.service.run("insert into logins (contact, account, confirmed) values (?, ?, 1)", phone, anna.account);
  await dating("setup", { adult: true, pin: "1234" });
  const { challenge, maskedPhone } = (await reset({ action: "request" })).body;
  expect(maskedPhone).toBe("+7 ••••• 67");
  return { challenge, code: world.codeFor(phone) };
}

test("a code from the phone sets a new PIN once, also for a section that wrong ones have closed", async () => {
  expect((await anna.get("/api/dating-pin-reset")).body).toEqual({ enabled: true, hasPhone: false, maskedPhone: "" });
  const ticket = await askForCode();
  // These lock the section for 15 minutes. The clock doesn't move afterwards, so the 200 below
  // shows that the reset has ended the lock.
  for (let count = 0; count < 5; count += 1) await dating("open", { pin: "0000" });
  const form = { action: "reset", ...ticket, new_pin: "4321" };
  expect((await reset(form)).body).toEqual({ ok: true });
  expect((await dating("open", { pin: "4321" })).status).toBe(200);
  expect((await reset(form)).body).toEqual({ ok: true });
  // The code is used by now, and only a form with the PIN that it has set is answered as a
  // success.
  expect((await reset({ ...form, new_pin: "1111" })).status).toBe(400);
  expect((await dating("open", { pin: "4321" })).status).toBe(200);
});

test("a code lives for 5 minutes, and a new one gives no new tries", async () => {
  const ticket = await askForCode();
  // One of the two always differs from the code, which is random.
  const wrong = ticket.code === "000000" ? "000001" : "000000";
  const tryWrong = async (challenge: string) =>
    (await reset({ action: "reset", challenge, code: wrong, new_pin: "4321" })).status;
  // One try less than what leads to a pause.
  for (let count = 0; count < 4; count += 1) expect(await tryWrong(ticket.challenge)).toBe(400);
  // the answer was lost and the button is pressed again: the code that was sent stays valid
  expect((await reset({ action: "request" })).body.challenge).toBe(ticket.challenge);
  expect(world.codeFor(phone)).toBe(ticket.code);
  // One millisecond more than the code lives, which is also more than the minute between two
  // codes.
  world.clock.now += 300_001;
  expect((await reset({ action: "reset", ...ticket, new_pin: "4321" })).status).toBe(400);
  const { challenge } = (await reset({ action: "request" })).body;
  // The first try with the new code, but the fifth in all.
  expect(await tryWrong(challenge)).toBe(429);
  // During the pause even the correct code is refused.
  expect((await reset({ action: "reset", challenge, code: world.codeFor(phone), new_pin: "4321" })).status).toBe(429);
  // Wrong codes are counted apart from wrong PINs, so the section still opens with its PIN.
  expect((await dating("open", { pin: "1234" })).status).toBe(200);
});

/**
 * Confirms a contact at the current time of the clock. One confirmed in the same millisecond as
 * the PIN still counts as early enough, so the tests move the clock by 1 before they add a late
 * one.
 */
const add = (contact: string) =>
  world.service.run("insert into logins values (?, ?, ?)", contact, anna.account, world.clock.now);

test("who has confirmed his only number too late gets the code at the address that he had before", async () => {
  add("anna@mail.example");
  await dating("setup", { adult: true, pin: "1234" });
  world.clock.now += 1;
  // A number would otherwise go before an address, so this shows that the time is checked before
  // the order.
  for (const late of ["+79990000001", "other@mail.example"]) add(late);
  const way = { maskedPhone: "", maskedEmail: "a•••@mail.example" };
  expect((await anna.get("/api/dating-pin-reset")).body).toEqual({ enabled: true, hasPhone: false, ...way });
  const { challenge, ...sent } = (await reset({ action: "request" })).body;
  // `codeFor` gives an empty text for a contact that has received nothing.
  expect([sent, world.codeFor("+79990000001"), world.codeFor("other@mail.example")]).toEqual([way, "", ""]);
  const form = { action: "reset", challenge, code: world.codeFor("anna@mail.example"), new_pin: "4321" };
  expect((await reset(form)).body).toEqual({ ok: true });
});

test("a code goes only to a number that was confirmed before the PIN was set", async () => {
  await dating("setup", { adult: true, pin: "1234" });
  world.clock.now += 1;
  add("+79990000001");
  expect((await anna.get("/api/dating-pin-reset")).body).toMatchObject({ hasPhone: false, hasLatePhone: true });
  expect((await reset({ action: "request" })).status).toBe(403);

  await dating("disable-pin", { pin: "1234" });
  // Setting the PIN again moves its time to now, so the first number is no longer late, while the
  // second one below is.
  await dating("setup", { adult: true, pin: "1234" });
  world.clock.now += 1;
  add("+79990000002");
  expect((await reset({ action: "request" })).body.maskedPhone).toBe("+7 ••••• 01");
  expect(world.codeFor("+79990000002")).toBe("");
});

test("right PINs at the same moment all count as right, and wrong ones as one try each", async () => {
  await dating("setup", { adult: true, pin: "1234" });
  const together = async (pin: string) =>
    (await Promise.all(Array.from({ length: 8 }, () => dating("open", { pin })))).map(({ status }) => status);
  // Each try is counted before it is checked and taken back when right. If the requests
  // overlapped, the fifth right PIN would already set the lock.
  expect(await together("1234")).toEqual(Array(8).fill(200));
  // The fifth sets the lock, and the three after it meet it.
  expect(await together("0000")).toEqual([403, 403, 403, 403, 429, 429, 429, 429]);
});
