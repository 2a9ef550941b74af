import type { Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { type ModelServer, openModelServer } from "./model-server";
import { test as base, expect, openApp, TestService, untilInstalled } from "./service";
import { fakeSpeech } from "./speech";

/** Anna lets the assistant write, over a line that can break. */
const test = base.extend<{ model: ModelServer; network: FaultyNetwork; anna: Page }>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
  model: async ({}, use) => {
    const model = await openModelServer();
    await use(model);
    await model.close();
  },
  // Replaces the service of the base test, since the model's address has to be known before the
  // service opens. Fixtures close in reverse order, so the model outlives the service that calls
  // it.
  service: async ({ model }, use) => {
    const service = await TestService.open(undefined, { ASSISTANT: model.address });
    await use(service);
    await service.close();
  },
  network: async ({ service }, use) => {
    const network = await openFaultyNetwork(service);
    await use(network);
    await network.close();
  },
  anna: async ({ page, context, service, network }, use) => {
    // An init script runs before the page's own scripts and again after each navigation, so the
    // speech is in place even after a reload.
    await context.addInitScript(fakeSpeech);
    await service.signIn(context, "Анна");
    await openApp(page, network);
    await untilInstalled(page);
    await page.goto(`${network.address}/interactive.html?tab=Kids`);
    await expect(page.getByRole("heading", { name: "Я KVI-помощник" })).toBeVisible();
    await use(page);
  },
});

const press = (page: Page, name: string) => page.getByRole("button", { name }).click();
/**
 * Reads the tables directly and for all owners, oldest first, so a note that landed in somebody
 * else's notebook would be counted too.
 */
const notesOf = (service: TestService) =>
  service.change(({ all }) =>
    all<object>(
      "select title, body, pinned, source, notes.owner from notes join notebooks on notebooks.id = notebook order by notes.created",
    ),
  );

test("what was dictated comes back as a neat text, and stands in the notebook once, whatever the line loses", async ({
  anna,
  service,
  model,
  network,
  context,
}) => {
  const status = anna.locator("#helperStatus");
  await press(anna, "Красивый текст");
  await expect(status).toHaveText("Сначала скажите или напишите текст.");
  await press(anna, "Скажи мне");
  await anna.evaluate(() => window.speech.say("в субботу сверлим"));
  model.answer = "Дорогие соседи! В субботу сверлим.";
  // This route stays closed until `heal`, unlike `next`, which spoils one coming request.
  network.closed = "POST /api/assistant";
  await press(anna, "Красивый текст");
  await expect(status).toHaveText("Не удалось связаться с сервером. Проверьте интернет и повторите.");
  network.heal();
  await press(anna, "Красивый текст");
  await expect(anna.getByLabel("Результат — можно изменить")).toHaveValue(model.answer);
  await expect(status).toHaveText("Проверьте текст перед отправкой.");
  // The words as dictated are the second message sent to the model; the first precedes them in the
  // same request.
  expect(model.asked[0]?.messages[1]?.content).toBe("в субботу сверлим");

  // The note is stored although its answer is lost. The second press must therefore be recognised
  // as the same save, and the list below, compared with its length, allows one row.
  network.next("POST /api/notes", "broken answer");
  await press(anna, "В блокнот");
  await expect(status).toHaveClass(/error/);
  await press(anna, "В блокнот");
  await expect(status).toHaveText("Сохранено в блокноте.");
  const note = { title: "Мои заметки", body: model.answer, source: "KVI-помощник" };
  expect(notesOf(service)).toMatchObject([{ ...note, pinned: 0 }]);
  // Saving to the favourites adds a pinned row beside the plain one instead of changing it.
  await press(anna, "В избранное блокнота");
  await expect(status).toHaveText("Сохранено в избранных заметках.");
  expect(notesOf(service)).toMatchObject([
    { ...note, pinned: 0 },
    { ...note, pinned: 1 },
  ]);

  // another window has changed the account: nothing of hers goes into his notebook
  await service.signIn(context, "Борис");
  // The page still shows Anna's text while the session is already Boris's. The press has to lead
  // away from the page, and the count stays at 2.
  await press(anna, "В блокнот");
  await anna.waitForURL((url) => !url.pathname.startsWith("/interactive"));
  expect(notesOf(service)).toHaveLength(2);
});

test("a text that is put into the notebook stands there once, though its answer was lost and the page has gone", async ({
  anna,
  service,
  network,
}) => {
  const status = anna.locator("#helperStatus");
  await anna.getByLabel("Ваш текст").fill("Купить корм");
  network.next("POST /api/notes", "broken answer");
  await press(anna, "В блокнот");
  await expect(status).toHaveClass(/error/);
  // The first save has reached the database, but the page learnt only of an error. After the
  // reload it must still know that this text belongs to that save, or the next press would add a
  // second row.
  await anna.reload();
  await expect(anna.getByLabel("Ваш текст")).toHaveValue("Купить корм");

  // the same over a slow line: she leaves for another tab and comes back
  network.delayMs = 1000;
  await press(anna, "В блокнот");
  // Leaves while the save is still held back by the delay, so its answer finds the tab gone. Three
  // presses in all end in one row.
  await press(anna, "Kids");
  await press(anna, "KVI-помощник");
  await expect(anna.getByLabel("Ваш текст")).toHaveValue("Купить корм");
  await press(anna, "В блокнот");
  await expect(status).toHaveText("Сохранено в блокноте.");
  expect(notesOf(service)).toHaveLength(1);
});

test("an answer to a tab that was drawn anew is dropped", async ({ anna, model, network }) => {
  model.answer = "Поздно";
  await anna.getByLabel("Ваш текст").fill("Вопрос");
  network.delayMs = 800;
  await press(anna, "Ответить");
  await press(anna, "KVI-помощник");
  // Makes sure that the question did reach the model; otherwise the empty result below would prove
  // nothing. The pause that follows outlasts the 800 ms delay.
  await expect.poll(() => model.asked.length).toBe(1);
  await anna.waitForTimeout(1200);
  await expect(anna.getByLabel("Результат — можно изменить")).toHaveValue("");
  await expect(anna.getByRole("button", { name: "Ответить" })).toBeEnabled();
  await expect(anna.getByLabel("Ваш текст")).toHaveValue("Вопрос");
});

test("an answer takes nobody's words away, nor does another tab or a reload", async ({ anna, model, network }) => {
  const [text, result] = [anna.getByLabel("Ваш текст"), anna.getByLabel("Результат — можно изменить")];
  model.answer = "Соседи, сверлим в субботу.";
  await text.fill("в субботу сверлим");
  network.delayMs = 1000;
  await press(anna, "Красивый текст");
  // She types into the result while the answer is on its way. The answer is then added below her
  // words after an empty line, not put in their place.
  await result.fill("Спросить Веру");
  const both = `Спросить Веру\n\n${model.answer}`;
  await expect(result).toHaveValue(both);
  network.delayMs = 0;
  await result.pressSequentially("!");
  await anna.getByRole("button", { name: "Kids" }).click();
  // Waits until the old tab is really gone, so that the values checked next come from a fresh
  // drawing.
  await expect(text).toHaveCount(0);
  await press(anna, "KVI-помощник");
  await expect(result).toHaveValue(`${both}!`);
  await anna.reload();
  await expect(result).toHaveValue(`${both}!`);
  await expect(text).toHaveValue("в субботу сверлим");

  // what stands in the notebook no longer greets her here
  await press(anna, "В блокнот");
  await expect(anna.locator("#helperStatus")).toHaveText("Сохранено в блокноте.");
  await expect(result).toHaveValue(`${both}!`);
  await anna.waitForTimeout(500);
  await anna.reload();
  await expect(anna.getByRole("heading", { name: "Я KVI-помощник" })).toBeVisible();
  // An empty field would satisfy the check at once, so the pause gives a late restoring of the
  // draft time to show itself.
  await anna.waitForTimeout(500);
  await expect(result).toHaveValue("");
});
