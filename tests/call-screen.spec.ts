/*
 * Checks how a call gets along with the rest of the app: dialogs, drafts, the cursor, playing
 * films, the Back key and large text. Анна calls, and Борис usually answers; the call screen is
 * then put away and brought back while both go on with other things. During a talk, going back
 * only hides the screen, but while it rings, going back ends the call. Most tests close with
 * `expectFree` for those who took part.
 */
import type { Page } from "@playwright/test";
import { expect, expectFree, expectTalk, press, screen, startCall, state, talking, test } from "./callers";
import { enlarge, overlaps } from "./reading";

const answer = "Ответить на входящий звонок";
/**
 * Looked up on the whole page, not in `screen`, since it is there while the call screen is put
 * away. Its accessible name stays the same, although its text also shows the other person's name.
 */
const comeBack = (page: Page) => page.getByRole("button", { name: "Вернуться к звонку" });

test("who talks can look something up meanwhile", async ({ anna, boris }) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText("Входящий звонок");
  await press(boris, answer);
  await expectTalk({ anna, boris });

  await press(anna, "Свернуть звонок");
  await expect(comeBack(anna)).toHaveText("Вернуться к звонку · Борис");
  // a call can interrupt a dialog with a text field
  await anna.locator("#attachFile").click();
  await anna.getByRole("button", { name: "Опрос" }).click();
  await anna.getByLabel("Вопрос опроса").fill("Где ночуем?");
  // The call screen comes over the open dialog and leaves again; the half-written question must
  // still be there.
  await comeBack(anna).click();
  await press(anna, "Свернуть звонок");
  await expect(anna.getByLabel("Вопрос опроса")).toHaveValue("Где ночуем?");
  await anna.locator("#modal").getByRole("button", { name: "Закрыть" }).click();
  await anna.locator("#messageInput").fill("Смотрю");
  await anna.goBack();
  await expect(anna.locator("#messageInput")).toBeHidden();
  // Waiting begins before the page tries to leave, or the browser's question could be missed. The
  // script that leaves isn't awaited, as the question holds it up. Dismissing it keeps the page,
  // and with it the call.
  const question = anna.waitForEvent("dialog");
  void anna.evaluate(() => location.assign("/contacts.html"));
  await (await question).dismiss();
  await anna.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
  await comeBack(anna).click();
  // Both ways of going back must only put the screen away; the talk is checked again after the
  // loop.
  for (const goBack of [() => boris.keyboard.press("Escape"), () => boris.goBack()]) {
    await goBack();
    await expect(screen(boris)).toBeHidden();
    // the line above the app doesn't cover any button
    await boris.locator('.bottom [data-route="chats"]').click({ trial: true });
    await comeBack(boris).click();
  }
  await expectTalk({ anna, boris });
  await press(boris, "Свернуть звонок");
  await press(anna, "Завершить");
  // He had put the call away when Анна hung up, so the button that leads back to it has to vanish
  // too.
  await expect(comeBack(boris)).toHaveCount(0);
  await expectFree(boris);
});

test("who is writing when it rings answers nothing by chance, and ends it by going back", async ({ anna, boris }) => {
  // a page can prevent the closing only at the first Escape
  for (const _ of [1, 2]) {
    await startCall(anna);
    await expect(screen(boris)).toBeVisible();
    // Space presses whatever button has the focus. The call must go on ringing, neither accepted
    // nor declined.
    await boris.keyboard.press("Space");
    await expect(state(boris)).toHaveText("Входящий звонок");
    await boris.keyboard.press("Escape");
    for (const page of [anna, boris]) await expectFree(page);
  }
});

test("who was writing goes on at the same place after the talk", async ({ anna, boris }) => {
  const field = boris.locator("#messageInput");
  await field.fill("Беру , спасибо");
  // Position 5 is just after "Беру " and before the comma, so "две" typed there makes "Беру две,
  // спасибо".
  await field.evaluate((text: HTMLTextAreaElement) => text.setSelectionRange(5, 5));
  await startCall(anna);
  await press(boris, answer);
  await expectTalk({ anna, boris });
  await press(boris, "Свернуть звонок");
  await comeBack(boris).click();
  await press(anna, "Завершить");
  await expectFree(boris);
  // Typed without a click into the field first: the focus and the cursor must both have come back
  // by themselves.
  await boris.keyboard.type("две");
  await expect(field).toHaveValue("Беру две, спасибо");
});

test("what plays in a conversation stops when it rings", async ({ anna, boris }) => {
  await boris.locator("#chatUpload").setInputFiles("tests/media/film.mp4");
  await boris.getByRole("button", { name: "Отправить сообщение" }).click();
  await expect(anna.locator("#messages video")).toBeVisible();
  const player = boris.locator("#messages video");
  await player.evaluate((film: HTMLVideoElement) => {
    // Without the loop the film could reach its end and be paused for that reason, not because of
    // the call.
    film.loop = true;
    return film.play();
  });
  await boris.waitForTimeout(1000);
  await expect(player).toHaveJSProperty("paused", false);
  await startCall(anna);
  await expect(screen(boris)).toBeVisible();
  await expect(player).toHaveJSProperty("paused", true);
});

test("a video call shows the other one large, and oneself on request", async ({ anna, boris }) => {
  await anna.getByRole("button", { name: "Видеозвонок" }).click();
  await expect(state(boris)).toHaveText("Входящий звонок");
  await press(boris, answer);
  await expect(state(anna)).toHaveText(talking, { timeout: 30_000 });
  const large = screen(anna).locator('[data-call-video-role="main"]');
  await expect(large).toHaveAccessibleName("Видео собеседника");
  // The width is 0 until a picture has arrived, so an element that plays but shows nothing doesn't
  // pass. It is polled because pictures come later than the state text.
  const isPlaying = (video: HTMLVideoElement) => video.videoWidth > 0 && !video.paused;
  await expect.poll(() => large.evaluate(isPlaying)).toBe(true);
  await press(anna, "Показать себя крупно");
  // The large element stays the same one and only its name changes with whoever is shown in it.
  await expect(large).toHaveAccessibleName("Ваша камера");
  await press(anna, "Показать собеседника крупно");
  await expect(large).toHaveAccessibleName("Видео собеседника");
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await expectFree(page);
});

test("with large text no words of a call lie over others", async ({ anna, boris }) => {
  // Enlarged before the call begins, so the call screen is laid out with large text from its first
  // moment.
  await enlarge(anna, 200);
  await startCall(anna);
  await press(boris, answer);
  await expectTalk({ anna, boris });
  expect(await overlaps(anna)).toEqual([]);
});
