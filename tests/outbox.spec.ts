/*
 * Checks that messages and photos written by Anna reach Boris once and in order while connections,
 * pages, workers, browser or server fail. openChat prepares both accounts and hands back a page
 * for Anna plus direct access to the server as Boris. Tests then inject a fault, write through
 * send or sendPhoto, lift the fault and poll what arrived. Many also check the page, where a
 * waiting mark must disappear without leaving a second bubble. Faults come from a proxy in front
 * of the service, from the browser's offline switch or from killing processes; reading as Boris
 * goes past the first two.
 */
import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import type { BrowserContext, Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { bundleModule } from "./module-page";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/**
 * Exists only inside a page, once the bundle run by sendPhoto has been evaluated there. Node code
 * cannot call it, and a reload of the page removes it.
 */
declare const queuePhoto: (owner: string, target: string, body: string) => Promise<void>;

/** What Anna sends to Boris arrives once, whatever breaks in the middle. */

const send = async (page: Page, text: string) => {
  // Returns once the text has a bubble with either a cancel button, so still queued, or a receipt.
  // That makes it usable with and without a connection; later steps may then reload or kill the
  // page without losing the text.
  await page.locator("#messageInput").fill(text);
  await page.locator("#messageInput").press("Control+End");
  await page.locator("#sendForm [type=submit]").click();
  // the device has it
  await expect(
    page.locator(".bubble.mine", { hasText: text }).locator("[data-queue-cancel], .message-receipt"),
  ).toBeAttached();
};
/**
 * A locator is looked up anew at each use, so the same call serves before and after delivery.
 */
const waiting = (page: Page) => page.locator("[data-message-waiting]");

/** Signs Anna in and opens her chat with Boris. Answers what Boris can read there. */
async function openChat(context: BrowserContext, service: TestService, at: { address: string } = service) {
  // Boris signs in first and his cookie is copied before Anna signs in within the same context. In
  // the other order the page would be his, not hers.
  const boris = await service.signIn(context, "Борис");
  const [cookie] = await context.cookies(service.address);
  const anna = await service.signIn(context, "Анна");
  const page = await context.newPage();
  await openApp(page, at);
  // Runs in the page so that the request carries Anna's session. The id it returns is used for the
  // row, for queued photos and for Boris's reading.
  const target = await page.evaluate(async (peer) => {
    const body = JSON.stringify({ peer, context: "", listing: null });
    const response = await fetch("/api/chats", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body,
    });
    return ((await response.json()) as { id: string }).id;
  }, boris);
  await page.locator(`[data-chat="${target}"]`).click();
  await expect(page.locator("#messageInput")).toBeVisible();
  // Sent from Node straight to the service port. Neither the browser's offline switch nor the
  // faulty network touches it, so Boris can read and write while Anna is cut off. Without a body,
  // JSON.stringify gives undefined and the GET stays empty.
  const asBoris = (path: string, body?: object) =>
    fetch(`http://127.0.0.1:${service.port}/api/${path}`, {
      method: body ? "POST" : "GET",
      headers: { cookie: `${cookie?.name}=${cookie?.value}`, "content-type": "application/json" },
      body: JSON.stringify(body),
    });
  const arrived = async (): Promise<string[]> => {
    const response = await asBoris(`thread?scope=chat&target=${target}`);
    // the chat is not his before the first message
    if (response.status === 403) return [];
    const { messages } = (await response.json()) as { messages: { body: string; deleted: number }[] };
    // A deleted message stays in the thread with a non-zero mark, so it is dropped here.
    return messages.filter(({ deleted }) => !deleted).map(({ body }) => body);
  };
  return { page, target, anna, arrived, asBoris };
}

test("although the answer is lost, and the next one too", async ({ context, service }) => {
  // Must stand before openChat: the page has to be loaded from the proxy's address, or its
  // requests would bypass the faults.
  const network = await openFaultyNetwork(service);
  const { page, arrived } = await openChat(context, service, network);
  // The faults are used up one per request: tries 1 and 2 lose their answers, try 3 gets no
  // connection and try 4 goes through. That is why the test waits for more than three calls.
  for (const fault of ["lost answer", "lost answer", "no connection"] as const) network.next("POST /api/thread", fault);
  await send(page, "Привет, Борис");
  await expect.poll(arrived).toEqual(["Привет, Борис"]);
  const tries = () => network.calls.filter((call) => call === "POST /api/thread").length;
  await expect.poll(tries, { timeout: 50_000 }).toBeGreaterThan(3);
  await expect(waiting(page)).toHaveCount(0);
  // Asked again after the last try: the message had arrived before, so the repeats must not have
  // added a copy.
  expect(await arrived()).toEqual(["Привет, Борис"]);
  await expect(page.locator(".bubble")).toHaveCount(1);
  await network.close();
});

/** The composer of the page learns of it when it opens the chat again. */
async function sendPhoto(page: Page, anna: string, target: string, text: string): Promise<void> {
  // the page's policy refuses scripts in its markup
  await page.evaluate(`{${await bundleModule("tests/photo-page.ts")}}`);
  // The arguments are passed as one tuple, because evaluate hands over a single value; the page
  // spreads it again.
  await page.evaluate((message) => queuePhoto(...message), [anna, target, text] as const);
}

test("with its photo, although the page is loaded anew, both answers are lost and two windows send", async ({
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const { page, target, anna, arrived, asBoris } = await openChat(context, service, network);
  // The page is reloaded offline further down, which can only work once the worker is installed.
  await untilInstalled(page);
  const other = await context.newPage();
  await openApp(other, network);
  await other.locator(`[data-chat="${target}"]`).click();
  await context.setOffline(true);
  // Photo first, then text: this order is what Boris must see later, although the photo needs an
  // upload besides its message.
  await sendPhoto(page, anna, target, "Ладога");
  await send(page, "Красиво?");
  await page.reload();
  await page.locator(`[data-chat="${target}"]`).click();
  const photo = page.locator(".bubble img");
  const width = () => photo.evaluate((image: HTMLImageElement) => image.naturalWidth);
  // There is no network and the page is new, so a picture 600 pixels wide can come only from the
  // device.
  await expect.poll(width).toBe(600);
  await expect(waiting(page)).toHaveCount(2);

  // One lost answer for the upload and one for the message. Both have to be repeated, with two
  // windows ready to do so.
  for (const call of ["POST /api/upload", "POST /api/thread"]) network.next(call, "lost answer");
  await context.setOffline(false);
  await expect.poll(arrived, { timeout: 30_000 }).toEqual(["Ладога", "Красиво?"]);
  for (const one of [page, other]) {
    await expect(waiting(one)).toHaveCount(0);
    await expect(one.locator(".bubble")).toHaveCount(2);
  }
  // the saved copy takes the place of the one that waited
  await expect.poll(width).toBe(600);
  const { messages } = await (await asBoris(`thread?scope=chat&target=${target}`)).json();
  // Boris fetches the file of the first message, which is the photo, as the order was checked
  // above. This shows that the picture itself arrived and not just its caption.
  const file = await asBoris(`chat-file?scope=chat&target=${target}&message=${messages[0].id}`);
  expect([file.status, file.headers.get("content-type")]).toEqual([200, "image/png"]);
  await network.close();
});

test("and a photo on its way doesn't share the line with itself after a restart", async ({ context, service }) => {
  const network = await openFaultyNetwork(service);
  const { page, target, anna, arrived } = await openChat(context, service, network);
  await untilInstalled(page);
  // Counts upload connections that are open at this moment: up with the request, down when its
  // socket closes.
  let onTheirWay = 0;
  network.onCall = ({ url, socket }) => {
    if (url !== "/api/upload") return;
    onTheirWay += 1;
    socket.once("close", () => {
      onTheirWay -= 1;
    });
  };
  // The upload gets no reply and so stays open, which holds the count at 1 until the page goes
  // away.
  network.next("POST /api/upload", "no answer");
  await sendPhoto(page, anna, target, "Ладога");
  await expect.poll(() => onTheirWay).toBe(1);
  await page.goto("about:blank");
  // The app may start again only when the old connection is really gone. Otherwise the count could
  // not tell a leftover upload from a new one.
  await expect.poll(() => onTheirWay).toBe(0);
  await openApp(page, network);
  await expect.poll(arrived, { timeout: 30_000 }).toEqual(["Ладога"]);
  await network.close();
});

test("and a large photo goes on where the page and the service worker were ended", async ({ context, service }) => {
  const network = await openFaultyNetwork(service);
  // Permissions belong to an origin, and here the page comes from the proxy, not from the service
  // itself.
  await context.grantPermissions(["background-sync"], { origin: network.address });
  const { page, arrived } = await openChat(context, service, network);
  await untilInstalled(page);
  // Collects the start of each chunk in the order sent, which later shows whether work was
  // repeated.
  const offsets: number[] = [];
  network.onCall = ({ url, headers }) => {
    if (url?.startsWith("/api/upload-staging/chunk")) offsets.push(Number(headers["x-quilba-upload-offset"]));
  };
  const lake = readFileSync("service/samples/lake.jpg");
  // The random bytes after the picture make the file over 6 MB, large enough to go up in several
  // chunks, while its beginning is still a JPEG.
  const buffer = Buffer.concat([lake, randomBytes(6_000_000)]);
  await page.locator("#chatUpload").setInputFiles({ name: "Ладога.jpg", mimeType: "image/jpeg", buffer });
  // Holds the first chunk open. The offsets then stay at [0], so the worker and the page are ended
  // in the middle of the upload and not before or after it.
  network.next("POST /api/upload-staging/chunk", "no answer");
  await send(page, "Ладога");
  await expect.poll(() => offsets).toEqual([0]);
  // browsers end a worker that sends for five minutes
  const platform = await context.newCDPSession(page);
  await platform.send("ServiceWorker.enable");
  await platform.send("ServiceWorker.stopAllWorkers");
  await page.reload();
  await expect.poll(arrived, { timeout: 30_000 }).toEqual(["Ладога"]);
  expect(offsets.length).toBeGreaterThan(2);
  // A set drops repeats, so both lists are equal only if no offset was sent twice. Starting over
  // would give 0, 0, ... and fail.
  expect(offsets).toEqual([...new Set(offsets)]);
  await network.close();
});

test("although the server takes no message for a while: it is asked less and less", async ({ context, service }) => {
  const network = await openFaultyNetwork(service);
  const { page, arrived } = await openChat(context, service, network);
  // The times are taken in the browser's request event, so tries that the proxy turns away count
  // too.
  const tries: number[] = [];
  page.on("request", (request) => {
    if (request.method() === "POST" && request.url().endsWith("/api/thread")) tries.push(Date.now());
  });
  // Unlike a fault given to next, this one stays until it is set to null, however many tries come.
  network.closed = "POST /api/thread";
  await send(page, "Привет, Борис");
  // what happens at the start of a page may bring a try of its own
  const longestPause = () => Math.max(0, ...tries.slice(1).map((time, index) => time - (tries[index] ?? time)));
  await expect.poll(longestPause, { timeout: 40_000 }).toBeGreaterThan(3000);
  // The long pause must be reached with six tries at most; a steady fast rhythm would use up more.
  expect(tries.length).toBeLessThan(7);
  network.closed = null;
  // Asks for a try at once instead of sitting out the pause, which is long by now.
  await page.locator("[data-queue-retry]").click();
  await expect.poll(arrived).toEqual(["Привет, Борис"]);
  await network.close();
});

test("and is no draft meanwhile, also after a restart", async ({ context, service }) => {
  const network = await openFaultyNetwork(service);
  const { page, target, arrived } = await openChat(context, service, network);
  const row = page.locator(`[data-chat="${target}"]`);
  // Only messages are refused. Drafts still get through, so the server has this text as a draft
  // when the message starts to wait.
  network.closed = "POST /api/thread";
  await page.locator("#messageInput").fill("Привет, Борис");
  // the server keeps the draft until the message is there
  await expect.poll(() => network.calls).toContain("POST /api/chat-options");
  await page.locator("#sendForm [type=submit]").click();
  await expect(page.locator("[data-queue-cancel]")).toBeAttached();
  await page.evaluate(() => window.quilbaBack?.());
  // The conversation must be closed before the reload, so that its row is judged in the list and
  // the text is not in the field.
  await expect(page.locator("#messageInput")).toHaveCount(0);
  await page.reload();
  await expect(row).toBeVisible();
  await expect(row).not.toContainText("Черновик");
  network.heal();
  await expect.poll(arrived, { timeout: 30_000 }).toEqual(["Привет, Борис"]);
  await network.close();
});

test("although two windows wait for the network with it", async ({ context, service }) => {
  const { page, arrived } = await openChat(context, service);
  const other = await context.newPage();
  // with the same conversation
  await openApp(other, service);
  // Set on the context, so both windows lose the network together and get it back together.
  await context.setOffline(true);
  const texts = ["Первое", "Второе", "Третье", "Четвёртое"];
  // The windows take turns: texts 0 and 2 in the first, 1 and 3 in the second. The expected order
  // is that of writing, not window by window.
  for (const [index, text] of texts.entries()) await send(index % 2 ? other : page, text);
  await context.setOffline(false);
  await expect.poll(arrived).toEqual(texts);
  for (const one of [page, other]) {
    await expect(waiting(one)).toHaveCount(0);
    // A list of patterns demands the same number of bubbles in the same order; a pattern allows
    // for other text, such as a time, in the bubble.
    await expect(one.locator(".bubble")).toHaveText(texts.map((text) => new RegExp(text)));
    // what the other window has sent is no newer draft
    await expect(one.locator("#draftVersions")).toBeHidden();
  }
  // Read once more after both windows have settled, to catch a copy sent late by the second one.
  expect(await arrived()).toEqual(texts);
});

test("but not when it was taken back before", async ({ context, service }) => {
  await context.grantPermissions(["background-sync"], { origin: service.address });
  const { page, arrived } = await openChat(context, service);
  await context.setOffline(true);
  await send(page, "Лишнее");
  await page.locator("[data-queue-cancel]").click();
  await page.locator("#confirmQueuedCancellation").click();
  // Without a network the cancellation is only noted on the device. The final notice can come
  // after the server has confirmed it.
  await expect(page.locator("#notice")).toHaveText("Запрос отмены сохранён. Ожидаем подтверждения сервера.");
  await send(page, "Нужное");
  await context.setOffline(false);
  // when the first try comes too early, the next one follows after 10 seconds
  await expect(page.locator("#notice")).toHaveText("Отправка отменена", { timeout: 25_000 });
  await expect.poll(arrived).toEqual(["Нужное"]);
  await expect(page.locator(".bubble")).toHaveCount(1);
});

test("although its reader has taken its id for a message of his own", async ({ context, service }) => {
  const { page, target, anna, arrived, asBoris } = await openChat(context, service);
  await untilInstalled(page);
  await send(page, "Привет");
  // The first message makes the chat Boris's as well; before that his requests are answered with
  // 403 and he could not write into it.
  await expect.poll(arrived).toHaveLength(1);
  await context.setOffline(true);
  await sendPhoto(page, anna, target, "Ладога");
  await send(page, "Ты дома?");
  await expect(waiting(page)).toHaveCount(2);
  const bubbles = page.locator(".bubble", { has: waiting(page) });
  // Reads the ids that the waiting photo and text already carry on the device. Boris then uses
  // both for messages of his own while Anna is offline.
  const ids = await bubbles.evaluateAll((all) => all.map((one) => one.dataset.messageId));
  for (const id of ids) await asBoris("thread", { scope: "chat", target, id, body: "Занято" });
  await context.setOffline(false);
  // His two messages come first, as they were stored while hers still waited. Hers must follow in
  // the order written, neither lost nor taken for his.
  const texts = ["Привет", "Занято", "Занято", "Ладога", "Ты дома?"];
  await expect.poll(arrived, { timeout: 25_000 }).toEqual(texts);
  await expect(page.locator(".bubble .message-text")).toHaveText(texts);
  await expect(waiting(page)).toHaveCount(0);
  await expect(page.locator(".bubble .message-media")).toHaveCount(1);
});

test("or never, when its reader has blocked the writer: it can still be found and taken back", async ({
  context,
  service,
}) => {
  const { page, target, anna, arrived, asBoris } = await openChat(context, service);
  await untilInstalled(page);
  await send(page, "Привет");
  await expect.poll(arrived).toHaveLength(1);
  await context.setOffline(true);
  await send(page, "Ты дома?");
  // Blocks Anna while her message waits, so the refusal meets her only when the network returns.
  await asBoris("privacy", { kind: "blocks", peer: anna, active: true });
  await context.setOffline(false);
  await expect(page.locator(`[data-chat="${target}"]`)).toHaveCount(0, { timeout: 15_000 });
  const row = page.locator("[data-waiting-chat]");
  // The parts of the row are joined without spaces because the text is read straight from the
  // markup: name, state with message, button.
  await expect(row).toContainText("БорисНе отправлено: Ты дома?Отменить отправку");
  await page.setViewportSize({ width: 390, height: 844 });
  await page.locator('.bottom [data-route="chats"]').click();
  await context.setOffline(true);
  // Reloaded offline, so the row of the waiting message has to come from the device; the chat
  // itself is no longer listed.
  await page.reload();
  await row.click();
  await expect(page.locator("#modal blockquote")).toHaveText("Ты дома?");
  await page.locator("#confirmQueuedCancellation").click();
  // The row stays until the server has confirmed the cancellation and goes only after the
  // connection is back.
  await expect(row).toContainText("Отмена ожидает связи");
  await context.setOffline(false);
  await expect(row).toHaveCount(0, { timeout: 15_000 });
  await expect(page.locator("#notice")).toHaveText("Отправка отменена");
});

test("although its window was closed: the service worker sends it", async ({ context, service }) => {
  await context.grantPermissions(["background-sync"], { origin: service.address });
  const { page, target, anna, arrived } = await openChat(context, service);
  await untilInstalled(page);
  await context.setOffline(true);
  await send(page, "Уже закрываю");
  await sendPhoto(page, anna, target, "Ладога");
  // Leaves the app but keeps the tab, which the browser tools need below. The network returns only
  // after this, so no app page is there to send.
  await page.goto("about:blank");
  await context.setOffline(false);

  const platform = await context.newCDPSession(page);
  const found = new Promise<string>((resolve) => {
    platform.on("ServiceWorker.workerRegistrationUpdated", ({ registrations }) => {
      // Reports can name several registrations or none; the scope picks the app's own. Later
      // reports change nothing, as a promise resolves once.
      const [registration] = registrations.filter(({ scopeURL }) => scopeURL === `${service.address}/`);
      if (registration) resolve(registration.registrationId);
    });
  });
  await platform.send("ServiceWorker.enable");
  // Can be awaited only after the domain is enabled, since the reports start with that.
  const registrationId = await found;
  const event = { origin: service.address, registrationId, tag: "quilba-message-queue-v1", lastChance: false };
  await platform.send("ServiceWorker.dispatchSyncEvent", event);
  await expect.poll(arrived).toEqual(["Уже закрываю", "Ладога"]);
});

test("although everything is killed: the server, then the browser", async ({ killable, service }) => {
  const { page, target, anna, arrived } = await openChat(await killable.start(), service);
  await send(page, "До обрыва");
  await expect.poll(arrived).toHaveLength(1);
  // The server dies between the first message and the next two, so those exist only on the device
  // when the browser is killed as well.
  await service.kill();
  await send(page, "Без сервера");
  await sendPhoto(page, anna, target, "И фото");
  await killable.kill();

  await service.start();
  const context = await killable.start();
  // the browser had no time to store its cookie
  await service.signIn(context, "Анна");
  const restarted = await context.newPage();
  await openApp(restarted, service);
  // Opening the app is enough: the test presses nothing, and the two stored entries follow the
  // delivered one in order.
  await expect.poll(arrived).toEqual(["До обрыва", "Без сервера", "И фото"]);
});

test("a photo whose file was deleted on the server while it waited arrives, and what was written after it", async ({
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const { page, anna, arrived } = await openChat(context, service, network);
  // Uploads still work while messages are refused. So the file reaches the server and its message
  // does not, which is the state this test needs.
  network.closed = "POST /api/thread";
  await page.locator("#chatUpload").setInputFiles("src/pages/quilba-icon-512.png");
  await expect(page.locator('[data-part="file"]')).toBeVisible();
  await send(page, "Стоянка");
  const uploaded = () => service.change(({ one }) => one("select 1 from files where owner = ?", anna));
  await expect.poll(uploaded).toBeTruthy();
  // Queued behind the photo; it would be stuck too if the missing file stopped the line.
  await send(page, "Вот она");

  const storage = await context.newPage();
  await storage.goto(`${network.address}/storage.html`);
  await expect(storage.getByRole("button", { name: "Удалить файл" })).toBeDisabled();
  // The storage page keeps its button disabled while the message waits, so the row is removed in
  // the database directly.
  service.change(({ run }) => run("delete from files where owner = ?", anna));
  network.heal();
  await page.bringToFront();
  await expect.poll(arrived, { timeout: 40_000 }).toEqual(["Стоянка", "Вот она"]);
  await network.close();
});

test("before an exit", async ({ context, service }) => {
  const { page, arrived } = await openChat(context, service);
  // The message is written with the server down and its page closed at once, so it is still on the
  // device when the account page opens.
  await service.kill();
  await send(page, "Уже еду");
  await page.close();
  await service.start();
  const account = await context.newPage();
  await account.goto(`${service.address}/account`);
  await account.getByRole("button", { name: "Выйти здесь" }).click();
  const question = account.getByRole("dialog");
  await expect(question).toContainText("Всё отправлено.");
  // Read without polling: the dialog has just said that everything was sent, so it must be there
  // already.
  expect(await arrived()).toEqual(["Уже еду"]);

  // the server has a text soon after it was typed, though the chat list on the device is older
  await question.getByRole("button", { name: "Отмена" }).click();
  const typing = await context.newPage();
  // with the conversation that was open last: a press on its row would open it anew, under what is typed
  await openApp(typing, service);
  // Waiting begins before the typing, or a quick reply could be missed. The window is closed only
  // once the server has answered for the draft.
  const known = typing.waitForResponse("**/api/chat-options");
  await typing.locator("#messageInput").fill("Скоро буду");
  await known;
  await typing.close();
  await account.getByRole("button", { name: "Выйти здесь" }).click();
  await expect(question).toContainText("Всё отправлено.");

  // what stands in a form goes with the exit, and a text that the server has no copy of
  await question.getByRole("button", { name: "Отмена" }).click();
  const other = await context.newPage();
  await openApp(other, service);
  await other.locator(".chat-row").click();
  await other.locator("#attachFile").click();
  await other.getByRole("button", { name: "Опрос" }).click();
  await other.getByLabel("Вопрос опроса").fill("Где ночуем?");
  await expect(other.getByText("Черновик опроса сохранён на устройстве")).toBeVisible();
  await other.keyboard.press("Escape");
  // Keeps the next text from reaching the server, in contrast to the draft typed before.
  await context.setOffline(true);
  await other.locator("#messageInput").fill("Выезжаю");
  await expect(other.locator("#notice")).toContainText("Черновик сохранён на устройстве.");
  // an open page would copy it as soon as it can
  await other.close();
  await context.setOffline(false);
  await account.getByRole("button", { name: "Выйти здесь" }).click();
  // The two are the question of the poll and the text written offline. The earlier draft does not
  // count by itself, as it belongs to the same message field.
  await expect(question).toContainText("Не отправлено и будет потеряно: 2 черновика.");
});
