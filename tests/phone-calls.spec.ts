/*
 * Drives calls between two pages, one of them inside a simulated Android shell, and checks the
 * screens as well as what the shell has recorded in `window.phone.calls`. The tests steer the
 * shell through the same object: they press its notification, make its service or its sound
 * routing fail, or let it report the end of a call. Leaving the app is imitated by an override of
 * `document.hidden`, which stays until openApp removes it.
 */
import type { LaunchOptions, Page } from "@playwright/test";
import { test as callers, expect, expectFree, expectTalk, press, screen, startCall, state } from "./callers";
import { takeHeard } from "./heard-sounds";
import { insideShell } from "./native-shell";

/** Boris uses the Android app. */
const test = callers.extend(insideShell).extend<object, { launchOptions: LaunchOptions }>({
  // the shell allows sounds before the first press on a page
  launchOptions: [
    ({ launchOptions }, use) => {
      // Appends to the arguments that were set elsewhere; a new list would drop them.
      const args = [...(launchOptions.args ?? []), "--autoplay-policy=no-user-gesture-required"];
      return use({ ...launchOptions, args });
    },
    { scope: "worker" },
  ],
});

const answer = "Ответить на входящий звонок";
/**
 * Sends the source text of `read` to the page and applies it there. A reader therefore can't use
 * variables of the test around it, and its result has to be serializable.
 */
const calls = <Result>(page: Page, read: (phone: Phone["calls"]) => Result) =>
  page.evaluate(`(${read})(window.phone.calls)`) as Promise<Result>;

/** Turns the screen off, or shows another app. */
async function leaveApp(page: Page): Promise<void> {
  await page.evaluate(() => {
    // The own property hides the getter of the prototype, and `configurable` lets openApp delete
    // it again. Changing it fires nothing, hence the event.
    Object.defineProperty(document, "hidden", { get: () => true, configurable: true });
    document.dispatchEvent(new Event("visibilitychange"));
  });
}

/** The call for which Android shows a notification. */
const ringingCall = (page: Page) =>
  page.evaluate(async (): Promise<{ id: string; mode: string }> => (await (await fetch("/api/calls")).json()).items[0]);

/**
 * Asks the server for the call right before the press, so one has to be ringing by then; with an
 * empty list `press` would get undefined.
 */
async function pressNotification(page: Page, action: "answer" | "reject"): Promise<void> {
  const call = await ringingCall(page);
  await page.evaluate(([action, call]) => window.phone.calls.press(action, call), [action, call] as const);
}

async function openApp(page: Page): Promise<void> {
  await page.evaluate(() => {
    Reflect.deleteProperty(document, "hidden");
    document.dispatchEvent(new Event("visibilitychange"));
  });
}

const isWaiting = (anna: Page) => expect(state(anna)).toHaveText("Вызов зарегистрирован · ожидаем ответа…");

test("the app opens with the answer on the phone's notification, and the sound and the camera go through the phone", async ({
  anna,
  boris,
}) => {
  // Kept now, because after the next line the page's address is the blank one.
  const address = boris.url();
  await boris.goto("about:blank");
  await startCall(anna);
  await isWaiting(anna);
  // The call is fetched through the caller's page, as a blank page can't resolve the relative
  // address. The press is in place before the app's scripts start.
  await boris.addInitScript((call) => window.phone.calls.press("answer", call), await ringingCall(anna));
  await boris.goto(address);
  await expectTalk({ anna, boris });
  expect(await calls(boris, ({ held, pressed, silenced }) => [held?.isVideo, pressed, silenced.length > 0])).toEqual([
    false,
    null,
    true,
  ]);
  await expect.poll(() => calls(boris, ({ bound }) => bound.length)).toBe(1);

  const speaker = screen(boris).locator("[data-speaker]");
  await expect(speaker).toHaveAccessibleName("Громкая связь");
  // The first press leads to the loudspeaker and the second one back. Name, pressed state and the
  // phone's own route have to agree each time.
  for (const [name, pressed, route] of [
    ["Громкая связь включена", "true", "speaker"],
    ["Громкая связь", "false", "private"],
  ] as const) {
    await speaker.click();
    await expect(speaker).toHaveAccessibleName(name);
    await expect(speaker).toHaveAttribute("aria-pressed", pressed);
    expect(await calls(boris, (phone) => phone.route)).toBe(route);
  }
  // With routing refused the button mustn't claim either route: its name says that the sound isn't
  // confirmed.
  await calls(boris, (phone) => {
    phone.canRoute = false;
  });
  await speaker.click();
  await expect(speaker).toHaveAccessibleName("Звук не подтверждён");
  await expect(boris.locator("#notice")).toHaveText("Не удалось переключить динамик");

  await press(boris, "Включить видео");
  // Both sides have a button of this name; the one in the invitation accepts the video that the
  // other side has offered.
  await screen(anna).locator(".call-invite").getByRole("button", { name: "Включить видео" }).click();
  await expect(screen(boris).locator('[data-call-video-role="main"]')).toBeVisible({ timeout: 30_000 });
  expect(await calls(boris, ({ cameraPhase }) => cameraPhase)).toBe("commit");

  // the phone learns before the page that Anna has hung up
  await calls(boris, (phone) => phone.tell("ended"));
  await expectFree(boris);
  expect(await calls(boris, ({ held }) => held)).toBeNull();
});

test("declined on the notification it is over for both; a press that comes too late doesn't hide the next call", async ({
  anna,
  boris,
  line,
}) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText("Входящий звонок");
  await pressNotification(boris, "reject");
  await expect(anna.locator("#notice")).toHaveText("Звонок отклонён");
  for (const page of [anna, boris]) await expectFree(page);

  // the word is lost at first, and the phone stays silent until it has arrived
  await startCall(anna);
  await expect(screen(boris)).toBeVisible();
  // Cut only once the call is on the screen, so that the rejection gets lost and not the ringing.
  line.closed = "POST /api/calls";
  await pressNotification(boris, "reject");
  await expect(state(boris)).toHaveText("Восстанавливаем связь…");
  // Discards what was heard up to the press, so the second look below covers only the time after
  // it.
  await takeHeard(boris);
  // A fixed wait, because one can't poll for a sound that must not come.
  await boris.waitForTimeout(3600);
  line.closed = null;
  await expect(anna.locator("#notice")).toHaveText("Звонок отклонён");
  for (const page of [anna, boris]) await expectFree(page);
  expect(await takeHeard(boris)).toEqual([]);

  await leaveApp(boris);
  await startCall(anna);
  await isWaiting(anna);
  // Answered while the app is hidden; the caller hangs up before it is shown again, so the return
  // has to end in a notice and not in a talk.
  await pressNotification(boris, "answer");
  await press(anna, "Завершить");
  await expectFree(anna);
  await openApp(boris);
  await expect(boris.locator("#notice")).toHaveText("Этот звонок уже завершён или принят на другом устройстве");
  // The late press has to be used up by now: this call must ring like any new one.
  await startCall(anna);
  await expect(state(boris)).toHaveText("Входящий звонок");
  await press(boris, "Отклонить");
  await expectFree(boris);
});

test("a phone that doesn't hold the call ends it, and the microphone is free", async ({ anna, boris }) => {
  const refused = "Android не подтвердил безопасный вывод звука. Повторите звонок.";
  await calls(boris, (phone) => {
    phone.service = "failed";
  });
  await startCall(anna);
  await expect(state(boris)).toHaveText("Входящий звонок");
  await press(boris, answer);
  await expect(boris.locator("#notice")).toHaveText(refused);
  for (const page of [boris, anna]) await expectFree(page);

  await calls(boris, (phone) => {
    phone.service = null;
  });
  await startCall(boris);
  await expect(boris.locator("#notice")).toHaveText(refused, { timeout: 10_000 });
  await expectFree(boris);
  // A call that the caller's own phone didn't hold must not leave the other side ringing.
  await expect(screen(anna)).toBeHidden();
});

test("who looks at the phone's book is reached, too", async ({ anna, boris, service }) => {
  await boris.goto(`${service.address}/contacts.html`);
  await expect(boris.locator("#status")).toHaveText("Контакты вашего телефона");
  await startCall(anna);
  await expect(state(boris)).toHaveText("Входящий звонок");
  await press(boris, answer);
  await expectTalk({ anna, boris });
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await expectFree(page);

  await startCall(anna);
  await press(boris, "Ответить сообщением");
  await screen(boris).getByRole("textbox").fill("Буду после шести");
  await press(boris, "Отправить сообщение и отклонить звонок");
  for (const page of [anna, boris]) await expectFree(page);
  // Exactly one bubble: the text must neither get lost with the declined call nor arrive twice.
  await expect(anna.locator("#messages .bubble", { hasText: "Буду после шести" })).toHaveCount(1);
});
