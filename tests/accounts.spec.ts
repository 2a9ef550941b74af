/*
 * Follows accounts through one browser, and at times a second one: registration, recovery, PIN,
 * switching, signing out and tabs left open on an account that is no longer signed in. The helpers
 * `requestCode` and `enterCode` carry the sign-ins by contact, with the code taken from the test
 * service rather than from a mailbox. A `context` is a browser with its own cookies and storage,
 * so pages of one context share a session, and a new context plays another device. Checks look at
 * three places: the page, the server's replies or tables, and what the device still holds or lets
 * be read.
 */
import type { BrowserContext, Page } from "@playwright/test";
import { ask, confirmExit, readableOwner, savedAccount, tracesOf } from "./device-accounts";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Accounts of one browser: registration, recovery and PIN, and what is left on the device after each exit. */

/** Gives the account a confirmed address, as if it had always had it. */
function addContact(service: TestService, account: string, contact: string): void {
  // A time in `confirmed` marks the address as confirmed, so a later code for it leads to this
  // account instead of a registration.
  const sql = "insert into logins (contact, account, confirmed) values (?, ?, ?)";
  service.change(({ run }) => run(sql, contact, account, Date.now()));
}

/**
 * Works on the login page and on the account page, which have the same form. It ends only when the
 * page says that the confirmation is running: before that, `service.codeFor` might have no code to
 * give.
 */
async function requestCode(page: Page, contact: string): Promise<void> {
  await page.getByLabel("Куда получить подтверждение").selectOption("email");
  await page.getByLabel("Почта или телефон").fill(contact);
  // `all()` doesn't wait, it takes the boxes that are there now. The fields filled in above have
  // already made sure that the form is drawn.
  for (const box of await page.locator("#start").getByRole("checkbox").all()) await box.check();
  await page.getByRole("button", { name: "Получить код" }).click();
  await expect(page.getByText("Подтверждение действует ещё")).toBeVisible();
}

async function enterCode(page: Page, code: string): Promise<void> {
  await page.getByLabel("Код из сообщения").fill(code);
  await page.getByRole("button", { name: "Подтвердить" }).click();
}

/**
 * Gives back a promise that the caller has to await. The attribute on the root element shows that
 * the app has finished starting, which the address alone wouldn't.
 */
const inApp = (page: Page) => expect(page.locator("html")).toHaveAttribute("data-quilba-startup", "ready");

/**
 * Goes the shortest way to a new account: one confirmed contact, no reserve address and no PIN. It
 * ends on the way into the app with a profile that is still to be filled in.
 */
async function registerOnLogin(page: Page, service: TestService, contact: string): Promise<void> {
  await page.goto(`${service.address}/login?new=1`);
  await expect(page.getByRole("heading", { level: 1 })).toHaveText("Регистрация в QUILBA");
  await requestCode(page, contact);
  await enterCode(page, service.codeFor(contact));
  await page.getByRole("button", { name: "Продолжить без резервной почты" }).click();
  await expect(page.getByRole("heading", { level: 1 })).toHaveText("Добавить защиту PIN?");
  await page.getByRole("link", { name: "Продолжить без PIN" }).click();
}

test("registration by e-mail ends in the app, with the profile to fill in", async ({ page, service }) => {
  await registerOnLogin(page, service, "anna@mail.example");
  const form = page.locator("#profileForm");
  await form.getByLabel("Уникальный ник").fill("@Anna_K");
  await form.getByLabel("Имя / название").fill("Анна Ключникова");
  await form.getByText("Мои роли — можно выбрать несколько").click();
  await form.getByLabel("Мастер").check();
  await form.getByLabel("Город", { exact: true }).fill("Казань");
  await form.getByText("Районы, радиус и карта").click();
  await form.getByLabel("Работаю на этой территории").check();
  await form.locator('input[type="file"]').setInputFiles("src/pages/quilba-icon-512.png");
  await page.getByRole("button", { name: "Сохранить фото" }).click();
  await expect(form.getByText("Фото профиля сохранено.")).toBeVisible();
  await form.getByRole("button", { name: "Сохранить профиль" }).click();
  await expect(page.locator("#notice")).toContainText("Профиль сохранён.");
  await expect(page.locator("#profileButton")).toHaveText("Анна Ключникова");
  await expect(page.locator("#profileButton")).toHaveAttribute("data-initial", "А");

  // `roles` comes as JSON text, not as an array. It contains "Клиент" although the test ticked
  // only "Мастер", and `role` stays "Клиент".
  const { profile } = (await ask(page, "/api/me")).data;
  expect([profile.name, profile.role, profile.roles, profile.city]).toEqual([
    "Анна Ключникова",
    "Клиент",
    '["Клиент","Мастер"]',
    "Казань",
  ]);
  // Decodes the picture that the server gives back, so the size is that of the stored image and
  // not of an element on the page.
  const photo = await page.evaluate(async () => {
    const { width, height } = await createImageBitmap(await (await fetch("/api/avatar")).blob());
    return [width, height];
  });
  expect(photo).toEqual([320, 320]);
});

// Both entries receive two functions, one that lets the request through and one that cuts it. The
// slow line uses the first after 2.5 seconds, the broken one uses the second at once.
for (const [line, answer] of [
  ["slow", (go: () => Promise<void>) => setTimeout(go, 2500)],
  ["broken", (_: () => Promise<void>, cut: () => Promise<void>) => cut()],
] as const) {
  test(`the first profile counts on a ${line} line, though the device still has an account without one`, async ({
    page,
    context,
    service,
  }) => {
    await registerOnLogin(page, service, "boris@mail.example");
    await page.locator("#profileForm").getByLabel("Уникальный ник").fill("boris");
    await page.locator("#profileForm").getByLabel("Имя / название").fill("Борис");
    await untilInstalled(page);
    // The device has by now read an account whose profile is null. This is the outdated answer
    // that must not win after the profile is saved.
    expect((await ask(page, "/api/me")).data.profile).toBeNull();
    // Set only now, so that registration and the read above still work. It sits on the context
    // rather than the page, and so isn't limited to requests of this one page.
    await context.route("**/api/me", (route) =>
      answer(
        () => route.continue(),
        () => route.abort(),
      ),
    );
    await page.getByRole("button", { name: "Сохранить профиль" }).click();
    await expect(page.locator("#notice")).toContainText("Профиль сохранён.");
    // The name has to come from the saved form, as a fresh read of the account is late or fails.
    await expect(page.locator("#profileButton")).toHaveText("Борис");
  });
}

test("recovery by a reserve address closes the old sessions", async ({ page, browser, service }) => {
  // A context of its own holds the session from before the recovery. The recovery happens in
  // another one, so the old session can only be ended by the server.
  const old = await browser.newContext();
  addContact(service, await service.signIn(old, "Вера"), "reserve@mail.example");
  await page.goto(`${service.address}/login`);
  await page.getByRole("button", { name: "Восстановить" }).click();
  await requestCode(page, "reserve@mail.example");
  await enterCode(page, service.codeFor("reserve@mail.example"));
  await inApp(page);
  await expect(page.locator("#profileButton")).toHaveText("Вера");

  const left = await old.newPage();
  // The old cookie is still there, but the server no longer accepts it, and the app sends the page
  // to the login.
  await left.goto(`${service.address}/app`);
  await expect(left).toHaveURL(/\/login$/);
  await old.close();
});

test("a PIN stands between a confirmed contact and the account", async ({ page, context, browser, service }) => {
  const account = await service.signIn(context, "Глеб");
  // Two addresses for one account: one for the sign-in that succeeds, the other for the guesses.
  for (const contact of ["gleb@mail.example", "gleb@work.example"]) addContact(service, account, contact);
  await page.goto(`${service.address}/account`);
  await page.getByLabel("Новый PIN · 4 цифры").fill("4071");
  // Two digits are swapped, 4071 against 4017. The page has to notice the difference and put the
  // cursor into the repetition, so that only this field needs correcting.
  await page.getByLabel("Повторите новый PIN").fill("4017");
  await page.getByRole("button", { name: "Включить PIN" }).click();
  await expect(page.getByLabel("Повторите новый PIN")).toBeFocused();
  await expect(page.getByText("Введите новый PIN из четырёх цифр и повторите его")).toBeVisible();
  await page.getByLabel("Повторите новый PIN").fill("4071");
  await page.getByRole("button", { name: "Включить PIN" }).click();
  await expect(page.getByText("PIN включён.")).toBeVisible();

  // Takes a fresh browser as far as the question for the PIN, with the contact already confirmed.
  // The caller closes the context, which it reaches through `login`.
  async function signInElsewhere(contact: string) {
    const other = await browser.newContext();
    const login = await other.newPage();
    await login.goto(`${service.address}/login`);
    await requestCode(login, contact);
    await enterCode(login, service.codeFor(contact));
    const field = login.getByLabel("Ваш PIN · 4 цифры");
    const enterPin = async (pin: string) => {
      await field.fill(pin);
      // More than one button can bear this name on the page; the one that belongs to the PIN is
      // the last.
      await login.getByRole("button", { name: "Войти", exact: true }).last().click();
    };
    return { login, field, enterPin };
  }

  const first = await signInElsewhere("gleb@mail.example");
  await first.enterPin("0000");
  await expect(first.login.getByText("Неверный PIN.")).toBeVisible();
  await expect(first.field).toHaveValue("");
  // A confirmed contact alone opens no session: the server still answers 401 until the PIN is
  // right.
  expect((await ask(first.login, "/api/me")).status).toBe(401);
  await first.enterPin("4071");
  await inApp(first.login);
  await first.login.context().close();

  const guess = await signInElsewhere("gleb@work.example");
  // Four wrong guesses leave the field ready for another try. The fifth locks it, which is why the
  // focus isn't checked for that one and the field has to be disabled afterwards.
  for (const pin of ["1111", "2222", "3333", "4444", "5555"]) {
    await guess.enterPin(pin);
    await expect(guess.login.getByText(/Неверный PIN|Слишком много/)).toBeVisible();
    if (pin !== "5555") await expect(guess.field).toBeFocused();
  }
  await expect(guess.login.getByText(/Повторите через \d+ секунд/)).toBeVisible();
  await expect(guess.field).toBeDisabled();
  await guess.login.context().close();
});

/** Signs three people in on one browser; the last one is in use, with the app installed. */
async function signInThree(page: Page, context: BrowserContext, service: TestService) {
  const owners: Record<string, string> = {};
  // `browser()` gives null for a context that wasn't made from a browser. Without one there is no
  // way to open the separate contexts below.
  const browsers = context.browser();
  if (!browsers) throw new Error("no browser");
  for (const [name, contact] of [
    ["Дина", "dina@mail.example"],
    ["Егор", "egor@mail.example"],
    ["Жанна", "zhanna@mail.example"],
  ] as const) {
    // The account is created in a context that is thrown away, so the browser under test gets its
    // sessions only through the login page, as a user's would.
    const elsewhere = await browsers.newContext();
    owners[name] = await service.signIn(elsewhere, name);
    await elsewhere.close();
    addContact(service, owners[name], contact);
    // Somebody is already signed in from the second round on; `switch=1` opens the login page for
    // a further account all the same.
    await page.goto(`${service.address}/login?switch=1`);
    await requestCode(page, contact);
    await enterCode(page, service.codeFor(contact));
    await inApp(page);
    await expect(page.locator("#profileButton")).toHaveText(name);
    await untilInstalled(page);
    // Reads the inbox as this owner before the next one signs in. The app has thus handled data of
    // all three, and the tests can tell whether that of the earlier two is closed.
    expect((await ask(page, "/api/inbox", owners[name])).status).toBe(200);
  }
  // The loop has filled in exactly these three names, which the type checker can't conclude by
  // itself.
  return owners as Record<"Дина" | "Егор" | "Жанна", string>;
}

test("three accounts in one browser: whoever was left can't be read on the device", async ({
  page,
  context,
  service,
}) => {
  // Three sign-ins by code take long; this triples the test's time limit.
  test.slow();
  const owners = await signInThree(page, context, service);
  // Signing in has closed the two before: only the account in use can be read.
  expect(await readableOwner(context, service, owners)).toBe("Жанна");

  // switches to another account
  await page.goto(`${service.address}/account`);
  await savedAccount(page, "Дина").getByRole("button", { name: "Переключиться" }).click();
  await inApp(page);
  await expect(page.locator("#profileButton")).toHaveText("Дина");
  expect(await readableOwner(context, service, owners)).toBe("Дина");

  // signing out another account keeps the current one
  await page.goto(`${service.address}/account`);
  await savedAccount(page, "Егор").getByRole("button", { name: "Выйти из этого аккаунта" }).click();
  await confirmExit(page);
  await expect(savedAccount(page, "Егор")).toHaveCount(0);
  expect(await readableOwner(context, service, owners)).toBe("Дина");

  // signs out the current account in the list of accounts
  await savedAccount(page, "Дина").getByRole("button", { name: "Выйти из этого аккаунта" }).click();
  await confirmExit(page);
  // One saved account is left, so the login page opens with the choice to switch. After the last
  // exit further down the address has no `switch=1`.
  await expect(page).toHaveURL(/\/login\?switch=1$/);
  // The exit must not hand the device to a remaining account on its own: until somebody switches,
  // nobody can be read.
  expect(await readableOwner(context, service, owners)).toBeUndefined();

  // signs out the last account in the list of sessions
  await page.goto(`${service.address}/login?switch=1`);
  await savedAccount(page, "Жанна").getByRole("button", { name: "Переключиться" }).click();
  await inApp(page);
  expect(await readableOwner(context, service, owners)).toBe("Жанна");
  await page.goto(`${service.address}/account`);
  await page.getByRole("button", { name: "Выйти здесь" }).click();
  await confirmExit(page);
  await expect(page).toHaveURL(/\/login$/);
  expect(await readableOwner(context, service, owners)).toBeUndefined();
});

for (const worker of ["a worker", "no worker"]) {
  test(`sign-out everywhere, with ${worker} behind the page, deletes the data here and closes it there`, async ({
    page,
    context,
    browser,
    service,
  }) => {
    // The id serves for both browsers, as a second sign-in under the same name belongs to the same
    // account.
    const owner = await service.signIn(context, "Зоя");
    await openApp(page, service);
    await untilInstalled(page);
    await ask(page, "/api/inbox", owner);
    // Something has to be stored before the exit, otherwise the count of 0 at the end would hold
    // without any deletion.
    await expect.poll(() => tracesOf(page, owner)).toBeGreaterThan(0);

    const elsewhere = await browser.newContext();
    await service.signIn(elsewhere, "Зоя");
    const there = await elsewhere.newPage();
    await openApp(there, service);
    await untilInstalled(there);
    await ask(there, "/api/inbox", owner);

    await page.goto(`${service.address}/account`);
    // Both sessions have to be on the list first, this one and the one of the other browser.
    await expect(page.locator(".active-session")).toHaveCount(2);
    if (worker === "no worker") {
      // reloads without the service worker, as with the shift key
      const devTools = await context.newCDPSession(page);
      await devTools.send("Page.reload", { ignoreCache: true });
      // No controller means that the page's requests go past the worker. The data has to be
      // deleted in this case, too.
      await page.waitForFunction(() => navigator.serviceWorker.controller === null);
    }
    await page.getByRole("button", { name: "Выйти на всех устройствах" }).click();
    await confirmExit(page);
    await expect(page).toHaveURL(/\/login$/);
    expect(await tracesOf(page, owner)).toBe(0);

    // the app on the other device notices it at its next request and shows nothing any more
    await expect(there).toHaveURL(/\/login$/);
    // Here only reading is ruled out, not the presence of data: the exit was pressed on the other
    // device, and this one merely learns that its session is over.
    expect(await readableOwner(elsewhere, service, { Зоя: owner })).toBeUndefined();
    await elsewhere.close();
  });
}

test("an account page that lacks a file is loaded again once the file is there, and not before", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Ида");
  // `asked` counts the requests for the script and `loaded` the loads of the whole page. Comparing
  // them tells a retry of the file from a reload.
  const line = { isBroken: true, asked: 0, loaded: 0 };
  page.on("load", () => (line.loaded += 1));
  // `isBroken` is looked up at each request, so changing it later repairs the file without a new
  // route.
  await page.route("**/active-sessions.js", (route) => {
    line.asked += 1;
    return line.isBroken ? route.fulfill({ status: 503 }) : route.continue();
  });
  await page.goto(`${service.address}/account`);
  await expect(page.getByText("Не удалось связаться с сервером")).toBeVisible();
  // The file is asked for three times while the page itself has loaded once: as long as the file
  // is missing, a reload would gain nothing and only disturb the reader.
  await expect.poll(() => line.asked, { timeout: 30_000 }).toBe(3);
  expect(line.loaded).toBe(1);
  line.isBroken = false;
  await expect(page.getByRole("button", { name: "Включить PIN" })).toBeVisible({ timeout: 20_000 });
  await expect(page.locator(".active-session")).toHaveCount(1);
  await expect(page.getByText("Не удалось связаться с сервером")).toBeHidden();
  // Exactly one more load: the page comes back once the file can be had, and then stays.
  expect(line.loaded).toBe(2);
});

test("ending a session elsewhere leaves this one", async ({ page, context, browser, service }) => {
  await service.signIn(context, "Ира");
  const elsewhere = await browser.newContext();
  await service.signIn(elsewhere, "Ира");
  await page.goto(`${service.address}/account`);
  // A click needs a single match. It would fail if the current session offered this button as
  // well.
  await page.getByRole("button", { name: "Завершить сеанс" }).click();
  await confirmExit(page);
  await expect(page.locator(".active-session")).toHaveCount(1);
  await expect(page.locator(".active-session")).toContainText("Текущий сеанс");
  // The ended session is tried in its own browser, since the shorter list here doesn't prove that
  // the server refuses it.
  const there = await elsewhere.newPage();
  await there.goto(`${service.address}/app`);
  await expect(there).toHaveURL(/\/login$/);
  await elsewhere.close();
});

test("an old tab changes nothing in the account that was switched to", async ({ page, context, service }) => {
  test.slow();
  // The last of the three is in use now, and this tab stays hers for the rest of the test.
  const owners = await signInThree(page, context, service);
  await page.getByLabel("Меню приложения").click();
  await page.locator("#profileButton").click();
  const form = page.locator("#profileForm");
  // The form is filled in but not sent. It goes out only after the other tab has switched the
  // account.
  await form.getByLabel("Уникальный ник").fill("chuzhoy");
  await form.getByLabel("Имя / название").fill("Чужое имя");

  const other = await context.newPage();
  await other.goto(`${service.address}/account`);
  await savedAccount(other, "Егор").getByRole("button", { name: "Переключиться" }).click();
  await inApp(other);
  // The state of the account that is now signed in, taken before the old tab tries anything. At
  // the end it has to be the same.
  const before = (await ask(other, "/api/me")).data;
  expect(before.profile.name).toBe("Егор");

  await form.getByRole("button", { name: "Сохранить профиль" }).click();
  await expect(form.locator(".form-error.error")).not.toBeEmpty();
  // The form may stop a write by itself, so the server is asked directly, too. The requests name
  // the old owner while the cookie belongs to the new one, and a read is refused with 409 just
  // like the writes.
  for (const [path, body] of [
    ["/api/inbox", undefined],
    ["/api/profile", { ...before.profile, name: "Чужое имя" }],
    ["/api/privacy", { kind: "blocks", peer: owners.Дина, active: true }],
  ] as const) {
    expect((await ask(page, path, owners.Жанна, body)).status).toBe(409);
  }
  expect((await ask(other, "/api/me")).data).toEqual(before);
  // Blocks aren't part of the account compared above, so the attempted one is looked for
  // separately.
  expect((await ask(other, "/api/privacy", owners.Егор)).data.blocks).toEqual([]);
});

test("an old account page writes nothing into the account that another tab has opened", async ({
  page,
  browser,
  context,
  service,
}) => {
  const anna = await service.signIn(context, "Анна");
  const elsewhere = await browser.newContext();
  // The first sign-in gives Anna a second session, which the button for ending one needs. The
  // second creates the account that will take over the browser.
  for (const name of ["Анна", "Борис"]) await service.signIn(elsewhere, name);
  await elsewhere.close();
  const refusal = "Аккаунт изменился. Обновите экран.";

  // in each of Anna's tabs a code is on its way
  await page.goto(`${service.address}/account`);
  await expect(page.getByRole("button", { name: "Включить PIN" })).toBeVisible();
  await requestCode(page, "first@mail.example");
  const security = await context.newPage();
  await security.goto(`${service.address}/demo-security.html`);
  // Doesn't wait for an outcome, because it is used twice with different ones: before the switch a
  // code is sent, after it the request is refused.
  const askForReserve = async (contact: string) => {
    await security.getByLabel("Резервная почта").fill(contact);
    for (const box of await security.getByRole("checkbox").all()) await box.check();
    await security.getByRole("button", { name: "Получить код" }).click();
  };
  await askForReserve("second@mail.example");
  await expect(security.getByLabel("Код из письма")).toBeVisible();

  // The loop above hasn't kept the ids, so this one is looked up by name.
  const boris = service.change(({ one }) => one<{ id: string }>("select id from accounts where name = 'Борис'"))?.id;
  if (!boris) throw new Error("no Boris");
  addContact(service, boris, "boris@mail.example");
  const other = await context.newPage();
  await other.goto(`${service.address}/login?switch=1`);
  await requestCode(other, "boris@mail.example");
  await enterCode(other, service.codeFor("boris@mail.example"));
  await inApp(other);
  // The tables that the attempts below would change if one got through: contacts, PINs and
  // sessions.
  const readWritten = () =>
    service.change(({ all }) => [
      all("select contact, account from logins order by contact"),
      all("select account from pins"),
      all("select id, account from sessions order by id"),
    ]);
  // Read after the other account has signed in, so that its new session is already included and
  // doesn't count as a change.
  const before = readWritten();

  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // `requestCode` can't be used here: it waits for the words of a code that was sent, and this
  // request has to be refused.
  const askForCode = async () => {
    await press("Выбрать другой способ");
    await page.getByLabel("Почта или телефон").fill("third@mail.example");
    await press("Получить код");
  };
  const setPin = async () => {
    for (const label of ["Новый PIN · 4 цифры", "Повторите новый PIN"]) await page.getByLabel(label).fill("2468");
    await press("Включить PIN");
  };
  const noExit = "Аккаунт или сеанс изменился. Обновите страницу перед выходом.";
  // The order matters at the start: the code is entered while its field is open, and only then
  // does `askForCode` go back to the choice of a contact. The exits have a text of their own.
  for (const [write, text] of [
    [() => enterCode(page, service.codeFor("first@mail.example")), refusal],
    [askForCode, refusal],
    [setPin, refusal],
    [() => press("Завершить сеанс"), noExit],
    [() => press("Выйти здесь"), noExit],
    [() => press("Выйти на всех устройствах"), noExit],
  ] as const) {
    // Several attempts end with the same words. Without clearing the line, the text of the one
    // before would satisfy the check.
    await page.locator("#error").evaluate((line) => line.replaceChildren());
    await write();
    await expect(page.locator("#error")).toHaveText(text);
  }
  const status = security.locator("#reserveStatus");
  await security.getByLabel("Код из письма").fill(service.codeFor("second@mail.example"));
  await security.getByRole("button", { name: "Подтвердить почту" }).click();
  await expect(status).toHaveText("Аккаунт изменился. Повторите привязку почты.");
  // Leaves the step of the old code, so that a request for a new one can be tried as well.
  await security.getByRole("button", { name: "Запросить новый код" }).click();
  await askForReserve("fourth@mail.example");
  await expect(status).toHaveText(refusal);
  // Nine attempts would show here as a new contact, a PIN or a missing session, whatever the pages
  // say.
  expect(readWritten()).toEqual(before);

  // a press on a name means the account with that name
  await savedAccount(page, "Анна").getByRole("button", { name: "Переключиться" }).click();
  await inApp(page);
  // The old page may still switch, as it names the account it wants instead of relying on the one
  // that is signed in.
  expect((await ask(page, "/api/me")).data.id).toBe(anna);
});

test("a profile that was being filled when another window changed the account is there at the next sign-in", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await untilInstalled(page);
  const openProfile = async () => {
    await page.getByLabel("Меню приложения").click();
    await page.locator("#profileButton").click();
  };
  await openProfile();
  // A locator searches anew each time it is used, so it also fits the forms that are drawn after
  // the account has changed.
  const bio = page.getByLabel("О себе");
  await page.getByText("О себе и доставка").click();
  // Typed but not saved: this is the draft that has to come back later.
  await bio.fill("Пеку хлеб");

  await service.signIn(context, "Борис");
  const other = await context.newPage();
  await openApp(other, service);
  await expect(other.locator("#profileButton")).toHaveText("Борис");
  // whoever holds the phone now sees nothing of Anna
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await expect(page.locator("#profileButton")).toHaveText("Борис");
  await openProfile();
  // The draft belongs to the account, not to the tab: the form of the next person has to be empty.
  await expect(bio).toHaveValue("");

  // Changes a field that the draft doesn't touch. After the return both must be there, the draft's
  // text and this value; restoring the whole old form would lose the second.
  service.change(({ run }) =>
    run("update accounts set profile = json_set(profile, '$.courier', 'Авто') where name = 'Анна'"),
  );
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await openProfile();
  await expect(bio).toHaveValue("Пеку хлеб");
  await expect(page.getByText("Восстановлены изменения")).toBeVisible();
  // what was saved elsewhere since stays
  await expect(page.getByLabel("Способ доставки")).toHaveValue("Авто");
  await page.getByLabel("Уникальный ник").fill("anna_pechet");
  await page.getByRole("button", { name: "Сохранить профиль" }).click();
  await expect(page.locator("#notice")).toContainText("Профиль сохранён");
  await openProfile();
  // Saving uses up the draft. If it stayed, an old text would be offered again the next time the
  // form is opened.
  await expect(page.getByText("Восстановлены изменения")).toBeHidden();
});
