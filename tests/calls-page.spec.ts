/*
 * Checks the page of calls in two browser tests: what its history, list of people and picker show,
 * and where the last calls stand in a wide window. Both write straight into the service's tables
 * before the page opens, so that its first answers already hold the prepared state. The longer
 * test then stays in one page, from the missed call over the picker to the loss and return of the
 * line, and each step relies on what the one before left open.
 */
import type { Page } from "@playwright/test";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Anna has Boris's number in her address book. Vera isn't in it and doesn't accept calls. */
function fillAddressBook(service: TestService, anna: string, boris: string, vera: string): void {
  service.change(({ run }) => {
    // The number is the one in the address book entry below, so that the entry and Boris's account
    // can be recognised as one person.
    run("insert into logins (contact, account, confirmed) values ('+79161234567', ?, 1)", boris);
    run(
      `insert into address_book (id, owner, name, phone, email, comment, info)
       values ('b', ?, 'Боря с работы', '+79161234567', '', '', '')`,
      anna,
    );
    run("update accounts set profile = json_set(profile, '$.allow_calls', json('false')) where id = ?", vera);
    // The badge's "1" and the words "Видео" and "Пропущен" in the history come from this row.
    run(
      `insert into calls (id, caller, callee, status, mode, section, offer, caller_session, created, seen, finished)
       values ('c', ?, ?, 'missed', 'video', 'chats', '{}', '', 1, 1, 2)`,
      boris,
      anna,
    );
  });
}

/**
 * The rows of the history and of the picker have the same class, so the parent is needed to keep
 * them apart.
 */
const people = (page: Page) => page.locator("[data-call-people] .call-person");

test("the page of calls shows the last ones and whom to call; offline it offers the phone's own line", async ({
  browser,
  context,
  page,
  service,
}) => {
  // Promise.all keeps the order of the names, so the first id is Boris's whichever sign-in ends
  // first.
  const [boris, vera] = await Promise.all(
    ["Борис", "Вера"].map(async (name) => service.signIn(await browser.newContext(), name)),
  );
  const anna = await service.signIn(context, "Анна");
  fillAddressBook(service, anna, boris ?? "", vera ?? "");
  await openApp(page, service);
  await untilInstalled(page);
  const tab = page.locator('.bottom [data-route="calls"]');
  await expect(tab.locator("[data-missed-count]")).toHaveText("1");
  await tab.click();
  await expect(page.locator("[data-call-history] .call-person")).toContainText(/Борис.*Видео · .* · Пропущен/);
  await expect(tab.locator("[data-missed-count]")).toBeHidden();
  await expect(people(page).first()).toHaveText(/Боря с работы.*Мой контакт/);
  const stranger = people(page).filter({ hasText: /Вера.*Участник QUILBA · Входящие отключены/ });
  await expect(stranger.getByRole("button", { name: "Аудио-звонок" })).toBeDisabled();

  await page.getByRole("button", { name: "Новый звонок" }).click();
  const picker = page.locator(".call-picker");
  // Written with a space and brackets, unlike the stored number; its digits 791612 are the
  // beginning of 79161234567.
  await picker.getByRole("searchbox").fill("+7 (916) 12");
  await expect(picker.locator(".call-person")).toHaveText([/Боря с работы/]);

  // the page behind the dialog is redrawn when the server answers again
  const redrawn = page.waitForResponse(/\/api\/calls\/history/);
  // The wait is registered before the event goes out, because a response that came earlier would
  // be missed.
  await page.evaluate(() => window.dispatchEvent(new Event("quilba-online")));
  await redrawn;
  await expect(picker.locator(".call-person")).toHaveText([/Боря с работы/]);

  await context.setOffline(true);
  await expect(page.locator("html")).toHaveClass(/quilba-offline/);
  // simulates a device that is too busy to answer in time
  await page.evaluate(() => {
    // Set on the prototype, so it also hits connections that are already open. The link with the
    // number must then appear without a new transaction.
    IDBDatabase.prototype.transaction = () => {
      throw new Error("busy");
    };
  });
  await picker.getByRole("button", { name: "Аудио-звонок" }).click();
  const offer = page.locator(".sim-call-offer");
  await expect(offer.getByRole("link", { name: "Позвонить по SIM" })).toHaveAttribute("href", "tel:+79161234567");
  await expect(picker).toHaveCount(0);
  await context.setOffline(false);
  await expect(offer.getByRole("heading")).toHaveText("Связь восстановлена");
});

test("in a wide window the last calls stand below their heading, also for whoever takes none", async ({
  context,
  page,
  service,
}) => {
  const anna = await service.signIn(context, "Анна");
  service.change(({ run }) =>
    run("update accounts set profile = json_set(profile, '$.allow_calls', json('false')) where id = ?", anna),
  );
  await openApp(page, service, "#calls");
  await expect(page.getByRole("button", { name: "Включить в профиле" })).toBeVisible();
  // An element without a box gives NaN, which fails the comparison below instead of passing as 0.
  const top = async (selector: string) => (await page.locator(selector).boundingBox())?.y ?? Number.NaN;
  const heading = await top(".calls-page > h2:text('Недавние')");
  // Compares the upper edges: with the heading at 200 px, the list has to begin above 260 px.
  expect((await top("[data-call-history]")) - heading).toBeLessThan(60);
});
