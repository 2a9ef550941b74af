/*
 * Drives whole calls between browser pages and disturbs them on the way with lost replies, a cut
 * line, dead relays, crashes, reloads, a third caller and a change of account. The usual path is a
 * start on one side, the ring on the other, the answer, then expectTalk for the sound in both
 * directions and expectFree for what must be closed at the end. Faults of the connection are set
 * on the line, which Boris's pages use while Anna's reaches the service directly. Sounds are
 * collected in the page, so takeHeard has to empty the list before a stretch that must stay
 * silent.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "@playwright/test";
import { expect, expectFree, expectTalk, openTracks, press, screen, startCall, state, talking, test } from "./callers";
import { takeHeard } from "./heard-sounds";
import { openApp } from "./service";
import { post, test as testWithoutRelays } from "./two-people";

const ringing = "Входящий звонок";
const answer = "Ответить на входящий звонок";

test("two people talk, and the microphones are free afterwards", async ({ anna, boris, line }) => {
  await startCall(anna);
  await expect(state(anna)).toHaveText("Вызов зарегистрирован · ожидаем ответа…");
  await expect(state(boris)).toHaveText(ringing);
  await expect(screen(boris).locator("h2")).toHaveText("Анна");
  await expect.poll(() => boris.evaluate(() => window.heard.length)).toBeGreaterThan(0);
  // Ringing alone must not open the microphone; that has to wait for the answer.
  expect(await openTracks(boris)).toBe(0);

  // The delay of 1500 ms outlasts the timeout of 1000 ms below, so the page has to show the new
  // state before the service has replied.
  line.delayMs = 1500;
  await press(boris, answer);
  await expect(state(boris)).toHaveText("Проверяем доступность связи…", { timeout: 1000 });
  line.delayMs = 0;
  // Drops the rings heard so far, so that the check at the end sees only sounds made after the
  // answer.
  await takeHeard(boris);
  await expectTalk({ anna, boris });
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await expectFree(page);
  // it would ring again every 3.4 s
  expect(await takeHeard(boris)).toEqual([]);
});

test("who gives up or is declined leaves no ring behind", async ({ anna, boris, line }) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText(ringing);
  // Stays set until the end of the test, so the second call and its refusal run over the slow line
  // as well.
  line.delayMs = 1500;
  await press(anna, "Завершить");
  await expectFree(anna);
  await expectFree(boris);
  await takeHeard(boris);
  // Longer than the 3.4 s between two rings, so a ring that still went on would be heard at least
  // once.
  await boris.waitForTimeout(3600);
  expect(await takeHeard(boris)).toEqual([]);
  await expect(boris.locator(".missed-call-card")).toBeVisible();

  await startCall(anna);
  await expect(screen(boris)).toBeVisible();
  await press(boris, "Отклонить");
  // The refusal is still under way over the slow line: the screen is there, but a second way of
  // refusing can't be chosen any more.
  await expect(screen(boris).getByRole("button", { name: "Ответить сообщением" })).toBeDisabled();
  await expect(anna.locator("#notice")).toHaveText("Звонок отклонён");
  for (const page of [anna, boris]) await expectFree(page);
});

/** Boris calls from another window. */
async function callAnna(page: Page): Promise<void> {
  // The button has the same name for each person, so its accessible description has to pick
  // Anna's.
  await page.getByRole("button", { name: "Написать", description: "Анна", exact: true }).click();
  await startCall(page);
}

test("a call that a restarting service refuses says so at once", async ({ boris, anna, line }) => {
  line.next("POST /api/calls", "outage");
  await startCall(boris);
  // the list of calls comes after 6 s when there is none
  await expect(boris.locator("#notice")).toContainText("Не удалось связаться с сервером", { timeout: 5000 });
  for (const page of [anna, boris]) await expectFree(page);
});

test("right after a break a call goes out, before the page has found the line by itself", async ({
  boris,
  anna,
  line,
}) => {
  // Not awaited yet: the promise settles when the line is back, and until then the page can be
  // watched without it.
  const outage = line.breakOff(4000);
  await expect(boris.locator("html")).toHaveClass(/quilba-offline/);
  await outage;
  await startCall(boris);
  await expect(state(anna)).toHaveText(ringing);
});

test("who hangs up without a line is heard as soon as there is one, and can call again at once", async ({
  anna,
  boris,
  context,
  line,
}) => {
  await startCall(boris);
  await expect(state(anna)).toHaveText(ringing);
  const outage = line.breakOff(4000);
  // The page has to free its screen and microphone though it can't reach the service. Anna's side
  // can end only after the outage, for which she gets 8 s.
  await press(boris, "Завершить");
  await expectFree(boris);
  await outage;
  await expect(screen(anna)).toBeHidden({ timeout: 8000 });
  // Without this, a ring of the first call could pass for one of the second.
  await takeHeard(anna);
  await startCall(boris);
  await expect(state(anna)).toHaveText(ringing);
  await expect.poll(() => anna.evaluate(() => window.heard.length)).toBeGreaterThan(0);

  // the page dies without a word, and its call keeps nobody from the next one
  void boris.goto("chrome://crash").catch(() => undefined);
  // The navigation into the crash doesn't end normally, so its rejection is swallowed and this
  // event tells that the page is dead.
  await boris.waitForEvent("crash");
  const next = await context.newPage();
  await openApp(next, line, "#people");
  await callAnna(next);
  // The old call has to vanish before the new one appears. A check for a visible screen alone
  // could be satisfied by the call of the dead page.
  await expect(screen(anna)).toBeHidden();
  await expect(screen(anna)).toBeVisible();
  await press(anna, answer);
  // The new page belongs to the same context, whose init scripts give it Boris's tone as well, so
  // it can stand in for him here.
  await expectTalk({ anna, boris: next });
});

test("a window in a talk keeps it when another one of the same browser calls somebody, and hears no message", async ({
  anna,
  boris,
  context,
  line,
}) => {
  await startCall(boris);
  await press(anna, answer);
  await expectTalk({ anna, boris });
  const other = await context.newPage();
  await openApp(other, line, "#people");
  await callAnna(other);
  await expect(other.locator("#notice")).toHaveText("Вы или собеседник уже участвуете в звонке");
  // The refused call must not have touched the talk in the first window.
  await expectTalk({ anna, boris });
  await expectFree(other);
  // Polled because the window may learn of the talk with a delay. The message is sent only after
  // that, as an earlier one might still sound.
  await expect.poll(() => other.evaluate(() => window.isLoud())).toBe(false);
  await takeHeard(other);
  await post(anna, "thread", {
    scope: "chat",
    target: await anna.locator("#sendForm").getAttribute("data-target"),
    id: randomUUID(),
    body: "Слышно?",
    media: null,
  });
  await expect(other.locator(".bubble", { hasText: "Слышно?" })).toBeVisible();
  // The bubble proves only that the message has arrived; the half second gives a late sound time
  // to show up.
  await other.waitForTimeout(500);
  expect(await takeHeard(other)).toEqual([]);
});

test("a call that was declined without a line stays silent, and the caller learns of it by itself", async ({
  anna,
  boris,
  line,
}) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText(ringing);
  const outage = line.breakOff(5000);
  await press(boris, "Отклонить");
  // Nobody presses the button again after this notice. The page has to deliver the refusal by
  // itself once the line is back, so that Anna reads of it within 8 s.
  await expect(boris.locator("#notice")).toHaveText("Отклонение не подтверждено. Проверьте связь и повторите.");
  // Leaves out the rings from before the refusal; a sound found at the end would mean that the
  // call rang again.
  await takeHeard(boris);
  await outage;
  await expect(anna.locator("#notice")).toHaveText("Звонок отклонён", { timeout: 8000 });
  for (const page of [anna, boris]) await expectFree(page);
  expect(await takeHeard(boris)).toEqual([]);
});

test("who declines a call that the caller has just ended is told of no failure", async ({ anna, boris, line }) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText(ringing);
  // his page doesn't learn of the end by itself
  line.next("GET /api/calls", "no answer");
  // Holds the test until his page has sent the request that gets no answer. Anna hangs up only
  // then, so his page is left with the old state.
  await new Promise<void>((asked) => {
    line.onCall = ({ method, url }) => method === "GET" && url === "/api/calls" && asked();
  });
  await press(anna, "Завершить");
  await expectFree(anna);
  // His screen still shows the ring, so this refusal meets a call that is already over.
  await press(boris, "Отклонить");
  await expectFree(boris);
  await expect(boris.locator("#notice")).not.toContainText("Отклонение не подтверждено");
});

test("both call at the same moment: one of them rings, and they can talk", async ({ anna, boris }) => {
  await Promise.all([startCall(anna), startCall(boris)]);
  const button = (page: typeof anna) => screen(page).getByRole("button", { name: answer });
  // Adds the answer buttons of both pages: 1 + 0 or 0 + 1 passes, while 0 means that nobody rings
  // yet and 2 that both do.
  await expect.poll(async () => (await button(anna).count()) + (await button(boris).count())).toBe(1);
  // Which of the two calls wins is left open, so whoever has the button answers.
  await press((await button(anna).count()) ? anna : boris, answer);
  await expectTalk({ anna, boris });
});

test("the first relay is dead: they talk over the other one", async ({ anna, boris, relays, line }) => {
  // Dead before the call begins, so the talk has to be built over the other relay from the start,
  // not moved to it.
  relays.all[0].kill();
  // the reply to the start of his call is lost
  line.next("POST /api/calls", "broken answer");
  await startCall(boris);
  await expect(state(anna)).toHaveText(ringing, { timeout: 20_000 });
  await press(anna, answer);
  await expectTalk({ anna, boris });
});

test("a relay dies, and they talk on over the other one; who hangs up then has hung up", async ({
  anna,
  boris,
  relays,
  line,
}) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText(ringing);
  await press(boris, answer);
  await expectTalk({ anna, boris });
  relays.all[0].kill();
  // The page may be caught in either state, so the pattern accepts both beginnings.
  await expect(state(anna)).toHaveText(/^(Восстанавливаем|Проверяем)/, { timeout: 20_000 });
  // The call can't be minimised while it is being repaired; the button has to come back together
  // with the talk.
  await expect(screen(anna).locator("[data-minimize]")).toBeHidden();
  await expectTalk({ anna, boris });
  await expect(screen(anna).locator("[data-minimize]")).toBeVisible();

  // his page is in the middle of checking the connection
  line.delayMs = 1500;
  // Resolves as soon as his page asks for a restart. The delay keeps that request open while Anna
  // hangs up, and its late reply must not bring the call back.
  await new Promise<void>((asked) => {
    line.onCall = ({ url }) => url === "/api/calls/restart" && asked();
  });
  await press(anna, "Завершить");
  await expect(boris.locator("#notice")).toHaveText("Звонок завершён");
  for (const page of [anna, boris]) await expectFree(page);
});

test("the service is away for 10 s, and they talk on; after 20 s the call ends", async ({ anna, boris, line }) => {
  await startCall(anna);
  await expect(state(boris)).toHaveText(ringing);
  // the answer to his request is lost, so it is sent again
  line.next("POST /api/calls", "broken answer");
  await press(boris, answer);
  await expectTalk({ anna, boris });

  const short = line.breakOff(10_000);
  await expect(state(boris)).toHaveText("Восстанавливаем связь…");
  await short;
  // Nobody presses anything: the state has to return to the talk by itself after the short break.
  await expect(state(boris)).toHaveText(talking);

  const long = line.breakOff(20_000);
  // The notice has to come within about the same 20 s for which the line is cut, so his page must
  // give up without being told by the service.
  await expect(boris.locator("#notice")).toHaveText("Связь со звонком потеряна", { timeout: 20_000 });
  await expectFree(boris);
  await long;
  // she learns of it as soon as he has a line again
  await expect(screen(anna)).toBeHidden({ timeout: 8000 });
  await expectFree(anna);
});

test("a page that goes away takes its call along; who loses power is waited for half a minute", async ({
  anna,
  boris,
}) => {
  const talk = async () => {
    await startCall(anna);
    await expect(state(boris)).toHaveText(ringing);
    await press(boris, answer);
    await expectTalk({ anna, boris });
  };
  // Time goes on as usual but can be moved forward later. The reload comes after it, so that the
  // page's scripts start with the replaced timers.
  await boris.clock.install();
  await boris.reload();
  await talk();
  await anna.reload();
  // A page that is reloaded can still take leave, so 5 s have to be enough here, far less than the
  // half minute after a crash.
  await expect(screen(boris)).toBeHidden({ timeout: 5000 });
  await expectFree(boris);
  await expect(anna.locator("#messageInput")).toBeVisible();
  await expectFree(anna);

  await talk();
  // waits until both pages know that a lost connection can be repaired
  await boris.waitForResponse(async (reply) => (await reply.text().catch(() => "")).startsWith('{"supported":true,'));
  void anna.goto("chrome://crash").catch(() => undefined);
  await expect(state(boris)).toHaveText("Восстанавливаем звук и видео…", { timeout: 20_000 });
  // After this jump and the 2.5 s of real waiting, about 22.5 s have passed in the page and the
  // call must still stand; the next jump leads to about 32.5 s, beyond the half minute.
  await boris.clock.fastForward(20_000);
  await boris.waitForTimeout(2500);
  await expect(screen(boris)).toBeVisible();
  await boris.clock.fastForward(10_000);
  await expect(boris.locator("#notice")).toHaveText("Звук и видео не восстановились. Повторите звонок.");
  await expectFree(boris);
});

test("whoever reloads the page while it rings can still answer, there and on his other devices", async ({
  anna,
  boris,
  browser,
  service,
}) => {
  // A context of its own makes this a second device of the same account, with a separate session.
  const phone = await browser.newContext();
  await service.signIn(phone, "Борис");
  const other = await phone.newPage();
  await openApp(other, service);
  await startCall(anna);
  for (const page of [boris, other]) await expect(state(page)).toHaveText(ringing);
  await boris.reload();
  await expect(state(boris)).toHaveText(ringing);
  // The reload must not count as a refusal, which would end the ring here too.
  await expect(state(other)).toHaveText(ringing);
  await press(boris, answer);
  await expectTalk({ anna, boris });
  await expect(screen(other)).toBeHidden();
  await phone.close();
  // Closing the device that only rang must not end the talk held on the other one.
  await expect(state(anna)).toHaveText(talking);
});

/** Another person calls Boris. */
async function callBoris(page: Page): Promise<void> {
  await page.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
  await startCall(page);
}

test("a third person who calls meanwhile hears that they are busy, and disturbs nobody", async ({
  anna,
  boris,
  browser,
  service,
}) => {
  const context = await browser.newContext();
  await service.signIn(context, "Вера");
  const vera = await context.newPage();
  await openApp(vera, service, "#people");
  const busy = "Вы или собеседник уже участвуете в звонке";

  await startCall(anna);
  await expect(state(boris)).toHaveText(ringing);
  await callBoris(vera);
  await expect(vera.locator("#notice")).toHaveText(busy);
  await expect(screen(vera)).toBeHidden();
  await expect(screen(boris).locator("h2")).toHaveText("Анна");
  await press(boris, answer);
  await expectTalk({ anna, boris });
  // The second attempt falls into the talk, the first one into the ring: both have to count as
  // busy.
  await startCall(vera);
  await expect(vera.locator("#notice")).toHaveText(busy);
  await expectTalk({ anna, boris });

  await press(anna, "Завершить");
  await expectFree(boris);
  await takeHeard(boris);
  // the next poll would show a call that wasn't ended
  await boris.waitForTimeout(2500);
  await expectFree(boris);
  expect(await takeHeard(boris)).toEqual([]);
  // The same button gets through once the two are free, so the earlier refusals must have left
  // nothing that blocks her.
  await startCall(vera);
  await expect(screen(boris).locator("h2")).toHaveText("Вера");
  await context.close();
});

for (const isTalking of [false, true])
  test(`another account signs in beside ${isTalking ? "a talk" : "a ring"}: it ends on both sides`, async ({
    anna,
    boris,
    context,
    service,
  }) => {
    await startCall(anna);
    await expect(state(boris)).toHaveText(ringing);
    if (isTalking) {
      await press(boris, answer);
      await expectTalk({ anna, boris });
    }
    const window = await context.newPage();
    // Done in Boris's own context, so the session that his open page depends on gives way to
    // Vera's while the call stands.
    await service.signIn(context, "Вера");
    await openApp(window, service);
    await expect(screen(boris)).toBeHidden();
    await expectFree(boris);
    // During a ring Anna ends her call herself. In a talk she does nothing and has to be released
    // after the wait, hence the 60 s below.
    if (!isTalking) await press(anna, "Завершить");
    // he is signed out and can't end the call, so she waits as after a power cut
    await expect(screen(anna)).toBeHidden({ timeout: 60_000 });
    await expectFree(anna);
    // The call belonged to Boris's account and must not turn up in the window of the new one.
    await expect(screen(window)).toBeHidden();
  });

test("a refused microphone ends in a sentence, and nobody is called", async ({ anna, boris }) => {
  // Runs in the page that is already open, so it takes the place of the function that the init
  // scripts put there and fails as a browser does on a refusal.
  await anna.evaluate(() => {
    navigator.mediaDevices.getUserMedia = async () => {
      throw new DOMException("Permission denied", "NotAllowedError");
    };
  });
  await startCall(anna);
  await expect(anna.locator("dialog[data-quilba-permission]")).toBeVisible();
  await expect(anna.locator("#notice")).toContainText("Приложение не получило доступ.");
  await expectFree(anna);
  // That nothing rings can't be awaited as an event, so a possible call gets 2.5 s to show up.
  await boris.waitForTimeout(2500);
  await expectFree(boris);
});

// Built on the fixtures of another module, where no relays are offered. The press has to end in a
// notice without opening a call screen.
testWithoutRelays("without relays the button says that there are no calls", async ({ anna }) => {
  await startCall(anna);
  await expect(anna.locator("#notice")).toHaveText("Звонки пока недоступны");
  await expect(screen(anna)).toBeHidden();
});
