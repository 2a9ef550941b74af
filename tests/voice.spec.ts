/*
 * Drives the chat page through a voice message's life: record, finish, attach, send, and play on
 * the other side. Most steps share one pattern: a recording is started and left running, something
 * ends it (a button, a reload, a killed browser, leaving the chat), and the attachment card or the
 * restore button shows what was kept. Playback length is the proof that sound has survived, so the
 * limits are compared with the recorded time. Tests about delivery need Boris signed in too, the
 * others get by with Anna alone.
 */
import type { Page } from "@playwright/test";
import { card, openChat, playToEnd, press } from "./recordings";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Anna records voice messages on her phone, and Boris listens to them at his desk. */

async function openBoris(page: Page, service: TestService): Promise<void> {
  await service.signIn(page.context(), "Борис");
  await openApp(page, service);
}

/**
 * Returns while the recording is still running, so the caller has to end it. The wait for
 * data-recording comes before the pause: the ms then count from a recording that has begun, not
 * from the click.
 */
const record = async (page: Page, ms: number) => {
  await page.getByRole("button", { name: "Записать голосовое сообщение" }).click();
  await expect(page.locator("#recordVoice")).toHaveAttribute("data-recording", "1");
  await page.waitForTimeout(ms);
};
const send = (page: Page) => press(page, "Отправить сообщение");

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

test("what was said is heard on the other side, also when there was no network and a reload", async ({
  browser,
  page: boris,
  service,
}) => {
  await openBoris(boris, service);
  // Anna gets a context of her own, because setOffline cuts off a whole context and Boris has to
  // stay online. The test made it, so the test closes it.
  const context = await browser.newContext(phone);
  const anna = await openChat(context, service);
  await untilInstalled(anna);
  await record(anna, 2500);
  await press(anna, "Готово");
  await expect(card(anna)).toContainText("Голосовое сообщение.webm");
  await send(anna);
  await expect(card(anna)).toHaveCount(0);
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  const first = await playToEnd(boris, ".bubble audio");
  // The recording ran for at least 2500 ms. More than 2 means that next to nothing was cut off,
  // and less than 5 that the sound wasn't doubled.
  expect(first).toBeGreaterThan(2);
  expect(first).toBeLessThan(5);

  await context.setOffline(true);
  await record(anna, 1500);
  await press(anna, "Остановить запись");
  await expect(card(anna)).toBeVisible();
  await expect(anna.locator("#notice")).toContainText("Запись готова. Нажмите стрелку для отправки.");
  await anna.reload();
  await expect(card(anna)).toContainText("Голосовое сообщение.webm");
  await expect(anna.locator('[data-part="voice"]')).toHaveCount(0);
  await send(anna);
  // Still offline, the sent message waits in the queue with one cancel button. The reload that
  // follows makes the queue prove that it outlives the page.
  await expect(anna.locator("[data-queue-cancel]")).toHaveCount(1);
  await anna.reload();
  await context.setOffline(false);
  await expect(boris.locator(".bubble audio")).toHaveCount(2, { timeout: 30_000 });
  expect(await playToEnd(boris, ".bubble:last-child audio")).toBeGreaterThan(1);

  // now Boris answers
  await record(boris, 1200);
  await press(boris, "Остановить запись");
  await expect(card(boris)).toBeVisible();
  await boris.keyboard.press("Enter");
  await expect(anna.locator(".bubble:not(.mine) audio")).toBeVisible({ timeout: 15_000 });
  await context.close();
});

test("a voice message outlives a killed browser", async ({ killable, page: boris, service }) => {
  await openBoris(boris, service);
  const anna = await openChat(await killable.start(), service);
  await record(anna, 7500);
  await killable.kill();

  const again = await openChat(await killable.start(), service);
  await press(again, "Восстановить незавершённое голосовое");
  await expect(card(again)).toContainText("Голосовое сообщение.webm");
  await expect(again.locator('[data-part="voice"]')).toHaveCount(0);
  // Of 7500 ms just over 4 seconds are demanded, since a killed browser may lose the end of what
  // it was recording.
  expect(await playToEnd(again, '[data-part="file"] audio')).toBeGreaterThan(4);
  await send(again);
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  expect(await playToEnd(boris, ".bubble audio")).toBeGreaterThan(4);
});

test("what was sent is not offered again, although its page was reloaded at the press", async ({
  context,
  service,
}) => {
  const anna = await openChat(context, service);
  await untilInstalled(anna);
  // a cheap phone has more to do after the press
  const session = await context.newCDPSession(anna);
  await session.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  // The counter is also the expected total: each round adds one message, so after the second
  // reload there must be exactly 2. A message lost or sent twice breaks the count.
  for (const count of [1, 2, 3]) {
    await record(anna, 1200);
    await press(anna, "Готово");
    await send(anna);
    await anna.reload();
    await expect(anna.locator(".bubble audio")).toHaveCount(count, { timeout: 30_000 });
    // what the device has kept is offered a moment after the messages
    await anna.waitForTimeout(1000);
    // An empty preview would satisfy this check at once, which is why the pause has to come before
    // it.
    await expect(anna.locator("#attachmentPreview > *")).toHaveCount(0);
  }
});

test("a recording ends with its conversation, and is offered there", async ({ context, service }) => {
  const anna = await openChat(context, service);
  await record(anna, 1200);
  await press(anna, "Разделы");
  await expect(anna.locator("#recordVoice")).toHaveCount(0);
  await anna.goBack();
  await press(anna, "Восстановить незавершённое голосовое");
  await expect(card(anna)).toBeVisible();
  // Clears the restored card, so that the empty preview further down can be credited to the cancel
  // button.
  await press(anna, "Убрать вложение");
  await record(anna, 1200);
  await press(anna, "Отменить: удалить текущую запись");
  await expect(anna.locator("#attachmentPreview > *")).toHaveCount(0);
  await record(anna, 500);
  // The event alone ends the recording, without a real call, and even half a second of sound is
  // kept as a card.
  await anna.evaluate(() => window.dispatchEvent(new Event("quilba-call-starting")));
  await expect(card(anna)).toBeVisible();
});

test("with the keyboard alone the focus comes back to what was pressed", async ({ context, service }) => {
  const anna = await openChat(context, service);
  for (const tool of ["#chatEmoji", "#attachFile", "#chatSettings"]) {
    await anna.locator(tool).press("Enter");
    await expect(anna.locator("dialog[open]").first()).toBeVisible();
    await anna.keyboard.press("Escape");
    // The selector is passed as the message, so a failure tells which of the three tools lost the
    // focus.
    await expect(anna.locator(tool), tool).toBeFocused();
  }
  await anna.locator("#recordVoice").press("Enter");
  await expect(anna.locator("#recordVoice")).toHaveAttribute("data-recording", "1");
  await expect(anna.locator("#recordVoice")).toBeFocused();
});
