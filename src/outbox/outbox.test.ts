/*
 * Drives the outbox as a page does and checks what the person gets to see: the status line,
 * notices, the dialog and the rows of waiting messages. Tests that need a page build their own
 * over a test device. Messages are queued through the device's first window while the outbox works
 * with the controller of a second one, so the two meet in the shared database and at the test
 * server. Failures are arranged on that server before the call they should hit.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import { elementOf, fill, html, type Markup } from "../kit/html";
import type { ChatAddress } from "../model/chat-address";
import { createOutbox } from "./outbox";
import { createTestDevice } from "./outbox-testing";
import { queuedMessageControls } from "./queued-message-markup";

// Otherwise the next page would share the document with an old dialog and a second element with
// the id syncStatus.
afterEach(() => document.body.replaceChildren());

/** The page of one account with the chat "anna" open. */
async function createPage() {
  const device = await createTestDevice();
  const notices: string[] = [];
  const dialog = document.createElement("dialog");
  // The outbox isn't handed this element, yet the tests expect its quiet messages here, so the id
  // matters.
  const line = Object.assign(document.createElement("div"), { id: "syncStatus" });
  document.body.append(dialog, line);
  const refreshMessages = vi.fn(async () => undefined);
  // An object, so that a test can switch or close the conversation later and `getChat` sees it.
  const page = { chat: { scope: "chat", target: "anna" } as ChatAddress | null };
  // The window's callback names `outbox` before it is assigned. That works because no change is
  // reported until `createOutbox` has returned.
  const outbox = createOutbox({
    store: device.store,
    controller: device.openWindow((change) => outbox.onChange(change)).controller,
    cancelLarge: async () => ({ cacheRemoved: true }),
    getOwner: () => device.owner,
    getChat: () => page.chat,
    notice: (text) => notices.push(text),
    modal(title: string, body: Markup) {
      fill(dialog, html`<h2>${title}</h2>${body}`);
      if (!dialog.open) dialog.showModal();
    },
    refreshMessages,
    refreshQueuedMessages: async () => undefined,
  });
  // Passes all messages of the server as those already on the screen, as if the page had just
  // loaded them.
  const readRows = () =>
    outbox.conversation.readQueued({ owner: device.owner, address: { scope: "chat", target: "anna" } }, [
      ...device.server.messages.values(),
    ]);
  return { ...device, page, notices, dialog, line, outbox, refreshMessages, readRows };
}

const kept = "Отправка сохранена на устройстве. Повторим при подключении.";

describe("a failure is told in the words for it", () => {
  // Each row holds the status, the text of the status line after a quiet run, and the notice after
  // an explicit one. Undefined means that both say the same. "Отказ 415" and "Отказ 500" are the
  // test server's own words: the quiet run passes on the first but replaces the second.
  for (const [status, quiet, explicit] of [
    [401, "Сообщения сохранены на устройстве. Для отправки войдите в свой аккаунт.", undefined],
    [
      404,
      "Сообщения для недоступного чата сохранены на устройстве. Проверьте доступ к собеседнику или группе.",
      undefined,
    ],
    [429, "Сообщения сохранены на устройстве. Сервер просит подождать перед повторной отправкой.", undefined],
    [415, "Отказ 415 Отмените отправку: следующие сообщения ждут.", undefined],
    [500, kept, "Отказ 500"],
  ] as const) {
    test(`${status}`, async () => {
      const { server, write, outbox, notices, line } = await createPage();
      await write("Привет");
      server.next("POST /api/thread", { status });
      await outbox.syncQueuedMessages();
      await expect.poll(() => line.textContent).toBe(quiet);
      expect(notices).toEqual([]);
      // The first failure was used up by one call, so the explicit run needs its own.
      server.next("POST /api/thread", { status });
      await outbox.syncQueuedMessages(true);
      // Compares the whole list: the explicit run adds exactly one notice, and the quiet one has
      // left none.
      expect(notices).toEqual([explicit ?? quiet]);
    });
  }
});

test("a failure says nothing in another conversation", async () => {
  const { server, write, outbox, page, line } = await createPage();
  await write("Привет");
  page.chat = { scope: "chat", target: "boris" };
  // The refused message belongs to "anna", while "boris" is open.
  server.next("POST /api/thread", { status: 403 });
  await outbox.syncQueuedMessages();
  expect(line.textContent).toBe("");
});

test("a message is taken back through the dialog, only in its own conversation", async () => {
  const { write, outbox, dialog, server, page, sync, notices } = await createPage();
  const { id } = await write("Отменить");
  // The server has the message before it is taken back, so `bodies` becomes empty only when the
  // cancellation arrives there.
  await sync();
  await outbox.actions.queueCancel(id);
  const button = dialog.querySelector<HTMLButtonElement>("#confirmQueuedCancellation");
  page.chat = { scope: "chat", target: "boris" };
  // With the other conversation open this click must do nothing; the dialog stays, and the same
  // button works again after the return to "anna".
  button?.click();
  expect(dialog.open).toBe(true);
  page.chat = { scope: "chat", target: "anna" };
  button?.click();
  await vi.waitFor(() => expect(server.bodies()).toEqual([]));
  expect(dialog.open).toBe(false);
  // Only the first notice is compared, since the confirmation of the server may add another.
  expect(notices[0]).toBe("Запрос отмены сохранён. Ожидаем подтверждения сервера.");
});

test("a message that arrives while the dialog is open is taken back all the same", async () => {
  const { write, outbox, dialog, server, sync, saveHistory, entries } = await createPage();
  const { id } = await write("Отменить");
  await outbox.actions.queueCancel(id);
  // The first run sends the message but keeps its entry, as no saved history shows it. Once the
  // history is saved, the second run drops the entry, so the confirmation below finds nothing in
  // the queue.
  await sync();
  await saveHistory();
  await sync();
  expect(await entries()).toEqual([]);
  dialog.querySelector<HTMLButtonElement>("#confirmQueuedCancellation")?.click();
  await vi.waitFor(() => expect(server.bodies()).toEqual([]));
  // The cancellation is queued in its turn and must not stay behind either.
  await vi.waitFor(async () => expect(await entries()).toEqual([]));
});

test("what waits for a conversation that is closed can be read and taken back, all of it", async () => {
  const { write, outbox, dialog, server, entries, page } = await createPage();
  page.chat = null;
  const closed = { target: "boris", chatName: "Борис" };
  for (const text of ["Ты дома?", "Ау"]) await write(text, closed);
  // A message for another conversation, to show that the dialog neither lists it nor takes it
  // back.
  await write("Анне");
  await outbox.actions.waitingChat("boris");
  expect(dialog.querySelector("h2")?.textContent).toBe("Борис");
  expect([...dialog.querySelectorAll("blockquote")].map(({ textContent }) => textContent)).toEqual(["Ты дома?", "Ау"]);
  dialog.querySelector<HTMLButtonElement>("#confirmQueuedCancellation")?.click();
  // The message to "anna" goes out but stays queued as sent, because its history was never saved
  // here.
  await vi.waitFor(async () => expect(await entries()).toMatchObject([{ body: "Анне", status: "sent" }]));
  expect(server.bodies()).toEqual(["Анне"]);
});

test("who took a message back hears of it once, also when the worker was the one to tell the server", async () => {
  const { write, outbox, dialog, server, openWindow, notices } = await createPage();
  const page = outbox.bind();
  const { id } = await write("Отменить");
  // The page's own attempt fails before the server handles it, which leaves the cancellation for
  // someone else to finish.
  server.next("POST /api/message-cancel", "down");
  await outbox.actions.queueCancel(id);
  dialog.querySelector<HTMLButtonElement>("#confirmQueuedCancellation")?.click();
  // The test server notes a call before it fails, so this waits for the failed attempt, not for a
  // success.
  await vi.waitFor(() => expect(server.calls).toContain("POST /api/message-cancel"));
  // Another window plays the worker: it shares the database but not the page's callbacks, so the
  // page can't learn of the result directly.
  await openWindow().sync();
  // Dispatched by hand, so no real service worker is needed. The second event checks that the news
  // isn't told again.
  for (const _ of ["from the worker", "and again"])
    navigator.serviceWorker.dispatchEvent(new MessageEvent("message", { data: { type: "quilba-queue-sync" } }));
  const told = () => notices.filter((text) => text === "Отправка отменена");
  await vi.waitFor(() => expect(told()).toHaveLength(1));
  await outbox.syncQueuedMessages();
  expect(told()).toHaveLength(1);
  page.stop();
});

test("the retry button is busy while the queue runs", async () => {
  const { write, outbox, server } = await createPage();
  await write("Привет");
  const button = document.createElement("button");
  button.textContent = "Повторить отправку";
  let during = "";
  // The function runs while the server holds the call, the one moment when the button must be
  // busy. The state is kept in a variable and compared after the run.
  server.next("POST /api/thread", () => {
    during = `${button.disabled} ${button.textContent}`;
  });
  await outbox.actions.queueRetry("", button);
  expect(during).toBe("true Проверяем отправку…");
  expect([button.disabled, button.textContent]).toEqual([false, "Повторить отправку"]);
});

describe("a waiting message is shown", () => {
  const photo = new File(["photo"], "Ладога.png", { type: "image/png" });

  test("with its photo from this device, until its proof takes its place", async () => {
    const { write, sync, saveHistory, readRows } = await createPage();
    const { id } = await write("Фото", { file: photo });
    const [waiting] = await readRows();
    expect(waiting).toMatchObject({ id, queueStatus: "pending", media: `local:${id}`, media_mime: "image/png" });
    expect(await (await fetch(waiting?.localUrl ?? "")).text()).toBe("photo");
    await sync();
    // the server's copy is there: the photo on the screen stays the same
    expect(await readRows()).toMatchObject([{ media: `file-${id}`, localUrl: waiting?.localUrl }]);
    await saveHistory();
    await sync();
    expect(await readRows()).toEqual([]);
    // When the row goes, its object URL must be released too, and fetching a revoked one fails.
    await expect(fetch(waiting?.localUrl ?? "")).rejects.toThrow();
  });

  test("as long as the server's copy does not show it, and while it is taken back", async () => {
    const { owner, write, sync, readRows, controller } = await createPage();
    const { id } = await write("Привет");
    await write("Борису", { target: "boris" });
    // One row only: the message to "boris" is queued as well but belongs elsewhere.
    expect(await readRows()).toMatchObject([{ id, media: null, localUrl: null }]);
    await sync();
    // The entry is still queued, since no history was saved, but the server's copy is among the
    // messages passed in and hides it.
    expect(await readRows()).toEqual([]);
    await controller.cancel(owner, id);
    // No run follows the cancellation, so the server's copy is still there; the row appears all
    // the same.
    expect(await readRows()).toMatchObject([{ id, queueStatus: "cancel_requested" }]);
  });

  test("never in another conversation that was opened meanwhile", async () => {
    const { owner, write, outbox, readRows } = await createPage();
    await write("Фото", { file: photo });
    // Deliberately not awaited: the conversation changes while this read is under way, and its
    // late result must be empty, or the photo would show up in the wrong chat.
    const old = readRows();
    const address = { scope: "chat" as const, target: "boris" };
    const next = outbox.conversation.readQueued({ owner, address }, []);
    expect(await old).toEqual([]);
    expect(await next).toEqual([]);
  });
});

// Each text is the label followed by its buttons. A sent message can still be cancelled, a
// requested cancellation can only be repeated, and a finished one offers nothing.
for (const [queueStatus, text] of [
  ["pending", "Ожидает отправки Повторить отправку Отменить отправку"],
  ["sent", "Отправлено · сохраняем историю Проверить отправку Отменить отправку"],
  ["cancel_requested", "Отмена ожидает связи Повторить отмену"],
  ["cancelled", "Отменено"],
] as const) {
  test(`a message that is ${queueStatus} says what can be done about it`, () => {
    const bubble = elementOf(html`<div>${queuedMessageControls({ id: "m1", queueStatus })}</div>`);
    // Joins the direct children with spaces, so the order of label and buttons is checked too.
    expect([...bubble.children].map((part) => part.textContent).join(" ")).toBe(text);
  });
}
