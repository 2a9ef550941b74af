/*
 * Follows a phone from missing permissions to its registration, and on through switching off, a
 * change of account, a lost connection and a press on a notification. `window.phone.notifications`
 * stands for the Android side: the tests read its `grant` to learn whether the phone holds a
 * registration, and write to `receipts` or `pressed` to imitate what comes from outside the page.
 * Whether the server knows the phone is read from the dialog about incoming calls.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { addConversations } from "../bench/_conversations";
import { expect, test as shellTest } from "./native-shell";
import { openApp, TestService, untilInstalled } from "./service";

/** Notifications of the Android app: switching them on with all permissions, and off again. */

const test = shellTest.extend({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
  service: async ({}, use) => {
    // Takes the place of the inherited service, because these tests need one that was started with
    // this setting.
    const service = await TestService.open(undefined, { NATIVE_PUSH: "1" });
    await use(service);
    await service.close();
  },
});

/** A phone on which the app was just installed. The permissions survive a reload. */
function newPhone(): void {
  const { notifications } = window.phone;
  // The function runs at each load of the page. The mark in `localStorage` limits the reset to the
  // first one, so a reload doesn't withdraw what was granted since.
  if (!localStorage.getItem("phone")) {
    notifications.isAllowed = false;
    // Note the last one: here true is the state that has to be repaired.
    const missing = { fullScreenAllowed: false, callChannelHighPriority: false, backgroundRestricted: true };
    Object.assign(notifications.display, missing);
  }
  localStorage.setItem("phone", "known");
}

async function press(page: Page, entry: string): Promise<void> {
  // The click toggles the menu, so it has to be closed before.
  await page.locator(".header-actions > summary").click();
  // Without `exact` the entry `Уведомления` would also match `Отключить уведомления`, as names are
  // otherwise compared by part and without regard to case.
  await page.locator(".header-menu").getByRole("button", { name: entry, exact: true }).click();
}

/** Checks in the dialog whether the server has registered this phone. */
async function expectRegistered(page: Page, isRegistered: boolean): Promise<void> {
  await press(page, "Входящие звонки · настройки экрана");
  const dialog = page.getByRole("dialog", { name: "Входящие звонки" });
  await expect(dialog).toContainText(
    isRegistered ? "Это устройство зарегистрировано для входящих." : "Это устройство ещё не зарегистрировано",
  );
  // The dialog has to be gone before the next press on the header's menu.
  await dialog.getByRole("button", { name: "Закрыть" }).click();
  await expect(dialog).toHaveCount(0);
}

const setupOf = (page: Page) => page.getByRole("dialog", { name: "Настройка входящих" });
/**
 * The menu can hold a second status line, for the result of a push; the locator has to leave it
 * out to stay unambiguous.
 */
const stateOf = (page: Page) => page.locator(".header-menu small[role=status]:not([data-push-result])");

test("a new phone is led to a registration; switched off it stays off until it is switched on again", async ({
  context,
  page,
  service,
}) => {
  await context.addInitScript(newPhone);
  await service.signIn(context, "Анна");
  await openApp(page, service);
  const setup = setupOf(page);
  // A click waits until the button of its step is there, so the loop also proves that the dialog
  // leads on from one step to the next in this order.
  for (const step of [
    "Разрешить уведомления",
    "Разрешить полный экран",
    "Настроить звук звонков",
    "Открыть настройки приложения",
  ])
    await setup.getByRole("button", { name: step }).click();
  await expect(setup.getByRole("heading")).toHaveText("Разрешения проверены");
  await setup.getByRole("button", { name: "Закрыть" }).click();
  await expectRegistered(page, true);

  await press(page, "Отключить уведомления");
  await expect(page.locator("#notice")).toHaveText("Подписка этого аккаунта на устройстве отключена");
  // Switching off has to clear the phone as well, not just the server.
  expect(await page.evaluate(() => window.phone.notifications.grant)).toBeNull();
  // All permissions are still given after the reload, and yet the page mustn't register by itself:
  // the person's choice counts for more.
  await page.reload();
  await expect(stateOf(page)).toHaveText(/^Вы отключили уведомления этого аккаунта/);
  await expectRegistered(page, false);

  await press(page, "Уведомления");
  // Two steps are enough this time, because the permissions were kept.
  await setup.getByRole("button", { name: "Включить уведомления" }).click();
  await setup.getByRole("button", { name: "Подключить входящие" }).click();
  await expect(setup.getByRole("heading")).toHaveText("Разрешения проверены");
  await setup.getByRole("button", { name: "Закрыть" }).click();
  await expectRegistered(page, true);
});

test("the delivery test tells what was sent from what has come", async ({ context, page, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await expect(stateOf(page)).toHaveText(/^Подключение устройства сохранено/);
  await press(page, "Проверить уведомление на телефоне");
  const dialog = page.getByRole("dialog", { name: "Проверка уведомления" });
  await dialog.getByRole("button", { name: "Отправить тестовое уведомление" }).click();
  await expect(dialog).toContainText("Получение на телефоне пока не подтверждено.");
  // The phone has no receipt yet, so asking again mustn't turn a sent notification into a received
  // one.
  await dialog.getByRole("button", { name: "Проверить получение" }).click();
  await expect(dialog).toContainText("Получение на телефоне пока не подтверждено.");

  // Parsing the whole file as one value works only while it holds a single line, so exactly one
  // test notification may have been sent by now.
  const { probe, owner } = JSON.parse(readFileSync(join(service.data, "phones.jsonl"), "utf8"));
  await page.evaluate(
    ([probeId = "", account = ""]) => {
      // The receipt has to name the same probe and account as the server's record. Its
      // `presentation` is what makes the dialog add the remark about the switched-off channel.
      const receipt = { probeId, owner: account, protocol: 1, receivedAt: Date.now(), presentation: "channel-blocked" };
      window.phone.notifications.receipts.push(receipt);
    },
    [probe, owner],
  );
  await dialog.getByRole("button", { name: "Проверить получение" }).click();
  await expect(dialog).toContainText("Тест получен этим устройством. Канал сообщений отключён в Android.");
});

test("who signs in during a registration doesn't get that of somebody else", async ({ context, page, service }) => {
  // Keeps the function that lets the first request go on; the length also tells that this request
  // has arrived.
  const held: (() => void)[] = [];
  const registered = new Set<string | undefined>();
  await context.route("**/api/native-push", async (route) => {
    // Only the first request is held. The entry is added at once, before any waiting, so a second
    // request already finds the list filled.
    if (held.length === 0) await new Promise<void>((go) => held.push(go));
    const request = route.request();
    // A registration without the header would add undefined, and so fail the comparison at the
    // end.
    if (request.method() === "POST") registered.add(request.headers()["x-quilba-account"]);
    await route.continue();
  });
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await expect.poll(() => held.length).toBe(1);
  // Signs in within the same context while the first person's request is still held, so that
  // request goes on in a changed session.
  const boris = await service.signIn(context, "Борис");
  held[0]?.();
  // the page notices the other account by itself, and reloads
  await expect(page.locator("#profileButton")).toHaveText("Борис");
  await expect(stateOf(page)).toHaveText(/^Подключение устройства сохранено/);
  expect(await page.evaluate(() => window.phone.notifications.grant?.owner)).toBe(boris);
  // No registration may carry the first account. Several by the second person would be fine, since
  // the set keeps one of each.
  expect([...registered]).toEqual([boris]);
});

test("without a connection nothing is promised, and the phone registers as soon as there is one", async ({
  context,
  page,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await expect(stateOf(page)).toHaveText(/^Подключение устройства сохранено/);
  await untilInstalled(page);
  await service.stop();
  await press(page, "Отключить уведомления");
  await expect(page.locator("#notice")).toHaveText("Для настройки уведомлений нужен интернет");
  await press(page, "Уведомления");
  await expect(setupOf(page)).toContainText("Не удалось проверить аккаунт. Восстанавливаем подключение");
  await setupOf(page).getByRole("button", { name: "Позже" }).click();
  // Takes the registration from the phone while the server is away. Once that is back, the page
  // has to fetch a new one without a press.
  await page.evaluate(() => {
    window.phone.notifications.grant = null;
  });
  await service.start();
  await expect
    .poll(() => page.evaluate(() => window.phone.notifications.grant !== null), { timeout: 30_000 })
    .toBe(true);
  await expectRegistered(page, true);
});

test("a notification pressed outside the app opens its conversation, and what was typed stays", async ({
  context,
  page,
  service,
}) => {
  const owner = await service.signIn(context, "Анна");
  // Writes straight to the database and returns the id under which the page addresses the
  // conversation.
  const add = () => service.change((open) => addConversations(open, owner, 1, 2)[0] ?? "");
  add();
  await openApp(page, service);
  const chat = page.locator(".chat-row");
  await chat.click();
  await page.locator("#messageInput").fill("Черновик");
  // a new person writes while the app is in the background, so the conversation isn't in its list yet
  await page.evaluate(() => Object.defineProperty(document, "hidden", { get: () => true, configurable: true }));
  const news = add();
  // The target is set before the event that announces it, and the app becomes visible last, as on
  // a return through a notification.
  await page.evaluate((target) => {
    window.phone.notifications.pressed = target;
    window.dispatchEvent(new Event("quilba-message-notification"));
    Reflect.deleteProperty(document, "hidden");
    document.dispatchEvent(new Event("visibilitychange"));
  }, `#chats?notification_owner=${owner}&notification_chat=${news}`);
  await expect(page.locator("#sendForm")).toHaveAttribute("data-target", news);
  // The draft belongs to the other conversation and mustn't show up here.
  await expect(page.locator("#messageInput")).toHaveValue("");
  // The press has to be used up, or it could open the conversation once more later.
  await expect.poll(() => page.evaluate(() => window.phone.notifications.pressed)).toBe("");
  // One step back has to be enough to reach the first conversation.
  await page.goBack();
  await expect(page.locator("#messageInput")).toHaveValue("Черновик");
});
