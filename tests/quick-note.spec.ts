/*
 * Walks through the quick note dialog as its users do, by voice, by typing and with a file, and
 * compares the screen with the rows that end up in the database. Most tests start from the `anna`
 * fixture, a signed-in page of phone size with pretended speech. Those about a bad line open their
 * own page on a faulty network and arm one fault just before the first press of the save button.
 * `notesOf` then tells how many notes there really are.
 */
import type { Page } from "@playwright/test";
import { ask } from "./device-accounts";
import { openFaultyNetwork } from "./faulty-network";
import { playToEnd } from "./recordings";
import { test as base, expect, openApp, type TestService, untilInstalled } from "./service";
import { fakeSpeech } from "./speech";

/** Anna notes something down in passing, with her phone in her hand. */
const test = base.extend<{ anna: Page }>({
  viewport: { width: 390, height: 844 },
  // The speech script must be added before the app opens, since it runs only in documents that
  // load afterwards.
  async anna({ page, context, service }, use) {
    await context.addInitScript(fakeSpeech);
    await service.signIn(context, "Анна");
    await openApp(page, service);
    await use(page);
  },
});

async function openNote(page: Page): Promise<void> {
  await page.getByLabel("Меню приложения").click();
  await page.locator("#quickNoteButton").click();
  await expect(page.locator("#quickNoteForm")).toBeVisible();
}
const say = (page: Page, text: string) => page.evaluate((words) => window.speech.say(words), text);
const save = (page: Page) => page.getByRole("button", { name: "Сохранить запись" }).click();

interface Row {
  title: string;
  body: string;
  source: string;
  due_at: number | null;
  mime: string | null;
}
/**
 * The left join keeps a note without a file, whose `mime` is then null. The tests compare the
 * whole list, so a second note would fail them as surely as a wrong text.
 */
const notesOf = (service: TestService) =>
  service.change(({ all }) =>
    all<Row>(
      `select title, body, source, due_at, mime from notes join notebooks on notebooks.id = notebook
       left join files on files.id = media order by notes.created`,
    ),
  );

test("what is said becomes a note of its day and minute, with the voice that was still being recorded", async ({
  anna,
  service,
}) => {
  await openNote(anna);
  const due = anna.getByLabel("Дата и время");
  await expect(due).toBeHidden();
  await anna.getByRole("button", { name: "Надиктовать текст" }).click();
  await say(anna, "напомни завтра в 10 позвонить маме");
  // Worked out in the page, so that both sides use the browser's time zone. A day past the end of
  // the month rolls over: January 31 + 1 is February 1.
  const tomorrow = await anna.evaluate(() => {
    const day = new Date();
    return new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1, 10).getTime();
  });
  await expect(anna.getByLabel("Куда записать")).toHaveValue("calendar");
  expect(await due.evaluate((field: HTMLInputElement) => new Date(field.value).getTime())).toBe(tomorrow);

  await anna.getByRole("button", { name: "Сохранить голос как аудио" }).click();
  // Waits for the first second of sound. The recording is not stopped before the save, which has
  // to finish it.
  await expect(anna.locator("[data-voice-time]")).toHaveText("Запись 0:01");
  // A worker that isn't there yet couldn't answer the upload, and the check below would prove
  // nothing.
  await untilInstalled(anna);
  // The wait begins before the press, as a quick answer could otherwise slip by.
  const upload = anna.waitForResponse("**/api/upload");
  await save(anna);
  // browsers end a worker that sends a large file for more than five minutes
  expect((await upload).fromServiceWorker()).toBe(false);
  await expect(anna.locator("#notice")).toHaveText("Запись сохранена в блокноте и календаре");
  await expect(anna.locator("#modal")).toBeHidden();
  const text = { title: "Быстрые записи", body: "напомни завтра в 10 позвонить маме", source: "Быстрая запись" };
  expect(notesOf(service)).toEqual([{ ...text, due_at: tomorrow, mime: "audio/webm" }]);

  await expect(anna.locator(".event", { hasText: text.body })).toContainText("10:00");
  await anna.getByRole("button", { name: "Открыть заметку" }).click();
  await anna.locator("#modal").getByRole("button", { name: "Закрыть" }).click();
  expect(await playToEnd(anna, ".note audio")).toBeGreaterThan(0.5);
});

test("with a mouse the first press saves a text that names a day", async ({ anna, service }) => {
  await anna.setViewportSize({ width: 1280, height: 800 });
  await openNote(anna);
  await anna.getByLabel("Текст", { exact: true }).pressSequentially("напомни завтра в 18:00 школа");
  // The place is measured while the text still has the focus. The press takes the focus away, and
  // if the form then moved its button within the 100 ms before the release, the click would miss.
  // The raw mouse neither waits nor tries again, unlike a locator's click.
  const button = await anna.getByRole("button", { name: "Сохранить запись" }).boundingBox();
  if (!button) throw new Error("no button");
  await anna.mouse.click(button.x + button.width / 2, button.y + button.height / 2, { delay: 100 });
  await expect(anna.locator("#notice")).toHaveText("Запись сохранена в блокноте и календаре");
  expect(notesOf(service)).toMatchObject([{ body: "напомни завтра в 18:00 школа" }]);
});

test("a note that is put into the calendar by hand says what was guessed, until the day is set", async ({ anna }) => {
  await openNote(anna);
  const hint = anna.locator("[data-date-hint]");
  // The house number 5/2 could be taken for a day and a month, yet the hint must say that no date
  // was named.
  await anna.getByLabel("Текст", { exact: true }).fill("Ленина 5/2, забрать ключи");
  await anna.getByLabel("Куда записать").selectOption("calendar");
  await expect(hint).toHaveText("Дата не названа: выбран сегодня. Проверьте время.");
  await anna.getByLabel("Дата и время").fill("2027-03-01T10:00");
  await expect(hint).toHaveText("");
});

test("over a line that loses the answer a second press makes no second note, and the first one is shown", async ({
  browser,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const context = await browser.newContext();
  await service.signIn(context, "Вера");
  const vera = await context.newPage();
  await openApp(vera, network, "#notebook");
  await openNote(vera);
  await vera.getByLabel("Текст", { exact: true }).fill("Купить корм");
  await vera.getByLabel("Фото или документ").setInputFiles({
    name: "список.txt",
    mimeType: "text/plain",
    buffer: Buffer.from("корм"),
  });
  // Applies to the next such request, so the first press fails and the second one gets through.
  network.next("POST /api/notes", "broken answer");
  await save(vera);
  await expect(vera.locator("#quickNoteForm .error")).toBeVisible();
  await save(vera);
  await expect(vera.locator(".note")).toContainText("Купить корм");
  // One row after two presses: the service has not made a second note out of the repetition.
  expect(notesOf(service)).toMatchObject([{ body: "Купить корм", mime: "text/plain", due_at: null }]);
  // The second press must use the file that the first one has already sent.
  expect(network.calls.filter((call) => call === "POST /api/upload")).toHaveLength(1);
  await context.close();
  await network.close();
});

test("a file that the server has lost since the first press goes up again with the second", async ({
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const galina = await context.newPage();
  const owner = await service.signIn(context, "Галина");
  await openApp(galina, network);
  await openNote(galina);
  await galina.getByLabel("Фото или документ").setInputFiles("src/pages/quilba-icon-512.png");
  // The upload comes through and only the note fails, which leaves a file on the server that no
  // note refers to.
  network.next("POST /api/notes", "outage");
  await save(galina);
  await expect(galina.locator("#quickNoteForm .form-error")).not.toBeEmpty();
  // whoever gives the note up can delete its file at once
  const { files } = (await ask(galina, "/api/storage")).data;
  expect(files).toMatchObject([{ referenced: false }]);
  // Now the file that the dialog remembers is gone, and the second press can't succeed by naming
  // it again.
  service.change(({ run }) => run("delete from files where owner = ?", owner));
  await save(galina);
  await expect(galina.locator("#quickNoteForm")).toBeHidden();
  // The type comes from the joined row in `files`, so it shows that the file was stored anew.
  expect(notesOf(service)).toMatchObject([{ mime: "image/png" }]);
  await network.close();
});

test("a date set by hand stays when the text is touched again", async ({ anna }) => {
  await openNote(anna);
  const [text, due] = [anna.getByLabel("Текст", { exact: true }), anna.getByLabel("Дата и время")];
  await text.fill("напомни завтра в 10:00 врач");
  // Leaving the field lets the dialog deal with the first text before the date is set by hand.
  // Otherwise it might do so afterwards, and the test would try another order.
  await text.blur();
  await due.fill("2031-05-06T07:08");
  // No year has a February 30, so this text names a day but yields no date that could replace the
  // chosen one.
  await text.fill("напомни 30/02 врач");
  await due.focus();
  await expect(anna.getByText("Проверьте дату: такой день не найден.")).toBeVisible();
  await expect(due).toHaveValue("2031-05-06T07:08");
});

test("an answer that comes after the dialog was closed leads nowhere", async ({ anna, service }) => {
  await openNote(anna);
  await anna.getByLabel("Текст", { exact: true }).fill("хлеб");
  // The promise replaces this empty function at once, because its executor runs synchronously.
  let answer = () => {};
  const late = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds back the request itself, so the service learns of the note only after the user has moved
  // on.
  await anna.context().route("**/api/notes", async (route) => {
    await late;
    await route.continue();
  });
  await save(anna);
  await anna.getByRole("button", { name: "Закрыть" }).click();
  const question = anna.getByRole("dialog", { name: "Закрыть, не дожидаясь ответа?" });
  await question.getByRole("button", { name: "Закрыть" }).click();
  await anna.getByRole("button", { name: "Звонки" }).first().click();
  await expect(anna.locator("#main h1")).toHaveText("Звонки");
  answer();
  // The notice shows that the late answer has arrived. Only then does the unchanged heading below
  // mean anything.
  await expect(anna.locator("#notice")).toHaveText("Запись сохранена в блокноте");
  await expect(anna.locator("#main h1")).toHaveText("Звонки");
  expect(notesOf(service)).toHaveLength(1);
});
