/*
 * Closes dialogs while their work is still under way and checks what Anna is told and what is
 * kept. A test leads her to a filled form, makes the line slow, the answer broken or the device
 * busy, then presses the button and leaves. The result is looked for in `toast`, which stays when
 * the dialog is gone. `found`, `publish` and `allow` prepare communities and posts by direct
 * requests, before the trouble begins. The tables `buttons` and `devices` become one test for each
 * row.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "@playwright/test";
import { fillDevice } from "./filled-device";
import { holdDevice } from "./held-device";
import { expect, openApp } from "./service";
import { post, overBadLine as test } from "./two-people";

/**
 * Anna presses the button and closes the dialog. What doesn't get through is not gone without a word; where closing would
 * stop it, she is asked.
 */

const toast = (page: Page) => page.locator("#notice");

/** Presses a button whose request takes long, and closes the dialog before there is an answer. */
async function pressAndLeave(page: Page, name: string): Promise<void> {
  await page.locator("#modal").getByRole("button", { name, exact: true }).click();
  // Time for the request to start, but far less than the 1500 ms that the tests put on an answer.
  await page.waitForTimeout(300);
  // For dialogs that close without a question. Where the app asks first, the tests press Escape
  // themselves.
  await page.keyboard.press("Escape");
  await expect(page.locator("#modal")).toBeHidden();
}

/**
 * A new request id goes with each call. The title is the same for all, so callers find a community
 * by the id that comes back.
 */
const found = (page: Page, format: string, access = "open") =>
  post(page, "groups", {
    requestId: randomUUID(),
    title: "Ладога",
    topic: "Озеро",
    format,
    access,
    description: "Лодки",
  });

/**
 * The community was made by a request and not on this screen, so it is opened from the list, by
 * its id.
 */
async function openChat(page: Page, group: string): Promise<void> {
  await page.getByRole("button", { name: "Чаты" }).first().click();
  await page.locator(`[data-chat="${group}"]`).click();
}

/** Chooses the buttons under the post of a channel. */
const allow = (page: Page, group: string, more: object) => {
  // The whole set is sent each time, and `more` comes last to override it: with a `pollId` alone,
  // direct messages stay open and the rest stays closed.
  const actions = { comments: false, discuss: false, question: false, direct: true, pollId: null, ...more };
  // One id serves for both, because `publish` gives the post the id of its channel.
  return post(page, "channel-posts/options", { group, post: group, actions });
};

/** A channel with one post. */
async function publish(page: Page): Promise<string> {
  const { id: group } = await found(page, "Канал");
  // The post takes the channel's own id, and `allow` counts on that.
  await post(page, "thread", { scope: "group", target: group, id: group, body: "Топим в субботу", media: null });
  // Without anything added, the direct message is the one button that is open.
  await allow(page, group, {});
  return group;
}

async function openPost(page: Page, group: string, button: string): Promise<void> {
  await openChat(page, group);
  await page.locator(".channel-post-actions").getByRole("button", { name: button, exact: true }).click();
}

/**
 * `said` is a part of the message, so it may begin in the middle of a sentence.
 */
const cards = [
  { name: "Опрос", path: "chat-polls", button: "Создать опрос", said: "Нет подтверждения, что опрос создан." },
  { name: "Мероприятие", path: "chat-events", button: "Создать мероприятие", said: "что мероприятие создано." },
];

test("a poll and an event whose dialog was closed too early", async ({ anna, network }) => {
  // Both cards are made in the same conversation, one after the other. Their messages differ, so
  // the second can't pass on the words of the first.
  for (const { name, path, button, said } of cards) {
    await anna.locator("#attachFile").click();
    await anna.getByRole("button", { name }).click();
    if (name === "Опрос") {
      await anna.getByLabel("Вопрос опроса").fill("Где ночуем?");
      await anna.getByLabel("Вариант ответа 1").fill("У мыса");
      await anna.getByLabel("Вариант ответа 2").fill("На турбазе");
    } else {
      await anna.getByLabel("Название").fill("Сбор у вокзала");
      await anna.getByLabel("Начало").fill("2090-05-01T07:20");
      await anna.getByLabel("Окончание").fill("2090-05-01T07:40");
    }
    // Set after the form is filled, so the trouble falls on the press alone.
    network.delayMs = 1500;
    network.next(`POST /api/${path}`, "broken answer");
    await pressAndLeave(anna, button);
    await expect(toast(anna)).toContainText(said);
    // The next round opens a new form, which should not wait for a slow line.
    network.delayMs = 0;
  }
});

test("a topic and its message whose dialog was closed too early", async ({ anna, network }) => {
  const { id: group } = await found(anna, "Чат");
  await anna.getByRole("button", { name: "Чаты" }).first().click();
  await anna.locator(`[data-chat="${group}"]`).click();
  const openTopics = async () => {
    await anna.locator("#chatSettings").click();
    await anna.getByRole("button", { name: "Темы и материалы" }).click();
  };
  await openTopics();
  await anna.getByLabel("Название темы").fill("Лодки");
  network.delayMs = 1500;
  network.next("POST /api/group-topics/create", "broken answer");
  await pressAndLeave(anna, "Создать тему");
  await expect(toast(anna)).toContainText("Нет подтверждения, что тема создана.");
  // The topic dialog is opened afresh now, and its list should come quickly.
  network.delayMs = 0;
  await openTopics();
  // The lost answer left it open whether the topic exists. This asks the server, and the topic
  // then stands in the list without being made again.
  await anna.getByRole("button", { name: "Проверить создание" }).click();
  // until then the list is still the old one, which opens nothing
  await expect(anna.getByRole("button", { name: "Создать тему" })).toBeVisible();
  await anna.locator(".topic", { hasText: "Лодки" }).getByRole("button").first().click();
  await anna.getByLabel("Сообщение", { exact: true }).fill("Вёсла в сарае");
  // The delay is set again for the message, as it was taken off to look at the topics.
  network.delayMs = 1500;
  network.next("POST /api/group-topics/post", "broken answer");
  await pressAndLeave(anna, "Отправить");
  await expect(toast(anna)).toContainText("Нет подтверждения, что сообщение в теме отправлено.");
});

/** Buttons that write something, each in its dialog. */
const buttons: {
  /**
   * Begins the name of the test, so it reads on into "and its screen is left at once".
   */
  name: string;
  /**
   * The call whose answer is broken, without the leading /api/.
   */
  path: string;
  /**
   * Leaves Anna in the dialog with its button ready to press. Boris is handed over for the rows
   * that need a second person.
   */
  open: (anna: Page, boris: Page) => Promise<void>;
  /**
   * The full name, since `pressAndLeave` compares it exactly.
   */
  button: string;
  said: string;
}[] = [
  {
    name: "an answer to the poll of a post",
    path: "chat-polls",
    // The order matters: the post has to exist before its buttons are set, and the poll before
    // `allow` names it.
    async open(anna) {
      const group = await publish(anna);
      // The id is chosen here, so that the poll can be put under the post without reading the
      // server's answer.
      const poll = { id: randomUUID(), question: "Едем?", options: ["Да", "Нет"], multiple: false };
      await post(anna, "chat-polls", { action: "create", scope: "group", target: group, ...poll });
      await allow(anna, group, { pollId: poll.id });
      await openPost(anna, group, "Опрос");
      await anna.locator("#modal").getByRole("radio", { name: "Да" }).check();
    },
    button: "Сохранить ответ",
    said: "что изменение в опросе «Едем?» сохранено.",
  },
  {
    name: "a poll under a post",
    path: "chat-polls",
    async open(anna) {
      // The channel is published while the arguments are worked out, so it is there before the
      // post is opened.
      await openPost(anna, await publish(anna), "Настроить кнопки");
      await anna.getByRole("button", { name: "Создать опрос" }).click();
      await anna.getByLabel("Вопрос опроса").fill("Где ночуем?");
      await anna.getByLabel("Вариант ответа 1").fill("У мыса");
      await anna.getByLabel("Вариант ответа 2").fill("На турбазе");
    },
    button: "Создать опрос",
    said: "что опрос добавлен к публикации. Он сохранён",
  },
  {
    name: "joining a community",
    path: "groups/join",
    async open(anna, boris) {
      // The community is Boris's, so Anna still has something to join.
      const { id: group } = await found(boris, "Чат");
      // Goes through the list of communities, because this one is not among her chats yet.
      await anna.locator(".bottom [data-route=groups]").click();
      await anna.locator(`[data-group="${group}"]`).click();
    },
    button: "Вступить",
    said: "что вы вступили в «Ладога».",
  },
  {
    name: "letting somebody in",
    path: "groups/requests",
    async open(anna, boris) {
      // In a closed community joining is a request that somebody has to accept.
      const { id: group } = await found(anna, "Чат", "closed");
      // Boris asks before Anna opens the list, so his request is in it when it loads.
      await post(boris, "groups/join", { group, note: "Это я" });
      await openChat(anna, group);
      await anna.locator("#chatSettings").click();
      await anna.getByRole("button", { name: "О группе" }).click();
      await anna.getByRole("button", { name: "Заявки на вступление" }).click();
    },
    button: "Принять",
    said: "Нет подтверждения ответа на заявку: Борис.",
  },
  {
    name: "putting a conversation into the archive",
    path: "chat-options",
    // Needs the conversation with Boris to be open at the start, as the message expected below
    // names it.
    async open(anna) {
      await anna.locator("#chatSettings").click();
      await anna.getByRole("button", { name: "Ещё" }).click();
    },
    button: "Архивировать",
    said: "что настройка переписки «Борис» сохранена.",
  },
];

for (const { name, path, open, button, said } of buttons)
  test(`${name}, and its screen is left at once`, async ({ anna, boris, network }) => {
    // Runs on a good line, before the fault is set. The first row itself sends a POST to
    // chat-polls while preparing, and a fault set earlier would be spent on that.
    await open(anna, boris);
    network.delayMs = 1500;
    network.next(`POST /api/${path}`, "broken answer");
    await pressAndLeave(anna, button);
    // Anna is on another screen when the answer fails, so the message can't depend on the one that
    // she left.
    await anna.locator(".bottom [data-route=more]").click();
    await expect(toast(anna)).toContainText(said);
  });

test("a publication whose dialog was closed too early is finished from its channel", async ({ anna, network }) => {
  const { id: channel } = await found(anna, "Канал");
  await anna.getByRole("button", { name: "Чаты" }).first().click();
  await anna.locator(`[data-chat="${channel}"]`).click();
  const strip = anna.locator("#unfinishedPublication");
  // Shows that the strip is absent before there is anything to finish, so its later appearance
  // means something.
  await expect(strip).toBeHidden();
  await anna.locator("#chatSettings").click();
  await anna.getByRole("button", { name: "Новая публикация с кнопками" }).click();
  await anna.getByLabel("Текст публикации").fill("Топим в субботу");
  await anna.getByLabel("Комментарии").check();
  // Slow but not broken: here it is the closing that interrupts the publication, between its
  // steps.
  network.delayMs = 1500;
  await pressAndLeave(anna, "Опубликовать");
  await expect(toast(anna)).toContainText("Публикация не завершена");
  await expect(strip).toBeVisible();
  network.delayMs = 0;
  // After the reload the strip, the text and the chosen button have to come from what was kept.
  await anna.reload();
  await strip.getByRole("button", { name: "Продолжить" }).click();
  await anna.getByRole("button", { name: "Продолжить публикацию" }).click();
  // The publication was started twice, and exactly one bubble may come of it.
  await expect(anna.locator(".bubble", { hasText: "Топим в субботу" })).toHaveCount(1);
  await expect(strip).toBeHidden();
});

test("a post asks before its dialog closes while its photo is on its way, and once it has gone out waits for the answer", async ({
  anna,
  network,
}) => {
  await anna.evaluate(() => {
    // Changes the route inside the running app, without loading the page again.
    location.hash = "feed";
  });
  await anna.locator("[data-compose-post]").click();
  await anna.locator("#postForm [type=file]").setInputFiles("src/pages/quilba-icon-192.png");
  await anna.getByLabel("Текст — по желанию").fill("Ладога");
  network.delayMs = 1500;
  await anna.locator("#postForm [type=submit]").click();
  // The photo is still going up after 300 ms on this line, so closing now would stop the post.
  await anna.waitForTimeout(300);
  await anna.keyboard.press("Escape");
  // Going back is enough: the button is not pressed again, and the post still appears.
  await anna
    .getByRole("dialog", { name: "Закрыть без сохранения?" })
    .getByRole("button", { name: "Вернуться" })
    .click();
  await expect(anna.locator(".posts")).toContainText("Ладога");
  await anna.locator("[data-compose-post]").click();
  // This time there is no photo, so the press sends the post itself and closing has nothing left
  // to stop.
  await anna.getByLabel("Текст — по желанию").fill("Онега");
  await anna.locator("#postForm [type=submit]").click();
  await anna.waitForTimeout(300);
  await anna.keyboard.press("Escape");
  // Counts the open dialogs of the page, so neither the form nor a question may be left.
  await expect(anna.locator("dialog[open]")).toHaveCount(0);
  await expect(anna.locator(".posts")).toContainText("Онега");
});

test("a note whose form is closed while the device is busy is saved", async ({ anna, service, network }) => {
  // The notebook is put into the database before the screen is opened, so that it is there to be
  // loaded. The select finds Anna's account by her name.
  service.change(({ run }) =>
    run(
      "insert into notebooks (id, owner, title, created) select 'home', id, 'Дом', 1 from accounts where name = 'Анна'",
    ),
  );
  await openApp(anna, network, "#notebook");
  await anna.locator("[data-note-action=new-note]").click();
  const text = anna.locator("#noteForm textarea");
  await text.fill("Купить");
  // The first text is stored before the device is held. What is typed afterwards is not, and that
  // is the part at risk.
  await expect(anna.locator("#noteForm")).toContainText("Черновик сохранён на устройстве");
  const free = await holdDevice(anna);
  await text.fill("Купить корм");
  // The press falls into the time when the device is held, so the form is gone before the note can
  // be written.
  await pressAndLeave(anna, "Сохранить");
  // Let go after the dialog has closed, so the saving ends with no form on the screen.
  await free();
  await expect(toast(anna)).toHaveText("Изменение сохранено на устройстве и ожидает отправки");
  // The later text must win over the draft «Купить», which was stored before.
  await expect(anna.locator(".note")).toContainText("Купить корм");
});

test("a status whose form is closed before its audience has loaded", async ({ anna, network }) => {
  await openApp(anna, network, "#stories");
  const compose = anna.locator("[data-compose-post]");
  await compose.click();
  // An enabled choice shows that the audience has loaded, so the first visit leaves a complete
  // form.
  await expect(anna.getByLabel("Кто увидит")).toBeEnabled();
  await anna.getByLabel("Текст Stories").fill("Ладога");
  // Wait for the draft before leaving: the second visit has to find the text again.
  await expect(anna.locator("[data-draft-status]")).toContainText("сохранены на устройстве");
  await anna.keyboard.press("Escape");
  // Set before the form opens again, so the audience is still on its way when the button is
  // pressed 1.5 s too early.
  network.delayMs = 1500;
  await compose.click();
  await expect(anna.getByLabel("Текст Stories")).toHaveValue("Ладога");
  await pressAndLeave(anna, "Опубликовать Stories");
  await expect(toast(anna)).toContainText("Stories не опубликована.");
  await compose.click();
  // The status was not published, so its text must still be there to try again.
  await expect(anna.getByLabel("Текст Stories")).toHaveValue("Ладога");
});

/**
 * `trouble` upsets the device and may hand back a function that ends it. `until` names what must
 * be among the calls before Anna leaves: on the full device the upload has begun by then.
 */
const devices = [
  { name: "a busy device", trouble: holdDevice, until: "" },
  { name: "a full device", trouble: fillDevice, until: "POST /api/upload" },
];

for (const { name, trouble, until } of devices)
  test(`a status whose photo was given up isn't published by ${name}`, async ({ anna, service, network }) => {
    await openApp(anna, network, "#stories");
    await anna.locator("[data-compose-post]").click();
    await expect(anna.getByLabel("Кто увидит")).toBeEnabled();
    await anna.locator("#postForm [type=file]").setInputFiles("src/pages/quilba-icon-192.png");
    await anna.getByRole("button", { name: "Применить", exact: true }).click();
    // The photo must be in the form before the trouble starts, so that the trouble meets the
    // publishing and not the choosing.
    await expect(anna.locator("#postForm .fragment button")).toBeVisible();
    const end = await trouble(anna);
    network.delayMs = 1500;
    // `pressAndLeave` would not do here: it expects the dialog to close at once, and this one asks
    // a question.
    await anna.getByRole("button", { name: "Опубликовать Stories" }).click();
    // The calls are joined into one text, so that a part of it can be looked for.
    await expect.poll(() => network.calls.join()).toContain(until);
    await anna.keyboard.press("Escape");
    const question = anna.getByRole("dialog", { name: "Закрыть без сохранения?" });
    // In the test of the post Anna went back at this question; here she gives the publication up.
    await question.getByRole("button", { name: "Закрыть" }).click();
    // Called where there is something to undo. It comes after the form is closed, so work that was
    // waiting goes on now and must notice that it was given up.
    await end?.();
    await expect(toast(anna)).toContainText("Публикация отменена");
    // The message tells what the page believes; the database shows that no such status was stored.
    expect(service.change(({ all }) => all("select id from posts where kind = 'story' and body = ''"))).toEqual([]);
  });
