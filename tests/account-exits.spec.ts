/*
 * Takes a signed-in browser through the exits of an account and counts what is left on the device.
 * `openAccountPage` prepares the ground: chats in the store, a shown notification and the account
 * page open. The tests then press an exit and expect `tracesOf` to come down to 0, even when the
 * answer is lost or the page is closed. In the last test the server ends the session first, and
 * the data has to outlive that until somebody presses the exit.
 */
import type { Page } from "@playwright/test";
import { ask, confirmExit, readableOwner, savedAccount, tracesOf } from "./device-accounts";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled, wholeBrowser } from "./service";

test.use(wholeBrowser);

/** Whoever signs out leaves nothing on the device, not even a notification. */

/** Signs in, waits until the chats are stored on the device, and opens the account page. */
async function openAccountPage(page: Page, service: TestService, address = service.address): Promise<string> {
  const owner = await service.signIn(page.context(), "Зоя");
  await openApp(page, { address });
  await untilInstalled(page);
  await ask(page, "/api/inbox", owner);
  // Without this wait a later count of 0 would prove nothing, as the device might not have stored
  // anything yet.
  await expect.poll(() => tracesOf(page, owner)).toBeGreaterThan(2);
  await page.context().grantPermissions(["notifications"]);
  // The target carries the owner's id, which ties the notification to this account. `ready`
  // resolves once a worker is active.
  await page.evaluate(async (id) => {
    const target = `#chats?notification_owner=${id}&notification_chat=c1`;
    await (await navigator.serviceWorker.ready).showNotification("QUILBA", { body: "Код 4711", data: { target } });
  }, owner);
  await page.goto(`${address}/account`);
  await expect(savedAccount(page, "Зоя")).toBeVisible();
  return owner;
}

const sessionOver = (page: Page) => page.getByText("Сеанс на этом устройстве завершён. Войдите снова.");

/**
 * Deletes the rows straight in the database, so the browser learns of it only from a later
 * request.
 */
const endSession = (service: TestService, account: string) =>
  service.change(({ run }) => run("delete from sessions where account = ?", account));

for (const [name, button, call] of [
  ["here", "Выйти здесь", "POST /auth/session-revoke"],
  ["everywhere", "Выйти на всех устройствах", "POST /auth/logout"],
  ["from the list", "Выйти из этого аккаунта", "POST /auth/account-forget"],
] as const) {
  test(`an exit ${name} leaves nothing on the device, though its answer gets lost and the app stands open beside`, async ({
    page,
    context,
    service,
  }) => {
    const network = await openFaultyNetwork(service);
    const owner = await openAccountPage(page, service, network.address);
    const app = await context.newPage();
    await openApp(app, network);
    // Set after both pages have loaded, right before the press, so that it is the exit whose
    // answer gets lost.
    network.next(call, "lost answer");
    await page.getByRole("button", { name: button }).click();
    await confirmExit(page);
    await expect(page).toHaveURL(/\/login(\?switch=1)?$/);
    await expect(app).toHaveURL(/\/login$/);
    expect(await tracesOf(page, owner)).toBe(0);
    await network.close();
  });
}

test("an exit takes everything, though its page is closed right after the press", async ({
  page,
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const owner = await openAccountPage(page, service, network.address);
  await page.getByRole("button", { name: "Выйти здесь" }).click();
  // The delay starts with the exit's own call, which leaves time to close the page before the
  // answer comes.
  network.onCall = ({ url }) => {
    if (url === "/auth/session-revoke") network.delayMs = 500;
  };
  await confirmExit(page);
  await expect.poll(() => network.calls).toContain("POST /auth/session-revoke");
  await page.close();
  // A new page of the same context sees the same storage. It polls because the deletion may still
  // be running after the first page has gone.
  const login = await context.newPage();
  await login.goto(`${network.address}/login`);
  await expect.poll(() => tracesOf(login, owner)).toBe(0);
  await network.close();
});

test("a session that the server has ended closes the device and keeps what it has; an exit then takes that too", async ({
  page,
  context,
  service,
}) => {
  const owner = await openAccountPage(page, service);
  endSession(service, owner);
  const login = await context.newPage();
  await login.addInitScript(() => {
    // A page can't read the badge of the app's icon, so the replaced method leaves a mark on the
    // window instead.
    Navigator.prototype.clearAppBadge = async () => void Object.assign(window, { isIconClear: true });
  });
  // Waiting begins before the navigation, otherwise a quick answer could be missed.
  const listed = login.waitForResponse("**/auth/accounts");
  await login.goto(`${service.address}/login`);
  await (await listed).finished();
  const news = () =>
    login.evaluate(async () => {
      const shown = await (await navigator.serviceWorker.ready).getNotifications();
      return [shown.length, "isIconClear" in window];
    });
  await expect.poll(news).toEqual([0, true]);
  await expect.poll(() => readableOwner(context, service, { Зоя: owner })).toBeUndefined();
  // Closed isn't deleted: nobody can be read now, yet the traces are still there for the exit
  // below to remove.
  expect(await tracesOf(login, owner)).toBeGreaterThan(2);
  await expect(sessionOver(login)).toBeVisible();

  await page.getByRole("button", { name: "Выйти здесь" }).click();
  await expect(page.getByRole("dialog")).toContainText(/Неотправленные сообщения, .+ тоже будут удалены\./);
  await confirmExit(page);
  await expect(page).toHaveURL(/\/login$/);
  expect(await tracesOf(page, owner)).toBe(0);
  await expect(page.getByRole("button", { name: "Получить код" })).toBeEnabled();
  await expect(sessionOver(page)).toBeHidden();
});
