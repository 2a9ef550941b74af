/*
 * Checks that ends in time (of shared places, events and disappearing messages) come out alike on
 * devices whose clocks disagree. Anna's device gets the wrong clock while Boris and the test
 * process keep the right one, so he serves as the measure. meet() has to run first in each test:
 * it opens the conversation on his side and gives the target for later posts. The last test leaves
 * the clocks alone and breaks the network instead, to see that a sharing whose start got no answer
 * can still be ended.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "@playwright/test";
import { shiftClock } from "./device-clock";
import { expect } from "./service";
import { overBadLine, post, test } from "./two-people";

/** What has an end has the same one for everybody, whatever clock a device has. */

const minute = 60_000;
const hour = 60 * minute;
const kazan = { latitude: 55.79, longitude: 49.12, accuracy: 15 };

/** Anna writes first: then Boris has the conversation in his list, and opens it. Returns its id. */
async function meet(anna: Page, boris: Page): Promise<string> {
  const target = (await anna.locator("#sendForm").getAttribute("data-target")) ?? "";
  await post(anna, "thread", { scope: "chat", target, id: randomUUID(), body: "Привет", media: null });
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  return target;
}

// Makes two tests, with a shift of +3,600,000 and of -3,600,000 ms. Both are needed: a fast clock
// ends things too early, a slow one too late.
for (const [name, off] of [
  ["an hour ahead", hour],
  ["set back by an hour", -hour],
] as const)
  test(`a device whose clock is ${name} shares a place, sees others and answers an event`, async ({ anna, boris }) => {
    test.slow();
    const target = await meet(anna, boris);
    await shiftClock(anna, off);
    // The reload makes the page start under the shifted clock, as it would on a device that was
    // wrong all along.
    await anna.reload();
    for (const page of [anna, boris]) {
      await page.context().grantPermissions(["geolocation"]);
      await page.context().setGeolocation(kazan);
    }
    for (const page of [anna, boris]) {
      await page.locator("#attachFile").click();
      await page.getByRole("button", { name: "Местоположение" }).click();
      await page.getByRole("button", { name: "Делиться местоположением на время" }).click();
      await page.getByRole("button", { name: "Начать передачу геопозиции" }).click();
      await expect(page.locator(".mine .chat-live-location-card")).toContainText("Последняя полученная точка");
    }
    const theirs = ".bubble:not(.mine) .chat-live-location-card";
    for (const page of [anna, boris]) await expect(page.locator(theirs)).toContainText("Последняя полученная точка");
    await anna.getByRole("button", { name: "Остановить передачу" }).click();
    // Two places are shared and Anna stops hers, so on both pages exactly one card may be
    // finished. A count of 2 would mean that Boris's sharing was ended as well.
    for (const page of [anna, boris])
      await expect(page.locator(".chat-live-location-card", { hasText: "Передача завершена" })).toHaveCount(1);

    const place = { action: "create", scope: "chat", target, location: "", description: "" };
    const plan = async (title: string, startsIn: number, endsIn: number) => {
      // Taken in the test process, whose clock is right, and not in a page. Anna's shifted clock
      // therefore has no part in the times of the event.
      const now = Date.now();
      const times = { startsAt: now + startsIn, endsAt: now + endsIn };
      await post(boris, "chat-events", { ...place, id: randomUUID(), title, ...times });
      return anna.locator(".chat-event-card", { hasText: title });
    };
    // At a true 12:00 this event runs from 12:10 to 12:30. A clock an hour ahead shows 13:00, and
    // a page that trusted it would call the event over and offer no answer.
    const coming = await plan("Сбор у вокзала", 10 * minute, 30 * minute);
    await coming.getByRole("button", { name: "Пойду" }).first().click();
    await expect(coming.getByRole("button", { name: "Отозвать ответ" })).toBeVisible();
    // It ends 5 seconds from now. By a clock set back an hour that would be an hour and 5 seconds
    // away, far beyond the 15 seconds allowed here.
    await expect(await plan("Перекличка", 1000, 5000)).toContainText("Мероприятие завершено", { timeout: 15_000 });
  });

test("a message that has disappeared stays away when the clock is set back without a network", async ({
  anna,
  boris,
  service,
}) => {
  test.slow();
  const target = await meet(anna, boris);
  // Gives the chats a lifetime of 20 seconds, and does so before the message is written.
  service.change(({ run }) => run("update chats set ttl = 20000"));
  const write = (body: string) => post(boris, "thread", { scope: "chat", target, id: randomUUID(), body, media: null });
  await write("Код 4711");
  await expect(anna.locator("#messages")).toContainText("Код 4711");
  // the list was read before the conversation, and may learn of it a moment later
  await expect(anna.locator(".chat-row")).toContainText("Код 4711");
  await anna.context().setOffline(true);
  await anna.reload();
  await expect(anna.locator("#messages")).toContainText("Код 4711");
  // The message has to go while the device is offline, so the page must end it by itself; 40
  // seconds is twice its lifetime.
  await expect(anna.locator("#messages")).not.toContainText("Код 4711", { timeout: 40_000 });

  // By the new time the message's end lies almost an hour ahead again. A page that merely compared
  // the two would bring the text back.
  await shiftClock(anna, -hour);
  for (const step of ["in the open page", "after a new start"]) {
    if (step === "after a new start") await anna.reload();
    // The text is already gone, so a check made at once would prove little. The pause gives it
    // time to reappear.
    await anna.waitForTimeout(4000);
    await expect(anna.locator("#messages"), step).not.toContainText("Код 4711");
    await expect(anna.locator("#messages"), step).toBeAttached();
  }
  await anna.getByRole("button", { name: "Чаты" }).first().click();
  await expect(anna.locator(".chat-row")).toContainText("Срок сообщения истёк");
});

overBadLine("whoever closes the dialog of a beginning sharing isn't seen", async ({ anna, boris, network }) => {
  await anna.context().grantPermissions(["geolocation"]);
  await anna.context().setGeolocation(kazan);
  await meet(anna, boris);
  await anna.locator("#attachFile").click();
  await anna.getByRole("button", { name: "Местоположение" }).click();
  await anna.getByRole("button", { name: "Делиться местоположением на время" }).click();
  // Set just before the click, so that it hits this very request. Boris sees the card
  // nevertheless: the service got the request, and merely the answer was lost. Anna's page thus
  // has to end a sharing that it never heard was started.
  network.next("POST /api/chat-live-locations", "no answer");
  await anna.getByRole("button", { name: "Начать передачу геопозиции" }).click();
  const card = boris.locator(".chat-live-location-card");
  await expect(card).toContainText("Последняя полученная точка");
  await anna.locator("#modal").getByRole("button", { name: "Закрыть" }).last().click();
  await expect(card).toContainText("Передача завершена");
  await expect(anna.locator(".chat-live-location-card")).toContainText("Передача завершена");
});
