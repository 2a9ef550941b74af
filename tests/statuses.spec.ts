/*
 * Plays one long journey on a phone-sized page through a network that the test can break. A status
 * is published while the line for it is closed, so it waits in a queue; meanwhile the same person
 * watches somebody else's statuses and answers one. The network then heals with further faults,
 * and the database is asked whether the status and the answer arrived once each. The last part
 * checks that a long press counts for the status on which it began.
 */
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, test, untilInstalled } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

test("an own status goes out while one watches and answers others, and nothing closes or arrives twice", async ({
  browser,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const context = await browser.newContext(phone);
  const anna = await service.signIn(context, "Анна");
  const page = await context.newPage();
  await openApp(page, network);
  await untilInstalled(page);
  await page.locator('.bottom [data-route="stories"]').tap();
  const entry = (name: string) => page.getByRole("button", { name });
  await expect(entry("Статусы: Марина")).toContainText("Новый статус · 2 из 2");

  // Only publishing is closed, so the new status has to wait while watching and answering still
  // work.
  network.closed = "POST /api/posts";
  await page.getByRole("button", { name: "Опубликовать" }).tap();
  await page.getByLabel("Текст Stories").fill("Стою у второго мыса");
  await page.getByRole("button", { name: "Опубликовать Stories" }).tap();
  await expect(page.locator("[data-story-publication-queue]")).toContainText("Отправка приостановлена");

  await entry("Статусы: Марина").tap();
  const viewer = page.locator(".viewer");
  await expect(viewer).toContainText("Ладога, шесть утра");
  await viewer.getByLabel("Ответить на статус").fill("И мы туда");
  await page.setInputFiles(".status-reply [type=file]", "service/samples/lights.jpg");
  await expect(viewer.locator(".reply-photo")).toBeVisible();
  network.heal();
  // These faults are set before the online event, so that the queue wakes up into them: first a
  // break, then an answer to the message that gets lost and tempts the page to send it again.
  await network.breakOff(3000);
  network.next("POST /api/thread", "lost answer");
  await page.evaluate(() => window.dispatchEvent(new Event("online")));
  const published = () =>
    service.change(({ all }) => all("select body from posts where author = ? and kind = 'story'", anna));
  await expect.poll(published, { timeout: 60_000 }).toEqual([{ body: "Стою у второго мыса" }]);
  // The queued status has gone out by now, and this must neither close the viewer nor move it on,
  // as the typed reply is still in it.
  await expect(viewer).toContainText("Ладога, шесть утра");
  await viewer.getByRole("button", { name: "Отправить ответ" }).tap();
  await expect(viewer.locator(".status-reply")).toContainText("Ответ в очереди отправки");
  const answers = () => service.change(({ all }) => all("select body from messages where sender = ?", anna));
  // One row is expected for the text and the photo together, with a first line that the page user
  // did not type.
  await expect.poll(answers, { timeout: 60_000 }).toEqual([{ body: "Ответ на статус\nИ мы туда" }]);

  // the film follows by itself, and what comes after it
  await expect(viewer).toContainText("Электричка 7:40");
  await expect(viewer).toContainText("Тимур Сафин", { timeout: 30_000 });
  await page.goBack();
  await expect(viewer).toHaveCount(0);
  await expect(entry("Мои статусы")).toContainText("Мой статус · 1");
  await expect(entry("Статусы: Марина")).toContainText("Просмотрено на этом устройстве · 2");
  // The poll above ends at the first match, so a second copy that came later would escape it. This
  // look, after the viewer has closed, would find it.
  expect(await answers()).toHaveLength(1);

  // a press that outlasts a status is still meant for it
  await entry("Статусы: Тимур").tap();
  const like = viewer.getByRole("button", { name: "Нравится" });
  // Pressing and releasing are separate steps, because a tap would be over long before the status
  // ends.
  await like.hover();
  await page.mouse.down();
  await page.waitForTimeout(5500);
  await page.mouse.up();
  await expect(viewer).toHaveCount(0);
  await entry("Статусы: Тимур").tap();
  await expect(like).toHaveAttribute("aria-pressed", "true");
  await context.close();
  await network.close();
});
