import type { BrowserContext, Page } from "@playwright/test";
import { expect, test } from "./push-browser";

/** A message finds its reader, whose app is closed or lies in the background, and a press leads him to it. */

async function choose(page: Page, name: string): Promise<void> {
  await page.getByLabel("Меню приложения").click();
  await page.locator(".header-menu").getByRole("button", { name, exact: true }).click();
}

async function connect(page: Page): Promise<void> {
  await choose(page, "Уведомления");
  await expect(page.locator("#notice")).toHaveText("Push подключён. Проверьте тестовое уведомление на устройстве.");
}

async function send(page: Page, text: string): Promise<void> {
  await page.locator("#messageInput").fill(text);
  await page.getByLabel("Отправить сообщение").click();
  await expect(page.locator(".message-text", { hasText: text })).toBeVisible();
}

const chatName = (page: Page) => page.locator(".chat-title strong");

interface Worker {
  registration: ServiceWorkerRegistration;
  clients: { openWindow(address: string): Promise<null> };
  PushEvent: new (type: string, options: { data: string }) => Event;
  NotificationEvent: new (type: string, options: { notification: Notification }) => Event;
}

const workerOf = (context: BrowserContext, name: string) => {
  const worker = context.serviceWorkers().find((worker) => worker.url().endsWith(`/${name}.js`));
  if (!worker) throw new Error(`${name} doesn't run`);
  return worker;
};

/** The words of the notifications that stand on the device, without the trial one. */
const readShown = (context: BrowserContext, name = "demo-push-sw") =>
  workerOf(context, name).evaluate(async () => {
    const shown = await (self as unknown as Worker).registration.getNotifications();
    return shown.filter(({ data }) => data.target).map(({ body }) => body);
  });

/** The person presses the newest notification. Answers the address that opens, if no open window takes it. */
const press = (context: BrowserContext, name = "demo-push-sw") =>
  workerOf(context, name).evaluate(async () => {
    const { registration, clients, NotificationEvent } = self as unknown as Worker;
    const notification = (await registration.getNotifications()).at(-1);
    if (!notification) throw new Error("nothing to press");
    return new Promise<string | null>((resolve) => {
      clients.openWindow = async (address) => {
        resolve(address);
        return null;
      };
      setTimeout(resolve, 1500, null);
      dispatchEvent(new NotificationEvent("notificationclick", { notification }));
    });
  });

test("a message to somebody whose app is closed shows once, and a press leads to its conversation", async ({
  boris,
  anna,
  context,
  service,
}) => {
  await connect(boris);
  await boris.goto("about:blank");
  await send(anna, "Привет");
  await expect.poll(() => readShown(context), { timeout: 15_000 }).toEqual(["Привет"]);
  await boris.goto(service.address + (await press(context)));
  await expect(chatName(boris)).toHaveText("Анна");
  await expect(boris.locator(".message-text")).toHaveText("Привет");
  // whoever reads needs no telling
  await send(anna, "Ты здесь?");
  await expect(boris.locator(".message-text").last()).toHaveText("Ты здесь?");
  await boris.waitForTimeout(7000);
  expect(await readShown(context)).toEqual([]);
});
