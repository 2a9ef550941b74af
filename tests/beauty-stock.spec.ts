/*
 * Checks that stock is counted exactly once, whatever happens between the page and the service. A
 * test seeds a salon in the database, opens the app and the stock page, and then works through the
 * forms, often over a network that loses answers. Results are read in two places: the balance on
 * the page, and the table of movements, which shows what the service really did. Faults have to be
 * set before the press that they are to hit, and pages must use the address of the faulty network.
 */
import type { Page } from "@playwright/test";
import { writeOff } from "../service/beauty/beauty-stock";
import { openFaultyNetwork } from "./faulty-network";
import { openWindow } from "./killable-browser";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

const status = (page: Page) => page.locator("#status");
const move = (page: Page) => page.locator("#move");
/**
 * Found by its place and not by its text, because the text changes while a movement waits to be
 * repeated.
 */
const button = (page: Page) => move(page).locator("button").first();
/**
 * The second bold text among all positions together, so it is the balance of the paint as long as
 * the paint comes first.
 */
const balance = (page: Page) => page.locator(".positions article b").nth(1);
const repeat = "Повторить сохранённое движение";

/** Anna has a salon with one branch, and 10 ml of paint in its common store. */
async function openSalon(service: TestService, page: Page, line = service.address) {
  // The account has to exist first, as its id becomes the owner of the salon.
  const anna = await service.signIn(page.context(), "Анна");
  service.change(({ run }) => {
    run("insert into beauty_orgs values ('salon', 'Верба', ?, 1)", anna);
    run("insert into beauty_branches values ('centre', 'salon', 'Центр', 'Баумана, 38')");
    run("insert into stock_items values ('paint', 'salon', 'Краска', 'мл', 'consumable', 0)");
    // Amounts are kept in thousandths: 10000 is 10 ml, and after 2.5 is written off the page shows
    // 7,5.
    run("insert into stock_balances values ('paint', '', 10000)");
  });
  // A service worker belongs to one origin, so the app is installed at the very address that the
  // stock page will use.
  await openApp(page, { address: line });
  await untilInstalled(page);
  await openStock(page, line);
}

const openStock = async (page: Page, line: string) => {
  await page.goto(`${line}/beauty-stock.html?business=salon`);
  // The balance appears once the data are there; the form is not filled in before that.
  await expect(balance(page)).toBeVisible();
};

async function fillMove(page: Page, quantity: string, reason: string, action = "Списание") {
  await move(page).locator("[name=action]").selectOption(action);
  await move(page).locator("[name=quantity]").fill(quantity);
  await move(page).locator("[name=reason]").fill(reason);
}

/**
 * The reasons serve as names of the movements. One that was carried out twice would show its
 * reason twice, even if the page looked right.
 */
const moved = (service: TestService) =>
  service
    .change(({ all }) => all<{ reason: string }>("select reason from stock_moves order by id"))
    .map(({ reason }) => reason);

test("what is written off is written off once: with a failing service, a killed browser and a second window", async ({
  service,
  killable,
}) => {
  // Gives the test three times the usual time, as it starts two browsers and sits through an
  // outage.
  test.slow();
  const network = await openFaultyNetwork(service);
  let context = await killable.start();
  let page = await openWindow(context);
  await openSalon(service, page, network.address);

  // the service has done it, and the browser dies before it hears of that
  await fillMove(page, "2.5", "Брак");
  network.next("POST /api/beauty-business/stock-move", "no answer");
  await button(page).click();
  // The database is asked, since the page will never hear of it. A kill before this point could
  // come before the service has done its work, and the test would be about another case.
  await expect.poll(() => moved(service)).toEqual(["Брак"]);
  await killable.kill();
  context = await killable.start();
  await service.signIn(context, "Анна");
  page = await openWindow(context);
  await openStock(page, network.address);
  // Nobody has pressed anything in the new browser: the page settles the open movement by itself.
  // 10 − 2.5 gives 7,5; a second write-off would have left 5.
  await expect(status(page)).toHaveText("Движение сохранено", { timeout: 20_000 });
  await expect(balance(page)).toHaveText("7,5 мл");
  await expect(move(page).locator("[name=reason]")).toHaveValue("");

  // an outage: the second window shows the same movement, and whoever presses first has sent it
  network.closed = "POST /api/beauty-business/stock-move";
  await fillMove(page, "1", "Пролили");
  await button(page).click();
  await expect(button(page)).toHaveText(repeat, { timeout: 20_000 });
  const other = await openWindow(context);
  await openStock(other, network.address);
  await expect(button(other)).toHaveText(repeat, { timeout: 20_000 });
  await expect(move(other).locator("[name=reason]")).toHaveValue("Пролили");
  network.heal();
  for (const one of [other, page]) {
    // Either window may learn of the result by itself or need a press, so the button is pressed
    // only while it offers the repeat and is enabled. The short inner timeout lets the loop look
    // again instead of waiting for a text that needs another press.
    await expect(async () => {
      if ((await button(one).textContent()) === repeat && (await button(one).isEnabled())) await button(one).click();
      await expect(button(one)).toHaveText("Сохранить движение", { timeout: 1000 });
    }).toPass({ timeout: 30_000 });
    // 7.5 − 1 gives 6,5 in both windows; 5,5 would mean that each of them had sent it.
    await expect(balance(one)).toHaveText("6,5 мл", { timeout: 20_000 });
  }
  expect(await moved(service)).toEqual(["Брак", "Пролили"]);

  // what the other window shows has been sent from this one
  await fillMove(page, "0.5", "Пробник");
  await expect.poll(async () => page.evaluate(() => document.querySelector("#move")?.matches(":valid"))).toBe(true);
  await openStock(other, network.address);
  await expect(move(other).locator("[name=reason]")).toHaveValue("Пробник");
  await button(page).click();
  await expect(status(page)).toHaveText("Движение сохранено", { timeout: 20_000 });
  // This window still holds the form of a movement that has gone out from the other one. The press
  // must be recognised as the same movement: 6.5 − 0.5 is 6, and the table gets one row more, not
  // two.
  await button(other).click();
  await expect(status(other)).toHaveText("Это движение уже отправлено.", { timeout: 20_000 });
  await expect(balance(other)).toHaveText("6 мл");
  expect(await moved(service)).toEqual(["Брак", "Пролили", "Пробник"]);
  await network.close();
});

test("a refused write-off can be mended, and what is typed stays while the stock changes", async ({
  service,
  page,
}) => {
  await openSalon(service, page);
  await fillMove(page, "11", "Съёмка");
  await button(page).click();
  await expect(status(page)).toHaveText("На общем складе не хватает: «Краска» — 10 мл. Списание отклонено.");
  // A refusal is a clear answer. The button keeps its usual text and doesn't offer a repeat, so
  // the quantity can be changed and sent as a new attempt.
  await expect(button(page)).toHaveText("Сохранить движение");
  await page.reload();
  await expect(move(page).locator("[name=quantity]")).toHaveValue("11");
  // Left unsent on purpose: the new position below makes the list of items change around a
  // half-filled form, and the 12 has to survive that.
  await move(page).locator("[name=quantity]").fill("12");

  await page.locator("#item [name=title]").fill("Фольга");
  await page.locator("#item [name=unit]").fill("рул.");
  await page.locator("#item button").click();
  await expect(status(page)).toHaveText("Позиция добавлена с нулевым остатком");
  await expect(move(page).locator("[name=item] option")).toHaveText(["Краска (мл)", "Фольга (рул.)"]);
  await expect(move(page).locator("[name=quantity]")).toHaveValue("12");

  await page.getByRole("button", { name: "Разрешить отрицательный остаток" }).first().click();
  await expect(page.getByText("Списание в минус разрешено")).toBeVisible();
  await button(page).click();
  // 10 − 12 is −2, which is now allowed for the paint.
  await expect(status(page)).toHaveText("Списание сохранено. Остаток отрицательный: -2");
  await expect(page.getByRole("alert")).toHaveText(
    "Отрицательный остаток: Краска — -2 мл. Проверьте приход и движения.",
  );
});

test("whoever no longer works there finds nothing of the stock when he comes back to its page", async ({
  service,
  page,
}) => {
  await openSalon(service, page);
  // The salon passes to some other account, so Anna loses her access while her page still shows
  // the stock.
  service.change(({ run }) =>
    run("update beauty_orgs set owner = (select id from accounts where id <> beauty_orgs.owner limit 1)"),
  );
  // Stands for coming back to the tab. Without a reload, the page has to ask again and clear away
  // what it showed before.
  await page.evaluate(() => void document.dispatchEvent(new Event("visibilitychange")));
  await expect(page.getByRole("alert")).toHaveText("У вас нет доступа к этой организации.");
  await expect(page.locator("main")).not.toContainText("Краска");
});

test("a branch gets its materials once, and a visit there uses up what its norm says", async ({ service, page }) => {
  const network = await openFaultyNetwork(service);
  await openSalon(service, page, network.address);
  // A norm belongs to a service, so the branch needs one. The owner is read from the salon because
  // openSalon doesn't return the account.
  service.change(({ run, one }) => {
    const anna = one<{ owner: string }>("select owner from beauty_orgs where id = 'salon'")?.owner;
    run(
      `insert into beauty_services (id, owner, org, branch, title, duration, price, created)
       values ('colour', ?, 'salon', 'centre', 'Окрашивание', 60, 5400, 1)`,
      anna,
    );
  });
  await page.goto(`${network.address}/beauty-crm.html?business=salon&branch=centre#products`);
  const transfer = page.locator("#stock-transfer");
  await transfer.locator("[name=quantity]").fill("1.5");
  await transfer.locator("[name=reason]").fill("Запас");
  // The page gets an error for a transfer that may have been carried out. The second press must
  // not add to it: the branch ends up with 1,5 ml and not 3.
  network.next("POST /api/beauty-crm/stock-transfer", "broken answer");
  await transfer.locator("button").first().click();
  await expect(status(page)).toHaveClass("error", { timeout: 20_000 });
  await expect(transfer.locator("button").first()).toBeEnabled();
  await transfer.locator("button").first().click();
  await expect(status(page)).toHaveText("Перемещение сохранено; общий запас не изменился", { timeout: 20_000 });
  // The text of the cells runs together without gaps: material, branch, amount. A single expected
  // string also demands that there is just one such row.
  await expect(page.locator("#stores .stores tbody tr")).toHaveText("КраскаЦентр1,5 мл");

  const recipe = page.locator("#recipe");
  const norm = page.locator("tr", { has: page.locator("[data-recipe-edit]") });
  await recipe.locator("[name=quantity]").fill("1");
  await recipe.locator("[name=unitCost]").fill("6.15");
  await recipe.locator("button").first().click();
  await expect(norm).toContainText("1 мл");
  await page.getByRole("button", { name: "Изменить" }).click();
  await expect(recipe.locator("[name=unitCost]")).toHaveValue("6.15");
  // a colleague learns the new price of the material meanwhile
  service.change(({ run }) => run("update stock_recipes set unit_cost = 700"));
  // The form still holds the old price of 6.15, but only the quantity is touched. The cost of the
  // visit further down shows whether the colleague's price was kept.
  await recipe.locator("[name=quantity]").fill("0.75");
  await recipe.locator("button").first().click();
  // The change has replaced the norm and not added a second one.
  await expect(norm).toHaveCount(1);
  await expect(norm).toContainText("0,75 мл");

  // a change that has arrived without an answer is taken back, after a reload, too
  await page.getByRole("button", { name: "Изменить" }).click();
  await recipe.locator("[name=quantity]").fill("2");
  network.next("POST /api/beauty-crm/recipe", "broken answer");
  await recipe.locator("button").first().click();
  await expect(status(page)).toHaveClass("error", { timeout: 20_000 });
  await page.reload();
  await expect(norm).toContainText("2 мл");
  // The row shows that the 2 was stored, while the form still keeps it as unsettled input. Saving
  // 0.75 now has to win over that earlier request.
  await expect(recipe.locator("[name=quantity]")).toHaveValue("2");
  await recipe.locator("[name=quantity]").fill("0.75");
  await recipe.locator("button").first().click();
  await expect(status(page)).toHaveText("Техкарта сохранена");
  await expect(norm).toContainText("0,75 мл");

  // Calls the service's own function on the database, as a visit that uses up material has no form
  // on this page.
  service.change((inside) =>
    writeOff(inside, { id: "visit-of-vera-1", source: "online", org: "salon", branch: "centre", service: "colour" }),
  );
  await page.reload();
  // 0.75 ml at the colleague's price of 700 hundredths is 0.75 × 7 = 5,25. With the old 6.15 it
  // would have been about 4,61. The id is matched by its first twelve characters.
  await expect(page.locator("tr", { hasText: "Онлайн · visit-of-ver" })).toContainText("5,25");
  // 1.5 were brought to the branch and the visit used 0.75, which leaves 0,75.
  await expect(page.locator("#stores .stores tbody tr")).toHaveText("КраскаЦентр0,75 мл");
  await page.getByRole("button", { name: "Убрать из техкарты" }).click();
  await page.locator(".question").getByRole("button", { name: "Убрать" }).click();
  await expect(status(page)).toHaveText("Норма отключена; история сохранена");
  await expect(norm).toHaveCount(0);
  await network.close();
});

test("on a phone Back folds the form of a movement first, then leads to where one was", async ({ service, page }) => {
  await page.setViewportSize({ width: 390, height: 844 });
  await openSalon(service, page);
  await page.getByRole("heading", { name: "Движение", exact: true }).click();
  await expect(button(page)).toBeVisible();
  // Calls the page's own handler for Back and not the browser's. void drops its result, so that
  // evaluate doesn't wait for a promise it may return.
  const back = () => page.evaluate(() => void window.quilbaBack?.());
  await back();
  await expect(button(page)).toBeHidden();
  await back();
  // openSalon opened the app before the stock page, so that is where the second Back leads.
  await expect(page).toHaveURL(/\/app/);
});
