/*
 * Runs the login page against real markup and a fake server. openPage puts the markup into the
 * document, starts the page with replies keyed by path, and hands back two records: the requests
 * that were sent and the addresses it left for. The tests then act as a user does, through input
 * events and clicks, and read texts, hidden flags and those records. The replies come
 * asynchronously, so their effects are polled. The document and the window are shared, so each
 * page has to be ended and removed before the next one opens.
 */
import { afterEach, expect, test } from "vitest";
import { consentRecord } from "../model/consent-record";
import markup from "../pages/login.html?raw";
import { createAuthRetryStorage } from "./auth-retry-storage";
import { isNickname } from "./login-choice";
import { startLoginPage } from "./login-page";
import { createServer, type Reply, showPage } from "./sign-in-testing";

/**
 * The cast checks nothing: an id that the markup lacks gives null, and the test fails where it
 * uses the element.
 */
const part = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;
const text = (id: string) => part(id).textContent;

afterEach(() => {
  // An event made without options has persisted set to false, so the page ends its lifetime.
  // Otherwise its window listeners would still react in the next test.
  window.dispatchEvent(new PageTransitionEvent("pagehide"));
  document.querySelector(".shell, main")?.remove();
});

/** Opens the login page with a server that gives these replies. */
async function openPage(
  replies: Record<string, Reply>,
  stores = createAuthRetryStorage({ session: sessionStorage }),
  path = "/login.html",
) {
  // The markup has to be in place before the start, because startLoginPage looks up its elements
  // by id at once.
  showPage(markup);
  const left: string[] = [];
  // A test's own replies are spread last, so they replace a default with the same path.
  const { sent, fetcher } = createServer({
    "/auth/config": { email: true, phone: true, callcheck: true },
    "/demo-country-codes.json": [
      { region: "GB", code: "44" },
      { region: "KZ", code: "7" },
      { region: "RU", code: "7" },
    ],
    "/auth/request": { challenge: "c" },
    ...replies,
  });
  startLoginPage({
    address: new URL(path, location.href),
    storage: stores,
    // Leaving is only recorded, so the test document stays open and can be examined afterwards.
    leave: (address) => left.push(address),
    fetcher,
  });
  // The country list is filled after the start. Its reply has three entries, so three options mean
  // that it is complete.
  await expect.poll(() => part<HTMLSelectElement>("country").options.length).toBe(3);
  return { sent, left };
}

/**
 * Setting a value from a script fires no event, so one is sent by hand. It has to bubble, because
 * the page listens on the form and not on the field.
 */
function type(id: string, value: string): void {
  part(id).value = value;
  part(id).dispatchEvent(new Event("input", { bubbles: true }));
}

/**
 * A click toggles a consent, so a second call on the same page would take both back.
 */
function fillForm(fields: Record<string, string>): void {
  for (const [id, value] of Object.entries(fields)) type(id, value);
  for (const id of ["terms", "personalData"]) part(id).click();
}

/**
 * The code form appears only after the server has answered the request, hence the wait. The
 * default reply names no code length, and then eight digits are accepted.
 */
async function enterCode(): Promise<void> {
  await expect.poll(() => part("verify").hidden).toBe(false);
  type("code", "12345678");
  part("confirmCode").click();
}

test.each([
  ["@Anna_1", true],
  [" ann ", true],
  ["@an", false],
  ["1anna", false],
  ["@@anna", false],
  ["анна", false],
  ["a".repeat(31), false],
])("the nickname %s: %s", (nickname, isGood) => expect(isNickname(nickname)).toBe(isGood));

// For "/login?new=1" there is no mode, and the path alone would mean signing in, but the "new"
// parameter turns that back into a registration.
test.each([
  ["/login.html", "Регистрация"],
  ["/login.html?mode=login", "Войти"],
  ["/login", "Войти"],
  ["/login?new=1", "Регистрация"],
])("at %s the page begins with: %s", async (path, heading) => {
  await openPage({}, undefined, path);
  expect([text("authHeading"), part("nicknameField").hidden]).toEqual([heading, heading === "Войти"]);
});

test("the form says what is missing and chooses the way of the contact", async () => {
  await openPage({});
  // Two regions share the code 7. Russia is chosen although it comes last in the reply.
  expect(part<HTMLSelectElement>("country").selectedOptions[0]?.text).toBe("Россия +7");
  fillForm({ nickname: "anna", email: "a@b.example" });
  expect([text("requirements"), part("request").disabled, part("channel").value]).toEqual(["", false, "email"]);
  type("phone", "8 916 123-45-67");
  expect(text("requirements")).toBe("Оставьте одно поле: телефон или почту.");
  type("email", "");
  await expect.poll(() => part("request").disabled).toBe(false);
  expect([part("channel").value, text("request")]).toEqual(["callcheck", "Позвонить"]);
  // The code 380 is not among the three countries that this server lists.
  type("phone", "+380 44 123 45 67");
  expect([text("requirements"), part("request").disabled]).toEqual([
    "Введите корректную почту или номер телефона.",
    true,
  ]);
});

test("a confirmed e-mail signs in; the nickname goes only with a registration", async () => {
  const { sent, left } = await openPage({ "/auth/verify": { ok: true } });
  part("loginMode").click();
  fillForm({ email: "Anna@b.example" });
  part("request").click();
  await enterCode();
  await expect.poll(() => left).toEqual(["/app"]);
  const consents = consentRecord(true, true);
  // The contact is sent with its capital letter, as typed. The nickname is undefined when signing
  // in, and toEqual treats an undefined field like an absent one.
  expect(sent).toEqual([
    ["/auth/request", { channel: "email", contact: "Anna@b.example", purpose: "login", enrollment: "login", consents }],
    ["/auth/verify", { challenge: "c", code: "12345678" }],
  ]);
});

test("whoever gets a new account by signing in is told before he goes on how to keep it", async () => {
  const warning = "Одного номера мало.";
  const { left } = await openPage({
    "/auth/verify": { ok: true, newAccount: true, warning },
    "/api/me": { id: "anna" },
  });
  part("loginMode").click();
  fillForm({ email: "anna@b.example" });
  part("request").click();
  await enterCode();
  await expect.poll(() => document.querySelector<HTMLElement>(".reserve-offer [name=skip]")).not.toBeNull();
  // The list of addresses is still empty here: the page must not go on until the offer has been
  // answered, or the warning would vanish unread.
  expect([text("status"), left]).toEqual([warning, []]);
  document.querySelector<HTMLElement>(".reserve-offer [name=skip]")?.click();
  await expect.poll(() => left).toEqual(["/app"]);
});

test("who was sent a listing ends there", async () => {
  const { left } = await openPage({ "/auth/verify": { ok: true } }, undefined, "/login?listing=boat");
  fillForm({ email: "anna@b.example" });
  part("request").click();
  await enterCode();
  // The listing is taken from the address that the page was opened with, and replaces the usual
  // way to "/app".
  await expect.poll(() => left).toEqual(["/?listing=boat#market"]);
});

/**
 * With persisted set to true the page counts as kept by the browser for Back, so pagehide stops
 * its work but leaves its listeners alive.
 */
const show = (type: "pagehide" | "pageshow") =>
  window.dispatchEvent(new PageTransitionEvent(type, { persisted: true }));

test("Back revives the page that was left for the app with its first form", async () => {
  const { left } = await openPage({ "/auth/verify": { ok: true } });
  part("loginMode").click();
  fillForm({ email: "anna@b.example" });
  part("request").click();
  await enterCode();
  await expect.poll(() => left).toEqual(["/app"]);
  // Leaving has hidden the form. The pageshow below brings it back, and its fields are still
  // filled, so a code can be requested at once.
  expect(part("start").hidden).toBe(true);
  show("pagehide");
  show("pageshow");
  expect([part("start").hidden, part("request").disabled]).toEqual([false, false]);
});

test("a page that comes back goes on waiting for the call", async () => {
  let isCalled = false;
  // A reply given as a function runs on every request, so changing isCalled changes what the next
  // check gets.
  const { left } = await openPage({
    "/auth/request": { challenge: "c", callPhone: "+78005550000" },
    "/auth/call-status": () => Response.json(isCalled ? { ok: true } : { pending: true }),
  });
  part("loginMode").click();
  fillForm({ phone: "89161234567" });
  await expect.poll(() => part("request").disabled).toBe(false);
  part("request").click();
  // This text appears only after a check was answered with "pending", so the watch was running
  // before the page is hidden.
  await expect.poll(() => text("status")).toBe("Ожидаем звонок. Подтверждение придёт автоматически.");
  show("pagehide");
  isCalled = true;
  // The challenge is still held and the call panel is visible, so the watch starts again. Without
  // that the page would never learn of the call.
  show("pageshow");
  await expect.poll(() => left).toEqual(["/app"]);
});

test("a number that belongs to somebody, a new account, then its PIN", async () => {
  const { left } = await openPage({
    "/auth/verify": { accountChoiceRequired: true, choiceTicket: "t", existingWithPin: true },
    "/auth/phone-account-choice": { pinRequired: true, pinTicket: "p" },
    "/auth/pin-verify": ({ pin }) =>
      pin === "1234" ? Response.json({ ok: true }) : Response.json({ error: "Неверный PIN." }, { status: 400 }),
  });
  part("loginMode").click();
  fillForm({ phone: "8 916 123-45-67" });
  await expect.poll(() => part("request").disabled).toBe(false);
  // A phone number selects "callcheck" by itself, so the text message has to be chosen by hand.
  type("channel", "phone");
  part("request").click();
  await enterCode();
  await expect.poll(() => document.querySelector("dialog")).not.toBeNull();
  expect(part("verify").hidden).toBe(true);
  document.querySelector<HTMLElement>('dialog [name="existing"]')?.click();
  await expect.poll(() => part("pinVerify").hidden).toBe(false);
  // The wrong PIN comes first, to show that the same form and ticket take another try and that the
  // error disappears after the right one.
  for (const pin of ["0000", "1234"]) {
    part("pinCode").value = pin;
    part("pinSubmit").click();
    await expect.poll(() => text("pinStatus")).toBe(pin === "0000" ? "Неверный PIN." : "");
  }
  await expect.poll(() => left).toEqual(["/app"]);
});

// Each reply spoils one thing. The last one expires at 9e15 ms, far beyond the five minutes that a
// code may live.
test.each([
  ["a link that is no number", { challenge: "c", callPhone: "1;url=evil" }, "Сервис не выдал номер для подтверждения."],
  ["no challenge", { callPhone: "+78005550000" }, "Сервер не подтвердил запрос входа."],
  [
    "an endless code",
    { challenge: "c", callPhone: "+78005550000", expires: 9e15 },
    "Не удалось проверить срок кода. Запросите новый.",
  ],
])("a call with %s does not begin", async (_, reply, message) => {
  await openPage({ "/auth/request": reply });
  fillForm({ nickname: "anna", phone: "89161234567" });
  await expect.poll(() => part("request").disabled).toBe(false);
  part("request").click();
  await expect.poll(() => text("error")).toBe(message);
  // The refused reply opens no call panel and leaves no number to dial, and the first form stays
  // usable.
  expect([part("callPanel").hidden, part("start").hidden, part("dial").hasAttribute("href")]).toEqual([
    true,
    false,
    false,
  ]);
});

test("a code for another contact than the one on the screen is not asked for", async () => {
  await openPage({
    "/auth/request"() {
      // This runs while the request is under way, so the contact changes after it was sent and
      // before its answer is read.
      type("email", "other@b.example");
      return Response.json({ challenge: "c" });
    },
  });
  fillForm({ nickname: "anna", email: "a@b.example" });
  part("request").click();
  await expect.poll(() => text("error")).toBe("Данные изменились. Повторите запрос для нужного контакта.");
  expect(part("verify").hidden).toBe(true);
});

test("the wait for a new code outlives a reload, and holds for its contact only", async () => {
  const stores = createAuthRetryStorage({ session: sessionStorage });
  // The refusal names a pause of 60 seconds, so the countdown writes the line in place of the
  // server's text.
  const refusal = () => Response.json({ error: "Рано", retryAfterMs: 60_000 }, { status: 429 });
  await openPage({ "/auth/request": refusal }, stores);
  fillForm({ nickname: "anna", email: "wait@b.example" });
  part("request").click();
  await expect.poll(() => text("error")).toMatch(/^Повторный код можно запросить через \d+ секунд[уы]?$/);
  window.dispatchEvent(new PageTransitionEvent("pagehide"));
  document.querySelector(".shell, main")?.remove();

  // A new storage object over the same sessionStorage: the pause can only come from what the first
  // page stored there.
  await openPage({}, createAuthRetryStorage({ session: sessionStorage }));
  // The capital letter makes no difference, because pauses are kept under a key that ignores it.
  fillForm({ nickname: "anna", email: "Wait@b.example" });
  expect(text("error")).toMatch(/^Повторный код/);
  expect(part("request").disabled).toBe(true);
  type("email", "other@b.example");
  expect([text("error"), part("request").disabled]).toEqual(["", false]);
});

test("a recovery asks the reserve address and offers no new one", async () => {
  const { sent, left } = await openPage({ "/auth/verify": { ok: true } });
  part<HTMLDetailsElement>("recoveryDetails").open = true;
  // The address is sent without its spaces and in small letters, as the last check shows.
  type("recoveryEmail", " Reserve@b.example ");
  expect(part("recoveryRequest").disabled).toBe(true);
  for (const id of ["recoveryTerms", "recoveryPersonalData"]) part(id).click();
  part("recoveryRequest").click();
  await enterCode();
  // No offer has to be skipped on the way, unlike after signing in to a new account.
  await expect.poll(() => left).toEqual(["/app"]);
  expect(sent[0]?.[1]).toMatchObject({ contact: "reserve@b.example", purpose: "recover" });
});

test("a form that opened without a network works when there is one", async () => {
  let isOnline = false;
  // A rejected TypeError is how fetch reports a missing network. The flag is read at each request,
  // so the same reply starts to work later.
  const whenOnline = (reply: object) => () =>
    isOnline ? Response.json(reply) : Promise.reject(new TypeError("offline"));
  await openPage({
    "/auth/config": whenOnline({ email: true }),
    "/api/me": () => (isOnline ? Response.json({ error: "Войдите" }, { status: 401 }) : whenOnline({})()),
  });
  await expect.poll(() => text("error")).toBe("Не удалось проверить способы входа. Повторите загрузку.");
  part("loginMode").click();
  // The form is filled while no channel is known. What was typed must survive the second loading.
  fillForm({ email: "anna@b.example" });
  expect(part("request").disabled).toBe(true);
  isOnline = true;
  window.dispatchEvent(new Event("online"));
  await expect.poll(() => part("request").disabled).toBe(false);
  expect([text("error"), part("email").value]).toEqual(["", "anna@b.example"]);
});

test("of the seconds that a code has left, only the end is said", async () => {
  await openPage({ "/auth/request": { challenge: "c", expires: Date.now() + 2500 } });
  fillForm({ nickname: "anna", email: "anna@b.example" });
  part("request").click();
  await expect.poll(() => text("codeExpiry")).toMatch(/^Код действует ещё \d сек/);
  expect(part("codeExpiry").ariaLive).toBe("off");
  // The code lives for 2.5 seconds, longer than a poll waits by default, so the limit is raised.
  await expect.poll(() => text("codeExpiry"), { timeout: 5000 }).toMatch(/^Код истёк/);
  expect(part("codeExpiry").ariaLive).toBe("polite");
});
