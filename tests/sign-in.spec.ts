/*
 * Goes through the login page as a person would: fill in the form, ask for a code, enter it, and
 * arrive in the app with a session that the service accepts. The helpers follow that order, and
 * service.codeFor plays the mailbox, so it is read after requestCode has seen the code announced.
 * The later tests break the path at one point, by time, a reload, a lost reply or a missing
 * connection, and check that it can be resumed.
 */
import { writeFileSync } from "node:fs";
import type { BrowserContext, Page } from "@playwright/test";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Registration and sign-in on the login page, with the real service. */

async function openLogin(page: Page, service: TestService, fields: Record<string, string>): Promise<void> {
  await page.goto(`${service.address}/login.html`);
  await fillForm(page, fields);
}

async function fillForm(page: Page, fields: Record<string, string>): Promise<void> {
  // The keys are the ids of the fields, so a test names just those it needs.
  for (const [id, value] of Object.entries(fields)) await page.fill(`#${id}`, value);
  await page.check("#terms");
  await page.check("#personalData");
}

async function requestCode(page: Page): Promise<void> {
  await page.click("#request");
  await expect(page.locator("#codeExpiry")).toContainText("Код действует ещё");
}

async function confirm(page: Page, code: string): Promise<void> {
  await page.fill("#code", code);
  await page.click("#confirmCode");
}

const skipReserve = (page: Page) => page.click("text=Продолжить без резервной почты");

async function expectSignedIn(page: Page): Promise<void> {
  await page.waitForURL("**/app");
  // The address alone would prove only a redirect. The request from inside the page carries its
  // cookies and shows that the session is valid.
  expect(await page.evaluate(async () => (await fetch("/api/me")).status)).toBe(200);
}

test("registration by e-mail, a wrong code on the way, a reserve address at the end", async ({ page, service }) => {
  await openLogin(page, service, { nickname: "@Anna_1", email: "anna@mail.example" });
  await requestCode(page);
  const code = service.codeFor("anna@mail.example");
  // The next number is sure to be wrong and still has eight digits: 00000041 gives 00000042, and
  // 99999999 wraps round to 00000000.
  await confirm(page, String((Number(code) + 1) % 1e8).padStart(8, "0"));
  await expect(page.locator("#error")).toHaveText("Неверный код.");
  await confirm(page, code);

  const offer = page.getByRole("region", { name: "Резервная почта" });
  await offer.getByLabel("Резервная почта").fill("Reserve@mail.example");
  for (const box of await offer.getByRole("checkbox").all()) await box.check();
  await offer.getByRole("button", { name: "Отправить код" }).click();
  await expect(offer.getByText("Код действует ещё")).toBeVisible();
  // The address was typed with a capital letter, and its code is found under the small one.
  await offer.getByLabel("Код резервной почты").fill(service.codeFor("reserve@mail.example"));
  await offer.getByRole("button", { name: "Подтвердить почту" }).click();
  await expectSignedIn(page);
});

test("a code is pasted as it was copied, with a space in the middle", async ({ page, context, service }) => {
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);
  for (const path of ["/login.html?mode=login", "/login"]) {
    // The length of the path makes the two addresses differ, paste22 and paste6, so the second
    // round isn't held up by the wait for a repeated code.
    const email = `paste${path.length}@mail.example`;
    await page.goto(`${service.address}${path}`);
    // The two pages name their field differently, and the first also has one that is hidden. The
    // selector fits both.
    await page.fill('[name="email"]:visible, [name="contact"]', email);
    await page.check('#start [name="terms"]');
    await page.check('#start [name="personalData"]');
    await page.click('#start [type="submit"]');
    await expect(page.locator('[name="code"]')).toBeVisible();
    const code = service.codeFor(email);
    await page.evaluate((text) => navigator.clipboard.writeText(text), `${code.slice(0, 4)} ${code.slice(4)}\n`);
    // A real paste, unlike fill, runs through the page's own handling. From "1234 5678" and a line
    // break only the eight digits may remain.
    await page.locator('[name="code"]').press("Control+v");
    await expect(page.locator('[name="code"]')).toHaveValue(code);
  }
});

test("registration by a call", async ({ page, service }) => {
  await openLogin(page, service, { nickname: "boris", phone: "8 (916) 123-45-67" });
  await page.click("text=Позвонить >> visible=true");
  await expect(page.locator("#dial")).toHaveAttribute("href", /^tel:\+\d{11}$/);
  // a file on this machine stands for the call
  writeFileSync(service.codeFor("+79161234567"), "");
  await expect(
    page.getByText("На другом устройстве этот аккаунт откроют только PIN или резервная почта"),
  ).toBeVisible();
  await skipReserve(page);
  await expectSignedIn(page);
});

test("an old code is not sent, and the way back leads to a new one", async ({ page, service }) => {
  await page.clock.install();
  await openLogin(page, service, { nickname: "vera_1", email: "vera@mail.example" });
  await requestCode(page);
  // The field is filled in, so that later the button can be disabled only because of the time.
  await page.fill("#code", service.codeFor("vera@mail.example"));
  await page.clock.fastForward(300_000);
  await expect(page.locator("#codeExpiry")).toHaveText("Код истёк. Вернитесь и запросите новый.");
  await expect(page.locator("#confirmCode")).toBeDisabled();
  await page.click("#back");
  // the button has gone with its form
  await expect(page.locator("#authHeading")).toBeFocused();
  await expect(page.locator("#request")).toBeEnabled();
});

test("a reload in the middle: the page knows how long to wait for the next code", async ({ page, service }) => {
  const fields = { nickname: "gleb_1", email: "gleb@mail.example" };
  // The ending follows the number: 1 секунду, 2 секунды, 5 секунд.
  const wait = /^Повторный код можно запросить через \d+ секунд[уы]?$/;
  await openLogin(page, service, fields);
  await requestCode(page);
  await page.reload();
  await fillForm(page, fields);
  await page.click("#request");
  await expect(page.locator("#error")).toHaveText(wait);

  await page.reload();
  await fillForm(page, fields);
  // After the first reload the wait was shown on a press. Now it appears by itself once the form
  // is filled in, and the button is closed.
  await expect(page.locator("#error")).toHaveText(wait);
  await expect(page.locator("#request")).toBeDisabled();
  // The wait belongs to the address, so another one gets its code at once.
  await page.fill("#email", "other@mail.example");
  await requestCode(page);
});

test("the reply to the right code is lost: the same code once more opens the same account", async ({
  page,
  service,
}) => {
  await openLogin(page, service, { nickname: "dina_1", email: "dina@mail.example" });
  await requestCode(page);
  await page.route(
    "**/auth/verify",
    async (route) => {
      // Node can't resolve names that end with ".localhost"
      await route.fetch({ url: `http://127.0.0.1:${service.port}/auth/verify` });
      await route.abort("connectionreset");
    },
    { times: 1 },
  );
  const code = service.codeFor("dina@mail.example");
  await confirm(page, code);
  await expect(page.locator("#error")).toHaveText(
    "Нет подтверждения от сервера. Проверьте результат перед повторной отправкой.",
  );
  // The route worked once, so this attempt gets its reply. A code already used must not be refused
  // here.
  await confirm(page, code);
  await skipReserve(page);
  await expectSignedIn(page);
});

for (const [name, path, stop, start] of [
  ["a network", "/login", (_: TestService, context: BrowserContext) => context.setOffline(true), "setOffline"],
  ["the service", "/login.html?mode=login", (service: TestService) => service.stop(), "start"],
] as const) {
  test(`${path} that opened without ${name} works when it is back`, async ({ page, context, service }) => {
    await service.signIn(context, "Анна");
    await openApp(page, service);
    // The page must be kept on the device before the connection goes, or it couldn't open at all.
    await untilInstalled(page);
    await context.clearCookies();
    await stop(service, context);
    await page.goto(service.address + path);
    const form = page.locator("#start");
    await form.locator('[type="email"]').fill("anna@mail.example");
    for (const box of await form.getByRole("checkbox").all()) await box.check();
    const request = form.getByRole("button", { name: "Получить код" });
    // The form is complete, so it is the missing connection that keeps the button closed.
    await expect(request).toBeDisabled();
    await (start === "start" ? service.start() : context.setOffline(false));
    // The press waits until the button opens. The page isn't reloaded, so it has to notice the
    // return by itself.
    await request.click();
    await expect(page.locator("main")).toContainText("действует ещё");
  });
}
