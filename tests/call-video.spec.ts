/*
 * Turns a running audio call into a video call and back. `beforeEach` brings both into a talk with
 * sound only, so each test starts with one open track per page. One side uses `ask`, the other
 * answers its `invitation` through `decide`, and the tests then check pictures, voices, states and
 * the number of open tracks. Whatever goes wrong with the video, the talk itself must go on.
 */
import type { Page } from "@playwright/test";
import {
  expect,
  expectFree,
  expectPictures,
  expectTalk,
  expectVoices,
  openTracks,
  press,
  screen,
  seenColour,
  startCall,
  state,
  test,
} from "./callers";
import { expectHeard, takeHeard } from "./heard-sounds";

const wanted = "Включить видео";
const declined = "Видео не включено. Аудиозвонок продолжается.";
const invitation = (page: Page) => page.getByRole("group", { name: "Приглашение в видео" });
const decide = (page: Page, name: string) => invitation(page).getByRole("button", { name }).click();
const ask = (page: Page) => screen(page).locator("[data-upgrade-video]").click();

test.beforeEach(async ({ anna, boris }) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText("Входящий звонок");
  await press(boris, "Ответить на входящий звонок");
  await expectTalk({ anna, boris });
});

/** The request of a device that can't show video. */
const goBackToAudio = (page: Page) =>
  page.evaluate(async () => {
    // The page has no button for this, so the request is built by hand. It needs the id of the
    // call and that of the agreed video, both read from the active call.
    const { items } = await (await fetch("/api/calls?active=")).json();
    const [{ id, videoUpgrade }] = items;
    const body = JSON.stringify({ action: "video_fallback", id, upgrade: videoUpgrade.id });
    await fetch("/api/calls", { method: "POST", headers: { "content-type": "application/json" }, body });
  });

test("they see each other when both want it, go back to the sound, and see each other again", async ({
  anna,
  boris,
  line,
}) => {
  // The call is put away first, so the invitation has to reach him outside the call screen, and by
  // sound as well.
  await press(boris, "Свернуть звонок");
  await takeHeard(boris);
  await ask(anna);
  await expect(state(anna)).toHaveText("Ожидаем согласия собеседника на видео…");
  await expect(invitation(boris)).toBeVisible();
  await expectHeard(boris, 587);
  await expect(screen(boris).getByRole("status").filter({ hasText: "предлагает включить видео" })).toBeAttached();
  // One track is the microphone alone: his camera must not open before he has agreed.
  expect(await openTracks(boris)).toBe(1);
  // the answer to his request is lost, so it is sent again
  line.next("POST /api/calls", "broken answer");
  await decide(boris, wanted);
  await expectPictures({ anna, boris });
  await expectTalk({ anna, boris });

  await goBackToAudio(anna);
  for (const page of [anna, boris]) {
    await expect(state(page)).toHaveText("Видео отключено. Аудиозвонок продолжается.");
    // Back to one track on both sides, so the camera was really released and not just hidden.
    expect(await openTracks(page)).toBe(1);
    expect(await seenColour(page)).toBe("");
  }

  // Now the other side asks, which shows that an ended video leaves nothing behind that blocks a
  // new request.
  await ask(boris);
  await decide(anna, wanted);
  await expectPictures({ anna, boris });
  await expectTalk({ anna, boris });
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await expectFree(page);
});

test("a no is a no, and when both ask at once one of them agrees", async ({ anna, boris }) => {
  for (const [asking, asked] of [
    [anna, boris],
    [boris, anna],
  ] as const) {
    await ask(asking);
    await decide(asked, "Продолжить аудио");
    await expect(state(asking)).toHaveText(declined);
    // The one who asked must not keep a camera open after a no.
    expect(await openTracks(asking)).toBe(1);
    // Right after the no, the check would pass even if the invitation were about to return. The
    // wait gives it time to reappear.
    await asked.waitForTimeout(2500);
    await expect(invitation(asked)).toHaveCount(0);
    await expectVoices({ anna, boris });
  }

  await Promise.all([ask(anna), ask(boris)]);
  // It isn't known beforehand whose request wins. The page that shows an invitation first is taken
  // to be the one asked, and it agrees.
  const invited = await Promise.race(
    [anna, boris].map(async (page) => {
      await invitation(page).waitFor();
      return page;
    }),
  );
  await decide(invited, wanted);
  await expectPictures({ anna, boris });
});

test("without a camera the talk goes on, and who hangs up meanwhile leaves none open", async ({ anna, boris }) => {
  const refuse = (page: Page, name: string) =>
    page.evaluate((kind) => {
      const ask = navigator.mediaDevices.getUserMedia;
      navigator.mediaDevices.getUserMedia = async () => {
        // The original is put back before the error is thrown, so only the next request fails and
        // a later one gets a camera again.
        navigator.mediaDevices.getUserMedia = ask;
        throw new DOMException("", kind);
      };
    }, name);
  await refuse(anna, "NotAllowedError");
  await ask(anna);
  await expect(state(anna)).toHaveText("Камера не подключена. Аудиозвонок продолжается.");
  // Without a camera of her own, Анна's wish must not reach Борис at all, not even late.
  await boris.waitForTimeout(2500);
  await expect(invitation(boris)).toHaveCount(0);

  await refuse(boris, "NotReadableError");
  // Her camera works again by now; this time his fails after he agreed. She is told the same as
  // after a no, and both are back to one track.
  await ask(anna);
  await decide(boris, wanted);
  await expect(state(boris)).toHaveText("Камера не подключена. Аудиозвонок продолжается.");
  await expect(state(anna)).toHaveText(declined);
  for (const page of [anna, boris]) expect(await openTracks(page)).toBe(1);

  await ask(anna);
  await expect(invitation(boris)).toBeVisible();
  // She hangs up while the question is still open. The invitation has to go with the call, and no
  // camera may stay on.
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await expectFree(page);
  await expect(invitation(boris)).toHaveCount(0);
});

test("the way breaks while a question is open: first they hear each other again", async ({ anna, boris, relays }) => {
  await ask(boris);
  await expect(invitation(anna)).toBeVisible();
  relays.all[0].kill();
  // without this, the invitation would stay open for half a minute
  await expect(invitation(anna)).toHaveCount(0, { timeout: 20_000 });
  await expectTalk({ anna, boris });
  // The question asked before the break is gone for good. It has to be put again once they hear
  // each other.
  await ask(boris);
  await decide(anna, wanted);
  await expectPictures({ anna, boris });
});
