/*
 * Drives the salon's back office through a browser, while records are put into or read from the
 * database behind its back. Before each test a salon with two branches is created for the account
 * signed in to the page's context. Tests of bad lines open the office at the address of a faulty
 * network and set its faults just before the step that should meet them. What they check above all
 * is that typed text is kept, that a repeated sending makes no second record, and that history,
 * focus and drafts follow the form.
 */
import type { Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { expect, type TestService, test } from "./service";

/** The back office of a salon, over lines that break, and in several windows. */

const save = "POST /api/beauty-crm/save";

/** Anna's salon with two branches. */
function addSalon(service: TestService, owner: string): void {
  // The ids "salon", "baumana" and "mira" are fixed because addresses, records and branch choices
  // in the tests name them directly.
  service.change(({ run }) => {
    run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Верба»', ?, 1)", owner);
    for (const [id, title] of [
      ["baumana", "На Баумана"],
      ["mira", "Дербышки"],
    ])
      run("insert into beauty_branches (id, org, title, address) values (?, 'salon', ?, 'Казань')", id, title);
  });
}

/**
 * The order of the members counts, as addRecords unpacks them by position. Clients and catalog
 * items are given an empty branch here, visits and price overrides a real one.
 */
type Row = readonly [id: string, branch: string, kind: string, isArchived: 0 | 1, payload: object];

const addRecords = (service: TestService, rows: readonly Row[]): void =>
  service.change(({ run }) => {
    // Each record starts at version 1, so a test that plays a colleague must raise the version
    // itself, as in setting it to 2 for the moved visit.
    for (const [id, branch, kind, isArchived, payload] of rows)
      run(
        "insert into crm_records (id, org, branch, kind, version, archived, payload) values (?, 'salon', ?, ?, 1, ?, ?)",
        id,
        branch,
        kind,
        isArchived,
        JSON.stringify(payload),
      );
  });

const section = (page: Page, name: string) => page.locator("#nav a", { hasText: name }).click();
/**
 * A click on the summary toggles the fold, so calling this on an open form closes it.
 */
const openForm = (page: Page) => page.locator(".adding summary").first().click();
const saveForm = (page: Page) => page.locator("form[data-kind] [type=submit]").first().click();
const rows = (page: Page) => page.locator(".records tbody tr");
const status = (page: Page) => page.locator("#status");

/**
 * Only the address is needed, so the service and a faulty network both fit. The form is awaited as
 * attached, not visible, because on a phone it lies in a closed fold. Waiting for the branch value
 * as well keeps a test from typing before the page has settled on it.
 */
async function openClients(page: Page, { address }: Pick<FaultyNetwork, "address">, branch = ""): Promise<void> {
  await page.goto(`${address}/beauty-crm.html?business=salon&branch=${branch}#clients`);
  await expect(page.getByRole("heading", { name: "Клиенты" })).toBeVisible();
  await expect(page.locator("#branch")).toHaveValue(branch);
  await expect(page.locator("form[data-kind=client]")).toBeAttached();
}

test.beforeEach(async ({ context, service, page }) => {
  // The narrow window is the default here. Tests that need the form and the list side by side
  // widen it themselves.
  await page.setViewportSize({ width: 390, height: 844 });
  addSalon(service, await service.signIn(context, "Анна"));
});

test("whose salon can't be read is offered no new one, also when he goes back", async ({ page, service }) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network);
  // The change of section adds the history step that goBack takes later.
  await section(page, "Зарплата");
  // A closed request fails until it is opened again, unlike a fault set with next, so going back
  // meets the same failure as the reload did.
  network.closed = "GET /api/beauty-crm/state";
  await page.reload();
  const failure = page.getByRole("alert").filter({ hasText: "Не удалось загрузить" });
  await expect(failure).toBeVisible();
  await page.goBack();
  await expect(page).toHaveURL(/#clients$/);
  await expect(failure).toBeVisible();
  network.heal();
  // The button inside the alert reads again in place, and the form may appear only now that the
  // salon is known.
  await failure.getByRole("button").click();
  await expect(page.getByRole("heading", { name: "Клиенты" })).toBeVisible();
  await expect(page.locator("form[data-kind=client]")).toBeAttached();
  await network.close();
});

test("whoever leaves the journal open over New Year finds the new day marked in it, of the new month", async ({
  page,
  service,
}) => {
  service.change(({ run, one }) => {
    const anna = one<{ id: string }>("select id from accounts where name = 'Анна'")?.id;
    run(
      `insert into beauty_services (id, owner, org, branch, title, duration, price, created)
         values ('cut', ?, 'salon', 'mira', 'Стрижка', 60, 1500, 1)`,
      anna,
    );
    // Each day serves as the id of both its slot and its visit. At noon UTC the date is the same
    // in most time zones, so each visit falls on the day it is named after.
    for (const day of ["2026-12-31", "2027-01-01"]) {
      const start = Date.parse(`${day}T12:00Z`);
      run(
        `insert into beauty_slots (id, owner, service, start, "end") values (?, ?, 'cut', ?, ?)`,
        day,
        anna,
        start,
        start,
      );
      run(
        `insert into beauty_visits (id, slot, service, client, master, org, branch, start, "end", price)
           values (?, ?, 'cut', ?, ?, 'salon', 'mira', ?, ?, 1500)`,
        day,
        day,
        anna,
        anna,
        start,
        start,
      );
    }
  });
  // The clock must be replaced before the page loads, or the page would start with the real date.
  // From 18:00 UTC on 31 December, twelve hours forward lead to 06:00 on 1 January, which changes
  // day, month and year at once.
  await page.clock.install({ time: "2026-12-31T18:00Z" });
  await page.goto(`${service.address}/beauty-crm.html?business=salon#journal`);
  const today = page.locator('.records [aria-current="date"]');
  await expect(today).toContainText("31.12.2026");
  await page.clock.fastForward("12:00:00");
  await expect(today).toContainText("01.01.2027");
  await expect(page.locator("#month")).toHaveValue("2027-01");
});

test("a month that is chosen while the branch of the address is looked up stays chosen", async ({ page, service }) => {
  let answer = () => {};
  // This promise is the gate that holds back the lookup. Its executor runs at once, so answer
  // already points to the real resolve when the test calls it.
  const chosen = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route("**/api/beauty-business/details?*", async (route) => {
    await chosen;
    await route.continue();
  });
  // Listening starts before the navigation and is awaited after it, otherwise the request could
  // pass unnoticed.
  const lookUp = page.waitForRequest("**/api/beauty-business/details?*");
  await page.goto(`${service.address}/beauty-crm.html?business=salon&branch=mira`);
  await lookUp;
  // The month is filled in the gap between the request and its answer, which is the moment at
  // which a late answer could overwrite it.
  await page.locator("#month").fill("2031-01");
  answer();
  // The branch shows that the answer has been worked in; only after that does the check of the
  // month prove anything.
  await expect(page.locator("#branch")).toHaveValue("mira");
  await expect(page.locator("#month")).toHaveValue("2031-01");
});

test("an empty table speaks of a form only where there is one", async ({ page, service }) => {
  const byForm = page.getByText("Пока нет записей. Добавьте первую через форму.");
  // The keys are the fragments of the sections, the values a piece of the banner shown there while
  // no branch is chosen.
  const missing = {
    journal: "выберите конкретный объект",
    schedule: "Выберите объект",
    documents: "Для документа добавьте",
  };
  for (const [name, text] of Object.entries(missing)) {
    await page.goto(`${service.address}/beauty-crm.html?business=salon#${name}`);
    const banner = page.locator(".banner", { hasText: text });
    await expect(banner).toBeVisible();
    // the table stands right above the sentence that says what has to come first
    await expect(page.locator("#content").getByText("Пока нет записей.").first()).toHaveText("Пока нет записей.");
  }
  // With a branch in the address the schedule has its form, and the sentence may point to it.
  await page.goto(`${service.address}/beauty-crm.html?business=salon&branch=mira#schedule`);
  await expect(byForm.first()).toBeVisible();
});

test("the browser's Back closes the open form, then leaves the office", async ({ page, service }) => {
  // This page comes first so that Back has a place outside the office to lead to.
  await page.goto(`${service.address}/beauty.html`);
  await openClients(page, service);
  const fold = page.locator(".in-reach > details");
  const goBack = () => page.evaluate(() => history.back());
  await openForm(page);
  await expect(page.getByLabel("Имя")).toBeVisible();
  await goBack();
  await expect(fold).not.toHaveAttribute("open");
  // closed in another way, or by a reload, it leaves no step behind
  await openForm(page);
  await page.keyboard.press("Escape");
  await expect(fold).not.toHaveAttribute("open");
  await openForm(page);
  // An open form has its own history step, marked by a state that isn't null. The reload waits for
  // it, or there might be no step yet to clean up.
  await expect.poll(() => page.evaluate(() => history.state)).not.toBeNull();
  await page.reload();
  await expect(rows(page)).toHaveCount(0);
  // The page takes the leftover step back by itself after the reload. Only then does a single Back
  // lead out of the office.
  await expect.poll(() => page.evaluate(() => history.state)).toBeNull();
  await goBack();
  await expect(page).toHaveURL(/beauty\.html$/);
});

test("after a save, too, one Back leaves the office", async ({ page, service }) => {
  await page.goto(`${service.address}/beauty.html`);
  await openClients(page, service);
  // The length before any form was open is the measure for both rounds.
  const length = await page.evaluate(() => history.length);
  for (const name of ["Вера Ким", "Вера Ли"]) {
    if (name === "Вера Ким") await openForm(page);
    else await page.getByRole("button", { name: "Изменить" }).click();
    await page.getByLabel("Имя").fill(name);
    // Each open form stands one step above the start. In the second round the new step replaces
    // the one left ahead after going back, so the length is again length + 1; a step left behind
    // by the save would make it length + 2.
    await expect.poll(() => page.evaluate(() => history.length)).toBe(length + 1);
    await saveForm(page);
    // A list with one pattern also demands exactly one row, so the second round must change the
    // client and not add one.
    await expect(rows(page)).toHaveText([new RegExp(name)]);
    await expect(page.locator(".in-reach > details[open]")).toHaveCount(0);
    // The step has to be gone before the next form opens or the last Back is made.
    await expect.poll(() => page.evaluate(() => history.state)).toBeNull();
  }
  await page.evaluate(() => history.back());
  await expect(page).toHaveURL(/beauty\.html$/);
});

test("a client whose answer was lost is one client, and a changed text becomes another", async ({ page, service }) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network);
  await openForm(page);
  await page.getByLabel("Имя").fill("Вера Ким");
  // The answer is lost, but the client is stored on the server: the row appears without a second
  // press.
  network.next(save, "broken answer");
  await saveForm(page);
  await expect(status(page)).toHaveClass("error");
  // the page has looked what became of it
  await expect(status(page)).toHaveText("Сохранено на сервере");
  await expect(rows(page)).toHaveText([/Вера Ким/]);
  await expect(page.getByLabel("Имя")).toHaveValue("");

  // the next page finds in the list what this one has never heard of
  const state = "GET /api/beauty-crm/state";
  await openForm(page);
  await page.getByLabel("Имя").fill("Галина");
  // With the state closed as well, the page can't look up what became of the client, so the name
  // has to stay in the form.
  network.closed = state;
  network.next(save, "broken answer");
  await saveForm(page);
  await expect(status(page)).toHaveClass("error");
  await expect(page.getByLabel("Имя")).toHaveValue("Галина");
  network.closed = "";
  // After the reload the list holds both clients, and the draft of "Галина" must be gone because
  // it was saved after all.
  await page.reload();
  await expect(rows(page)).toHaveCount(2);
  await openForm(page);
  await expect(page.getByLabel("Имя")).toHaveValue("");

  await page.getByLabel("Имя").fill("Марат");
  network.closed = state;
  network.next(save, "broken answer");
  await saveForm(page);
  await expect(status(page)).toHaveClass("error");
  // The first "Марат" is stored, but the page can't know. The text is changed before the line is
  // opened again, so the next press meets a stored record that differs from the form.
  await page.getByLabel("Имя").fill("Марат Габдуллин");
  network.closed = "";
  // This press only brings the warning; the one after it creates the further record. That makes
  // four rows, with "Марат" and "Марат Габдуллин" apart.
  await saveForm(page);
  await expect(status(page)).toContainText("следующая отправка создаст ещё одну запись");
  await saveForm(page);
  await expect(status(page)).toHaveText("Сохранено на сервере");
  await expect(rows(page)).toHaveText([/Вера Ким/, /Галина/, /Марат/, /Марат Габдуллин/]);
  // no other section claims that something was saved in it
  await section(page, "Продажи");
  await expect(page.getByRole("heading", { name: "Продажи" })).toBeVisible();
  await expect(status(page)).toHaveText("");
  await network.close();
});

for (const isSeen of [true, false])
  test(`a change whose answer was lost is followed by the next one, ${isSeen ? "once" : "before"} the page shows it`, async ({
    page,
    service,
  }) => {
    const network = await openFaultyNetwork(service);
    await openClients(page, network);
    await openForm(page);
    await page.getByLabel("Имя").fill("Вера");
    await saveForm(page);
    // The client is created at full speed. The delay then stretches the time between the lost
    // answer and the fresh list, so that the variant without waiting can type before the new name
    // is shown.
    network.delayMs = 1500;
    await page.getByRole("button", { name: "Изменить" }).click();
    await page.getByLabel("Имя").fill("Вера Ким");
    network.next(save, "broken answer");
    await saveForm(page);
    await expect(status(page)).toHaveClass("error");
    if (isSeen) await expect(rows(page)).toHaveText(/Вера Ким/);
    await page.getByLabel("Телефон").fill("+7 905 000-21-77");
    await saveForm(page);
    await expect(status(page)).toHaveText("Сохранено на сервере");
    // Both changes must be in the row: the name from the save whose answer was lost and the phone
    // from the one after it.
    await expect(rows(page)).toHaveText(/Вера Ким.*21-77/);
    await expect(page.getByText("Редактирование")).toBeHidden();
    await network.close();
  });

test("whoever presses «Изменить» once more finds what he has typed", async ({ page, service }) => {
  // on a phone the form covers the list
  await page.setViewportSize({ width: 1280, height: 800 });
  addRecords(service, [["vera", "", "client", 0, { name: "Вера" }]]);
  await openClients(page, service);
  const [change, name] = [page.getByRole("button", { name: "Изменить" }), page.getByLabel("Имя")];
  await change.click();
  await name.fill("Вера Ким");
  // The second press must not fill the form anew from the record, which still says "Вера".
  await change.click();
  await expect(name).toHaveValue("Вера Ким");
  await saveForm(page);
  await expect(rows(page)).toHaveText(/Вера Ким/);
});

test("while another branch loads nothing can be saved, and a failure leads back to what is shown", async ({
  page,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network, "baumana");
  await section(page, "Продвижение");
  await openForm(page);
  await page.getByLabel("Название").fill("Скидка");
  await page.getByLabel("Условия").fill("По вторникам");

  // Only one reading fails. The choice, the address and the typed text must then all belong to the
  // old branch again, since that is what the page still shows.
  network.next("GET /api/beauty-crm/loyalty", "outage");
  await page.locator("#branch").selectOption("mira");
  await expect(status(page)).toHaveClass("error");
  await expect(page.locator("#branch")).toHaveValue("baumana");
  expect(page.url()).toContain("branch=baumana");
  await expect(page.getByLabel("Название")).toHaveValue("Скидка");

  network.delayMs = 700;
  await page.locator("#branch").selectOption("mira");
  await expect(page.locator("#content")).toHaveAttribute("inert");
  // a second reading overtakes the first one
  const firstTitle = page.evaluate(() => {
    window.dispatchEvent(new Event("quilba-online"));
    const content = document.querySelector("#content") as HTMLElement;
    return new Promise((done) => {
      const look = () => content.inert || done(content.querySelector<HTMLInputElement>("[name=title]")?.value);
      new MutationObserver(look).observe(content, { attributeFilter: ["inert"] });
    });
  });
  // The new branch has no draft, so an empty title is right. "Скидка" here would mean that text
  // typed for one branch could be saved in another.
  expect(await firstTitle).toBe("");
  network.delayMs = 0;
  await page.locator("#branch").selectOption("baumana");
  await expect(page.getByLabel("Название")).toHaveValue("Скидка");
  await saveForm(page);
  await expect(rows(page)).toHaveText([/Скидка/]);
  // The one stored record must carry the branch in which it was typed, in spite of the switches in
  // between.
  const branches = service.change(({ all }) => all("select branch from crm_records"));
  expect(branches).toEqual([{ branch: "baumana" }]);
  await network.close();
});

test("two windows write in one form: each saves its own client", async ({ page, context, service }) => {
  await openClients(page, service);
  // A second page in the same context shares sign-in and device storage with the first, so their
  // drafts could get mixed up.
  const other = await context.newPage();
  await other.setViewportSize({ width: 390, height: 844 });
  await openClients(other, service);
  for (const [window, name] of [
    [page, "Вера"],
    [other, "Марат"],
  ] as const) {
    await openForm(window);
    await window.getByLabel("Имя").fill(name);
    // Both drafts are on the device before either window saves, which is when one could overwrite
    // or clear the other.
    await expect(window.getByText("Черновик сохранён на этом устройстве")).toBeVisible();
  }
  for (const window of [page, other]) {
    await saveForm(window);
    await expect(status(window)).toHaveText("Сохранено на сервере");
  }
  // This window saved last, so its list has to contain the other's client too.
  await expect(rows(other)).toHaveText([/Вера/, /Марат/]);

  // at a desk the next client follows by the keyboard alone
  await other.setViewportSize({ width: 1280, height: 800 });
  await other.getByLabel("Имя").focus();
  for (const [index, name] of ["Галина", "Дина"].entries()) {
    await other.keyboard.type(name);
    await other.keyboard.press("Enter");
    // Two clients are there already, so index 0 expects three rows and index 1 four.
    await expect(rows(other)).toHaveCount(3 + index);
    await expect(other.getByLabel("Имя")).toBeFocused();
  }
});

test("the keyboard alone opens and leaves the forms of clients, and comes back to where it was", async ({
  page,
  service,
}) => {
  service.change(({ run }) =>
    run(
      `insert into crm_records (id, org, kind, version, payload)
       values ('vera', 'salon', 'client', 1, '{"name":"Вера","phone":"","note":"","marketingConsent":false}')`,
    ),
  );
  await openClients(page, service);
  const add = page.locator(".adding summary").first();
  await add.press("Enter");
  await page.getByLabel("Имя").press("Escape");
  await expect(page.getByLabel("Имя")).toBeHidden();
  // Closing by Escape gives the focus back to the summary that opened the form, else a keyboard
  // user would start again at the top.
  await expect(add).toBeFocused();
  const archive = rows(page).getByRole("button", { name: "В архив" });
  await archive.press("Enter");
  // Escape answers the question with no: the row and its button are still there to take the focus.
  await page.locator(".question").press("Escape");
  await expect(archive).toBeFocused();
  await rows(page).getByRole("button", { name: "Изменить" }).press("Enter");
  await expect(page.getByLabel("Имя")).toHaveValue("Вера");
  await expect(page.locator("summary:focus")).toContainText("Редактирование");
});

test("of two who change one client the second keeps his words, and brings them into the newer record", async ({
  page,
  context,
  service,
}) => {
  await openClients(page, service);
  await openForm(page);
  await page.getByLabel("Имя").fill("Вера");
  await saveForm(page);
  await expect(rows(page)).toHaveCount(1);
  const other = await context.newPage();
  await openClients(other, service);
  // Both forms are opened before either is saved, so both rest on the same version and the second
  // save comes too late.
  for (const window of [page, other]) await window.getByRole("button", { name: "Изменить" }).click();
  await page.getByLabel("Телефон").fill("+7 905 000-21-77");
  await other.getByLabel("Заметка").fill("Любит утро");
  await saveForm(page);
  await expect(status(page)).toHaveText("Сохранено на сервере");
  await saveForm(other);
  await expect(status(other)).toContainText("Ввод остаётся в форме.");
  await expect(other.getByLabel("Заметка")).toHaveValue("Любит утро");

  // The list already shows the colleague's phone while the form still holds the rejected note.
  await expect(rows(other)).toContainText("21-77");
  // Leaving and opening the form again fills it from the newer record. The old text isn't mixed in
  // silently but offered as a separate draft.
  await other.getByRole("button", { name: "Отмена" }).click();
  await other.getByRole("button", { name: "Изменить" }).click();
  await expect(other.getByLabel("Телефон")).toHaveValue("+7 905 000-21-77");
  await expect(other.getByText("Запись изменилась. Старый черновик сохранён отдельно.")).toBeVisible();
  await other.getByRole("button", { name: "Посмотреть старый черновик" }).click();
  await expect(other.getByRole("dialog")).toContainText("Заметка: Любит утро");
  await other.getByRole("dialog").getByRole("button", { name: "Закрыть" }).click();
  await other.getByRole("button", { name: "Продолжить с текущими данными" }).click();
  await other.getByLabel("Заметка").fill("Любит утро");
  await saveForm(other);
  await expect(status(other)).toHaveText("Сохранено на сервере");
  const [{ payload }] = service.change(({ all }) => all<{ payload: string }>("select payload from crm_records")) as [
    { payload: string },
  ];
  // The phone of the first window and the note of the second must both be in the stored record;
  // saving the stale form whole would have lost the phone.
  expect(JSON.parse(payload)).toMatchObject({ phone: "+7 905 000-21-77", note: "Любит утро" });
});

test("a restored draft changes only what was typed: the visit stays at the hour that a colleague has given it", async ({
  page,
  context,
  service,
}) => {
  const staff = await service.signIn(context, "Анна");
  const hour = 3_600_000;
  // the journal shows the current month
  const start = Date.parse(`${new Date().toISOString().slice(0, 7)}-15T10:00Z`);
  const visit = { client: "vera", service: "cut", staff, start, end: start + hour, price: 150_000 };
  addRecords(service, [
    ["vera", "", "client", 0, { name: "Вера", phone: "", note: "", marketingConsent: false }],
    ["cut", "", "catalog", 0, { title: "Стрижка", type: "service", price: 150_000, duration: 60, category: "" }],
    ["visit", "mira", "appointment", 0, { ...visit, status: "confirmed" }],
  ]);
  const edit = async () => {
    await page.goto(`${service.address}/beauty-crm.html?business=salon#journal`);
    await rows(page).getByRole("button", { name: "Изменить" }).click();
  };
  await edit();
  await page.getByLabel("Цена визита").fill("1700");
  // The draft must be stored before the reload, or there would be nothing to restore.
  await expect(page.getByText("Черновик сохранён на этом устройстве")).toBeVisible();
  // The colleague moves the visit from 10:00 to 11:00 UTC and raises the version, which makes the
  // draft older than the record.
  service.change(({ run }) =>
    run(
      `update crm_records set version = 2, payload = json_set(payload, '$.start', ?, '$.end', ?) where id = 'visit'`,
      start + hour,
      start + 2 * hour,
    ),
  );
  await page.reload();
  await edit();
  await page.getByRole("button", { name: "Посмотреть старый черновик" }).click();
  await page.getByRole("button", { name: "Восстановить" }).click();
  await expect(page.getByLabel("Цена визита")).toHaveValue("1700");
  await saveForm(page);
  await expect(status(page)).toHaveText("Сохранено на сервере");
  const saved = service.change(({ one }) =>
    one<{ payload: string }>("select payload from crm_records where id = 'visit'"),
  );
  // The hour is the colleague's, the price is what was typed: 1700 in the form is stored as
  // 170000, in hundredths. A draft restored as a whole would have put the visit back to 10:00.
  expect(JSON.parse(saved?.payload ?? "")).toMatchObject({ start: start + hour, price: 170_000 });
});

test("what is being written about a client stays, though somebody else has put him into the archive", async ({
  page,
  service,
}) => {
  await openClients(page, service);
  await openForm(page);
  await page.getByLabel("Имя").fill("Вера");
  await saveForm(page);
  await page.getByRole("button", { name: "Изменить" }).click();
  await page.getByLabel("Заметка").fill("Любит утро");
  // No condition is needed, as the client is the only record. The raised version makes the open
  // form stale.
  service.change(({ run }) => run("update crm_records set archived = 1, version = version + 1"));
  await saveForm(page);
  await expect(status(page)).toContainText("Ввод остаётся в форме.");
  // The row leaves the list, but the form that was opened from it must stay with its text.
  await expect(rows(page)).toHaveCount(0);
  await expect(page.getByLabel("Заметка")).toHaveValue("Любит утро");
  await page.getByRole("button", { name: "Отмена" }).click();
  await openForm(page);
  // The note belonged to the archived client and must not turn up in the form for a new one.
  await expect(page.getByLabel("Заметка")).toHaveValue("");
});

test("whoever goes on to the journal while a client is being saved finds him there", async ({ page, service }) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network, "baumana");
  await openForm(page);
  await page.getByLabel("Имя").fill("Вера");
  // The delay keeps the save under way while the section is changed.
  network.delayMs = 600;
  await saveForm(page);
  await section(page, "Журнал");
  await openForm(page);
  // The choice of clients has to include the one whose save was still running when the journal was
  // opened.
  await expect(page.getByLabel("Клиент").locator("option")).toHaveText(["Вера"]);
  // The second click folds the journal's form before the section is left.
  await page.locator(".adding summary").first().click();
  await section(page, "Клиенты");
  // The save ended while another section was shown, yet its form must be empty, or the same client
  // could be sent again.
  await expect(page.getByLabel("Имя")).toHaveValue("");
  await network.close();
});

test("without a network the salon can be read, and what is typed waits", async ({ page, context, service }) => {
  await openClients(page, service);
  await openForm(page);
  await page.getByLabel("Имя").fill("Вера");
  await saveForm(page);
  await expect(rows(page)).toHaveCount(1);
  // A worker can't answer offline before it is active and controls the page.
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated", undefined, {
    timeout: 30_000,
  });
  // from now on the worker sees what is read
  await page.reload();
  await expect(rows(page)).toHaveCount(1);
  await context.setOffline(true);
  await page.reload();
  await expect(rows(page)).toHaveText([/Вера/]);
  await openForm(page);
  await page.getByLabel("Имя").fill("Марат");
  await saveForm(page);
  await expect(status(page)).toContainText("Текст остаётся в черновике");
  // This branch was never read while the worker was watching, so there is nothing stored to show,
  // and the choice falls back to all branches.
  await page.locator("#branch").selectOption("mira");
  await expect(status(page)).toHaveText("Нет связи. Эти данные ещё не сохранены на устройстве.");
  await expect(page.locator("#branch")).toHaveValue("");
  await context.setOffline(false);
  // The first press after the connection returns may still fail, so the press itself is repeated.
  // The short inner limit leaves room for further attempts.
  await expect(async () => {
    await saveForm(page);
    await expect(status(page)).toHaveText("Сохранено на сервере", { timeout: 2000 });
  }).toPass();
  // However many presses it took, there must be one "Марат".
  await expect(rows(page)).toHaveText([/Вера/, /Марат/]);
});

test("a branch whose answer was lost is founded once, also after a reload", async ({ page, service }) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network);
  await section(page, "Настройки");
  await page.getByLabel("Название объекта").fill("Сосна");
  await page.getByLabel("Адрес").fill("Казань, ул. Мира, 17");
  network.next("POST /api/beauty-business/branch", "broken answer");
  await page.getByRole("button", { name: "Добавить объект" }).click();
  await expect(status(page)).toHaveClass("error");
  // The reload wipes what the page had in memory, so the typed text and the link to the first
  // sending must come from the device.
  await page.reload();
  await expect(page.getByLabel("Название объекта")).toHaveValue("Сосна");
  await page.getByRole("button", { name: "Добавить объект" }).click();
  await expect(status(page)).toHaveText("Объект добавлен");
  await expect(page.getByLabel("Название объекта")).toHaveValue("");
  // The branch was already stored by the first sending; the second must find it and not add
  // another.
  await expect(page.locator("#branch option", { hasText: "Сосна" })).toHaveCount(1);
  await network.close();
});

test("a visit is changed among those of all branches: it keeps whom it is about, though they have left, and its branch's prices", async ({
  page,
  browser,
  service,
}) => {
  // Vera signs in through a separate context, so the page under test stays signed in as Anna.
  const vera = await service.signIn(await browser.newContext(), "Вера");
  const start = Date.now();
  // The visit lasts 45 minutes although the catalog gives 60 for the haircut, which shows later
  // whose length is kept.
  const visit = { client: "maria", service: "cut", staff: vera, start, end: start + 45 * 60_000, price: 150_000 };
  // Her access is revoked, and the client below is archived: neither can be chosen anew, but the
  // visit still refers to both.
  service.change(({ run }) => run("insert into beauty_members values ('salon', ?, 'master', 'revoked')", vera));
  addRecords(service, [
    ["maria", "", "client", 1, { name: "Мария", phone: "", note: "", marketingConsent: false }],
    ["galina", "", "client", 0, { name: "Галина", phone: "", note: "", marketingConsent: false }],
    ["cut", "", "catalog", 0, { title: "Стрижка", type: "service", price: 150_000, duration: 60, category: "" }],
    ["colour", "", "catalog", 0, { title: "Окраска", type: "service", price: 500_000, duration: 90, category: "" }],
    ["own", "mira", "override", 0, { item: "colour", price: 420_050 }],
    ["visit", "mira", "appointment", 0, { ...visit, status: "confirmed" }],
  ]);
  await page.goto(`${service.address}/beauty-crm.html?business=salon#journal`);
  await expect(rows(page)).toHaveText(/Мария.*Стрижка.*Вера/);
  await page.getByRole("button", { name: "Изменить" }).click();
  const form = page.locator("form[data-kind=appointment]");
  // moved, it takes as long as before
  const day = (await form.getByLabel("Начало").inputValue()).slice(0, 10);
  // The end follows the start by the visit's own 45 minutes: 08:00 gives 08:45, 06:30 gives 07:15.
  for (const [from, to] of [
    ["08:00", "08:45"],
    ["06:30", "07:15"],
  ]) {
    await form.getByLabel("Начало").fill(`${day}T${from}`);
    await expect(form.getByLabel("Окончание")).toHaveValue(`${day}T${to}`);
  }
  await form.getByLabel("Услуга").selectOption("Окраска");
  // The branch's price applies although the page shows all branches: 420050 hundredths are 4200.5
  // in the field.
  await expect(form.getByLabel("Цена")).toHaveValue("4200.5");
  // Another service brings its own length: 06:30 plus 90 minutes is 08:00.
  await expect(form.getByLabel("Окончание")).toHaveValue(`${day}T08:00`);
  await saveForm(page);
  await expect(status(page)).toHaveText("Сохранено на сервере");
  await expect(rows(page)).toHaveText(/Мария.*Окраска.*Вера.*4\s200,50/);
  const saved = service.change(({ one }) =>
    one<{ branch: string; payload: string }>("select branch, payload from crm_records where id = 'visit'"),
  );
  // No branch is chosen on the page, so the record must keep its own and not be saved with an
  // empty one.
  expect(saved?.branch).toBe("mira");
  expect(JSON.parse(saved?.payload ?? "")).toMatchObject({ client: "maria", staff: vera, service: "colour" });

  // put off to another month, it is seen there
  await page.getByRole("button", { name: "Изменить" }).click();
  await form.getByLabel("Начало").fill("2031-01-15T10:00");
  await saveForm(page);
  // The journal shows one month at a time, so it has to follow the visit, which would otherwise
  // vanish from view after the save.
  await expect(page.locator("#month")).toHaveValue("2031-01");
  await expect(rows(page)).toHaveText(/10:00.*Мария.*Окраска/);
  await expect(status(page)).toHaveText("Сохранено на сервере");
});
