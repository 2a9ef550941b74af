import { setTimeout } from "node:timers/promises";
import type { Page } from "@playwright/test";
import { card, press } from "./recordings";
import { expect, openApp, type TestService } from "./service";
import { test as base } from "./two-people";

/**
 * Phones end pages whenever they need the memory, and people close them right after the press. Whoever has pressed has
 * sent, and whoever has typed keeps it, also where the processor is slow.
 */

const test = base.extend({
  anna: async ({ anna }, use) => {
    await expect(anna.locator("#messageInput")).toBeFocused();
    await use(anna);
  },
});
test.use({ device: {} });
test.setTimeout(240_000);

const times = Array.from({ length: 10 }, (_, index) => index + 1);
const field = (page: Page) => page.locator("#messageInput");
const texts = (page: Page) => page.locator(".message-text");

/** Lets the page run as on a cheap phone. The returned function kills it without a word. */
async function slowDown(page: Page): Promise<() => Promise<void>> {
  const session = await page.context().newCDPSession(page);
  await session.send("Emulation.setCPUThrottlingRate", { rate: 6 });
  return async () => {
    const gone = page.waitForEvent("crash");
    session.send("Page.crash").catch(() => undefined);
    await gone;
    await page.close();
  };
}

async function reopen(killed: Page, service: TestService): Promise<Page> {
  const page = await killed.context().newPage();
  await openApp(page, service);
  await page.locator(".chat-row").click();
  await expect(field(page)).toBeFocused();
  return page;
}

test("a message is sent or still there when its page is killed just after the press", async ({ anna, service }) => {
  let page = anna;
  const sent: string[] = [];
  for (const time of times) {
    // pasted as a whole, or typed so fast that the page falls behind
    const isTyped = time % 2 === 0;
    const text = isTyped ? `Письмо ${time}: буду к семи, захвачу хлеб и молоко.` : `Письмо ${time}.`;
    sent.push(text);
    const kill = await slowDown(page);
    if (isTyped) await page.keyboard.type(text, { delay: 15 });
    else await field(page).fill(text);
    await page.keyboard.press("Enter");
    await setTimeout(50);
    await kill();
    page = await reopen(page, service);
    const copies = async () => [await field(page).inputValue(), ...(await texts(page).allInnerTexts())];
    await expect.poll(async () => (await copies()).filter((copy) => copy === text), text).toHaveLength(1);
    // whatever was left in the field is sent now, once
    if ((await field(page).inputValue()) !== "") await field(page).press("Enter");
    await expect(field(page)).toHaveValue("");
    await expect(page.locator(".bubble", { hasText: text }).locator(".message-receipt")).toBeVisible();
  }
  await expect(texts(page)).toHaveText(sent);
});

test("letters outlive their page when they have stood there for a moment", async ({ anna, service }) => {
  let page = anna;
  for (const time of times) {
    const kill = await slowDown(page);
    await field(page).fill(`${time}. `);
    const typing = page.keyboard.type("Буду к семи, захвачу хлеб и молоко.", { delay: 40 }).catch(() => undefined);
    await setTimeout(300 + 50 * time);
    const typed = await field(page).inputValue();
    await setTimeout(100);
    await kill();
    await typing;
    page = await reopen(page, service);
    expect((await field(page).inputValue()).slice(0, typed.length)).toBe(typed);
  }
});

const files = {
  async voice(page: Page): Promise<void> {
    await page.getByRole("button", { name: "Записать голосовое сообщение" }).click();
    await expect(page.locator("#recordVoice")).toHaveAttribute("data-recording", "1");
    await setTimeout(1200);
    await press(page, "Готово");
  },
  async photo(page: Page): Promise<void> {
    await page.locator("#chatUpload").setInputFiles("tests/media/picture.avif");
    await expect(card(page)).toBeVisible();
    // nobody presses faster
    await setTimeout(500);
  },
};
for (const [kind, attach] of Object.entries(files))
  test(`a ${kind} is sent or still there, once, when its page is killed just after the press`, async ({
    anna,
    service,
  }) => {
    let page = anna;
    for (const [index, delay] of [50, 200, 500, 1000].entries()) {
      const kill = await slowDown(page);
      await attach(page);
      await press(page, "Отправить сообщение");
      await setTimeout(delay);
      await kill();
      page = await reopen(page, service);
      const sent = page.locator(".bubble .message-receipt");
      const kept = page.locator("#attachmentPreview > *");
      await expect(sent.or(kept)).toHaveCount(index + 1, { timeout: 30_000 });
      // what the device has kept may be offered a moment after the messages
      await setTimeout(1000);
      await expect(sent.or(kept)).toHaveCount(index + 1);
      if ((await sent.count()) > index) continue;
      const restore = page.getByRole("button", { name: "Восстановить незавершённое голосовое" });
      if (await restore.isVisible()) await restore.click();
      await press(page, "Отправить сообщение");
      await expect(sent).toHaveCount(index + 1);
      await expect(kept).toHaveCount(0);
    }
  });

test("a message is sent although its page was closed at the press", async ({ anna, boris, service }) => {
  // a text that is pressed in the first moment waits for the file that the device may have kept for it. When the page
  // goes then, the text stays a draft
  await setTimeout(1000);
  await slowDown(anna);
  await field(anna).fill("Уже бегу");
  await anna.keyboard.press("Enter");
  await anna.close();
  // what the page had just stored itself goes when the app is opened again
  await openApp(await anna.context().newPage(), service);
  await expect(boris.locator(".chat-row small")).toHaveText("Уже бегу", { timeout: 30_000 });
});
