/*
 * Publishes a film with a text and buttons through the dialog while the line, the page or the
 * browser fails on the way, and then asks the database what is there. `foundChannel`,
 * `openPublisher` and `write` lead to a filled form, in that order, and `submit` finds the button
 * that sends it or goes on with it. `posts` reads the stored rows past the interface. Every test
 * compares them with one expected post, so a lost publication shows up as well as a doubled one.
 */
import { readFileSync } from "node:fs";
import type { BrowserContext, Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { longer, watchPieces } from "./large-film";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Anna publishes a film in her channel. It stands there once, with its buttons, whatever breaks in the middle. */

const film = { name: "Баня.mp4", mimeType: "video/mp4", buffer: readFileSync("tests/media/film.mp4") };

/**
 * The body decides the method: with one it is a POST, and without one `undefined` is passed on and
 * it becomes a GET.
 */
const ask = (page: Page, path: string, body?: object) =>
  page.evaluate(
    async ([path, body]) => {
      const headers = { "content-type": "application/json", "x-quilba-connectivity-probe": "1" };
      const response = await fetch(`/api/${path}`, { method: body ? "POST" : "GET", headers, body });
      return response.json();
    },
    [path, body && JSON.stringify(body)] as const,
  );

async function foundChannel(page: Page): Promise<string> {
  const form = { title: "Ладога рядом", topic: "Озеро", format: "Канал", access: "open", description: "Про озеро" };
  return (await ask(page, "groups", { requestId: crypto.randomUUID(), ...form })).id;
}

/**
 * The left joins keep a message that has no file or no buttons, with null in those columns. A
 * half-finished publication is therefore seen as such and doesn't drop out of the result.
 */
const posts = (service: TestService, channel: string): object[] =>
  service.change(({ all }) =>
    all<object>(
      `select body, files.name as media_name, comments, question from messages
         left join files on files.id = media left join channel_posts on post = messages.id
       where chat = ? and deleted = 0 order by messages.created`,
      channel,
    ),
  );

async function openPublisher(page: Page, channel: string): Promise<void> {
  const head = page.locator(".chat-head", { hasText: "Ладога рядом" });
  // The channel may be open already, when the publisher is opened a second time on the same page.
  // Then there is no need to go through the list.
  if (!(await head.isVisible())) await page.locator(`[data-chat="${channel}"]`).click();
  await page.locator("#chatSettings").click();
  await page.getByRole("button", { name: "Новая публикация с кнопками" }).click();
  // Callers type or submit right after this, so it waits until the form accepts a press.
  await expect(page.locator("#channelPublicationForm [type=submit]")).toBeEnabled();
}

const openAnna = async (context: BrowserContext, service: TestService, network: FaultyNetwork): Promise<Page> => {
  await service.signIn(context, "Анна");
  const page = await context.newPage();
  await openApp(page, network);
  return page;
};

const form = (page: Page) => page.locator("#channelPublicationForm");
const submit = (page: Page) => form(page).locator("[type=submit]");
/**
 * The database holds the checked boxes as numbers, so an open button reads 1 and not true.
 */
const published = [{ body: "Топим в субботу", media_name: "Баня.mp4", comments: 1, question: 1 }];

async function write(page: Page): Promise<void> {
  await form(page).getByLabel("Текст публикации").fill("Топим в субботу");
  await form(page).getByLabel("Комментарии").check();
  await form(page).getByLabel("Задать вопрос").check();
  await form(page).locator("[type=file]").setInputFiles(film);
  // The film must be kept on the device before anything breaks, because it is not chosen again
  // after the browser is killed.
  await expect(form(page)).toContainText("Сохранено вложение: Баня.mp4");
}

test("although no step is answered at first, and the browser is killed", async ({ killable, service }) => {
  const network = await openFaultyNetwork(service);
  // Killing the browser ends this page, and the variable then takes the new one.
  let page = await openAnna(await killable.start(), service, network);
  const channel = await foundChannel(page);
  await openPublisher(page, channel);
  await write(page);

  // Each pass breaks one step and leaves the publication paused; the press in the next pass
  // carries it on to the step that is broken next.
  for (const call of ["POST /api/upload", "POST /api/thread", "GET /api/thread", "POST /api/channel-posts/options"]) {
    let isBroken = false;
    // Replaces the handler of the pass before, with an `isBroken` of its own, so one answer is
    // spoiled in each pass.
    network.onCall = ({ method, url }) => {
      // the conversation behind the dialog and the preparation for offline use read pages of their own
      if (isBroken || `${method} ${url?.split("?")[0]}` !== call || /[?&](window|since)=/.test(url ?? "")) return;
      isBroken = true;
      network.next(call, "broken answer");
    };
    await submit(page).click();
    await expect(form(page)).toContainText("Отправка приостановлена.");
    await expect(submit(page)).toHaveText("Продолжить публикацию");
    // The words above could still stand there from the pass before. This shows that the call in
    // question was really made and broken in this one.
    expect(isBroken).toBe(true);
    await expect(form(page).getByLabel("Текст публикации")).toBeDisabled();
    // The browser is killed after one step alone, when the message was sent and its answer lost.
    // Sending it again blindly would make a second post.
    if (call !== "POST /api/thread") continue;
    await killable.kill();
    // `write` is not called again: text, boxes and film have to come back from what the device has
    // kept.
    page = await openAnna(await killable.start(), service, network);
    await openPublisher(page, channel);
  }
  // The last handler has spent its fault, so this press meets a working line and can finish.
  await submit(page).click();
  await expect(form(page)).toBeHidden();
  const post = page.locator(".bubble", { hasText: "Топим в субботу" });
  await expect(post.getByRole("button", { name: "Комментировать" })).toBeVisible();
  expect(posts(service, channel)).toEqual(published);

  await openPublisher(page, channel);
  // The finished draft must be gone, or the next publication would begin with the old text.
  await expect(form(page).getByLabel("Текст публикации")).toHaveValue("");
  await network.close();
});

test("and a large film goes on where the page was ended", async ({ context, service }) => {
  const network = await openFaultyNetwork(service);
  const page = await openAnna(context, service, network);
  const channel = await foundChannel(page);
  await openPublisher(page, channel);
  await form(page).getByLabel("Текст публикации").fill("Топим в субботу");
  // The spread keeps name and type and replaces the content, so the film is long enough to go up
  // in several pieces.
  await form(page)
    .locator("[type=file]")
    .setInputFiles({ ...film, buffer: longer(film.buffer, 6_000_000) });
  await expect(form(page)).toContainText("Сохранено вложение: Баня.mp4");
  // Watching starts before the press, otherwise the piece at offset 0 could be missed.
  const offsets = watchPieces(network);
  await submit(page).click();
  await expect.poll(() => offsets.length).toBeGreaterThan(2);
  await page.reload();
  await openPublisher(page, channel);
  await submit(page).click();
  await expect(form(page)).toBeHidden({ timeout: 30_000 });
  // One piece at offset 0 over both attempts means that the second went on and didn't begin the
  // film again.
  expect(offsets.filter((offset) => offset === 0)).toHaveLength(1);
  // The number of rows still has to match, but the buttons are not compared, as this test checks
  // no boxes.
  expect(posts(service, channel)).toMatchObject([{ body: "Топим в субботу", media_name: "Баня.mp4" }]);
  await network.close();
});

test("on a line where every answer takes 1.5 s", async ({ context, service }) => {
  const network = await openFaultyNetwork(service);
  const page = await openAnna(context, service, network);
  const channel = await foundChannel(page);
  await page.locator(`[data-chat="${channel}"]`).click();
  // Comes before the delay is set, so that the preparation isn't slowed down as well.
  await untilInstalled(page);
  network.delayMs = 1500;
  await openPublisher(page, channel);
  await write(page);
  await submit(page).click();
  // The delays add up: upload, message and buttons one after another already take 4.5 s.
  await expect(form(page)).toBeHidden({ timeout: 30_000 });
  await expect(page.locator(".bubble", { hasText: "Топим в субботу" })).toBeVisible();
  expect(posts(service, channel)).toEqual(published);
  await network.close();
});
