/*
 * Exercises the feed on a phone with touch: reactions on a slow line, requests whose answers get
 * lost, recommendations, and the place in a long list. The fixtures give every test the same
 * start, two posts by Boris and two by Anna, with Anna's page already open. Her page reaches the
 * service through the faulty network, so a test can delay or break her requests while Boris and
 * direct changes to the database stay untouched. Reloads separate what was merely shown from what
 * has been kept.
 */
import type { Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { test as base, expect, openApp, untilInstalled } from "./service";

/**
 * The tests press with tap(), which throws in a context without hasTouch.
 */
const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/** Anna reads what Boris and she herself have written, over a line of her own. */
const test = base.extend<{ network: FaultyNetwork; anna: Page }>({
  // What follows use() is the cleanup. The fixture anna depends on this one, so her context is
  // closed before the network is.
  network: async ({ service }, use) => {
    const network = await openFaultyNetwork(service);
    await use(network);
    await network.close();
  },
  anna: async ({ browser, service, network }, use) => {
    // Two contexts have separate cookies, so both accounts can be signed in at once.
    const [context, other] = await Promise.all([browser.newContext(phone), browser.newContext(phone)]);
    await service.signIn(context, "Анна");
    await service.signIn(other, "Борис");
    // Posts by a request from the page, which carries the cookies of its account. The given id
    // returns in the element's id: "snow" is later found as #post-snow.
    const write = async (page: Page, id: string, body: string) => {
      const post = {
        kind: "post",
        client_id: id,
        body,
        audience: "all",
        topic: "Дом",
        allow_comments: true,
        media: null,
      };
      const place = { country: "", city: "", district: "", lat: null, lng: null };
      const isWritten = await page.evaluate(
        (text) => fetch("/api/posts", { method: "POST", body: text }).then(({ ok }) => ok),
        JSON.stringify({ ...post, ...place }),
      );
      expect(isWritten).toBe(true);
    };
    const boris = await other.newPage();
    // Boris goes to the service directly, so his requests don't appear in network.calls.
    await openApp(boris, service);
    for (const id of ["bread", "snow"]) await write(boris, id, `Борис: ${id}`);
    await other.close();
    const page = await context.newPage();
    await openApp(page, network);
    for (const id of ["skis", "boat"]) await write(page, id, `Анна: ${id}`);
    await untilInstalled(page);
    await use(page);
    await context.close();
  },
});

const show = (page: Page, route: string) => page.locator(`.feed .chat-filters [data-route="${route}"]`).click();
const act = (page: Page, id: string, action: string) => page.locator(`#post-${id} [data-post-action="${action}"]`);

test("on a slow line everything that one does is seen at once, and is still so after a reload", async ({
  anna,
  network,
}) => {
  await anna.locator('.bottom [data-route="vb"]').click();
  await show(anna, "feed");
  await expect(anna.locator("#post-snow")).toBeVisible();
  // Set after the feed has appeared, so that loading it isn't slowed down, but everything pressed
  // from here on is.
  network.delayMs = 1500;
  /** The press is answered long before the server could. */
  async function press(id: string, action: string, isDone: () => Promise<boolean>): Promise<void> {
    await act(anna, id, action).tap();
    const begun = Date.now();
    // Asks again without a pause and gives up after 60,000 ms. isDone has to answer false while
    // nothing is seen yet; an assertion that throws would end the loop at once.
    while (!(await isDone())) if (Date.now() - begun > 60_000) throw new Error(`${action} isn't seen`);
    expect(network.calls.filter((call) => call.startsWith("POST")).length).toBeGreaterThan(0);
  }
  // Returns a function, so that the attribute is read anew in each round.
  const isPressed = (id: string, action: string) => async () =>
    (await act(anna, id, action).getAttribute("aria-pressed")) === "true";
  await press("snow", "like", isPressed("snow", "like"));
  await press("snow", "save", isPressed("snow", "save"));
  await act(anna, "boat", "delete").tap();
  await anna.getByRole("button", { name: "Удалить публикацию" }).tap();
  await expect(anna.locator("#post-boat")).toHaveCount(0);
  await show(anna, "myposts");
  await press("skis", "pin", () => anna.locator(".pinned-post").isVisible());

  // A call is listed when it arrives, before its delay of 1.5 s. The reload can therefore come
  // while the service hasn't handled the pin yet, and the pin must survive that.
  await expect.poll(() => network.calls.filter((call) => call === "POST /api/post-pin").length).toBe(1);
  await anna.reload();
  await expect(anna.locator(".pinned-post")).toContainText("Анна: skis");
  await expect(anna.locator("#post-boat")).toHaveCount(0);
  await show(anna, "saved");
  await expect(act(anna, "snow", "like")).toHaveAttribute("aria-pressed", "true");
  await expect(anna.locator(".post")).toHaveCount(1);
});

test("a repost and a comment whose answers are lost happen once", async ({ anna, network }) => {
  await anna.locator('.bottom [data-route="vb"]').click();
  await show(anna, "feed");
  // The service adds the repost, but Anna learns only that the confirmation is missing. The fault
  // is used up by one request, so her second press gets through and has to be taken for the same
  // repost: one card, not two.
  network.next("POST /api/posts/repost", "broken answer");
  await act(anna, "snow", "repost").tap();
  await expect(anna.locator("#notice")).toContainText("Нет подтверждения");
  await anna.reload();
  await act(anna, "snow", "repost").tap();
  await expect(anna.locator("#notice")).toContainText("Репост добавлен в ленту");
  await show(anna, "myposts");
  await expect(anna.locator(".post", { hasText: "· репост" })).toHaveCount(1);

  await show(anna, "feed");
  network.next("POST /api/posts/comments", "broken answer");
  await act(anna, "snow", "comments").tap();
  await anna.getByLabel("Комментарий").fill("У нас тоже метёт");
  await anna.getByRole("button", { name: "Отправить" }).tap();
  await expect(anna.locator("#commentForm .form-error")).toContainText("Нет подтверждения");
  await anna.reload();
  await act(anna, "snow", "comments").tap();
  // The text of the unconfirmed comment outlives the reload, so it can be sent again without
  // typing.
  await expect(anna.getByLabel("Комментарий")).toHaveValue("У нас тоже метёт");
  await anna.getByRole("button", { name: "Отправить" }).tap();
  // A list as the expected value also fixes the number of entries, so a doubled comment would fail
  // here. Name and text stand in one string because the entry's text content has nothing between
  // them.
  await expect(anna.locator("#modal .entry")).toHaveText(["АннаУ нас тоже метёт"]);
  await expect(anna.getByLabel("Комментарий")).toHaveValue("");
});

test("the recommendations follow subscriptions and interests, and leave out whom one hides", async ({ anna }) => {
  await anna.locator('.bottom [data-route="vb"]').click();
  await act(anna, "snow", "follow").tap();
  // Following is about the author, not the post: pressed on "snow", it changes the button on
  // "bread", which Boris wrote too.
  await expect(act(anna, "bread", "follow")).toHaveText("Отписаться");
  await anna.getByRole("button", { name: "Подписки" }).tap();
  // These are the two posts by Boris; Anna's own don't count as subscriptions.
  await expect(anna.locator(".post")).toHaveCount(2);
  await anna.getByRole("button", { name: "Мои интересы" }).tap();
  await anna.getByText("Дом", { exact: true }).tap();
  await anna.locator("#feedSettings [type=submit]").tap();
  await anna.getByRole("button", { name: "Для вас" }).tap();
  await expect(anna.locator("#post-skis")).toBeVisible();
  // Muting works by author as well, so "bread" goes although the press was on "snow".
  await act(anna, "snow", "mute").tap();
  await expect(anna.locator("#post-bread")).toHaveCount(0);
  await anna.reload();
  // Waits for a post that must be there. In a feed that hasn't loaded, the absence of "bread"
  // would prove nothing.
  await expect(anna.locator("#post-skis")).toBeVisible();
  await expect(anna.locator("#post-bread")).toHaveCount(0);
  await anna.getByRole("button", { name: "Мои интересы" }).tap();
  await expect(anna.getByRole("checkbox", { name: "Дом" })).toBeChecked();
  // The reset also takes back the muting, so Boris's post returns.
  await anna.getByRole("button", { name: "Сбросить настройки ленты" }).tap();
  await expect(anna.locator("#post-bread")).toBeVisible();
});

test("whoever goes back to a long list finds the card that he was at", async ({ anna, service }) => {
  service.change(({ run }) => {
    // Times run from 1000 down to 941, far older than the posts of the fixture. "old-30" gets 970
    // and lies in the middle, and the text repeated nine times makes the cards tall.
    for (let n = 0; n < 60; n += 1)
      run(
        "insert into posts (id, author, kind, body, audience, created) select ?, id, 'post', ?, 'all', ? from accounts where name = 'Борис'",
        `old-${n}`,
        `Давняя запись ${n}. `.repeat(9),
        1000 - n,
      );
  });
  await anna.locator('.bottom [data-route="vb"]').click();
  await show(anna, "feed");
  await expect(anna.locator("#post-snow")).toBeVisible();
  const card = anna.locator("#post-old-30");
  await expect(async () => {
    // Scrolling to the last card makes the list add more. The short limit of 500 ms ends a vain
    // attempt quickly, so that the next one scrolls further.
    await anna.locator(".post").last().scrollIntoViewIfNeeded();
    await expect(card).toBeAttached({ timeout: 500 });
  }).toPass();
  // the cards above it learn only now how high they are, and may move it away once more
  await expect(async () => {
    await card.scrollIntoViewIfNeeded();
    // Gives the layout time to move. The limit of 1 ms then asks whether the card is in view now,
    // instead of waiting for it to come.
    await anna.waitForTimeout(300);
    await expect(card).toBeInViewport({ timeout: 1 });
  }).toPass();
  const top = (await card.boundingBox())?.y ?? 0;
  await anna.locator('.bottom [data-route="calls"]').click();
  // The list has to be gone from the page; otherwise going back would merely uncover it, with its
  // position untouched.
  await expect(anna.locator(".feed")).toHaveCount(0);
  await anna.getByRole("button", { name: "Назад" }).click();
  await expect(card).toBeInViewport();
  // Allows a shift of less than 100 pixels either way: from 300 to 380 passes, from 300 to 400
  // fails.
  expect(Math.abs(((await card.boundingBox())?.y ?? 0) - top)).toBeLessThan(100);
});
