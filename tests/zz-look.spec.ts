/*
 * Walks through the topics of a group and saves pictures of them for a person to look at. seed()
 * writes the group straight into the database, open() signs somebody in and goes as far as the
 * topic list, and shot() takes a picture whenever a state is reached. The pages talk to the
 * service through a network whose delay can be set, so waiting states can be caught as well. The
 * few checks mainly make sure that the right thing is on screen before the next picture.
 */
import type { Browser, Page } from "@playwright/test";
import { signIn } from "../service/testing";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test } from "./service";

let count = 0;
const shot = async (page: Page, name: string, wait = 350) => {
  // The pause lets the page settle first. A caller that wants a state in between passes its own
  // wait, which must be shorter than the network's delay.
  await page.waitForTimeout(wait);
  // One counter serves both people's pages, so the files sort in the order they were taken.
  // Padding turns 1 into 01, which keeps 9 in front of 10.
  count += 1;
  await page.screenshot({ path: `/tmp/ct/${String(count).padStart(2, "0")}-${name}.png` });
};
/**
 * Looks inside the modal alone and for the whole name, so a button of the same name in the chat
 * behind it isn't hit.
 */
const press = (page: Page, name: string) => page.locator("#modal").getByRole("button", { name, exact: true }).click();

function seed(service: TestService, format: string) {
  return service.change((own) => {
    const [anna, boris, vera] = ["Анна", "Борис", "Вера Константинопольская-Преображенская"].map(
      (name) => signIn(own, name).account,
    );
    // The first account owns the group. That is why the pictures of access and settings are taken
    // from Anna's page, and Boris shows what a member sees.
    own.run(
      `insert into chats (id, scope, owner, title, topic, format, created) values ('forum', 'group', ?, 'Сад и огород', 'Садоводство', ?, ?)`,
      anna,
      format,
      Date.now(),
    );
    for (const account of [anna, boris, vera])
      own.run("insert into members (chat, account) values ('forum', ?)", account);
    // The values stand in the order of the first six columns of the insert below, and the index is
    // added as the seventh, for created. d2 comes before t2, which names it as its comments_topic.
    const topics = [
      ["t1", "Календарь посева 2026", "materials", 1, null, 0],
      ["d2", "Вредители", "discussion", 0, null, 0],
      ["t2", "Вредители и болезни в теплице и на открытом грунте Высокогорского района", "materials", 0, "d2", 0],
      ["t3", "Курс «Теплица с нуля»: видео и чертежи", "materials", 0, null, 1],
      ["t4", "Болталка", "discussion", 0, null, 0],
      ["t5", "Закупка саженцев", "materials", 0, null, 1],
    ];
    for (const [i, t] of topics.entries())
      own.run(
        "insert into topics (id,title,kind,closed,comments_topic,restricted,chat,created) values (?,?,?,?,?,?,'forum',?)",
        ...t,
        i,
      );
    // 20 * 3600_000 ms is 20 hours from now, so this grant is still running during the test, while
    // the next one has null in place of an end.
    own.run("insert into topic_grants values ('t3', ?, ?, 1)", boris, Date.now() + 20 * 3600_000);
    own.run("insert into topic_grants values ('t3', ?, null, 0)", vera);
    // Forty messages make the talk long enough to scroll. The authors take turns, and i % 5
    // repeats the sentence 0 to 4 times: b0 has none, b4 has four, b5 none again.
    for (let i = 0; i < 40; i++)
      own.run(
        "insert into topic_messages values (?, 't4', ?, ?, null, ?)",
        `b${i}`,
        [anna, boris, vera][i % 3],
        `Сообщение ${i}. ${"Слова про рассаду. ".repeat(i % 5)}`,
        i,
      );
    for (let i = 0; i < 3; i++)
      own.run(
        "insert into topic_messages values (?, 't2', ?, ?, null, ?)",
        `m${i}`,
        anna,
        `Материал ${i}: белокрылка и её повадки.\nВторая строка.`,
        i,
      );
    // The first four questions belong to materials: q0 and q2 to m0, q1 and q3 to m1. q4 and q5
    // have null and belong to none, and m2 stays without questions.
    for (let i = 0; i < 6; i++)
      own.run(
        "insert into topic_messages values (?, 'd2', ?, ?, ?, ?)",
        `q${i}`,
        [boris, vera][i % 2],
        `Вопрос ${i}`,
        i < 4 ? `m${i % 2}` : null,
        i,
      );
    return { anna, boris, vera };
  });
}
async function open(browser: Browser, service: TestService, name: string, line: string, isWide = false): Promise<Page> {
  const context = await browser.newContext(
    isWide
      ? { viewport: { width: 1280, height: 800 } }
      : { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true },
  );
  await service.signIn(context, name);
  const page = await context.newPage();
  page.on("pageerror", (error) => console.log("PAGE ERROR", error));
  // These listeners just print what goes wrong and don't fail the test. The last value tells
  // whether the answer came from the service worker or from the network.
  page.on("response", (r) => r.status() >= 400 && console.log(r.status(), r.url(), r.fromServiceWorker()));
  page.on("console", (line) => line.type() === "error" && console.log("CONSOLE", line.text()));
  // The address is that of the network in between, not the service's own; otherwise its delay
  // wouldn't reach this page.
  await openApp(page, { address: line });
  await page.locator(".chat-row", { hasText: "Сад и огород" }).click();
  await page.locator("#chatSettings").click();
  await page.getByRole("button", { name: "Темы и материалы" }).click();
  return page;
}
/**
 * Matches a part of the title, and a click needs exactly one match, so the text given must fit a
 * single topic in the list.
 */
const topic = (page: Page, title: string) => page.locator(".topic", { hasText: title }).getByRole("button");

test("look", async ({ browser, service }) => {
  seed(service, "Канал");
  const network = await openFaultyNetwork(service);
  const boris = await open(browser, service, "Борис", network.address);
  await expect(boris.locator(".topics")).toBeVisible();
  await shot(boris, "member list");
  await topic(boris, "Вредители").click();
  await expect(boris.locator(".entry").first()).toBeVisible();
  await shot(boris, "member materials in channel");
  await press(boris, "Обсуждение");
  await expect(boris.getByText("Обсуждения материалов")).toBeVisible();
  await shot(boris, "general chat");
  await press(boris, "Все темы");
  await topic(boris, "Болталка").click();
  await expect(boris.locator(".entry").first()).toBeVisible();
  await shot(boris, "long talk");
  // From here on answers take 1.5 seconds. The pictures taken after 700 ms therefore show the page
  // while it still waits, and the checks after them let it finish.
  network.delayMs = 1500;
  await boris.getByLabel("Сообщение", { exact: true }).fill("Медленно");
  await press(boris, "Отправить");
  await shot(boris, "slow sending", 700);
  await expect(boris.locator(".entry", { hasText: "Медленно" })).toBeVisible();
  await shot(boris, "slow sent");
  await press(boris, "Все темы");
  await shot(boris, "slow going", 700);
  await expect(boris.locator(".topics")).toBeVisible();
  // Set back before Anna's page opens, or all her steps would be slowed too.
  network.delayMs = 0;
  const anna = await open(browser, service, "Анна", network.address, true);
  await expect(anna.locator(".topics")).toBeVisible();
  await shot(anna, "wide list");
  await topic(anna, "Курс").click();
  await anna.getByText("Доступ и срок участия").click();
  await expect(anna.getByRole("button", { name: "Отозвать доступ" }).first()).toBeVisible();
  await shot(anna, "wide access");
  await anna.getByText("Доступ и срок участия").click();
  await anna.getByText("Настройки темы", { exact: true }).click();
  await shot(anna, "wide settings");
  await network.close();
});
