/*
 * Drives the app's frame from outside: how it starts, what it shows when a script or an answer is
 * missing, and how tabs, dialogs and history behave. The tests sign in through the service, open
 * the app and judge it by its title, its address and the phase written on the html element.
 * Failures are made by routes that abort, hold or replace a request, and recovery by lifting them.
 * A route or a fake clock has to be in place before the page opens, or the start would run past
 * it.
 */
import type { Page } from "@playwright/test";
import { addConversations } from "../bench/_conversations";
import { welcome } from "../service/samples/samples";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, test } from "./service";

/**
 * Reads the phase once, without retrying. Callers therefore first wait for something visible that
 * goes with it, or poll.
 */
const phase = (page: Page) => page.locator("html").getAttribute("data-quilba-startup");
const title = (page: Page) => page.locator("#main h1");
const tab = (page: Page, name: string) => page.locator(`.bottom [data-route="${name}"]`);
const back = (page: Page) => page.locator("#quilbaFloatingNav button");

test("signed out, the page goes to the login; signed in, it shows the chats", async ({ page, context, service }) => {
  await page.goto(`${service.address}/app`);
  await expect(page).toHaveURL(/\/login$/);
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await expect(title(page)).toHaveText("Чаты");
  await expect(page.locator("html")).toHaveAttribute("data-quilba-first-screen-ms", /^\d+$/);
});

test("a newcomer gets his form before what nobody waits for, and the copy of the whole app comes last", async ({
  page,
  context,
  service,
}) => {
  const account = await service.signIn(context, "Анна");
  // Without a profile the account counts as a newcomer, who gets the form instead of the chats.
  service.change(({ run }) => run("update accounts set profile = null where id = ?", account));
  const network = await openFaultyNetwork(service);
  try {
    network.delayMs = 100;
    await page.goto(`${network.address}/app`);
    await expect(page.locator("#profileForm")).toBeVisible();
    const order = ["GET /api/public-identity", "GET /early-sections.js", "GET /sw.js"];
    // The filter keeps the order of the calls and their repeats, so a second request for one of
    // the three would fail the test as well. Polling leaves time for the last of them, which comes
    // after the form is visible.
    await expect.poll(() => network.calls.filter((call) => order.includes(call))).toEqual(order);
  } finally {
    await network.close();
  }
});

for (const [missing, heading] of [
  ["me", "Не удалось подключиться"],
  ["inbox", "Не удалось загрузить"],
] as const) {
  test(`a service that doesn't answer for "${missing}" gives the retry screen, and its return continues by itself`, async ({
    page,
    context,
    service,
  }) => {
    await service.signIn(context, "Анна");
    await page.route(`**/api/${missing}`, (route) => route.abort());
    await page.goto(`${service.address}/app`);
    await expect(page.getByRole("heading", { name: heading })).toBeVisible();
    // The start itself has succeeded here: only data is missing, so the phase is not one of the
    // failed ones.
    expect(await phase(page)).toBe("ready");
    await page.unroute(`**/api/${missing}`);
    // Nothing is pressed after the route is lifted. The page has to ask again by itself, and the
    // longer timeout leaves room for its pause between attempts.
    await expect(title(page)).toHaveText("Чаты", { timeout: 20_000 });
  });
}

test("a worker that takes over while another account signs in lets it in", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  // Anna's visit has a page of its own, closed before Boris signs in. The two pages share one
  // context, so whatever her visit stores in the browser is still there for his.
  const before = await context.newPage();
  // otherwise its worker could be there first, and would know whom the device belongs to
  await before.addInitScript(() => {
    // A promise that never settles leaves the page waiting for its worker without an error.
    navigator.serviceWorker.register = () => new Promise(() => {});
  });
  await openApp(before, service);
  await before.close();
  await service.signIn(context, "Борис");
  // Boris's first question about himself is held until the worker controls the page, so the
  // takeover falls in the middle of his sign-in every time and not by chance.
  await page.route("**/api/me", async (route) => {
    await page.evaluate(async () => {
      const { serviceWorker } = navigator;
      // The listener comes before the registration, or the change of controller could pass
      // unnoticed and the wait would never end.
      const taken = new Promise((resolve) => serviceWorker.addEventListener("controllerchange", resolve));
      await serviceWorker.register("/sw.js");
      if (!serviceWorker.controller) await taken;
    });
    await route.continue();
  });
  // Waiting starts before the page opens, since the reply could otherwise be over before anyone
  // looked for it.
  const list = page.waitForResponse("**/api/inbox");
  await openApp(page, service);
  expect((await list).status()).toBe(200);
  await expect(title(page)).toHaveText("Чаты");
});

test("an account without a name opens no empty messenger, and the brand tries again", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  let asked = 0;
  await page.route("**/api/me", (route) => {
    asked += 1;
    // The reply is a success with nothing in it, which is a different case from a request that
    // fails.
    return route.fulfill({ json: {} });
  });
  await openApp(page, service);
  const failure = page.getByRole("alert");
  await expect(failure).toContainText("Не удалось загрузить данные");
  // Counted just before the press, because the start may have asked more than once. Only growth is
  // required, not an exact number.
  const before = asked;
  await page.locator("#brand").click();
  await expect.poll(() => asked).toBeGreaterThan(before);
  await expect(failure).toContainText("Не удалось подключиться");
  await expect(page.locator(".messenger")).toHaveCount(0);
});

for (const [file, expected] of [
  ["offline-client", "failed-offline"],
  ["live", "failed-interface"],
] as const) {
  test(`without ${file} the start says so and can be repeated`, async ({ page, context, service }) => {
    await service.signIn(context, "Анна");
    await page.route(`**/${file}.js`, (route) => route.abort());
    await page.goto(`${service.address}/app`);
    await expect(page.getByRole("alert")).toContainText("Не удалось загрузить QUILBA");
    // The phase tells which script was missing, while the text for the user is the same for both.
    expect(await phase(page)).toBe(expected);
    // The route must go before the press, or the repeated start would fail in the same way.
    await page.unroute(`**/${file}.js`);
    await page.getByRole("button", { name: "Повторить загрузку" }).click();
    await expect(title(page)).toHaveText("Чаты");
  });
}

test("a start whose first script doesn't come can be repeated", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await page.route("**/startup.js", (route) => route.abort());
  await page.goto(`${service.address}/app`);
  const again = page.getByRole("link", { name: "Повторить загрузку" });
  // The link is in the page from the beginning, hidden by an animation that reveals it later. It
  // has to work without any script, since the first one is what's missing.
  await expect(again).toBeHidden();
  // Ending the animation reveals the link at once, without waiting for its real time.
  await page.evaluate(() => document.querySelector(".start-again")?.getAnimations()[0]?.finish());
  await page.unroute("**/startup.js");
  await again.click();
  await expect(title(page)).toHaveText("Чаты");
  await expect(again).toBeHidden();
});

test("a start that hangs is told after 25 seconds and may still succeed", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  // The clock is replaced before the page opens, so that the timer for a slow start is already set
  // on it.
  await page.clock.install();
  let answer = () => {};
  // The script's request waits for this promise, so the test decides when the hang ends.
  const answered = new Promise<void>((done) => {
    answer = done;
  });
  await page.route("**/live.js", async (route) => {
    await answered;
    await route.continue();
  });
  // By default goto waits for the load event, which the held script could put off. With "commit"
  // it returns as soon as the document begins to arrive.
  await page.goto(`${service.address}/app`, { waitUntil: "commit" });
  // Time may jump only once the start has reached this phase, or the jump could come before the
  // timer was set.
  await expect.poll(() => phase(page)).toBe("interface");
  await page.clock.fastForward(25_000);
  // Slow is not failed: the alert is shown, but the script that comes late still completes the
  // start.
  expect(await phase(page)).toBe("slow-interface");
  await expect(page.getByRole("alert")).toContainText("Не удалось загрузить QUILBA");
  answer();
  await expect(title(page)).toHaveText("Чаты");
  expect(await phase(page)).toBe("ready");
});

test("tabs, Back, the browser's Back and a reload keep the right screen", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await tab(page, "more").click();
  await page.getByRole("button", { name: /Возможности/ }).click();
  await expect(title(page)).toHaveText("Возможности Квилба");
  await page.goBack();
  await expect(title(page)).toHaveText("Ваш QUILBA");
  // After the browser's Back, the app's own button goes on from the same place in the history, one
  // step further to the chats.
  await back(page).click();
  await expect(title(page)).toHaveText("Чаты");
  await tab(page, "more").click();
  await page.reload();
  await expect(title(page)).toHaveText("Ваш QUILBA");
  await expect(page).toHaveURL(/#more$/);
  // the address without a fragment opens what the account had open
  await page.goto(`${service.address}/app`);
  await expect(title(page)).toHaveText("Ваш QUILBA");
  await service.signIn(context, "Борис");
  // Going to an address that differs only in its fragment wouldn't load the document again. The
  // empty page in between makes it a real start.
  await page.goto("about:blank");
  await openApp(page, service);
  // The open screen is remembered for each account, so Boris doesn't land where Anna was.
  await expect(title(page)).toHaveText("Чаты");
});

for (const [whose, goBack] of [
  ["the app's", (page: Page) => page.evaluate(() => window.quilbaBack?.())],
  ["the browser's", (page: Page) => page.goBack()],
] as const) {
  test(`${whose} Back closes a dialog first`, async ({ page, context, service }) => {
    await service.signIn(context, "Анна");
    await openApp(page, service);
    await tab(page, "more").click();
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("button", { name: "Проверить соединение" }).click();
    await expect(page.getByRole("dialog")).toContainText("Соединение с сервером QUILBA работает.");
    await goBack(page);
    await expect(page.getByRole("dialog")).toHaveCount(0);
    // The first Back takes away the dialog alone and leaves the screen below it. Only the second
    // one changes the screen.
    await expect(page).toHaveURL(/#more$/);
    await expect(title(page)).toHaveText("Ваш QUILBA");
    await goBack(page);
    await expect(title(page)).toHaveText("Чаты");
  });
}

test("a changed profile is not lost by a slip: the cross, Escape and Back ask first", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await tab(page, "more").click();
  await page.getByLabel("Меню приложения").click();
  await page.locator("#profileButton").click();
  const form = page.locator("#profileForm");
  const question = page.getByRole("dialog", { name: "Закрыть без сохранения?" });
  const close = page.locator("#modal").getByRole("button", { name: "Закрыть" });
  await form.getByText("О себе и доставка").click();
  await form.getByLabel("О себе").fill("Пеку хлеб");
  // Each way out is tried on the same changed form, so a way that closed it without asking would
  // leave the next one nothing to work on.
  for (const leave of [() => close.click(), () => page.keyboard.press("Escape"), () => page.goBack()]) {
    await leave();
    await question.getByRole("button", { name: "Вернуться" }).click();
    // The question must be gone before the next attempt, which would otherwise act on the question
    // and not on the form.
    await expect(question).toHaveCount(0);
  }
  await expect(form.getByLabel("О себе")).toHaveValue("Пеку хлеб");
  await expect(page).toHaveURL(/#more$/);
  // With the text taken out again there is nothing to lose, and the cross closes the form without
  // a question.
  await form.getByLabel("О себе").fill("");
  await close.click();
  await expect(form).toBeHidden();
  await expect(title(page)).toHaveText("Ваш QUILBA");
});

test("Escape and the browser's Back first close what lies open: the menu, the search, a selection", async ({
  page,
  context,
  service,
}) => {
  const account = await service.signIn(context, "Анна");
  service.change((open) => addConversations(open, account, 2, 3));
  // This gives the history an entry before the app, which the last Back of the test must reach.
  await page.goto(`${service.address}/prices.html`);
  await openApp(page, service);
  const chosen = page.getByText("Выбрано: 1");
  const parts = [
    [page.locator(".header-menu"), () => page.getByLabel("Меню приложения").click()],
    [page.locator("#chatSearch"), () => page.locator("#demoInboxSearchToggle").click()],
    [
      chosen,
      async () => {
        // Leaving a selection keeps the conversation open, so the row is pressed only in the first
        // round. In the second the message field is already there.
        if (!(await page.locator("#messageInput").isVisible()))
          await page.locator(".inbox [data-chat]").first().click();
        await page.locator("[data-message-menu]").last().click();
        await page.getByRole("button", { name: "Выбрать" }).click();
      },
    ],
  ] as const;
  // Three parts and two ways to leave make six rounds. The next round opens the same part again,
  // which also shows that closing it left it usable.
  for (const [part, open] of parts)
    for (const leave of [() => page.keyboard.press("Escape"), () => page.goBack()]) {
      await open();
      await expect(part).toBeVisible();
      await leave();
      await expect(part).toBeHidden();
    }
  await page.locator("#demoInboxSearchToggle").click();
  // Here the search lies over an open conversation: Escape takes the search away and leaves the
  // message field.
  await page.keyboard.press("Escape");
  await expect(page.locator("#chatSearch")).toBeHidden();
  await expect(page.locator("#messageInput")).toBeVisible();
  await page.goBack();
  await expect(page.locator("#messageInput")).toHaveCount(0);
  // One Back left the conversation and one more leaves the app. Had the six rounds above left
  // entries of their own in the history, this step would still end inside it.
  await page.goBack();
  await expect(page).toHaveURL(/prices/);
});

test("the browser's Back closes a dialog on the very first screen, too, and then leads where one came from", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await page.goto(`${service.address}/prices.html`);
  // The app starts right at the market, so there is no earlier screen of its own for Back to use
  // up.
  await openApp(page, service, "#market");
  const openProfile = async () => {
    await page.getByLabel("Меню приложения").click();
    await page.locator("#profileButton").click();
  };
  const form = page.locator("#profileForm");
  await openProfile();
  await form.getByText("О себе и доставка").click();
  await form.getByLabel("О себе").fill("Пеку хлеб");
  await page.goBack();
  // This button belongs to the question, not to the form: it confirms that the changes may go.
  await page.getByRole("dialog", { name: "Закрыть без сохранения?" }).getByRole("button", { name: "Закрыть" }).click();
  await expect(form).toBeHidden();
  await openProfile();
  await expect(form).toBeVisible();
  // This time nothing was changed, so Back closes the form without asking.
  await page.goBack();
  await expect(form).toBeHidden();
  await expect(page).toHaveURL(/#market$/);
  // The profile was opened twice, and still a single Back leads out of the app. A dialog must not
  // leave a spare entry behind.
  await page.goBack();
  await expect(page).toHaveURL(/prices\.html$/);
});

test("the menu leads to the documents and to another account", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  for (const [entry, heading] of [
    ["Помощь и документы", "Реквизиты и поддержка"],
    ["Сменить аккаунт", "Вход в QUILBA"],
  ] as const) {
    // The app is opened anew in each round, because the link followed in the previous one has left
    // it.
    await openApp(page, service);
    await page.getByLabel("Меню приложения").click();
    await page.getByRole("link", { name: entry }).click();
    await expect(page.getByRole("heading", { level: 1 })).toHaveText(heading);
  }
});

test("a part that loads behind the chat list is there when it is needed", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#people");
  await page.locator(".person").getByRole("button", { name: "Написать" }).first().click();
  // The photo is pressed as soon as its button exists, perhaps before the code behind it has
  // loaded. The press must still bring the notice.
  const pressPhoto = async () => {
    await page.getByRole("button", { name: "Открыть фотографию собеседника" }).click();
    await expect(page.locator("#notice")).toHaveText("Фотография пока не загружена или недоступна.");
  };
  await pressPhoto();
  // the conversation comes back before everything else
  await page.reload();
  // The reload has removed the first notice, so the text found now comes from the second press.
  await pressPhoto();
});

test.describe("on a phone", () => {
  test.use({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });

  test("a swipe changes the tab, and the tap that ends it opens nothing", async ({ page, context, service }) => {
    await service.signIn(context, "Анна");
    await openApp(page, service);
    // Playwright's own touchscreen can only tap, so the swipe is sent through the protocol of
    // Chromium's developer tools.
    const touch = await context.newCDPSession(page);
    const swipe = async (from: number, to: number, y: number) => {
      // the finger's own clock: a busy machine may take longer over four touches than a swipe lasts
      const began = Date.now() / 1000;
      // The end of a touch carries no points, hence the empty list for null. A swipe from 300 to
      // 100 passes 300, 200 and 100 at 0, 0.05 and 0.1 seconds and is let go at 0.15.
      const send = (type: "touchStart" | "touchMove" | "touchEnd", x: number | null, after: number) =>
        touch.send("Input.dispatchTouchEvent", {
          type,
          touchPoints: x === null ? [] : [{ x, y }],
          timestamp: began + after,
        });
      await send("touchStart", from, 0);
      await send("touchMove", (from + to) / 2, 0.05);
      await send("touchMove", to, 0.1);
      await send("touchEnd", null, 0.15);
    };
    // what listens to swipes comes behind the list, and so does this entry
    await page.locator('.header-menu [data-icon="melody"]').waitFor({ state: "attached" });
    await swipe(300, 100, 400);
    await expect(title(page)).toHaveText("Статусы");
    // over the title: buttons keep their touches
    await swipe(100, 300, 90);
    await expect(title(page)).toHaveText("Чаты");
  });

  test("whoever enlarges the page has all of it; the keyboard takes the room of the bar, and the way back stays", async ({
    page,
    context,
    service,
  }) => {
    const anna = await service.signIn(context, "Анна");
    service.change((own) => welcome(own, anna));
    await openApp(page, service);
    await page.getByRole("button", { name: "Марина" }).click();
    const bar = page.locator(".bottom");
    const fingers = await context.newCDPSession(page);
    // The first gesture doubles the scale. The second would bring it to 2 × 0.4 = 0.8, which is no
    // longer above 1, so the page counts as not enlarged.
    for (const scaleFactor of [2, 0.4]) {
      await fingers.send("Input.synthesizePinchGesture", { x: 100, y: 30, scaleFactor });
      await page.waitForFunction((isLarge) => visualViewport && visualViewport.scale > 1 === isLarge, scaleFactor > 1);
      // The shell keeps the height of the whole window in both states. If it followed the visible
      // part, it would shrink to about half at double scale.
      expect((await page.locator(".shell").boundingBox())?.height).toBeCloseTo(844, 0);
    }
    await page.locator("#messageInput").focus();
    await expect(bar).toBeVisible();
    // The lower window stands for an open keyboard, which takes 344 of the 844 pixels. Focus
    // alone, checked just before, doesn't hide the bar.
    await page.setViewportSize({ width: 390, height: 500 });
    await expect(bar).toBeHidden();
    await page.setViewportSize({ width: 390, height: 844 });
    await expect(bar).toBeVisible();
    await page.setViewportSize({ width: 390, height: 500 });
    await page.getByRole("button", { name: "Назад к чатам" }).click();
    await expect(page.getByRole("heading", { name: "Чаты" })).toBeVisible();
    // The window is still 500 high, but the message field has gone with the conversation, so the
    // bar has its place again.
    await expect(bar).toBeVisible();
  });
});

test("the local review address leaves room for the bars of a phone", async ({ page, context, service }) => {
  await service.signIn(context, "Анна");
  const review = "http://localhost:8769";
  // A cookie belongs to its host, so the session has to be copied before the review address knows
  // Anna. The session is the one that scripts can't read.
  const [session] = (await context.cookies()).filter(({ httpOnly }) => httpOnly);
  await context.addCookies([{ name: session?.name ?? "", value: session?.value ?? "", url: review }]);
  // the port may be taken on this machine
  await context.route(`${review}/**`, async (route) => {
    // The page keeps the review address as its own, while the answers come from the service of
    // this test.
    const response = await route.fetch({
      url: route.request().url().replace(review, `http://127.0.0.1:${service.port}`),
    });
    await route.fulfill({ response });
  });
  for (const [address, room] of [
    [review, [28, 34]],
    [service.address, [0, 0]],
  ] as const) {
    for (const size of [
      { width: 390, height: 844 },
      { width: 1280, height: 800 },
    ]) {
      await page.setViewportSize(size);
      await openApp(page, { address });
      await page.waitForSelector("[data-quilba-settled]", { state: "attached" });
      // A part that isn't there yet counts as zeros and the poll goes on: without the bar the
      // lower gap would be the full 844, which matches neither pair.
      const boxOf = async (part: string) => (await page.locator(part).boundingBox()) ?? { y: 0, height: 0 };
      await expect
        .poll(async () => {
          const [head, bar] = [await boxOf(".top"), await boxOf(".bottom")];
          // The gap below the bar: in a window of 844 the bar must end at 810 to leave 34, and at
          // 844 to leave none.
          return [head.y, size.height - bar.y - bar.height];
        })
        .toEqual(room);
      // the line about the build has its place there, too
      await expect(page.locator("[data-demo-build]")).toHaveCount(address === review ? 1 : 0);
      // The room for the bars is taken from inside the window. If it were added to the height, the
      // whole page would scroll.
      expect(await page.evaluate(() => document.documentElement.scrollHeight)).toBe(size.height);
    }
  }
});
