/*
 * These tests check that a history keeps its place when the reader leaves it, reloads, gets new
 * messages or has a photo waiting, and that a group first opened on a broken line fills in later.
 * Long histories are written straight into the database by `writeHistory`. `scroll` moves the list
 * and waits for it to rest, and only then does `place` give a position worth keeping. Later
 * positions are polled against that one, because the page needs time to restore it.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** A conversation of many messages between two people, the newest a minute old. */
function writeHistory(site: TestService, owner: string, peer: string, count: number): string {
  const chat = randomUUID();
  // Messages lie a minute apart: with 3000 of them the first is 50 hours old and number 2999 one
  // minute.
  const start = Date.now() - count * 60_000;
  const [first, second] = [owner, peer].sort();
  site.change(({ atomic, run }) =>
    atomic(() => {
      const sql = "insert into chats (id, scope, first, second, created) values (?, 'chat', ?, ?, ?)";
      run(sql, chat, first, second, start);
      // Both have read up to now, which is later than the newest message, so the conversation
      // starts with nothing unread.
      for (const account of [owner, peer])
        run("insert into members (chat, account, read_at) values (?, ?, ?)", chat, account, Date.now());
      // Every third message is the owner's, the rest are the peer's. The filler is repeated 0 to 6
      // times, so the rows differ in height. The ids don't name the chat: two histories in one
      // service would share them.
      for (let place = 0; place < count; place += 1)
        run(
          "insert into messages (id, chat, sender, body, created) values (?, ?, ?, ?, ?)",
          `m${place}`,
          chat,
          place % 3 ? peer : owner,
          `Сообщение ${place} ${"и ещё слово ".repeat(place % 7)}`,
          start + place * 60_000,
        );
    }),
  );
  return chat;
}

/** The first message in view, and how far its top lies below the top of the history. */
const place = (page: Page) =>
  page.locator("#messages").evaluate((history) => {
    const top = history.getBoundingClientRect().top;
    // A row that ends within a pixel of the upper edge counts as out of view, so rounding can't
    // switch between two neighbours.
    const row = [...history.querySelectorAll("[data-message-id]")].find(
      (one) => one.getBoundingClientRect().bottom > top + 1,
    );
    // The offset is negative when the row is partly scrolled away. Whole pixels keep tiny layout
    // differences from failing a comparison.
    return {
      id: row?.getAttribute("data-message-id"),
      offset: Math.round((row?.getBoundingClientRect().top ?? 0) - top),
    };
  });

/** Turns the wheel over the history, until that stands still. */
async function scroll(page: Page, pixels: number): Promise<void> {
  const history = page.locator("#messages");
  // The wheel acts on whatever lies under the pointer.
  await history.hover();
  // The listener must be there before the wheel turns, or a quick scroll could end unheard. The
  // promise is wrapped in an object because `evaluateHandle` would otherwise wait for it here,
  // before anything has moved.
  const scrolling = await history.evaluateHandle((list) => {
    const from = list.scrollTop;
    const end = new Promise<void>((done) => {
      // An end at the starting position belongs to an earlier movement and is ignored. So the list
      // must have room to move by the given pixels, or the wait doesn't finish.
      list.addEventListener("scrollend", () => list.scrollTop !== from && done());
    });
    return { end };
  });
  await page.mouse.wheel(0, pixels);
  await scrolling.evaluate(({ end }) => end);
}

test("a place in the middle of 3000 messages is found again, with the newer ones below it", async ({
  page,
  context,
  browser,
  service,
}) => {
  const peer = await service.signIn(context, "Борис");
  // Anna signs in last, so the page that opens in this context is hers.
  const owner = await service.signIn(context, "Анна");
  const chat = writeHistory(service, owner, peer, 3000);
  await openApp(page, service);
  await page.locator(`[data-chat="${chat}"]`).click();
  await expect(page.locator(".bubble", { hasText: "Сообщение 2999" })).toBeInViewport({ ratio: 1 });
  const older = page.getByRole("button", { name: "Предыдущие сообщения" });
  for (let step = 0; step < 3; step += 1) {
    // The first id is noted before the click, and the step waits until it changes. Otherwise the
    // next click could come before the older messages are there.
    const before = await page.locator("#messages [data-message-id]").first().getAttribute("data-message-id");
    await older.click();
    await expect(page.locator("#messages [data-message-id]").first()).not.toHaveAttribute(
      "data-message-id",
      before ?? "",
    );
    // the same key goes on
    await expect(older).toBeFocused();
  }
  await scroll(page, -700);
  const left = await place(page);

  // another conversation of the day, then back
  await page.locator('.bottom [data-route="more"]').click();
  await page.locator('.bottom [data-route="chats"]').click();
  await page.locator(`[data-chat="${chat}"]`).click();
  await expect.poll(() => place(page)).toEqual(left);
  await page.reload();
  await expect.poll(() => place(page)).toEqual(left);

  // something new arrives meanwhile: it waits below
  const other = await browser.newContext();
  await service.signIn(other, "Борис");
  const theirs = await other.newPage();
  await openApp(theirs, service);
  await theirs.locator(`[data-chat="${chat}"]`).click();
  await theirs.getByLabel("Текст сообщения").fill("Ты ещё читаешь?");
  await theirs.getByLabel("Отправить сообщение").click();
  // The chat list proves that the message has reached this page. Only then does the single look at
  // the place below mean anything.
  await expect(page.locator(`[data-chat="${chat}"]`)).toContainText("Ты ещё читаешь?");
  expect(await place(page)).toEqual(left);

  // an answer from here is to be seen, and so is what it follows
  await page.getByLabel("Текст сообщения").fill("Дочитываю");
  await page.getByLabel("Отправить сообщение").click();
  await expect(page.locator(".bubble", { hasText: "Дочитываю" })).toBeInViewport();
  await older.click();
  await page.getByRole("button", { name: "К новым сообщениям" }).click();
  await expect(page.locator("#messages")).toContainText("Ты ещё читаешь?");
  await other.close();
});

test("the place stays where it is over many starts with a photo that isn't sent yet", async ({
  page,
  context,
  service,
}) => {
  const peer = await service.signIn(context, "Борис");
  const owner = await service.signIn(context, "Анна");
  const chat = writeHistory(service, owner, peer, 200);
  await openApp(page, service);
  await page.locator(`[data-chat="${chat}"]`).click();
  await expect(page.locator(".bubble", { hasText: "Сообщение 199" })).toBeInViewport({ ratio: 1 });
  // The photo is chosen but never sent, so each start has to bring it back beside the history.
  await page.locator("#chatUpload").setInputFiles("src/pages/quilba-icon-512.png");
  const photo = page.locator('[data-part="file"] img');
  await expect(photo).toBeVisible();
  await expect(page.locator("#attachmentPreview")).not.toHaveAttribute("aria-busy");
  await scroll(page, -1500);
  const left = await place(page);
  // the place is saved once the history has stood still
  await page.waitForTimeout(500);
  // `left` isn't measured again between the starts, so a shift of a few pixels at each would add
  // up and show.
  for (let start = 0; start < 4; start += 1) {
    await page.reload();
    await expect(photo).toBeVisible();
    await expect.poll(() => place(page)).toEqual(left);
    // what the page does by itself is saved as a place of its own a moment later
    await page.waitForTimeout(500);
    // Looks once more without polling: a page that reached the place and then slid away would pass
    // the poll above but not this.
    expect(await place(page)).toEqual(left);
  }
});

test("a group that is opened for the first time while the line is broken shows its messages once there is one", async ({
  context,
  page,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const anna = await service.signIn(context, "Анна");
  service.change(({ run }) => {
    const now = Date.now();
    run(
      "insert into chats (id, scope, title, owner, format, created) values ('hike', 'group', 'Поход', ?, 'Чат', ?)",
      anna,
      now,
    );
    run("insert into members (chat, account) values ('hike', ?)", anna);
    run(
      "insert into messages (id, chat, sender, body, created) values ('m', 'hike', ?, 'Едем в субботу', ?)",
      anna,
      now,
    );
  });
  // Only this call is closed, and before the page opens. The chat list can still load, so there is
  // a group to click.
  network.closed = "GET /api/thread";
  await openApp(page, network);
  await untilInstalled(page);
  await page.locator('[data-chat="hike"]').click();
  // Has to be seen before the line heals, or the group might load without ever having met the
  // broken line.
  await expect(page.locator("#syncStatus")).toContainText("Подключитесь для проверки прав");
  network.heal();
  // Nothing is clicked after the healing: the page has to ask again by itself.
  await expect(page.locator(".message-text")).toHaveText("Едем в субботу");
  await network.close();
});
