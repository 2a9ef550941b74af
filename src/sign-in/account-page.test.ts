/*
 * Runs the login and account pages against the server's own markup and canned replies, and checks
 * what a user would see, what was sent and where the page would go next. A test opens a path with
 * `openPage`, which starts the page code and hands back two growing lists: the requests in `sent`
 * and the addresses in `left`. The small helpers then act as the user by setting fields, firing
 * events and clicking. The tests share one document and one localStorage, so the cleanup after
 * each test matters. Results that arrive later are awaited with `expect.poll`.
 */
import { afterEach, expect, test } from "vitest";
import accountMarkup from "../../service/pages/account.html?raw";
import loginMarkup from "../../service/pages/login.html?raw";
import { startAccountPage } from "./account-page";
import { createAuthRetryStorage } from "./auth-retry-storage";
import { rememberAccount } from "./recent-contacts";
import { createServer, type Reply, showPage } from "./sign-in-testing";

/**
 * The cast hides a possible null. Some tests rely on that and expect null for an element that must
 * be gone, while reading a property of a missing element throws and fails the test.
 */
const find = <Kind extends HTMLElement = HTMLElement>(selector: string) => document.querySelector(selector) as Kind;
const text = (selector: string) => find(selector).textContent;
/**
 * Looked up anew at each use, because `openPage` puts fresh markup in place and an element kept
 * from before would be stale.
 */
const submit = () => find<HTMLButtonElement>('#start [type="submit"]');

// Leftovers would reach the next test: `querySelector` takes the first match, so an old form or
// dialog could be found in place of the new one, and remembered contacts would show up in the
// lists.
afterEach(() => {
  window.dispatchEvent(new PageTransitionEvent("pagehide"));
  document.querySelector(".shell, main")?.remove();
  document.querySelector("dialog")?.remove();
  localStorage.clear();
});

/**
 * The fields of `more` lie beside `error` in the body, as `retryAfterMs` does for a 429.
 */
const refuse = (status: number, error: string, more: object = {}) => Response.json({ error, ...more }, { status });
/**
 * The length fits the eight digits that `confirm` enters by default.
 */
const codeSent = { challenge: "c", codeLength: 8 };

/** Opens the page with a server that gives these replies. */
async function openPage(path: string, replies: Record<string, Reply> = {}, fillEarly = () => {}) {
  // Compares just the start of the path, so that queries such as "?new=1" still get the login
  // markup.
  showPage(path.startsWith("/login") ? loginMarkup : accountMarkup);
  // Runs when the markup is there but the page's code has not started, so no listener of that code
  // hears what is typed here.
  fillEarly();
  const left: string[] = [];
  // A reply given by a test replaces the default for that path as a whole. With `{ push: true }`
  // as the config, for example, email is no longer offered.
  const { sent, fetcher } = createServer({
    "/auth/config": { email: true, phone: true, call: true, callcheck: true },
    "/auth/accounts": { items: [] },
    "/auth/request": codeSent,
    "/auth/verify": { ok: true },
    ...replies,
  });
  // Settles after the channels have been asked for, so a test that holds back the config must not
  // await `openPage` before it has answered.
  await startAccountPage({
    address: new URL(path, location.href),
    storage: createAuthRetryStorage({ session: null }),
    // The addresses are recorded and not followed. The prefix "instead" marks a replacement, which
    // leaves no entry in the history.
    leavePage: (address) => left.push(address),
    replacePage: (address) => left.push(`instead ${address}`),
    fetcher,
  });
  // Setting `checked` from a script fires no event, so the page's listeners learn nothing of it.
  for (const box of document.querySelectorAll<HTMLInputElement>('#start [type="checkbox"]')) box.checked = true;
  return { sent, left };
}

/**
 * Leaving out `contact` keeps whatever the page itself puts into the field, which is what several
 * tests look at. An empty string would be typed as such.
 */
function choose(channel: string, contact?: string): void {
  const select = find<HTMLSelectElement>('[name="channel"]');
  select.value = channel;
  // A real choice fires both events, and a value set from a script fires neither. They bubble, so
  // a listener on the form hears them too.
  for (const kind of ["input", "change"]) select.dispatchEvent(new Event(kind, { bubbles: true }));
  if (contact !== undefined) type(contact);
}

function type(contact: string): void {
  const field = find<HTMLInputElement>('[name="contact"]');
  field.value = contact;
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

/**
 * Inside `choose` and `type`, the parameter of the same name hides this function.
 */
const contact = () => find<HTMLInputElement>('[name="contact"]').value;

/**
 * The step for the code appears only after the server's reply, so this waits for it before it
 * fills in anything. Tests of a call pass an empty code, since there is none to type.
 */
async function confirm(code = "12345678"): Promise<void> {
  await expect.poll(() => find("#verify").hidden).toBe(false);
  find<HTMLInputElement>('[name="code"]').value = code;
  find("#verify button").click();
}

// The two ways that use a phone share one value, while the address has its own. The number
// therefore survives the change to "callcheck", and the address comes back with "email".
test("each kind of contact keeps what was typed for it", async () => {
  await openPage("/login");
  type("anna@mail.example");
  choose("phone");
  expect(contact()).toBe("+7");
  type("8 916 123-45-67");
  choose("callcheck");
  expect([contact(), text('#start [type="submit"]')]).toEqual(["8 916 123-45-67", "Продолжить — позвонить самому"]);
  choose("email");
  expect(contact()).toBe("anna@mail.example");
});

test("an address typed under a way for phones is called one, and goes with the change of the way", async () => {
  const { sent } = await openPage("/login");
  choose("callcheck", "anna@mail.example");
  submit().click();
  await expect
    .poll(() => text("[data-at-field]"))
    .toBe("Это почта, а не номер телефона. Выберите выше «Почта»: адрес останется в поле.");
  // The form finds the mistake itself, so no request may go out.
  expect(sent).toEqual([]);
  choose("email");
  expect(contact()).toBe("anna@mail.example");
  // The same in the other direction: a number typed under "email" moves to the phone field and
  // replaces its initial "+7".
  choose("email", "8 916 123-45-67");
  choose("phone");
  expect(contact()).toBe("8 916 123-45-67");
});

test("a number under the way for addresses is called one, and one with a digit too many asks for no call", async () => {
  const { sent } = await openPage("/login");
  choose("email", "8 916 123-45-67");
  expect(find("[name=contact]").title).toBe(
    "Это номер телефона, а не почта. Выберите выше другой способ: номер останется в поле.",
  );
  choose("callcheck");
  expect([contact(), find("[name=contact]").title]).toEqual(["8 916 123-45-67", ""]);
  // Eleven digits follow the +7 here, one more than the ten that the message asks for.
  type("+7 916 123-45-678");
  submit().click();
  await expect.poll(() => text("[data-at-field]")).toBe("Проверьте номер: после +7 в нём десять цифр.");
  expect(sent).toEqual([]);
});

// Without "new" the page is in login mode, where `preferCall` does nothing, so "callcheck" in the
// first row comes from the offered channels alone. In the second row "push" is no way to sign in
// with this form: it stays on "email", disabled, and says why.
test.each([
  [{ callcheck: true, push: true }, "callcheck", false],
  [{ push: true }, "email", true],
])("with the channels %o the form starts with %s", async (config, channel, isDisabled) => {
  await openPage("/login", { "/auth/config": config });
  expect([find<HTMLSelectElement>('[name="channel"]').value, submit().disabled]).toEqual([channel, isDisabled]);
  expect(text("#availability") === "").toBe(!isDisabled);
});

test("what was chosen before the channels came over a slow line stays, and nothing is called unavailable", async () => {
  let answer: (response: Response) => void = () => undefined;
  const config = new Promise<Response>((resolve) => {
    answer = resolve;
  });
  // Not awaited, because the start of the page waits for the config, which is answered further
  // down. Awaiting it here would hang the test.
  const opened = openPage("/login?new=1", { "/auth/config": () => config });
  await expect.poll(() => text("#title")).toBe("Регистрация в QUILBA");
  expect(document.title).toBe("Регистрация в QUILBA");
  choose("phone", "8 916 123-45-67");
  // Until the channels are known the form can be filled in but not sent, and it must not claim yet
  // that something is unavailable.
  expect([text("#availability"), submit().disabled]).toEqual(["", true]);
  answer(Response.json({ email: true, phone: true, callcheck: true }));
  await opened;
  // The config offers "callcheck", which a registration would otherwise select. The form has been
  // touched, so `loadChannels` leaves the choice alone.
  expect([find<HTMLSelectElement>('[name="channel"]').value, contact()]).toEqual(["phone", "8 916 123-45-67"]);
  expect(submit().disabled).toBe(false);
});

// The default config offers "callcheck" and this is a registration, so the page would prefer a
// call. The label of the button shows that the typed address kept the form on email.
test("an address that was typed before the code of the page had come stays", async () => {
  await openPage("/login?new=1", {}, () => type("anna@example.ru"));
  expect([contact(), submit().textContent]).toEqual(["anna@example.ru", "Получить код"]);
});

// The failed config leaves the form without channels, and the message is reported after the rest
// of the form has been set up.
test("a server that does not answer is told of, whatever the page says after", async () => {
  await openPage("/login", { "/auth/config": () => Promise.reject(new TypeError("offline")) });
  expect([text("#error"), submit().disabled]).toEqual(["Не удалось связаться с сервером", true]);
});

// Only a plain number may become a "tel:" link. Another scheme, a number with parameters and a
// missing number give no link, and the form stays open.
test.each([
  ["+78005550101", "tel:+78005550101"],
  ["javascript:alert(1)", undefined],
  ["+7800555 ;ext=1", undefined],
  [undefined, undefined],
])("the number to call %s gives the link %s", async (callPhone, link) => {
  await openPage("/login", { "/auth/request": { ...codeSent, callPhone } });
  choose("callcheck", "+7 916 123-45-67");
  submit().click();
  // Waits for either outcome, an error or the next step, since the rows of the table end
  // differently.
  await expect.poll(() => text("#error") || find("#verify").hidden === false).toBeTruthy();
  expect(document.querySelector("#status a")?.getAttribute("href")).toBe(link);
  expect(find("#start").hidden).toBe(link !== undefined);
});

test("a call that has not come yet keeps the form", async () => {
  const { sent, left } = await openPage("/login", {
    "/auth/request": { ...codeSent, callPhone: "+78005550101" },
    "/auth/call-status": { pending: true },
  });
  choose("callcheck", "8 916 123-45-67");
  submit().click();
  await confirm("");
  await expect.poll(() => text("#error")).toContain("Звонок пока не получен.");
  // The number typed with 8, spaces and hyphens reaches the server as "+79161234567".
  expect([find("#verify").hidden, left, sent[0]?.[1].contact]).toEqual([false, [], "+79161234567"]);
});

test("only the contact that the server holds back has to wait", async () => {
  // The reply depends on the contact, so that one address is held back while others get a code at
  // once.
  await openPage("/login", {
    "/auth/request": ({ contact: asked }) =>
      asked === "a@b.example" ? refuse(429, "Подождите", { retryAfterMs: 50_000 }) : Response.json(codeSent),
  });
  type("a@b.example");
  submit().click();
  // The pattern leaves the number open because the seconds run down from about 50, and the ending
  // of the Russian word changes with it.
  await expect.poll(() => text("#error")).toMatch(/^Повторный код можно запросить через \d+ секунд[уы]?$/);
  expect(submit().disabled).toBe(true);
  type("c@d.example");
  expect([submit().disabled, text("#error")]).toEqual([false, ""]);
  // A capital letter and a trailing space make no new contact, so the wait can't be got round by
  // typing the address differently.
  type("A@b.example ");
  expect(submit().disabled).toBe(true);
});

// A registration leads to the offer of a PIN first and a login straight to the start page. A
// listing is carried along either way: a login opens it in the market, and a registration keeps it
// in the query for the step after the PIN.
test.each([
  ["/login?new=1", { ok: true }, "/account?pin-offer=1", ["anna@mail.example"]],
  ["/login", { ok: true }, "/", ["anna@mail.example"]],
  ["/login?listing=boat", { ok: true }, "/?listing=boat#market", ["anna@mail.example"]],
  ["/login?new=1&listing=boat", { ok: true }, "/account?pin-offer=1&listing=boat", ["anna@mail.example"]],
])("from %s the way leads on", async (path, reply, next, remembered) => {
  const { left } = await openPage(path, {
    "/auth/verify": reply,
    "/auth/sessions": [{ id: "s", current: true, expires: 0 }],
    "/auth/pin": { enabled: false, account: "a" },
  });
  // Typed with a capital letter but remembered in lower case.
  choose("email", "Anna@mail.example");
  submit().click();
  await confirm();
  await expect.poll(() => left).toEqual([next]);
  const list = JSON.parse(localStorage.getItem("quilba-recent-accounts") ?? "[]");
  expect(list.map((entry: { contact: string }) => entry.contact)).toEqual(remembered);
});

test("a confirmed address is named among those that open the account", async () => {
  const contacts = ["+79161234567"];
  const { left } = await openPage("/account", {
    "/auth/verify": () => {
      // The list grows with the confirmation, so the second row can appear only if the page reads
      // the contacts again through `onLinked`.
      contacts.push("anna@mail.example");
      return Response.json({ ok: true });
    },
    "/auth/contacts": () => Response.json(contacts),
    "/auth/sessions": [{ id: "s", current: true, expires: 0 }],
    "/auth/pin": { enabled: false, account: "a" },
  });
  const named = () => [...document.querySelectorAll(".own-contacts li")].map((row) => row.textContent);
  await expect.poll(named).toEqual(["+79161234567"]);
  choose("email", "anna@mail.example");
  submit().click();
  await confirm();
  await expect.poll(named).toEqual(["+79161234567", "anna@mail.example"]);
  expect(text("#status")).toBe("Готово: теперь anna@mail.example открывает этот аккаунт.");
  // Linking a contact stays on the page and empties the form for another one. It is no sign-in, so
  // nothing is added to the remembered accounts.
  expect([find("#start").hidden, contact(), left]).toEqual([false, "", []]);
  expect(localStorage.getItem("quilba-recent-accounts")).toBeNull();
});

test("the offer of a PIN stands alone from the start; without an answer the whole page comes", async () => {
  const isAlone = () => document.body.classList.contains("pin-offer-screen");
  let seen: unknown[] = [];
  // Notes the screen at the moment the PIN is asked for, which proves that the heading and the
  // class are set before the answer comes. The first request has no `newPin` and so reads as
  // switched off.
  const look = ({ newPin }: Record<string, unknown>) => {
    seen = [text("#title"), isAlone()];
    return Response.json({ enabled: newPin === "4071", account: "a" });
  };
  await openPage("/account?pin-offer=1", { "/auth/pin": look });
  expect(seen).toEqual(["Добавить защиту PIN?", true]);
  expect([isAlone(), find("[data-pin-settings] a").textContent]).toEqual([true, "Продолжить без PIN"]);
  // switched on: no question and no empty field is left that would look like a failure
  for (const name of ["fresh", "repeated"]) find<HTMLInputElement>(`[name=${name}]`).value = "4071";
  find("[data-pin-settings] [type=submit]").click();
  await expect.poll(() => text("#title")).toBe("Добровольный PIN");
  expect(document.activeElement?.textContent).toMatch(/^PIN включён/);
  expect([find("[data-pin-settings] input"), text("[data-pin-settings] a")]).toEqual([null, "Продолжить в QUILBA"]);
  // The page is opened a second time within one test, so the first markup has to go as it does
  // between tests.
  find("main").remove();
  await openPage("/account?pin-offer=1", {
    "/auth/pin": () => refuse(503, "Сервис перезапускается."),
    "/auth/sessions": [{ id: "s", current: true, expires: 0 }],
  });
  // After the failed offer the start goes on to the whole page, which asks for the PIN again. The
  // message comes from that second failure.
  expect([text("#title"), isAlone(), text("#error")]).toEqual([
    "Вход и безопасность",
    false,
    "Сервис перезапускается.",
  ]);
});

test("on the account page the PIN can be switched on, changed and switched off again and again", async () => {
  let pin = "";
  let isLost = false;
  await openPage("/account", {
    "/auth/sessions": [{ id: "s", current: true, expires: 0 }],
    "/auth/pin": ({ currentPin, newPin }) => {
      // A request without `newPin` only reads the state. It is answered before `isLost` is looked
      // at, so the page can still find out the truth after a lost answer.
      if (newPin === undefined) return Response.json({ enabled: pin !== "", account: "a" });
      if (currentPin !== pin) return refuse(403, "Неверный PIN.");
      // An empty string stands for a PIN that is off, and a null from the page switches it off
      // too. The first switching on must therefore send an empty `currentPin`.
      pin = String(newPin ?? "");
      // The change has already been made here, and only its answer gets lost.
      return isLost ? Promise.reject(new TypeError("lost")) : Response.json({ enabled: pin !== "" });
    },
  });
  // Found once and reused by each `press`, so the settings have to keep the same inputs through
  // every change.
  const fields = ["current", "fresh", "repeated"].map((name) => find<HTMLInputElement>(`[name=${name}]`));
  const buttons = () =>
    [...document.querySelectorAll<HTMLElement>(".pin-settings button")].flatMap((button) =>
      button.hidden ? [] : [button.textContent],
    );
  // Fields without a given value are emptied. The fields must be empty again after a refusal as
  // well as after a success.
  async function press(button: string, typed: string[], said: RegExp): Promise<void> {
    for (const [index, field] of fields.entries()) field.value = typed[index] ?? "";
    [...document.querySelectorAll<HTMLElement>(".pin-settings button")]
      .find(({ textContent }) => textContent === button)
      ?.click();
    // Error and hint are joined with a space, so a pattern that begins with "^ " also demands that
    // there is no error.
    await expect.poll(() => `${text("#error")} ${text(".pin-settings .hint")}`).toMatch(said);
    await expect.poll(() => fields.map(({ value }) => value)).toEqual(["", "", ""]);
  }
  const [off, on] = [["Включить PIN"], ["Изменить PIN", "Отключить PIN"]];
  await press("Включить PIN", ["", "1111", "1111"], /PIN включён/);
  expect([buttons(), pin]).toEqual([on, "1111"]);
  await press("Изменить PIN", ["9999", "2222", "2222"], /Неверный PIN/);
  await press("Изменить PIN", ["1111", "2222", "2222"], /^ PIN включён/);
  await press("Отключить PIN", ["2222"], /PIN отключён/);
  expect([buttons(), pin]).toEqual([off, ""]);

  // it is on, though the answer never came: the next change has to ask for it
  isLost = true;
  await press("Включить PIN", ["", "3333", "3333"], /PIN включён/);
  expect([buttons(), pin]).toEqual([on, "3333"]);
  isLost = false;
  await press("Отключить PIN", ["3333"], /PIN отключён/);
  // another window was faster
  pin = "4444";
  // The page still believes the PIN is off and sends no current one, so the server refuses. The
  // message has to give both the refusal and the state that was read afterwards.
  await press("Включить PIN", ["", "5555", "5555"], /Неверный PIN. PIN включён/);
  await press("Отключить PIN", ["4444"], /^ PIN отключён/);
  expect([buttons(), pin]).toEqual([off, ""]);
});

test("a warning is read before the page goes on", async () => {
  const { left } = await openPage("/login", { "/auth/verify": { ok: true, warning: "Ник занят." } });
  type("a@b.example");
  submit().click();
  await confirm();
  // The text of the warning and the label of its button run together, as both lie in the status.
  await expect.poll(() => text("#status")).toBe("Ник занят.Продолжить вход");
  expect([find("#authTabs").hidden, document.activeElement]).toEqual([true, find("#status button")]);
  expect(left).toEqual([]);
  find("#status button").click();
  expect(left).toEqual(["/"]);
});

test("a confirmed reserve address ends the warning about the lack of one", async () => {
  // Used up in order: the first reply is for the main address, the second for the reserve one. The
  // empty `warningAfterReserve` takes the place of the warning, so the page goes on by itself.
  const replies = [
    { ok: true, newAccount: true, warning: "Одного номера мало.", warningAfterReserve: "" },
    { ok: true },
  ];
  const { left } = await openPage("/login?new=1", {
    "/auth/verify": () => Response.json(replies.shift()),
    "/api/me": { id: "anna" },
  });
  choose("email", "anna@b.example");
  submit().click();
  await confirm();
  await expect.poll(() => find(".reserve-offer")).not.toBeNull();
  find<HTMLInputElement>(".reserve-offer [name=email]").value = "reserve@b.example";
  // Clicked, unlike the boxes in `openPage`, so that the events of a real choice are fired.
  for (const box of document.querySelectorAll<HTMLElement>(".reserve-offer [type=checkbox]")) box.click();
  find(".reserve-offer [name=address] [type=submit]").click();
  await expect.poll(() => find(".reserve-offer [name=confirmation]").hidden).toBe(false);
  find<HTMLInputElement>(".reserve-offer [name=code]").value = "12345678";
  find(".reserve-offer [name=confirmation] [type=submit]").click();
  await expect.poll(() => left).toEqual(["/account?pin-offer=1"]);
  expect(text("#status")).toBe("");
});

// Twelve contacts are remembered and ten stay. The number counts once, under the way used last,
// and beside it there is room for a10 down to a2, so a0 and a1 drop out.
test("an old contact fills the form; an eleventh pushes out the oldest", async () => {
  for (let number = 0; number < 11; number += 1) rememberAccount("email", `a${number}@mail.example`);
  rememberAccount("phone", "+79161234567");
  rememberAccount("callcheck", "+79161234567");
  await openPage("/login");
  const rows = [...document.querySelectorAll<HTMLElement>("[data-choose]")];
  expect([rows.length, rows[0]?.textContent, rows.at(-1)?.textContent]).toEqual([
    10,
    "+79161234567",
    "a2@mail.example",
  ]);
  rows[0]?.click();
  expect([find<HTMLSelectElement>('[name="channel"]').value, contact()]).toEqual(["callcheck", "+79161234567"]);
  find("[data-forget]").click();
  expect(document.querySelectorAll("[data-choose]")).toHaveLength(9);
});

test("an old contact does not take the place of the one whose code is on its way", async () => {
  rememberAccount("callcheck", "+79161234567");
  let answer = (_: Response) => {};
  const { sent, left } = await openPage("/login", {
    "/auth/request": () =>
      new Promise<Response>((resolve) => {
        answer = resolve;
      }),
  });
  type("a@b.example");
  submit().click();
  // The request must be on its way before the old contact is clicked, or the click would just fill
  // the form.
  await expect.poll(() => sent.length).toBe(1);
  find("[data-choose]").click();
  answer(Response.json(codeSent));
  await confirm();
  await expect.poll(() => left).toEqual(["/"]);
  // The code still belongs to the address it was asked for, and the click on the old contact has
  // caused no request of its own.
  expect(sent.map(([url]) => url)).toEqual(["/auth/request", "/auth/verify"]);
});

const savedId = (digit: string) => digit.repeat(64);
/**
 * The id "b" is too short to be an id of this list, so that row is left out. The places are still
 * counted with it, and the nameless third account is called "Аккаунт 3" although it is the second
 * row.
 */
const savedAccounts = {
  items: [
    { id: savedId("a"), owner: "anna", name: "Анна", current: true },
    { id: "b", owner: "boris", name: "Чужой", current: false },
    { id: savedId("c"), owner: "vera", name: "", current: false },
  ],
};

test("a list of accounts takes the place of the contacts; a nameless one is called by its place", async () => {
  rememberAccount("email", "a@b.example");
  const { sent, left } = await openPage("/login", {
    "/auth/accounts": savedAccounts,
    "/auth/account-switch": { ok: true },
  });
  expect(find(".recent-contacts").hidden).toBe(true);
  const rows = [...document.querySelectorAll<HTMLElement>('[name="switch"]')];
  expect(rows.map((row) => row.textContent)).toEqual(["Анна · текущий", "Аккаунт 3"]);
  rows[1]?.click();
  await expect.poll(() => left).toEqual(["/"]);
  expect(sent).toEqual([["/auth/account-switch", { id: savedId("c") }]]);
});

// Each kind of exit opens its dialog under session "one" and is confirmed under "two". The page
// has to compare them again after the confirmation, close the dialog and send nothing.
test("an exit stops when another tab has changed the session meanwhile", async () => {
  let session = "one";
  const { sent } = await openPage("/account", {
    "/auth/accounts": savedAccounts,
    "/auth/pin": { enabled: false, account: "a" },
    "/auth/sessions": () => Response.json([{ id: session, current: true, expires: 0 }]),
  });
  const buttons = [find('[name="leave"]'), find("[data-session]"), find("#logout")];
  for (const button of buttons) {
    session = "one";
    button.click();
    // The button can be pressed only once the dialog is ready, so changing the session earlier
    // would test another moment.
    await expect.poll(() => find<HTMLButtonElement>("dialog .danger")?.disabled).toBe(false);
    session = "two";
    find("dialog .danger").click();
    await expect.poll(() => text("#error")).toContain("Аккаунт или сеанс изменился.");
    expect(document.querySelector("dialog")).toBeNull();
  }
  expect(sent).toEqual([]);
});

test("signed out, the account page leads to the login", async () => {
  const { left } = await openPage("/account", { "/auth/sessions": () => refuse(401, "Войдите") });
  // The entry is replaced, so that going back does not lead to an account page that would send the
  // user away again.
  expect(left).toEqual(["instead /login"]);
});
