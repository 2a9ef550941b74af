/*
 * Works on one conversation of 1200 messages, an hour apart, which makes about 50 days. The talk
 * fixture writes it straight into the service's data and translates message numbers into ids and
 * times; the anna fixture then opens it in the app. The first test looks for a day and for stars,
 * once online and once offline, and the second takes the conversation out as a text and one
 * message as a picture.
 */
import { readFile } from "node:fs/promises";
import type { Locator, Page } from "@playwright/test";
import { addConversations, addMessage } from "../bench/_conversations";
import { addFile } from "../service/media/files";
import { prepare } from "./preparation";
import { test as base, expect, openApp, untilInstalled } from "./service";

/** What people find in a long conversation, and what they take out of it. */

const count = 1200;
const hourMs = 3_600_000;

interface Talk {
  chat: string;
  owner: string;
  /** When the message of this number was written. */
  at: (number: number) => number;
  /**
   * Gives an empty string for a number beyond the conversation.
   */
  idOf: (number: number) => string;
}

const test = base.extend<{ talk: Talk; anna: Page }>({
  /** A message an hour, the last one just now. */
  talk: async ({ context, service }, use) => {
    const owner = await service.signIn(context, "Анна");
    // Counts back from the moment of the call: number 1200 is now, number 1100 is 100 hours ago.
    const at = (number: number) => Date.now() - (count - number) * hourMs;
    const talk = service.change((data) => {
      const [chat = ""] = addConversations(data, owner, 1, 1);
      // Moves the message that the conversation already has to the very beginning. It then takes
      // index 0 in the ids below, so that ids[3] is "Запись 3." and numbers need no shift.
      data.run("update messages set created = 1 where chat = ?", chat);
      data.atomic(() => {
        for (let number = 1; number <= count; number += 1)
          addMessage(data, chat, owner, at(number), `Запись ${number}.`);
      });
      const ids = data.all<{ id: string }>("select id from messages where chat = ? order by created", chat);
      return { chat, owner, at, idOf: (number: number) => ids[number]?.id ?? "" };
    });
    await use(talk);
  },
  /** Has opened it. */
  anna: async ({ page, service, talk }, use) => {
    await openApp(page, service);
    await untilInstalled(page);
    await page.locator(`[data-chat="${talk.chat}"]`).click();
    // The newest message is on the screen before a test begins, so each search starts from the end
    // of the conversation.
    await expect(record(page, count)).toBeVisible();
    await use(page);
  },
});

/**
 * The full stop belongs to the search: without it "Запись 3" would also find 30 and 300.
 */
const record = (page: Page, number: number): Locator => page.locator(".bubble", { hasText: `Запись ${number}.` });
const status = (page: Page): Locator => page.locator("#syncStatus");

/** Presses one entry after another in the menu of the conversation. */
async function choose(page: Page, ...actions: string[]): Promise<void> {
  await page.locator("#chatSettings").click();
  for (const action of actions) await page.locator(`[data-chat-action="${action}"]`).click();
}

/** Between its neighbours, which no search has found. */
async function expectInPlace(page: Page, number: number): Promise<void> {
  await expect(record(page, number)).toBeInViewport();
  // The next message shows that the history around the found one is loaded. For a day search it
  // may belong to the same day, which is why the empty search field is checked as well.
  await expect(record(page, number + 1)).toBeVisible();
  await expect(page.locator("#threadSearch")).toHaveValue("");
}

async function save(page: Page, button: string): Promise<{ name: string; bytes: Buffer }> {
  // The waiting must begin before the click, or a quick download could be over before anybody
  // listens.
  const [download] = await Promise.all([
    page.waitForEvent("download"),
    page.getByRole("button", { name: button }).click(),
  ]);
  return { name: download.suggestedFilename(), bytes: await readFile(await download.path()) };
}

test("a day and a star are found in a long conversation, with and without a network", async ({
  anna,
  context,
  service,
  talk,
}) => {
  service.change((data) => {
    // Both stars lie far above the newest messages, at 1197 and 300 hours before the last one.
    for (const number of [3, 900])
      data.run("insert into marks (message, account, favorite) values (?, ?, 1)", talk.idOf(number), talk.owner);
  });
  const day = new Date(talk.at(100));
  // as the browsers of these journeys count days, wherever they run
  const zone = { timeZone: "Europe/Moscow" };
  const text = day.toLocaleDateString("ru-RU", { day: "2-digit", month: "2-digit", year: "numeric", ...zone });

  const pages: string[] = [];
  // Notes the requests that ask for older messages page by page; those with a window are left out.
  anna.on("request", (request) => {
    const fields = new URL(request.url()).searchParams;
    if (fields.has("before") && !fields.has("window")) pages.push(request.url());
  });

  for (const line of ["with", "without"]) {
    await test.step(`${line} a network`, async () => {
      if (line === "without") {
        await prepare(anna);
        await context.setOffline(true);
        // Forgets what the first round and the preparation have asked for. The check at the end
        // thus counts only what the page tries without a network, and an attempt counts even if it
        // fails.
        pages.length = 0;
      }
      await anna.locator("#threadSearch").fill(text);
      // Online the whole day is promised; offline the app must admit that it has looked through
      // only a part.
      await expect(status(anna)).toContainText(
        `Поиск по дате ${text} · ${line === "with" ? "нужный день" : "проверена часть"}`,
      );
      // hours of a day, or one more or less where the clocks change
      expect(Math.abs((await anna.locator(".bubble").count()) - 24)).toBeLessThanOrEqual(1);
      await record(anna, 100).click();
      await expectInPlace(anna, 100);

      await anna.locator("#starFilter").click();
      // The list demands exactly these two in this order, the older one first.
      await expect(anna.locator(".bubble")).toHaveText([/Запись 3\./, /Запись 900\./]);
      await record(anna, 3).click();
      await expectInPlace(anna, 3);

      await choose(anna, "starred");
      await expect(anna.getByText("Найдено: 2 из 2")).toBeVisible();
      // Written with a small letter on purpose: the search must find "Запись 900." all the same.
      await anna.getByLabel("Поиск в избранных сообщениях").fill("запись 900");
      await anna.locator(".starred").getByRole("button").click();
      await expectInPlace(anna, 900);
    });
  }
  // a prepared history is read as a whole, not page by page
  expect(pages).toEqual([]);
});

test("a conversation goes out as a text, a message as a picture", async ({ anna, service, talk }) => {
  const photo = await readFile("service/samples/lake.jpg");
  service.change((data) => {
    const file = addFile(data, talk.owner, photo, { name: "озеро.jpg", mime: "image/jpeg" });
    data.run("update messages set media = ? where id = ?", file, talk.idOf(count));
    // One byte that is no picture, under the name and type of one: it must be listed like the
    // photo but can't be drawn.
    const unseen = addFile(data, talk.owner, Buffer.from("?"), { name: "чайка.heic", mime: "image/heic" });
    data.run("update messages set media = ? where id = ?", unseen, talk.idOf(count - 1));
    data.run("update messages set deleted = 1 where id = ?", talk.idOf(7));
  });

  await choose(anna, "more", "export");
  const { name, bytes } = await save(anna, "Сохранить текстовый файл");
  expect(name).toBe("QUILBA-Собеседник 0.txt");
  // The strict decoder throws on a byte that is not valid UTF-8 instead of replacing it.
  const lines = new TextDecoder("utf-8", { fatal: true }).decode(bytes).split("\r\n");
  // Keeps the number of each line that ends like a message and drops the rest, such as
  // attachments. Message 7 is deleted, so 1199 numbers must remain, in order and without doubles.
  const written = lines.flatMap((line) => /Анна: Запись (\d+)\.$/.exec(line)?.[1] ?? []).map(Number);
  const all = Array.from({ length: count }, (_, index) => index + 1);
  expect(written).toEqual(all.filter((number) => number !== 7));
  expect(lines).toContain("[Вложение: озеро.jpg · image/jpeg]");
  await anna.keyboard.press("Escape");

  await choose(anna, "media");
  const photos = anna.locator(".gallery article");
  await expect(photos).toHaveText([/озеро\.jpg/, /чайка\.heic/]);
  // The second entry is brought into view before the images are counted, so that its missing image
  // is not just one that was off the screen.
  await photos.last().scrollIntoViewIfNeeded();
  // this browser can't show the other one
  await expect(photos.locator("img")).toHaveCount(1);
  await photos.first().getByRole("button").click();
  // the conversation learns of the photo with its next poll
  await expect(record(anna, count).locator("img")).toBeVisible();
  await record(anna, count).locator("[data-message-menu]").click();
  await anna.locator('[data-msg="screenshot"]').click();
  const picture = await save(anna, "Скачать PNG");
  expect(picture.name).toBe(`quilba-message-${talk.idOf(count)}.png`);
  // The page decodes the file, which proves that it is a real picture. Bytes travel there as
  // base64 because arguments must be serializable. The width is compared exactly, the height only
  // with a lower bound.
  const size = await anna.evaluate(async (base64) => {
    const { width, height } = await createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob());
    return [width, height > 400];
  }, picture.bytes.toString("base64"));
  expect(size).toEqual([760, true]);
});
