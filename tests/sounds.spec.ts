/*
 * Listens to what the app really plays and compares its pitch with the melody expected. Every
 * context is prepared by listenTo before a test uses it; expectHeard then waits for a tone,
 * takeHeard gives what has sounded, and isLoud tells whether a page is sounding now. Melodies are
 * chosen through the dialog that openSounds opens, and differ so much in pitch that one can't pass
 * for another.
 */
import type { Page } from "@playwright/test";
import { sineFile } from "../src/sounds/sound-testing";
import { expectHeard, listenTo, takeHeard } from "./heard-sounds";
import { expect, openApp } from "./service";
import { test as base } from "./two-people";

/** The sounds from the speakers while Boris has his chat list open and Anna writes. */
const test = base.extend({
  context: async ({ context }, use) => {
    await listenTo(context);
    await use(context);
  },
});

/**
 * Pitches in hertz, on the same scale as the sine files of 1000 and 1500 used below.
 */
const classic = 587;
const gentle = 523;

async function write(anna: Page, boris: Page, text: string): Promise<void> {
  await anna.locator("#messageInput").fill(text);
  await anna.locator("#sendForm [type=submit]").click();
  // Once the text is in Boris's list the message has arrived, and its sound can be expected.
  await expect(boris.locator(".chat-row small")).toHaveText(text);
}

async function openSounds(page: Page) {
  await page.getByLabel("Меню приложения").click();
  await page.getByRole("button", { name: "Мелодии звонков и сообщений" }).click();
  const dialog = page.getByRole("dialog", { name: "Мелодии звонков и сообщений" });
  return {
    melody: dialog.getByLabel("Мелодия: Сообщения"),
    file: dialog.getByLabel("Свой файл: Сообщения"),
    listen: () => dialog.getByRole("button", { name: "Послушать: Сообщение" }).click(),
    close: () => dialog.getByRole("button", { name: "Закрыть" }).click(),
  };
}

test("a message is heard as its reader has chosen, but not in a call or in a muted chat", async ({ anna, boris }) => {
  // A browser holds back sound until the page has been touched, so Boris presses something
  // harmless first.
  await boris.getByRole("heading", { name: "Чаты" }).click();
  await write(anna, boris, "Первое");
  await expectHeard(boris, classic);

  const sounds = await openSounds(boris);
  await sounds.melody.selectOption("Мягкая");
  await sounds.close();
  await write(anna, boris, "Второе");
  await expectHeard(boris, gentle);

  await boris.evaluate(() => {
    window.quilbaCallInProgress = () => true;
  });
  await write(anna, boris, "Во время звонка");
  // The call ends before the chat is muted, so the second silence has the muting as its only
  // reason.
  await boris.evaluate(() => {
    window.quilbaCallInProgress = () => false;
  });
  await boris.locator(".chat-row").click({ button: "right" });
  await boris.getByRole("button", { name: "Без уведомлений" }).click();
  await write(anna, boris, "Без звука");
  // Silence can't be waited for, so a sound gets half a second to appear. The empty list then
  // covers both messages.
  await boris.waitForTimeout(500);
  expect(await takeHeard(boris)).toEqual([]);
});

test("each account of a device has its own sounds, and a switch in another window ends them", async ({
  page,
  context,
  service,
}) => {
  const enter = async (name: string) => {
    await service.signIn(context, name);
    await openApp(page, service);
    return openSounds(page);
  };
  const first = await enter("Вера");
  await first.melody.selectOption("Мягкая");
  const second = await enter("Глеб");
  // Thirty seconds are long enough for the melody to be still playing when the account is switched
  // below.
  const buffer = Buffer.from(await sineFile({ hz: 1000, seconds: 30 }).arrayBuffer());
  await second.file.setInputFiles({ name: "Гудок.wav", mimeType: "audio/wav", buffer });
  await expect(second.melody).toHaveValue("custom");

  // Дина has chosen nothing and gets the usual melody. Глеб comes last, because his long file must
  // be sounding afterwards.
  for (const [name, melody] of [
    ["Дина", classic],
    ["Вера", gentle],
    ["Глеб", 1000],
  ] as const) {
    const sounds = await enter(name);
    await sounds.listen();
    await expectHeard(page, melody);
  }

  expect(await page.evaluate(() => window.isLoud())).toBe(true);
  await service.signIn(context, "Дина");
  await openApp(await context.newPage(), service);
  // the old window may be closing at this moment
  await expect.poll(() => page.evaluate(() => window.isLoud()).catch(() => null)).toBe(false);
});

test("a melody that was replaced by another file sounds new in every window", async ({ page, context, service }) => {
  await service.signIn(context, "Вера");
  await openApp(page, service);
  const other = await context.newPage();
  await openApp(other, service);
  // Both dialogs are open before the file changes, so the other window must learn of it without
  // being opened anew.
  const [here, there] = [await openSounds(page), await openSounds(other)];
  for (const hz of [1000, 1500]) {
    const buffer = Buffer.from(await sineFile({ hz }).arrayBuffer());
    await here.file.setInputFiles({ name: `${hz}.wav`, mimeType: "audio/wav", buffer });
    await expect(page.getByRole("dialog")).toContainText(`${hz}.wav`);
    await there.listen();
    await expectHeard(other, hz);
    // The first tone has to end before the next round, or it could be heard in place of the new
    // one.
    await expect.poll(() => other.evaluate(() => window.isLoud())).toBe(false);
  }
});
