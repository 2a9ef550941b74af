/*
 * Holds a table of forms, each with the steps and expected data that a test needs to change one
 * record from two sides, and the helpers that carry them out. `openForm` signs in, loads the app,
 * lets `begin` lay down the record, reloads and calls `open`. The test itself then posts
 * `elsewhere`, calls `change`, presses the `save` button and compares `read` with `result`. The
 * expected records are partial, but lists in them must match in length and order.
 */
import type { BrowserContext, Page } from "@playwright/test";
import { openApp, type TestService } from "./service";
import { post } from "./two-people";

/** The forms that change something that is there already, each with one change of its record. */

export interface SavedRecord {
  /** The record as the form finds it. */
  begin?: (page: Page, service: TestService, anna: string) => unknown;
  /**
   * Runs right after the reload in `openForm`, and leaves the form on the screen.
   */
  open: (page: Page) => Promise<void>;
  /** What the other device saves while the form stands open: path and body. */
  elsewhere: [path: string, body: object];
  /**
   * Only fills in the form. Pressing the button is left to the test, which may do something in
   * between.
   */
  change: (page: Page) => Promise<void>;
  /**
   * The exact name of the button. Several forms share «Сохранить», so the tests take the last
   * match on the page.
   */
  save: string;
  /** Where the record is read, and what it has in the end. */
  result: [path: string, record: Record<string, unknown> | unknown[]];
  /** Takes the change back, and what the record has then. */
  undo?: [undo: (page: Page) => Promise<void>, record: Record<string, unknown>];
}

const licence = {
  has_license: true,
  legal_name: "ООО «Осмотр»",
  inn: "1600000012",
  license: "Л041",
  address: "Казань",
  services: "Терапия",
};

const first = { group: "lake", post: "first" };
/**
 * Spread first and then overridden, so that each expected record also says which buttons must stay
 * off.
 */
const noButtons = { comments: false, discuss: false, question: false, direct: false, pollId: null };

const topic = { group: "forum", topic: "plants" };
const day = 86_400_000;
/**
 * Worked out once, when the module loads: the date that the other device sends and the one
 * expected in the end must be the same number.
 */
const term = Date.now() + 30 * day;

/** A forum with two topics, of which Boris may read one for a day. */
function addForum(service: TestService, anna: string): void {
  service.change(({ run }) => {
    run("insert into accounts (id, profile, created) values ('boris', '{\"name\":\"Борис\"}', 0)");
    const forum =
      "insert into chats (id, scope, owner, title, format, created) values ('forum', 'group', ?, 'Сад', 'Форум', 0)";
    run(forum, anna);
    for (const account of [anna, "boris"]) run("insert into members (chat, account) values ('forum', ?)", account);
    // The expected results find a topic by its position, `[{}, { closed: 1 }]`: two topics, with
    // `plants` as the second. Another topic in this forum would upset them.
    const add = "insert into topics (id, chat, title, kind, created) values (?, 'forum', ?, ?, 0)";
    run(add, "questions", "Вопросы", "discussion");
    run(add, "plants", "Рассада", "materials");
    // Ends in one day, while `term` is 30 days ahead, so a test can tell the old date from the one
    // that the other device sets. The insert names no columns, so its values must keep the order
    // of the table.
    run("insert into topic_grants values ('plants', 'boris', ?, 0)", Date.now() + day);
  });
}

/**
 * Walks from the list of chats to the topic `plants`, the one that `topic` names, and unfolds one
 * section of it. It needs the data of `addForum`.
 */
async function openTopic(page: Page, section: string): Promise<void> {
  await page.locator(".chat-row", { hasText: "Сад" }).click();
  await page.getByRole("button", { name: "Переписка участников" }).click();
  await page.locator("#chatSettings").click();
  await page.getByRole("button", { name: "Темы и материалы" }).click();
  await page.locator(".topic", { hasText: "Рассада" }).getByRole("button").click();
  await page.getByText(section, { exact: true }).click();
}

async function openProfile(page: Page, fold: string): Promise<void> {
  await page.getByLabel("Меню приложения").click();
  await page.locator("#profileButton").click();
  await page.locator("#profileForm").getByText(fold).click();
}

/**
 * The keys are more than titles of tests: `sent-forms.spec.ts` picks out some entries by them, so
 * a key that changes here has to change there too.
 */
export const records: Record<string, SavedRecord> = {
  "the own profile": {
    begin: (page) => post(page, "public-identity", { nickname: "anna", phone_visibility: "none" }),
    open: (page) => openProfile(page, "О себе и доставка"),
    elsewhere: ["profile", { name: "Анна", roles: ["Мастер"], invite_policy: "all", bio: "Пеку хлеб" }],
    // The other device sends the name «Анна» along with its own fields. The new name has to win
    // over it, while the bio stays. `roles` is sent as a list, and read back as the single `role`.
    change: (page) => page.getByLabel("Имя / название").fill("Анна К."),
    save: "Сохранить профиль",
    result: ["me", { profile: { name: "Анна К.", role: "Мастер", invite_policy: "all", bio: "Пеку хлеб" } }],
    undo: [(page) => page.getByLabel("Имя / название").fill("Анна"), { profile: { name: "Анна" } }],
  },
  "a clinic's licence": {
    begin: (page) => post(page, "clinic-application", licence),
    open: (page) => openSection(page, "clinics"),
    elsewhere: ["clinic-application", { ...licence, address: "Пермь" }],
    // The form turns Л041 into Л042 and the other device Казань into Пермь. Each still has the old
    // value of the other's field, and neither may come back.
    change: (page) => page.getByLabel("Номер лицензии").fill("Л042"),
    save: "Сохранить данные лицензии",
    result: ["clinic-application", { license: "Л042", address: "Пермь" }],
    undo: [(page) => page.getByLabel("Номер лицензии").fill("Л041"), { license: "Л041" }],
  },
  "the interests in the feed": {
    open: async (page) => {
      await openSection(page, "vb");
      await page.getByRole("button", { name: "Мои интересы" }).click();
    },
    elsewhere: ["feed/preferences", { interests: ["Дом"], personalized: false }],
    // A click switches the interest over, so the same click serves as the undo. Both devices
    // change one list here: «Спорт» and «Дом» are each added to an empty one, and both must be in
    // the result.
    change: (page) => page.getByText("Спорт", { exact: true }).click(),
    save: "Сохранить",
    result: ["feed/preferences", { interests: ["Спорт", "Дом"], personalized: false }],
    undo: [(page) => page.getByText("Спорт", { exact: true }).click(), { interests: [] }],
  },
  "who may call": {
    open: async (page) => {
      await openProfile(page, "Связь и приглашения");
      await page.getByRole("button", { name: "Звонки и голосовые" }).click();
    },
    elsewhere: ["communication-preferences", { peer: "*", calls: true, voice: false }],
    // The form switches calls off and the other device voice, so both end as false. The undo
    // expects `voice: true`, because no other device writes in that journey.
    change: (page) => page.getByLabel("Разрешить входящие аудио- и видеозвонки").last().uncheck(),
    save: "Сохранить",
    result: ["communication-preferences?peer=*", { calls: false, voice: false }],
    undo: [
      (page) => page.getByLabel("Разрешить входящие аудио- и видеозвонки").last().check(),
      { calls: true, voice: true },
    ],
  },
  "the buttons under a post": {
    // The channel and its member go straight into the database, and have to be there before the
    // post is sent to it. The ids `lake` and `first` are those that `first` asks for.
    async begin(page, service, anna) {
      service.change(({ run }) => {
        run(
          `insert into chats (id, scope, owner, title, format, created)
           values ('lake', 'group', ?, 'Ладога рядом', 'Канал', 0)`,
          anna,
        );
        run("insert into members (chat, account) values ('lake', ?)", anna);
      });
      await post(page, "thread", { scope: "group", target: "lake", id: "first", body: "Стоянка открыта", media: null });
    },
    async open(page) {
      await page.locator(".chat-row", { hasText: "Ладога рядом" }).click();
      await page.getByRole("button", { name: "Настроить кнопки" }).click();
    },
    elsewhere: ["channel-posts/options", { ...first, actions: { ...noButtons, comments: true } }],
    change: (page) => page.getByRole("checkbox", { name: "Вопросы" }).check(),
    save: "Сохранить кнопки",
    result: [
      `channel-posts/options?${new URLSearchParams(first)}`,
      { actions: { ...noButtons, comments: true, question: true } },
    ],
    undo: [(page) => page.getByRole("checkbox", { name: "Вопросы" }).uncheck(), { actions: noButtons }],
  },
  "a note": {
    // The notebook comes before the note that names it. The other device pins the note with
    // `true`, and the list answers with 1.
    begin: (_, service, anna) =>
      service.change(({ run }) => {
        run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", anna);
        run(
          `insert into notes (id, owner, notebook, body, pinned, source, created, updated)
           values ('bread', ?, 'home', 'Хлеб', 0, '', 1, 1)`,
          anna,
        );
      }),
    async open(page) {
      await openSection(page, "notebook");
      await page.locator("[data-note]").getByRole("button", { name: "Изменить" }).click();
    },
    elsewhere: ["notes", { id: "bread", revision: 0, notebook: "home", body: "Хлеб", due_at: null, pinned: true }],
    change: (page) => page.getByLabel("Текст").fill("Хлеб и соль"),
    save: "Сохранить",
    result: ["notes?notebook=home&state=active", [{ body: "Хлеб и соль", pinned: 1 }]],
  },
  "a master's card": {
    async open(page) {
      // Leaves the app for a page of its own. Built from the current address, it keeps host and
      // port, and so stays on the `line` that the test has chosen.
      await page.goto(new URL("/beauty-public-profile.html", page.url()).href);
    },
    elsewhere: ["beauty/card", { photo: "", address: "", phone: "", email: "anna@example.ru" }],
    // Read back as +79171002030: the 8 in front has become +7, and the spaces and hyphens are
    // gone. The other device sends an empty phone, which must not wipe this one out.
    change: (page) => page.getByLabel("Телефон для клиентов").fill("8 917 100-20-30"),
    save: "Сохранить",
    result: ["beauty/card", { phone: "+79171002030", email: "anna@example.ru" }],
    undo: [(page) => page.getByLabel("Телефон для клиентов").fill(""), { phone: "" }],
  },
  "the people who see no statuses": {
    begin(_, service, anna) {
      service.change(({ run }) => {
        // The id is also the name in the profile, so the labels in the form can be found by it.
        for (const name of ["yana", "boris", "vera"]) {
          run("insert into accounts (id, profile, created) values (?, ?, 0)", name, JSON.stringify({ name }));
          run("insert into relations (account, kind, peer) values (?, 'contacts', ?)", anna, name);
        }
        run("insert into publication_audiences (account, audience) values (?, 'contacts_except')", anna);
        run("insert into publication_exclusions (account, peer) values (?, 'yana')", anna);
      });
    },
    async open(page) {
      await openSection(page, "stories");
      await page.getByRole("button", { name: "Опубликовать" }).click();
    },
    elsewhere: ["publication-privacy", { audience: "contacts_except", excluded: ["yana", "vera"] }],
    // One name goes and one comes. From `yana`, the other device makes `yana, vera` and this form
    // makes `boris`. Together that is `boris, vera`: `yana` stays away although the other list
    // still has her. The undo ticks only `yana` again, so `boris` remains.
    async change(page) {
      await page.getByLabel("yana").uncheck();
      await page.getByLabel("boris").check();
    },
    save: "Сохранить исключения",
    result: ["publication-privacy", { excluded: ["boris", "vera"] }],
    undo: [(page) => page.getByLabel("yana").check(), { excluded: ["boris", "yana"] }],
  },
  "the settings of a topic": {
    begin: (_, service, anna) => addForum(service, anna),
    open: (page) => openTopic(page, "Настройки темы"),
    elsewhere: ["group-topics/configure", { ...topic, closed: false, commentsTopic: "questions" }],
    // Sent as `closed` and `commentsTopic`, but read back as the number 1 and `comments_topic`.
    change: (page) => page.getByLabel("Только чтение для участников").check(),
    save: "Сохранить настройки темы",
    result: ["group-topics?group=forum", { topics: [{}, { closed: 1, comments_topic: "questions" }] }],
    undo: [(page) => page.getByLabel("Только чтение для участников").uncheck(), { topics: [{}, { closed: 0 }] }],
  },
  "the permission to read a topic": {
    begin: (_, service, anna) => addForum(service, anna),
    open: (page) => openTopic(page, "Доступ и срок участия"),
    elsewhere: ["group-topics/topic-access/grant", { ...topic, member: "boris", expiresAt: term, canPublish: false }],
    // The form was opened with the end date of one day. Saving it must keep the later `term` from
    // the other device, and add only the right to publish.
    change: (page) => page.getByLabel("Разрешить публикации в теме").check(),
    save: "Предоставить доступ",
    result: [
      `group-topics/topic-access?${new URLSearchParams(topic)}`,
      { grants: [{ member: "boris", expiresAt: term, canPublish: true }] },
    ],
    undo: [
      (page) => page.getByLabel("Разрешить публикации в теме").uncheck(),
      { grants: [{ member: "boris", canPublish: false }] },
    ],
  },
};

export const openSection = (page: Page, route: string) =>
  page.evaluate((route) => {
    // Changes only the fragment, so no page is loaded. Nothing here waits for the section to be
    // drawn: that is left to the next locator of the caller.
    location.hash = route;
  }, route);

/** What the service has at this path below /api/. */
export const read = (page: Page, path: string) =>
  page.evaluate(async (path) => (await fetch(`/api/${path}`)).json(), path);

interface Device {
  page: Page;
  context: BrowserContext;
  service: TestService;
  /** Reaches the service. */
  line?: Pick<TestService, "address">;
}

/** Signs Anna in on this device, and opens the form with the record in it. */
export async function openForm(
  { begin, open }: Pick<SavedRecord, "begin" | "open">,
  { page, context, service, line = service }: Device,
): Promise<void> {
  // The cookie has to be in the context before the app is loaded.
  const anna = await service.signIn(context, "Анна");
  await openApp(page, line);
  // Needs a loaded page, since some entries post from it. Others change the database and may
  // return nothing to wait for.
  await begin?.(page, service, anna);
  // The app was loaded before `begin` wrote its data, so it has to read everything again before
  // the form opens.
  await page.reload();
  await open(page);
}
