/*
 * Signs one account in on two devices with separate storage and checks where an unsent text
 * remains after it was sent, changed or deleted on one of them. A draft lives in three places: on
 * the phone, at the desk and as a copy at the service, which the tests read straight from the
 * database. The usual path is to type on one device, wait for the copy, cut the other device off
 * or send there, and then look at every place again. The waits for the copy matter, since they fix
 * which device knew what at the moment it was cut off.
 */
import type { Browser, BrowserContextOptions, Page } from "@playwright/test";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";
import { post } from "./two-people";

/** Anna writes to Boris on her phone and at her desk. What was sent is nobody's draft any more. */

const phoneScreen = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/**
 * One signed-in browser. The locators look up their element anew at each use, so they stay valid
 * after a reload.
 */
interface Device {
  page: Page;
  field: ReturnType<Page["locator"]>;
  row: ReturnType<Page["locator"]>;
  open(): Promise<void>;
  leave(): Promise<void>;
  /** The conversation is open again after that. */
  reload(): Promise<void>;
  /**
   * Without a text it sends what already stands in the field, which is how a draft from the other
   * device is sent unchanged.
   */
  send(text?: string): Promise<void>;
  setOffline(isOffline: boolean): Promise<void>;
}

/**
 * The conversation of the running test. openDevices must set it before it calls openDevice, which
 * builds the row's selector from it at once.
 */
let target = "";

async function openDevice(browser: Browser, service: TestService, options?: BrowserContextOptions): Promise<Device> {
  const context = await browser.newContext(options);
  await service.signIn(context, "Анна");
  const page = await context.newPage();
  await openApp(page, service);
  await untilInstalled(page);
  const field = page.locator("#messageInput");
  const row = page.locator(`[data-chat="${target}"]`);
  const open = async () => {
    // isVisible answers at once instead of waiting, so a conversation that already stands open
    // isn't clicked again. The waiting is left to the next line.
    if (!(await field.isVisible())) await row.click();
    await expect(field).toBeVisible();
  };
  return {
    page,
    field,
    row,
    open,
    async leave() {
      await page.evaluate(() => window.quilbaBack?.());
      // The field must be gone from the page, not just hidden. If there was no quilbaBack to call,
      // the test stops here.
      await expect(field).toHaveCount(0);
    },
    async reload() {
      await page.reload();
      await expect(field).toBeVisible();
    },
    async send(text) {
      await open();
      if (text !== undefined) await field.fill(text);
      await page.locator("#sendForm [type=submit]").click();
      // An empty field means that the device has taken the text over, not that the service has it:
      // this passes without a network too. Whoever needs the arrival polls arrivedAt.
      await expect(field).toHaveValue("");
    },
    setOffline: (isOffline) => context.setOffline(isOffline),
  };
}

/** The phone and the desk; on both something was sent before. */
async function openDevices(browser: Browser, service: TestService): Promise<{ phone: Device; desk: Device }> {
  const boris = service.change(({ one }) => one<{ id: string }>("select id from accounts where name = 'Борис'"))?.id;
  const first = await browser.newContext();
  await service.signIn(first, "Анна");
  const page = await first.newPage();
  await openApp(page, service);
  target = (await post(page, "chats", { peer: boris })).id;
  await first.close();
  // The phone is opened completely before the desk, as the awaits in the list run one after the
  // other.
  const [phone, desk] = [await openDevice(browser, service, phoneScreen), await openDevice(browser, service)];
  await phone.send("Привет");
  await desk.send("Ты дома?");
  return { phone, desk };
}

/** The same, with a text that was begun on the phone and stands open at the desk. */
async function openWithDraft(browser: Browser, service: TestService, text: string) {
  const { phone, desk } = await openDevices(browser, service);
  // The desk has to be in its list, where the row shows the draft. Seeing the text there proves
  // that it came over before the conversation is opened.
  await desk.leave();
  await phone.field.fill(text);
  await expect(desk.row).toContainText(text, { timeout: 10_000 });
  await desk.open();
  await expect(desk.field).toHaveValue(text);
  return { phone, desk };
}

/**
 * Takes the first draft that isn't empty, whoever's it is. That is enough because Boris writes
 * nothing in these tests; no such row gives an empty text.
 */
const copyOf = (service: TestService) =>
  service.change(({ one }) => one<{ draft: string }>("select draft from members where draft <> ''"))?.draft ?? "";
const arrivedAt = (service: TestService) =>
  service
    .change(({ all }) => all<{ body: string }>("select body from messages order by created"))
    .map((one) => one.body);

// openDevices looks up Boris's id in the accounts, so he signs in before each test. His browser
// isn't needed after that.
test.beforeEach(async ({ browser, service }) => {
  const context = await browser.newContext();
  await service.signIn(context, "Борис");
  await context.close();
});

for (const [name, sent] of [
  ["as it was", undefined],
  ["with a change", "Куплю хлеб и сыр"],
] as const)
  test(`a text of the phone that was sent at the desk, ${name}, is gone from the phone`, async ({
    browser,
    service,
  }) => {
    const { phone, desk } = await openWithDraft(browser, service, "Куплю хлеб");
    await desk.send(sent);
    // the conversation stands open there
    await expect(phone.field).toHaveValue("", { timeout: 15_000 });
    await phone.reload();
    await expect(phone.field).toHaveValue("");

    // the next one lies in a pocket, while at the desk life goes on
    await phone.field.fill("Куплю хлеб");
    // The text must have reached the service before the phone leaves the app; otherwise the desk
    // would have nothing to send.
    await expect.poll(() => copyOf(service)).toBe("Куплю хлеб");
    await phone.page.goto("about:blank");
    await desk.leave();
    await desk.open();
    await desk.send(sent);
    // Puts two more drafts and messages between the phone and its text: "Выхожу" is stored and
    // "Выхожу!" sent, then the same with "Где ты?". The service's copy has long been another one
    // when the phone returns.
    for (const text of ["Выхожу", "Где ты?"]) {
      await desk.field.fill(text);
      await expect.poll(() => copyOf(service)).toBe(text);
      await desk.send(`${text}!`);
    }
    await expect.poll(() => arrivedAt(service).at(-1)).toBe("Где ты?!");
    await openApp(phone.page, service);
    await phone.open();
    await expect(phone.field).toHaveValue("");
    // The phone mustn't have handed its old text back to the service either.
    expect(copyOf(service)).toBe("");
  });

// With six restarts the desk still holds "Куплю" while the phone has gone on to "Куплю 6", so the
// two are many versions apart rather than one.
for (const restarts of [1, 6])
  test(`a text that the phone went on with after restarts (${restarts}) leaves the desk when it is sent`, async ({
    browser,
    service,
  }) => {
    const { phone, desk } = await openWithDraft(browser, service, "Куплю");
    // From here on the desk hears nothing and keeps the text it last showed.
    await desk.page.goto("about:blank");
    for (let start = 1; start <= restarts; start += 1) {
      await phone.reload();
      await phone.field.fill(`Куплю ${start}`);
      // Each version must arrive before the next reload, or several restarts would count as one
      // change for the service.
      await expect.poll(() => copyOf(service)).toBe(`Куплю ${start}`);
    }
    await phone.send();
    await expect.poll(() => copyOf(service)).toBe("");
    await openApp(desk.page, service);
    await desk.open();
    await expect(desk.field).toHaveValue("");
  });

test("what was changed on the phone since stays there", async ({ browser, service }) => {
  const { phone, desk } = await openDevices(browser, service);
  await desk.leave();
  await phone.field.fill("Куплю хлеб");
  await expect(desk.row).toContainText("Куплю хлеб", { timeout: 10_000 });
  // Cut off before the change, so the desk can only send the shorter text it knows.
  await phone.setOffline(true);
  await phone.field.fill("Куплю хлеб. Что ещё?");
  await desk.open();
  await desk.send();
  await expect.poll(() => arrivedAt(service).at(-1)).toBe("Куплю хлеб");
  await phone.setOffline(false);
  // Only when the message shows up has the phone learnt that its earlier text was sent. Checking
  // the field sooner would prove nothing.
  await expect(phone.page.locator("#messages")).toContainText("Куплю хлеб", { timeout: 20_000 });
  await expect(phone.field).toHaveValue("Куплю хлеб. Что ещё?");
  await phone.reload();
  await expect(phone.field).toHaveValue("Куплю хлеб. Что ещё?");
});

for (const isReloaded of [false, true])
  test(`a text that was changed and sent without a network leaves nothing behind${isReloaded ? ", after a reload either" : ""}`, async ({
    browser,
    service,
  }) => {
    const { phone, desk } = await openDevices(browser, service);
    await desk.leave();
    await phone.field.fill("Куплю хлеб");
    await expect.poll(() => copyOf(service)).toBe("Куплю хлеб");
    // The service is left with "Куплю хлеб", a text that is never sent. Sending "Куплю молоко"
    // later has to clear that copy as well.
    await phone.setOffline(true);
    await phone.field.fill("Куплю молоко");
    await expect(phone.page.locator("#notice")).toContainText("Черновик сохранён на устройстве");
    // A reload works offline because openDevice waited for untilInstalled. The draft, and further
    // down the message waiting to be sent, must come back from the device itself.
    if (isReloaded) await phone.reload();
    await expect(phone.field).toHaveValue("Куплю молоко");
    await phone.send();
    if (isReloaded) await phone.reload();
    await phone.setOffline(false);
    await expect.poll(() => arrivedAt(service).at(-1), { timeout: 30_000 }).toBe("Куплю молоко");
    await expect.poll(() => copyOf(service)).toBe("");
    await expect(desk.row).toContainText("Куплю молоко", { timeout: 10_000 });
    await expect(desk.row).not.toContainText("Черновик");
    for (const { open, field } of [phone, desk]) {
      await open();
      await expect(field).toHaveValue("");
    }
  });

test("a text that was deleted without a network is deleted everywhere", async ({ browser, service }) => {
  const { phone, desk } = await openDevices(browser, service);
  await desk.leave();
  // Both rounds use the same devices, so the second also shows that a deletion doesn't stand in
  // the way of the same text typed again.
  for (const isReloaded of [false, true]) {
    await phone.open();
    await phone.field.fill("Куплю хлеб");
    await expect.poll(() => copyOf(service)).toBe("Куплю хлеб");
    await phone.setOffline(true);
    await phone.field.fill("");
    // The test has no sign on the page to wait for here, so it gives the device a second to note
    // the deletion before the reload.
    await phone.page.waitForTimeout(1000);
    if (isReloaded) await phone.reload();
    await phone.setOffline(false);
    await phone.open();
    await expect.poll(() => copyOf(service), { timeout: 40_000 }).toBe("");
    await expect(phone.field).toHaveValue("");
  }
});
