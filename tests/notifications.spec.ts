/*
 * Follows a push from the message that causes it to the notification and the conversation behind
 * it. In most tests connect subscribes the browser through the menu, a message is sent, and the
 * service passes its push to the receiver, whose count shows whether anything went out. readShown
 * and press then work inside the service worker, since notifications can't be reached through the
 * page. One test skips the service and hands a push to the worker directly, to control the moment
 * at which it is shown. The obstacles are played by replacing parts of the browser's push
 * interface before the menu is used.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { BrowserContext, Page } from "@playwright/test";
import { addConversations, addMessage } from "../bench/_conversations";
import { cookieName, hashOf, openSession } from "../service/session";
import { signIn } from "../service/testing";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, test } from "./push-browser";
import { type TestService, untilInstalled, wholeBrowser } from "./service";
import { post } from "./two-people";

test.use(wholeBrowser);

/** People get notifications of messages while the app is closed or in the background, and a press opens the message. */

async function choose(page: Page, name: string): Promise<void> {
  // The entries are reachable once the menu is open. The search is limited to the menu, so a
  // button of the same name elsewhere on the page isn't hit.
  await page.getByLabel("Меню приложения").click();
  await page.locator(".header-menu").getByRole("button", { name, exact: true }).click();
}

/**
 * Returns when the app reports the subscription. A message sent earlier could find no subscription
 * and cause no push.
 */
async function connect(page: Page): Promise<void> {
  await choose(page, "Уведомления");
  await expect(page.locator("#notice")).toHaveText("Push подключён. Проверьте тестовое уведомление на устройстве.", {
    timeout: 20_000,
  });
}

/**
 * Needs an open conversation. It waits for the text on the sender's own page, which says nothing
 * about the other side yet.
 */
async function send(page: Page, text: string): Promise<void> {
  await page.locator("#messageInput").fill(text);
  await page.getByLabel("Отправить сообщение").click();
  await expect(page.locator(".message-text", { hasText: text })).toBeVisible();
}

const chatName = (page: Page) => page.locator(".chat-title strong");

/**
 * Describes what a worker has and a page doesn't. The functions given to evaluate run in the
 * worker but are checked against the types of a page, hence the casts through unknown.
 */
interface Worker {
  registration: ServiceWorkerRegistration;
  clients: { openWindow(address: string): Promise<null> };
  PushEvent: new (type: string, options: { data: string }) => Event;
  NotificationEvent: new (type: string, options: { notification: Notification }) => Event;
}

/**
 * Picks a worker by the name of its script, because the context can run more than one. Without a
 * match it fails with that name instead of a vague error later.
 */
const workerOf = (context: BrowserContext, name: string) => {
  const worker = context.serviceWorkers().find((worker) => worker.url().endsWith(`/${name}.js`));
  if (!worker) throw new Error(`${name} doesn't run`);
  return worker;
};

/** The texts of the notifications that the device shows, without the test notification. */
const readShown = (context: BrowserContext, name = "demo-push-sw") =>
  workerOf(context, name).evaluate(async () => {
    // Test notifications carry no target in their data, and the filter relies on that. Every
    // notification must have data, or reading its target throws.
    const shown = await (self as unknown as Worker).registration.getNotifications();
    return shown.filter(({ data }) => data.target).map(({ body }) => body);
  });

/** Presses the newest notification. Returns the address of a new window, or null when an open window has taken it. */
const press = (context: BrowserContext, name = "demo-push-sw") =>
  workerOf(context, name).evaluate(async () => {
    // The event is made by the test and isn't a real press, and browsers refuse openWindow without
    // one. It is therefore replaced by a function that reports the address, and this has to happen
    // before the event is sent.
    const { registration, clients, NotificationEvent } = self as unknown as Worker;
    const notification = (await registration.getNotifications()).at(-1);
    if (!notification) throw new Error("nothing to press");
    return new Promise<string | null>((resolve) => {
      clients.openWindow = async (address) => {
        resolve(address);
        return null;
      };
      // The third argument is what resolve receives, so after 1.5 seconds without a new window the
      // result is null. If an address came earlier, this late call changes nothing, since a
      // promise settles once.
      setTimeout(resolve, 1500, null);
      dispatchEvent(new NotificationEvent("notificationclick", { notification }));
    });
  });

const idOf = (service: TestService, name: string) =>
  service.change(({ one }) => one<{ id: string }>("select id from accounts where name = ?", name)?.id ?? "");

test("a message to somebody whose app is closed shows once, and a press leads to its conversation", async ({
  boris,
  anna,
  context,
  service,
}) => {
  await connect(boris);
  // Leaving for a blank page closes the app, while the subscription and the worker remain in the
  // browser.
  await boris.goto("about:blank");
  await send(anna, "Привет");
  await expect.poll(() => readShown(context), { timeout: 15_000 }).toEqual(["Привет"]);
  // No window of the app is open, so the press has to ask for a new one. The result is a path,
  // which becomes a full address here.
  const address = service.address + (await press(context));
  await boris.goto(address);
  await expect(chatName(boris)).toHaveText("Анна");
  await expect(boris.locator(".message-text")).toHaveText("Привет");
  // nobody is notified of a message that is on the screen
  await send(anna, "Ты здесь?");
  await expect(boris.locator(".message-text").last()).toHaveText("Ты здесь?");
  // That something doesn't come can't be awaited, so the test lets a fixed time pass. The empty
  // list afterwards also shows that the pressed "Привет" is gone.
  await boris.waitForTimeout(7000);
  expect(await readShown(context)).toEqual([]);
  // without a network, the conversation opens from the device
  await boris.goto("about:blank");
  await context.setOffline(true);
  await boris.goto(address);
  await expect(chatName(boris)).toHaveText("Анна");
  await expect(boris.locator(".message-text").last()).toHaveText("Ты здесь?");
});

test("a message that was taken back leaves the screen of the device as soon as the app opens", async ({
  boris,
  anna,
  context,
  service,
}) => {
  await connect(boris);
  await boris.goto("about:blank");
  await send(anna, "Код от сейфа 4711");
  await expect.poll(() => readShown(context), { timeout: 15_000 }).toEqual(["Код от сейфа 4711"]);
  await openApp(boris, service);
  // Opening the app while the message still exists must leave its notification alone. Without this
  // check, the empty list at the end could come from the mere opening.
  await boris.waitForTimeout(2000);
  expect(await readShown(context)).toEqual(["Код от сейфа 4711"]);

  // The app is closed before the message is deleted, so it can't hear of that while running and
  // has to find out when it opens.
  await boris.goto("about:blank");
  const target = await anna.locator("#sendForm").getAttribute("data-target");
  const message = service.change(
    ({ one }) => one<{ id: string }>("select id from messages where body like 'Код%'")?.id,
  );
  // The deletion is sent straight from Anna's page with the ids of conversation and message,
  // without going through the menu of the message.
  await post(anna, "message-action", { scope: "chat", target, message, action: "delete" });
  await openApp(boris, service);
  await expect.poll(() => readShown(context)).toEqual([]);
});

test("an open window goes to the conversation: what was typed stays, what isn't finished comes first", async ({
  boris,
  anna,
  context,
  service,
}) => {
  // The push is built by hand below, so it needs the ids that the service would otherwise put in:
  // the account it is for and the conversation it leads to.
  const [owner, chat] = [idOf(service, "Борис"), await anna.locator("#sendForm").getAttribute("data-target")];
  // Gives Boris a second conversation, "Собеседник 0". He needs a place other than Anna's chat in
  // which to leave a draft.
  service.change((open) => addConversations(open, owner, 1, 3));
  /** Presses the notification of a new message, shown by the worker that also controls the pages. */
  async function pressNew(body: string): Promise<void> {
    // the app closes the notifications of a conversation in which everything is read
    await send(anna, body);
    const push = { type: "message", message_owner: owner, message_chat: chat, body };
    await workerOf(context, "sw").evaluate((data) => {
      const { registration, PushEvent } = self as unknown as Worker;
      // reading the notifications while the browser is showing one can make it lose that one
      return new Promise<void>((resolve) => {
        // Wraps showNotification for this one registration, so that the promise resolves once the
        // notification is really shown. The call goes to the prototype's method and not to the
        // registration's own, so wrappers of repeated calls don't pile up. The wrapper has to be
        // in place before the push event is sent.
        registration.showNotification = async (...notification) => {
          await ServiceWorkerRegistration.prototype.showNotification.apply(registration, notification);
          resolve();
        };
        dispatchEvent(new PushEvent("push", { data }));
      });
    }, JSON.stringify(push));
    expect(await readShown(context, "sw")).toEqual([body]);
    // no new window opens
    expect(await press(context, "sw")).toBeNull();
  }
  await boris.goto(`${service.address}/`);
  // waits for the worker, which can't show anything while it is being installed
  await untilInstalled(boris);
  await boris.locator(".chat-row", { hasText: "Собеседник 0" }).click();
  await boris.locator("#messageInput").fill("Черновик");
  // simulates a call whose screen is put aside
  await boris.evaluate(() => Object.assign(window, { quilbaCallInProgress: () => true }));
  // With a call marked as running, the press must still lead to Anna; a call put aside doesn't
  // count as something unfinished.
  await pressNew("Привет");
  await expect(chatName(boris)).toHaveText("Анна");

  // Returns to the conversation that the notification took Boris away from and checks that his
  // draft survived the change.
  await boris.locator(".chat-row", { hasText: "Собеседник 0" }).click();
  await expect(boris.locator("#messageInput")).toHaveValue("Черновик");
  // Opens a dialog, and that does count as unfinished. The next press therefore leaves the page
  // where it is and puts an offer on it, which outlives the closing of the dialog.
  await choose(boris, "Проверить соединение");
  await pressNew("Ты здесь?");
  const offer = boris.locator("[data-message-notification-pending]");
  await expect(offer).toContainText("Сообщение из уведомления");
  await boris.getByRole("dialog").getByRole("button", { name: "Закрыть" }).click();
  await expect(chatName(boris)).toHaveText("Собеседник 0");
  // the menu below the bar can be scrolled to its end
  await boris.setViewportSize({ width: 1280, height: 480 });
  await boris.getByLabel("Меню приложения").click();
  const menu = await boris.locator(".header-menu").boundingBox();
  // The lower edge of the menu must lie within the window's 480 pixels. If the menu had no box,
  // the values would be 0 + 999, so the check fails instead of passing by accident.
  expect((menu?.y ?? 0) + (menu?.height ?? 999)).toBeLessThanOrEqual(480);
  // The same button closes the menu again, so that it doesn't lie over the offer that is pressed
  // next.
  await boris.getByLabel("Меню приложения").click();
  await offer.getByRole("button", { name: "Открыть" }).click();
  await expect(chatName(boris)).toHaveText("Анна");
  await expect(offer).toBeHidden();
});

test("an account that was left, or signed out of, is told nothing more on this device", async ({
  boris,
  anna,
  context,
  service,
  receiver,
}) => {
  // Triples the time limit: two fixed waits of seven seconds and several slow deliveries come
  // together here.
  test.slow();
  // Both accounts get a session under the token that this browser already has, which is how one
  // browser knows two people. The service is given the token's hash, as openSession expects. The
  // account page can then offer the change to Вера.
  const token = (await context.cookies()).find(({ name }) => name === cookieName)?.value ?? "";
  service.change((open) => {
    for (const name of ["Вера", "Борис"]) openSession(open, hashOf(token), signIn(open, name).account);
  });
  await connect(boris);
  await send(anna, "Борису");
  await expect.poll(() => readShown(context), { timeout: 15_000 }).toEqual(["Борису"]);
  await boris.goto(`${service.address}/account`);
  await boris.getByRole("button", { name: "Переключиться: Вера" }).click();
  await expect(boris.locator("#profileButton")).toHaveText("Вера");
  // Takes the count after the change of account. If it is the same after Anna's next message, no
  // push left the service, which says more than a device that merely shows nothing.
  const told = receiver.received.length;
  await send(anna, "Борису ещё раз");
  // The notification from before the change is still there and belongs to Boris. Its address is
  // opened as Вера and must end in the list of chats, with no conversation open.
  await boris.goto(service.address + (await press(context)));
  await expect(boris.locator("#notice")).toHaveText("Уведомление относится к другому аккаунту.");
  await expect(boris.locator(".inbox")).toBeVisible();
  await expect(chatName(boris)).toHaveCount(0);
  await boris.waitForTimeout(7000);
  expect(receiver.received).toHaveLength(told);

  // The device is subscribed anew, now for Вера. The step shows that leaving one account doesn't
  // block pushes for the next.
  await connect(boris);
  await openApp(anna, service, "#people");
  await anna.locator(".person", { hasText: "Вера" }).getByRole("button", { name: "Написать" }).click();
  await send(anna, "Вере");
  await expect.poll(() => readShown(context), { timeout: 15_000 }).toEqual(["Вере"]);
  await boris.goto(`${service.address}/account`);
  await boris.getByRole("button", { name: "Выйти здесь" }).click();
  await boris.getByRole("dialog").getByRole("button", { name: "Выйти" }).click();
  await expect(boris).toHaveURL(/\/login$/);
  // Sent after the sign-out, to an account that this browser has just left. The fixed wait gives
  // an unwanted notification the time to appear.
  await send(anna, "Вере ещё раз");
  await boris.waitForTimeout(7000);
  // the notifications of the account were removed with it
  expect(await readShown(context)).toEqual([]);
});

test("a browser that has lost its session takes no more pushes of the account", async ({
  page,
  context,
  service,
  receiver,
}) => {
  const owner = await service.signIn(context, "Борис");
  const [chat = ""] = service.change((open) => addConversations(open, owner, 1, 3));
  await openApp(page, service);
  await connect(page);
  // Removes the cookies from the browser alone, without signing out. The service isn't told, so
  // its row for the subscription is still there when the next message comes.
  await context.clearCookies();
  await page.reload();
  await expect(page).toHaveURL(/\/login$/);
  // The button shows that the login page is really up, and not just its address, before the pushes
  // are counted.
  await expect(page.getByRole("button", { name: "Войти" })).toBeVisible();
  const told = receiver.received.length;
  service.change((open) => {
    // The message is written into the database on behalf of the other person, so no second browser
    // is needed. Anything pushed from here on can be due to this message alone.
    const peer = open.one<{ id: string }>("select id from accounts where name = 'Собеседник 0'")?.id ?? "";
    addMessage(open, chat, peer, Date.now(), "Борису");
  });
  // the service notices the ended subscription with its next push
  const known = () => service.change(({ all }) => all("select endpoint from push_subscriptions"));
  // Waits for the row to disappear first, because that marks the attempt to push as over.
  // Comparing the count earlier would prove nothing.
  await expect.poll(known, { timeout: 15_000 }).toEqual([]);
  expect(receiver.received).toHaveLength(told);
});

/**
 * Shared by two obstacles, as a refusal and a silence of the push service are the same to the
 * user.
 */
const unavailable = "Сервер уведомлений пока недоступен";

/** The obstacles in a browser, and the text that the user reads for each. */
const obstacles: [string, (page: Page) => Promise<unknown>, string | RegExp][] = [
  [
    "the push service refuses",
    (page) =>
      page.evaluate(() => {
        // With no existing subscription the app has to ask for a new one, and that request fails.
        // The getter sits on the prototype, so it applies to whichever registration object the app
        // holds.
        const subscribe = async () => Promise.reject(new DOMException("Registration failed", "AbortError"));
        const pushManager = { getSubscription: async () => null, subscribe };
        Object.defineProperty(ServiceWorkerRegistration.prototype, "pushManager", { get: () => pushManager });
      }),
    unavailable,
  ],
  [
    "the push service is silent",
    (page) =>
      page.evaluate(() => {
        // This promise stays open for good, so the text can appear only if the app itself stops
        // waiting. It has to do so within the 20 seconds that the test allows.
        const pushManager = { getSubscription: async () => null, subscribe: () => new Promise(() => {}) };
        Object.defineProperty(ServiceWorkerRegistration.prototype, "pushManager", { get: () => pushManager });
      }),
    unavailable,
  ],
  [
    "he closes the question",
    (page) =>
      page.evaluate(() => {
        // Closing the question leaves the permission undecided. Both the property and the answer
        // to the request say "default", so the app gets the same picture whichever it reads.
        Object.defineProperty(Notification, "permission", { get: () => "default" });
        Notification.requestPermission = async () => "default";
      }),
    /^Подписка не создана: браузер не подтвердил разрешение. Откройте настройки уведомлений для сайта \S*localhost:\d+ в браузере/,
  ],
  [
    "he has refused",
    (page) => page.evaluate(() => Object.defineProperty(Notification, "permission", { get: () => "denied" })),
    /^Уведомления не подключены. В браузере откройте настройки сайта \S*localhost:\d+ → Уведомления → Разрешить./,
  ],
  [
    "the browser knows no pushes",
    (page) => page.evaluate(() => Reflect.deleteProperty(window, "PushManager")),
    "Этот браузер не поддерживает Web Push.",
  ],
  ["the server is away", (page) => page.context().setOffline(true), "Для настройки уведомлений нужен интернет"],
];

test("whatever stands in the way, the menu says it and stays alive", async ({ boris }) => {
  for (const [name, prepare, words] of obstacles)
    await test.step(name, async () => {
      // A reload gives the page fresh objects and so undoes what the previous obstacle replaced.
      // It doesn't bring back a network, which is why the obstacle that goes offline stands last
      // in the list.
      await boris.reload();
      await expect(boris.locator("[data-icon=bell]")).toBeAttached();
      // Comes after the page has started, because a replacement made before the reload would be
      // lost, and before the menu entry is pressed, because that is where it has to take effect.
      await prepare(boris);
      await choose(boris, "Уведомления");
      await expect(boris.locator("#notice")).toHaveText(words, { timeout: 20_000 });
      // Opens the menu again to see that the result also stands there, where it can be read after
      // the notice, and that switching off remains possible.
      await boris.getByLabel("Меню приложения").click();
      await expect(boris.locator("[data-push-result]")).toHaveText(words);
      await expect(boris.getByRole("button", { name: "Отключить уведомления" })).toBeEnabled();
    });
});

test("on a slow line, too, a server with new keys reaches the browser again; switched off, it doesn't", async ({
  page,
  context,
  service,
  receiver,
}) => {
  const network = await openFaultyNetwork(service);
  await service.signIn(context, "Борис");
  await openApp(page, network);
  await untilInstalled(page);
  await connect(page);
  await service.kill();
  // The keys are deleted between kill and start, so that the service comes up with new ones. The
  // browser's subscription was made with the old ones and has to be replaced.
  rmSync(join(service.data, "push-keys.json"));
  await service.start();
  await page.reload();
  await page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached" });
  // on such a slow line, the device's copy would answer first
  network.delayMs = 1500;
  await connect(page);
  // One test notification for each of the two connections. A second subscription that still used
  // the old keys wouldn't bring the count to 2.
  expect(receiver.received).toHaveLength(2);
  await choose(page, "Отключить уведомления");
  await expect(page.locator("#notice")).toHaveText("Уведомления на этом устройстве отключены");
  // Both keys have had a subscription by now. The empty table shows that switching off leaves
  // neither of them behind.
  expect(service.change(({ all }) => all("select endpoint from push_subscriptions"))).toEqual([]);
  await network.close();
});
