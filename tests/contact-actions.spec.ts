import type { Page } from "@playwright/test";
import { expectFree, expectTalk, press, screen, state, test } from "./callers";
import { expect, type TestService } from "./service";

/** From an entry of the address book to the person himself. */

const status = (page: Page) => page.locator("#status");

async function choose(page: Page, name: string, words: string): Promise<void> {
  await page.getByLabel(`Действия с контактом ${name}`).click();
  await page.getByRole("group", { name }).getByText(words, { exact: true }).click();
}

/** Anna has written down Boris, and opens her contacts. */
async function openContacts(service: TestService, page: Page, address = service.address): Promise<void> {
  service.change(({ one, run }) => {
    const idOf = (name: string) =>
      one<{ id: string }>(
        "select id from accounts where json_extract(profile, '$.name') = ? order by created desc",
        name,
      )?.id;
    const [anna, boris] = [idOf("Анна"), idOf("Борис")];
    run("insert or replace into logins (contact, account, confirmed) values ('+79160001422', ?, 0)", boris);
    run(
      "insert or ignore into address_book values ('boris', ?, 'Боря с работы', '+79160001422', '', 'Отдел кадров', '')",
      anna,
    );
  });
  await page.goto(`${address}/contacts.html`);
  await expect(page.locator('.member[data-entry="boris"]')).toBeVisible();
}

const readMessages = (service: TestService) =>
  service.change(({ all }) =>
    all<{ body: string; media: string | null }>("select body, media from messages order by rowid desc limit 5"),
  );

test("a member is called from the address book, and calls back there", async ({ anna, boris, service }) => {
  await openContacts(service, anna);
  await choose(anna, "Боря с работы", "Аудиозвонок");
  await press(boris, "Ответить на входящий звонок");
  await expectTalk({ anna, boris });
  await expect(screen(anna).locator("h2")).toHaveText("Боря с работы");
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await expectFree(page);

  await boris.getByRole("button", { name: "Аудиозвонок" }).click();
  await expect(state(anna)).toHaveText("Входящий звонок");
  await press(anna, "Ответить на входящий звонок");
  await expectTalk({ anna, boris });
  // who leaves the page has hung up
  await anna.goto("about:blank");
  await expect(screen(boris)).toBeHidden({ timeout: 5000 });
});
