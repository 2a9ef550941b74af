import type { Locator, Page } from "@playwright/test";
import { signIn } from "../service/testing";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test } from "./service";

/** Somebody forwards a part of a long conversation, on a bad line and with a phone that gives up. */

const friends = ["Борис", "Вера", "Глеб", "Дарья"];
const count = 40;
const forward = "POST /api/message-action";
const unconfirmed = "Результат прошлой пересылки части сообщений не подтверждён.";

/** Anna knows four people, and Boris has written a lot to her. */
function prepare(service: TestService): void {
  service.change((data) => {
    const { account } = signIn(data, "Анна");
    for (const name of friends) {
      const peer = signIn(data, name).account;
      const pair = [account, peer].sort();
      const start = data.now() - 3_600_000;
      data.run(
        "insert into chats (id, scope, first, second, created) values (?, 'chat', ?, ?, ?)",
        name,
        ...pair,
        start,
      );
      for (const member of pair) data.run("insert into members (chat, account) values (?, ?)", name, member);
      for (let index = 1; index <= (name === "Борис" ? count : 1); index++) {
        const values = [`${name}-${index}`, name, peer, `${name} пишет ${index}`, start + index * 1000];
        data.run("insert into messages (id, chat, sender, body, created) values (?, ?, ?, ?, ?)", ...values);
      }
    }
  });
}

/** What Anna has forwarded to somebody, in the order of arrival. */
const arrived = (service: TestService, name: string): string[] =>
  service.change((data) =>
    data
      .all<{ body: string }>("select body from messages where chat = ? and forwarded = 1 order by created", name)
      .map(({ body }) => body.replace("Борис пишет ", "")),
  );

const numbers = (from: number, to = count) => Array.from({ length: to - from + 1 }, (_, index) => String(from + index));
const toolbar = (page: Page): Locator => page.getByRole("toolbar", { name: "Выбранные сообщения" });
const notice = (page: Page): Locator => page.locator("#notice");

async function openBoris(page: Page, network: FaultyNetwork): Promise<void> {
  await openApp(page, network);
  // a page that begins where it was left has the conversation before its list
  await page.locator(`[data-chat="Борис"]`).dispatchEvent("click");
  const newest = page.locator("#latestMessages");
  await expect(async () => {
    if (await newest.isVisible()) await newest.click({ timeout: 1000 });
    await expect(page.locator(".bubble").last()).toContainText(`пишет ${count}`, { timeout: 1000 });
  }).toPass();
}

const box = (page: Page, number: string): Locator => page.locator(`[data-select-message="Борис-${number}"]`);

/** Picks messages by their numbers, the first one in its menu and the others by a press on the row. */
async function pick(page: Page, wanted: string[]): Promise<void> {
  const [first = "", ...others] = wanted;
  await page.locator(`[data-message-menu="Борис-${first}"]`).click();
  await page.locator('[data-msg="select"]').click();
  const boxes = page.locator("[data-select-message]");
  await expect(boxes).toHaveCount(count);
  const ids = others.map((number) => `Борис-${number}`);
  await boxes.evaluateAll((all: HTMLInputElement[], ids) => {
    for (const one of all) if (ids.includes(one.dataset.selectMessage ?? "")) one.click();
  }, ids);
  await expect(toolbar(page)).toContainText(`Выбрано: ${wanted.length}`);
}

const askWhere = (page: Page) => toolbar(page).getByRole("button", { name: "Переслать" }).click();
const looked = (page: Page) => page.getByLabel("Я проверил(а) переписку получателя");
const choose = (page: Page, name: string) => page.locator("#modal").getByRole("button", { name }).click();

/** After `good` messages something happens to the next one. */
function breakAfter(network: FaultyNetwork, good: number, fault: Parameters<FaultyNetwork["next"]>[1]): void {
  for (let index = 0; index < good; index++) network.next(forward, "none");
  network.next(forward, fault);
}

test("forty messages go to three people, each once, whatever happens on the way", async ({ service, killable }) => {
  prepare(service);
  const network = await openFaultyNetwork(service);
  const start = async () => {
    const context = await killable.start();
    // a killed browser had no time to store its cookie
    await service.signIn(context, "Анна");
    const page = await context.newPage();
    await openBoris(page, network);
    return page;
  };
  let page = await start();

  await test.step("an answer is lost: nothing goes on before somebody has looked", async () => {
    await pick(page, numbers(1));
    await askWhere(page);
    breakAfter(network, 2, "broken answer");
    await choose(page, "Вера");
    await expect(notice(page)).toHaveText(
      "Обработано: 2. Нет подтверждения от сервера. Проверьте результат перед повторной отправкой. Проверьте переписку получателя перед повтором.",
    );
    await expect(toolbar(page)).toContainText("Выбрано: 38");
    await askWhere(page);
    await expect(page.locator("#modal")).toContainText(unconfirmed);
    await choose(page, "Вера");
    await expect(notice(page)).toHaveText("Проверьте переписку получателя и подтвердите проверку перед повтором.");
    expect(arrived(service, "Вера")).toEqual(numbers(1, 3));
  });

  await test.step("the third one has arrived, so it stays out; the next one that fails has not, so it goes again", async () => {
    await page.locator("[data-close]").click();
    await box(page, "3").uncheck();
    await askWhere(page);
    await expect(page.locator("#modal")).not.toContainText(unconfirmed);
    breakAfter(network, 6, "outage");
    await choose(page, "Вера");
    await expect(toolbar(page)).toContainText("Выбрано: 31");
    await askWhere(page);
    await looked(page).check();
    await choose(page, "Вера");
    await expect(notice(page)).toHaveText("Обработано сообщений: 31", { timeout: 60_000 });
    await expect(toolbar(page)).toHaveCount(0);
    expect(arrived(service, "Вера")).toEqual(numbers(1));
  });

  await test.step("the browser is killed in the middle, and begins nothing by itself", async () => {
    await pick(page, numbers(1));
    await askWhere(page);
    // nobody has told that the third one may go again
    await looked(page).check();
    breakAfter(network, 19, "no answer");
    await choose(page, "Глеб");
    await expect.poll(() => arrived(service, "Глеб").length).toBe(20);
    await killable.kill();
    network.calls.length = 0;
    page = await start();
    await pick(page, numbers(20));
    await askWhere(page);
    await expect(page.locator("#modal")).toContainText(unconfirmed);
    await page.locator("[data-close]").click();
    await box(page, "20").uncheck();
    expect(network.calls).not.toContain(forward);
    await askWhere(page);
    await choose(page, "Глеб");
    await expect(notice(page)).toHaveText("Обработано сообщений: 20", { timeout: 60_000 });
    expect(arrived(service, "Глеб")).toEqual(numbers(1));
  });

  await test.step("the open question belongs to the message, whoever gets it next", async () => {
    await pick(page, numbers(1));
    await askWhere(page);
    await looked(page).check();
    await choose(page, "Дарья");
    await expect(notice(page)).toHaveText("Обработано сообщений: 40", { timeout: 60_000 });
    for (const name of ["Вера", "Глеб", "Дарья"]) expect(arrived(service, name)).toEqual(numbers(1));
  });

  await test.step("without a network nothing leaves, and no question stays behind", async () => {
    await pick(page, ["1"]);
    await askWhere(page);
    await page.context().setOffline(true);
    await expect(page.locator(".quilba-offline")).toBeAttached();
    await choose(page, "Вера");
    await expect(notice(page)).toHaveText("Не удалось связаться с сервером. Проверьте интернет и повторите.");
    await page.context().setOffline(false);
    await expect(page.locator(".quilba-offline")).toHaveCount(0);
    await choose(page, "Вера");
    await expect(notice(page)).toHaveText("Обработано сообщений: 1");
  });
  await network.close();
});
