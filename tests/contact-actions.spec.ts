/*
 * Checks what the entry menu of the address book leads to: calls, videos, sharing and writing, on
 * good lines, bad lines and none. Each test has openContacts plant the entry in the database and
 * open the contacts page, then lets choose pick an action from the entry's menu. The delivery
 * tests load Anna's page through a faulty line whose settings they change between steps, and count
 * messages afterwards, so that a repeated attempt shows up if it makes a duplicate.
 */
import { readFileSync } from "node:fs";
import type { Page } from "@playwright/test";
import { expectFree, expectTalk, expectVoices, press, screen, state, test } from "./callers";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { expectHeard, takeHeard } from "./heard-sounds";
import { expect, openApp, type TestService } from "./service";
import { test as writers } from "./two-people";

/** The actions that lead from an entry of the address book to the person. */

const status = (page: Page) => page.locator("#status");

/** The first tone of the melody "Мягкая", in Hz. */
const gentle = 262;

async function choose(page: Page, name: string, words: string): Promise<void> {
  await page.getByLabel(`Действия с контактом ${name}`).click();
  await page.getByRole("dialog", { name }).getByText(words, { exact: true }).click();
}

/** Boris is in Anna's address book, and she opens her contacts. */
async function openContacts(service: TestService, page: Page, address = service.address): Promise<void> {
  // Both accounts must exist before this runs. If a name occurs more than once, the order puts the
  // newest account first.
  service.change(({ one, run }) => {
    const idOf = (name: string) =>
      one<{ id: string }>(
        "select id from accounts where json_extract(profile, '$.name') = ? order by created desc",
        name,
      )?.id;
    const [anna, boris] = [idOf("Анна"), idOf("Борис")];
    run("insert or replace into logins (contact, account, confirmed) values ('+79160001422', ?, 0)", boris);
    // The entry holds no account of Boris's; the phone number it shares with the login above is
    // what links the two. An entry already there is left as it is. The values go in by position
    // and so depend on the table's column order.
    run(
      "insert or ignore into address_book values ('boris', ?, 'Боря с работы', '+79160001422', '', 'Отдел кадров', '')",
      anna,
    );
  });
  await page.goto(`${address}/contacts.html`);
  // Waits for the entry to be marked as a member, not merely listed, since the actions inside the
  // app depend on it.
  await expect(page.locator('.member[data-entry="boris"]')).toBeVisible();
}

test("a member is called from the address book, and calls back there", async ({ anna, boris, service }) => {
  await openApp(anna, service, "#more");
  await anna.getByLabel("Меню приложения").click();
  await anna.getByRole("button", { name: "Мелодии звонков и сообщений" }).click();
  await anna.getByLabel("Мелодия: Аудиозвонок").selectOption("Мягкая");
  await openContacts(service, anna);
  await choose(anna, "Боря с работы", "Аудиозвонок");
  await press(boris, "Ответить на входящий звонок");
  await expectTalk({ anna, boris });
  // Anna sees the name from her own address book, not "Борис" from his profile.
  await expect(screen(anna).locator("h2")).toHaveText("Боря с работы");
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await expectFree(page);

  await takeHeard(anna);
  await boris.getByRole("button", { name: "Аудиозвонок" }).click();
  await expect(state(anna)).toHaveText("Входящий звонок");
  // The melody was picked in the app, while the call rings on the contacts page, so the choice has
  // to carry over from one page to the other.
  await expectHeard(anna, gentle);
  await press(anna, "Ответить на входящий звонок");
  await expectTalk({ anna, boris });
  // leaving for the chats would end the call, so the browser asks for a confirmation
  await screen(anna).press("Escape");
  // The wait is set up before the click, and the click isn't awaited yet: it can't finish while
  // the question is open. Dismissing keeps the page and the call, and then the click settles.
  const question = anna.waitForEvent("dialog");
  const step = anna.getByRole("link", { name: "Чаты", exact: true }).click();
  await (await question).dismiss();
  await step;
  await expectVoices({ anna, boris });
  // leaving the page all the same ends the call
  await anna.goto("about:blank");
  await expect(screen(boris)).toBeHidden({ timeout: 5000 });
});

/**
 * Adds a line in front of the service that a test can disturb: closed blocks one kind of request
 * until it is null again, next spoils a single answer, and delayMs slows the traffic down.
 */
const testOnBadLine = writers.extend<{ line: FaultyNetwork }>({
  line: async ({ service }, use) => {
    const line = await openFaultyNetwork(service);
    await use(line);
    await line.close();
  },
});

async function sendVideo(page: Page, name: string, mimeType: string, file: string): Promise<void> {
  // Listening starts before the menu is used, or the file chooser could open unnoticed. The page
  // sees the name and type given here, so film.webm from the disk can arrive as "Ладога.webm".
  const chooser = page.waitForEvent("filechooser");
  await choose(page, "Боря с работы", "Отправить видео");
  await (await chooser).setFiles({ name, mimeType, buffer: readFileSync(`tests/media/${file}`) });
}

testOnBadLine(
  "a video arrives once although its answer is lost, and only then counts as sent",
  async ({ anna, boris, line, service }) => {
    await openContacts(service, anna, line.address);
    // An MP4 container with sound alone isn't a video and is turned down before anything is sent.
    await sendVideo(anna, "звук.m4a", "audio/mp4", "sound.m4a");
    await expect(status(anna)).toHaveText("Выберите видео");
    line.closed = "POST /api/thread";
    await sendVideo(anna, "Ладога.webm", "video/webm", "film.webm");
    await expect(status(anna)).toHaveText("Отправка сохранена на устройстве. Повторим при подключении.");
    // The broken answer is prepared before the line opens, so that the automatic repeat runs into
    // it. The server then has the video while the page doesn't know, and has to send once more;
    // the count of one at the end shows that both attempts made a single message.
    line.next("POST /api/thread", "broken answer");
    line.closed = null;
    await expect(status(anna)).toHaveText("Видео отправлено в QUILBA.", { timeout: 20_000 });

    // Without the delay the chat could open before "Открываем…" was seen.
    line.delayMs = 700;
    await choose(anna, "Боря с работы", "QUILBA · Написать");
    await expect(status(anna)).toHaveText("Открываем…");
    line.delayMs = 0;
    await expect(anna.locator("#messageInput")).toBeVisible();
    await expect(anna.locator(".chat-head, #thread").getByText("Борис").first()).toBeVisible();
    await boris.locator("[data-chat]", { hasText: "Анна" }).click();
    for (const page of [anna, boris]) await expect(page.locator("#messages [data-message-id]")).toHaveCount(1);
  },
);

testOnBadLine("an entry is passed on into a conversation, once", async ({ anna, boris, line, service }) => {
  await openContacts(service, anna, line.address);
  await choose(anna, "Боря с работы", "Поделиться");
  const dialog = anna.getByRole("dialog", { name: "Поделиться контактом" });
  await expect(dialog.getByLabel("Куда отправить")).toHaveValue("");
  await expect(dialog.getByRole("button", { name: "Отправить контакт" })).toBeDisabled();
  await dialog.getByLabel("Куда отправить").selectOption("Борис · личная переписка");
  // Three presses follow. The first doesn't get through, the second arrives but its answer is
  // spoilt, and the third is confirmed. Boris must still end up with one message.
  line.closed = "POST /api/address-book/share";
  await dialog.getByRole("button", { name: "Отправить контакт" }).click();
  await expect(dialog.getByRole("status")).toHaveText(
    "Не удалось связаться с сервером. Проверьте интернет и повторите.",
  );
  line.closed = null;
  line.next("POST /api/address-book/share", "broken answer");
  await dialog.getByRole("button", { name: "Отправить контакт" }).click();
  await expect(dialog.getByRole("status")).toHaveText("Сервер временно недоступен. Попробуйте позже.");
  await dialog.getByRole("button", { name: "Отправить контакт" }).click();
  await expect(status(anna)).toHaveText("Контакт отправлен в выбранную переписку.");
  await boris.locator("[data-chat]", { hasText: "Анна" }).click();
  await expect(boris.locator("#messages [data-message-id]")).toHaveCount(1);
  await expect(boris.locator("#messages")).toContainText("+79160001422");

  // whoever has closed the dialog learns the same
  await choose(anna, "Боря с работы", "Поделиться");
  await dialog.getByLabel("Куда отправить").selectOption("Борис · личная переписка");
  // The delay leaves time to close the dialog before the answer comes. The outcome then appears in
  // the page's own status line, and this sharing adds the second message.
  line.delayMs = 1500;
  line.next("POST /api/address-book/share", "broken answer");
  await dialog.getByRole("button", { name: "Отправить контакт" }).click();
  await dialog.getByRole("button", { name: "Закрыть" }).click();
  await expect(status(anna)).toContainText("Нет подтверждения, что контакт «Боря с работы» отправлен.");
  await expect(boris.locator("#messages [data-message-id]")).toHaveCount(2);

  // it has arrived all the same, so sending it again makes no third message
  line.delayMs = 0;
  // After a confirmed sharing a new dialog makes a new message, as above. After an unconfirmed one
  // it has to repeat the earlier attempt, even though that dialog was closed.
  await choose(anna, "Боря с работы", "Поделиться");
  await dialog.getByLabel("Куда отправить").selectOption("Борис · личная переписка");
  await dialog.getByRole("button", { name: "Отправить контакт" }).click();
  await expect(status(anna)).toHaveText("Контакт отправлен в выбранную переписку.");
  const sent = "select count(*) as count from messages where body like 'Боря с работы%'";
  expect(service.change(({ one }) => one(sent))).toEqual({ count: 2 });
});

writers(
  "without a network the book opens, and a call goes over the phone's own line",
  async ({ anna, boris, service }) => {
    // the requests of the first visit didn't go through the worker
    await anna.reload();
    await expect(anna.locator("#messageInput")).toBeVisible();
    await openContacts(service, anna);
    await anna.context().setOffline(true);
    // With the network off, this reload can be answered only from what the worker has kept, so the
    // visit before it had to be complete.
    await anna.reload();
    await expect(anna.locator('.member[data-entry="boris"]')).toBeVisible();
    await choose(anna, "Боря с работы", "Видеозвонок");
    const offer = anna.getByRole("dialog", { name: "Нет связи с интернетом" });
    await expect(offer.getByRole("link", { name: "Позвонить по SIM" })).toHaveAttribute("href", "tel:+79160001422");
    await offer.getByRole("button", { name: "Закрыть" }).click();
    // Deleting needs the server, so it fails here and the entry has to stay: the next step opens
    // its menu again.
    await choose(anna, "Боря с работы", "Удалить");
    await anna.getByRole("button", { name: "Удалить", exact: true }).click();
    await expect(status(anna)).toHaveText("Не удалось связаться с сервером. Проверьте интернет и повторите.");

    await choose(anna, "Боря с работы", "QUILBA · Написать");
    await anna.locator("#messageInput").fill("Уже в лесу");
    await anna.locator("#sendForm [type=submit]").click();
    // The message shows up on Anna's side while it is still unsent. Once the network is back it
    // must reach Boris without another press, within twenty seconds.
    await expect(anna.locator("#messages")).toContainText("Уже в лесу");
    await anna.context().setOffline(false);
    await expect(boris.locator("[data-chat]", { hasText: "Анна" })).toContainText("Уже в лесу", { timeout: 20_000 });
  },
);
