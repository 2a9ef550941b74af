import type { Page } from "@playwright/test";
import { expect, openApp, test } from "./push-browser";
import type { TestService } from "./service";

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
}

interface Shown {
  body: string;
  target: string;
}

/** The notifications that stand on the device, without the trial one. */
const readShown = (page: Page): Promise<Shown[]> =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker.getRegistration("/demo-push/");
    const shown = (await registration?.getNotifications()) ?? [];
    return shown.map(({ body, data }) => ({ body, target: data.target })).filter(({ target }) => target);
  });

/** What the worker does when the person presses the notification: the app opens there. */
const pressed = (service: TestService, { target }: Shown) => `${service.address}/app${target}`;

test("a message to somebody whose app is closed shows once and leads to its conversation", async ({
  boris,
  anna,
  context,
  service,
  receiver,
}) => {
  await connect(boris);
  await boris.close();
  await send(anna, "Привет");
  await expect.poll(() => receiver.received.length, { timeout: 15_000 }).toBe(2);
  const page = await context.newPage();
  await page.goto(`${service.address}/healthz`);
  await expect.poll(() => readShown(page)).toHaveLength(1);
  const [shown] = await readShown(page);
  expect(shown?.body).toBe("Привет");
  await page.goto(pressed(service, shown as Shown));
  await expect(page.locator(".chat-title strong")).toHaveText("Анна");
  await expect(page.locator(".message-text")).toHaveText("Привет");
  await expect(page).toHaveURL(/#chats$/);
});
