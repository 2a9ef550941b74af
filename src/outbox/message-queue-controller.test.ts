/*
 * Drives the outgoing message queue against a test device and a scripted server, and checks what
 * was delivered and what is still stored after lost answers, refusals, outages, cancellations and
 * full storage. A test gets its own device from createTestDevice, stores messages with write, arms
 * trouble on the server and then runs sync or a controller call. Windows from openWindow meet in
 * the same stored queue and the same server. Trouble has to be armed before the run it should hit.
 * A sent entry stays stored until the saved history accounts for it, so clearing the queue takes
 * sync, saveHistory and sync again, in that order.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import { countTransactions, fillDevice } from "../store/store-testing";
import { createBackgroundMessageSync } from "./background-message-sync";
import { keptText } from "./kept-text";
import { createTestDevice } from "./outbox-testing";
import { messageId } from "./outgoing-message";

/**
 * The bytes are all zero and the name is fixed, so two photos of equal size have the same content;
 * tests that need to tell them apart do it by attachmentRevision. The default size of 5000 is
 * checked again where the saved copy is read back.
 */
const photo = (bytes = 5000) => new File([new Uint8Array(bytes)], "Ладога.png", { type: "image/png" });
/**
 * Key of the saved copy of a sent file. Scope and target are fixed, so it fits only messages
 * written to anna in a chat.
 */
const filePath = (id: string) => `/api/chat-file?message=${id}&scope=chat&target=anna`;

describe("a message arrives once", () => {
  // In the rows with a lost answer the server has already done the work, so a retry must not do it
  // twice; in the other two the upload got through and the message did not. All four have to look
  // the same to the queue: an entry that is still pending.
  for (const [accident, trouble, path] of [
    ["the answer to the message is lost", "lost", "POST /api/thread"],
    ["the answer to the upload is lost", "lost", "POST /api/upload"],
    ["the server is down between upload and message", "down", "POST /api/thread"],
    ["the server fails", { status: 500 }, "POST /api/thread"],
  ] as const) {
    test(`although ${accident} and the browser is killed`, async () => {
      const { server, write, sync, entries, openWindow } = await createTestDevice();
      await write("Фото с Ладоги", { file: photo() });
      server.next(path, trouble);
      await expect(sync()).rejects.toThrow();
      expect(await entries()).toMatchObject([{ status: "pending" }]);

      // The retry comes from a new window and not from the one that failed, so it has to work from
      // the stored entry alone.
      const restarted = openWindow();
      expect(await restarted.sync()).toMatchObject({ sent: 1, pending: 0 });
      expect(server.bodies()).toEqual(["Фото с Ладоги"]);
      expect(server.files.size).toBe(1);
      // Being sent is not enough to leave the queue. The history has to be saved first, and the
      // next run then drops the entry.
      await restarted.saveHistory();
      await restarted.sync();
      expect(await entries()).toEqual([]);
    });
  }

  test("although two windows send at once, in the order of writing", async () => {
    const { server, write, openWindow } = await createTestDevice();
    const texts = Array.from({ length: 20 }, (_, index) => `Текст ${index}`);
    // The last digit picks the conversation: "Текст 13" ends in 3, which is odd, and goes to anna,
    // while "Текст 10" ends in 0 and goes to boris. Neighbours therefore belong to different
    // conversations, and the order checked below spans both.
    for (const text of texts) await write(text, { target: Number(text.at(-1)) % 2 ? "anna" : "boris" });
    await Promise.all([openWindow().sync(), openWindow().sync()]);
    expect(server.bodies()).toEqual(texts);
    // The bodies alone could hide a repeated request that the server recognised by its id. Exactly
    // 20 posts for 20 texts shows that the two windows did not both send a message.
    expect(server.calls.filter((call) => call === "POST /api/thread")).toHaveLength(texts.length);
  });

  test("although its draft is sent again, in any state", async () => {
    const { server, write, sync, entries, saveHistory } = await createTestDevice();
    const first = await write("Привет", { revision: "one" });
    // Surrounding spaces don't make another text: the same revision with " Привет " gives back the
    // entry that exists already, under the same id.
    expect(await write(" Привет ", { revision: "one" })).toMatchObject({ id: first.id });
    // A revision stands for one text and one reply target. Using it again with either of them
    // changed is refused, and the same check is repeated below once the message is sent and once
    // its entry is gone.
    await expect(write("Пока", { revision: "one" })).rejects.toThrow("Сообщение изменилось");
    await expect(write("Привет", { revision: "one", replyTo: "m1" })).rejects.toThrow("Исходное сообщение изменилось");
    await sync();
    await expect(write("Пока", { revision: "one" })).rejects.toThrow("Сообщение изменилось");
    await saveHistory();
    await sync();
    expect(await entries()).toEqual([]);
    // The queue is empty by now, yet the repeated write still answers with the old id and the
    // status "sent" instead of queueing the text again.
    expect(await write("Привет", { revision: "one" })).toMatchObject({ id: first.id, status: "sent" });
    // only the proof is left, and it still recognises another text
    await expect(write("Пока", { revision: "one" })).rejects.toThrow("Сообщение изменилось");
    await sync();
    expect(server.bodies()).toEqual(["Привет"]);
  });

  test("but not instead of another file with the same text", async () => {
    const { write, sync } = await createTestDevice();
    await write("Смотри", { revision: "one", file: photo(), attachmentRevision: "a" });
    await sync();
    // Text, file name and bytes equal those of the first message; only attachmentRevision differs,
    // "b" instead of "a". That alone must be enough for a refusal, or the second photo would pass
    // for delivered.
    const other = write("Смотри", { revision: "one", file: photo(), attachmentRevision: "b" });
    await expect(other).rejects.toThrow("Сообщение изменилось");
  });

  test("and at once, although it was written while the last run ended", async () => {
    const { server, owner, openWindow, write } = await createTestDevice();
    const late: Promise<unknown>[] = [];
    // The listener writes a second message at the first "sync" event and asks for another run
    // while the first is still finishing. The length check keeps it from doing so again when later
    // events come in. It can use controller, which the same statement declares, because it runs
    // only after openWindow has returned.
    const { controller } = openWindow(async ({ type }) => {
      if (type !== "sync" || late.length > 0) return;
      await write("Второе");
      late.push(controller.sync(owner));
    });
    await write("Первое");
    // Both messages count in the result of the first run, so the late one was not left waiting for
    // some later occasion.
    expect(await controller.sync(owner)).toMatchObject({ sent: 2 });
    await Promise.all(late);
    expect(server.bodies()).toEqual(["Первое", "Второе"]);
  });
});

describe("a file that the server has lost", () => {
  // The code sets this apart from a plain 410, which holds up a conversation like other refusals.
  // With "file-lost" the queue uploads its stored bytes again.
  const lost = { status: 410, code: "file-lost" };

  test("goes up again from the device, and its message keeps its place", async () => {
    const { server, write, sync, openWindow } = await createTestDevice();
    await write("Фото с Ладоги", { file: photo() });
    await write("Следом за ним");
    // The first run gets as far as the upload and fails at the message. Clearing the files
    // afterwards leaves the device believing in an upload that the server no longer has, so the
    // one file found at the end must come from a second upload.
    server.next("POST /api/thread", "down");
    await expect(sync()).rejects.toThrow();
    server.files.clear();
    server.next("POST /api/thread", lost);
    expect(await openWindow().sync()).toMatchObject({ sent: 2, pending: 0 });
    expect(server.files.size).toBe(1);
    expect(server.bodies()).toEqual(["Фото с Ладоги", "Следом за ним"]);
  });

  test("holds up its conversation when it gets lost every time, and the line says what to do", async () => {
    const { server, write, sync } = await createTestDevice();
    await write("Фото с Ладоги", { file: photo() });
    await write("Борису", { target: "boris" });
    // The third argument limits the trouble to requests that contain this text, which lets the
    // message to boris through.
    server.always("POST /api/thread", lost, "Ладоги");
    await sync();
    // The first run ends without an error, the second and the third reject. Over all three the
    // file goes up twice: the original upload and one more try, not one for each run.
    const error = await sync().catch((refusal: unknown) => refusal);
    await expect(sync()).rejects.toMatchObject(lost);
    expect(keptText(error)).toBe("Отказ 410 Отмените отправку: следующие сообщения ждут.");
    expect(server.bodies()).toEqual(["Борису"]);
    expect(server.calls.filter((call) => call === "POST /api/upload")).toHaveLength(2);
  });
});

describe("nobody else can stop a message", () => {
  test.each(["phone_7_desk_2", "call-reply-0f4c"])("by its id, which doesn't follow from %s", async (revision) => {
    const { write } = await createTestDevice();
    // The expected shape is 8, 4, 4, 4 and 12 hexadecimal digits joined by dashes.
    // "phone_7_desk_2" could not pass, as it has underscores and letters beyond f, so the revision
    // can't have been used as the id unchanged.
    expect((await write("Привет", { revision })).id).toMatch(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);
  });

  test("not even where an earlier release had chosen an id that somebody else then took", async () => {
    const { server, write, sync, entries } = await createTestDevice();
    await write("Фото с Ладоги", { id: "phone_7", file: photo() });
    await write("Следом за ним");
    const place = { scope: "chat", target: "vera", media: null, reply_to: null } as const;
    // The id is taken before the device sends, by another sender and in another conversation. The
    // queue must neither mistake this for its own delivered message nor get stuck: it sends the
    // photo all the same, ahead of the text written after it.
    server.messages.set("phone_7", { id: "phone_7", sender: "boris", body: "Занято", deleted: 0, ...place });
    expect(await sync()).toMatchObject({ sent: 2, pending: 0 });
    expect(server.bodies()).toEqual(["Занято", "Фото с Ладоги", "Следом за ним"]);
    expect(await entries()).toMatchObject([{ status: "sent" }, { status: "sent" }]);
    // Another run adds nothing: three messages, one of them from boris, and a single file.
    await sync();
    expect([server.messages.size, server.files.size]).toEqual([3, 1]);
  });
});

test("a new message waits for no transaction but the one that writes it", async () => {
  const { owner, store, write, openWindow, sync, server } = await createTestDevice();
  const { epoch } = await store.offlineIdentity();
  const { controller } = openWindow();
  // Goes straight to the queue with an epoch read beforehand, so the count below covers the
  // writing alone. The two revisions keep the two equal texts apart as separate messages.
  const add = (revision: string) =>
    controller.queue.enqueueNew({ owner, epoch, scope: "chat", target: "anna", body: "Привет", revision });
  await write("Первое");
  // the window has shown the conversation
  await controller.queue.read(owner);
  expect(await countTransactions(() => add("one"))).toBe(1);
  // Another window changes the stored list after this one has read it. The next add must still
  // land behind "Третье", so the single transaction can't simply write back a remembered list.
  await write("Третье");
  await add("two");
  await sync();
  expect(server.bodies()).toEqual(["Первое", "Привет", "Третье", "Привет"]);
});

describe("trouble with one message holds up its conversation alone", () => {
  // Five statuses on two paths make ten cases. In each of them the trouble concerns the first
  // message: by its text on the thread path, and on the upload path because it is the only one
  // with a file.
  const refusals = [403, 404, 410, 413, 415].flatMap((status) => [
    { path: "POST /api/thread", text: "Отказ", status },
    { path: "POST /api/upload", text: "", status },
  ]);
  for (const { path, text, status } of refusals) {
    test(`${status} to ${path}`, async () => {
      const { server, write, sync, entries } = await createTestDevice();
      await write("Отказ", { file: photo() });
      await write("Следом за ним");
      await write("Борису", { target: "boris" });
      // The refusal lasts until the returned function is called. The run still reports it as an
      // error, but only after the message to boris has gone out.
      const calm = server.always(path, { status }, text);
      await expect(sync()).rejects.toMatchObject({ status, message: `Отказ ${status}` });
      expect(server.bodies()).toEqual(["Борису"]);
      expect((await entries()).map((entry) => entry.status)).toEqual(["pending", "pending", "sent"]);
      calm();
      await sync();
      // The text behind the refused message has waited for it, so the conversation keeps its order
      // although boris was served first.
      expect(server.bodies()).toEqual(["Борису", "Отказ", "Следом за ним"]);
    });
  }

  for (const status of [403, 404, 410]) {
    test(`${status} to a cancellation`, async () => {
      const { server, write, sync, controller, owner } = await createTestDevice();
      const { id } = await write("Отменить");
      await write("Борису", { target: "boris" });
      await controller.cancel(owner, id);
      // The message itself was not sent yet; what fails is the request to cancel it. It must not
      // go out instead, and boris must not wait for it.
      server.next("POST /api/message-cancel", { status });
      await expect(sync()).rejects.toMatchObject({ status });
      expect(server.bodies()).toEqual(["Борису"]);
    });
  }

  // A function as trouble runs when the request comes in. The first one does nothing, so there the
  // missing support for replies is the only obstacle; the second makes reading the history fail
  // with its own error, whose text has to reach the caller.
  for (const [reason, fail, text] of [
    ["answers that the server doesn't know", () => undefined, "Ответ сохранён. Сервер ещё не поддерживает"],
    ["a history too slow to read", () => Promise.reject(new Error("Долго")), "Долго"],
  ] as const) {
    test(reason, async () => {
      const { server, write, sync } = await createTestDevice();
      server.replies = false;
      server.next("GET /api/thread", fail);
      await write("Ответ", { replyTo: "m1" });
      await write("Борису", { target: "boris" });
      await expect(sync()).rejects.toThrow(text);
      expect(server.bodies()).toEqual(["Борису"]);
      server.replies = true;
      await sync();
      expect(server.messages.size).toBe(2);
    });
  }

  test("an attachment that the device has lost", async () => {
    const { server, owner, write, sync, store } = await createTestDevice();
    const { id } = await write("Фото", { file: photo() });
    await write("Борису", { target: "boris" });
    // Takes away the stored bytes while the entry still refers to them. The run reports the
    // missing attachment, leaves that message unsent and goes on with boris.
    await store.removeSnapshot(owner, `pending-send/message-file/${id}`);
    await expect(sync()).rejects.toThrow("Вложение очереди недоступно. Отправка сохранена.");
    expect(server.bodies()).toEqual(["Борису"]);
  });
});

describe("a file that takes its time", () => {
  /** The first file arrives when the test says so, or its connection breaks after a moment. */
  async function createSlowDevice({ lost = false } = {}) {
    const device = await createTestDevice();
    let arrive = () => {};
    // The promise runs its function at once, so arrive is already the real resolver when it is
    // handed out below.
    const arrival = new Promise<void>((resolve) => {
      arrive = resolve;
    });
    // The extra argument of setTimeout is passed on to reject, so the upload fails after 300 ms
    // with the kind of error fetch gives for a broken connection.
    const breakOff = () => new Promise((_, reject) => setTimeout(reject, 300, new TypeError("Failed to fetch")));
    device.server.next("POST /api/upload", lost ? breakOff : () => arrival);
    await device.write("Фото", { file: photo() });
    return { ...device, arrive };
  }

  test("holds up its own conversation alone, in this window, in others and in the worker", async () => {
    const { server, owner, write, sync, arrive, openWindow } = await createSlowDevice();
    await write("Следом за ним");
    await write("Борису", { target: "boris" });
    await write("Фото Вере", { target: "vera", file: photo() });
    const run = sync();
    // The run can't be awaited yet, since it ends only after arrive. Polling shows that boris is
    // served while the photo is still under way.
    await expect.poll(server.bodies).toEqual(["Борису"]);

    const other = openWindow();
    await other.write("Ещё Борису", { target: "boris" });
    // This must finish although the first window is still busy with its upload; otherwise the test
    // would hang here, before arrive is called.
    await other.controller.send(owner);
    expect(server.bodies()).toEqual(["Борису", "Ещё Борису"]);
    const worker = openWindow();
    await worker.write("И ещё", { target: "boris" });
    // Not awaited until the photo has arrived, because the worker's run may last as long as the
    // upload does. Its text to boris has to get through before that.
    const wakened = createBackgroundMessageSync(worker).run();
    await expect.poll(server.bodies).toEqual(["Борису", "Ещё Борису", "И ещё"]);

    arrive();
    expect(await run).toMatchObject({ pending: 0 });
    await wakened;
    // The first three bodies are the texts to boris. The order between the conversations of anna
    // and vera is left open, hence the sorting; the next check fixes the order within anna's.
    expect(server.bodies().slice(3).sort()).toEqual(["Следом за ним", "Фото", "Фото Вере"]);
    expect(server.bodies().indexOf("Фото")).toBeLessThan(server.bodies().indexOf("Следом за ним"));
    // Two photos, two uploads: neither the second window nor the worker began one that was already
    // running.
    expect(server.calls.filter((call) => call === "POST /api/upload")).toHaveLength(2);
  });

  test("goes on in another window when this one can't finish it", async () => {
    const { server, sync, openWindow } = await createSlowDevice({ lost: true });
    const run = sync();
    // The second window must start only when the upload has begun, so that it meets a file another
    // window is working on. It then waits, and takes over once the connection breaks.
    await expect.poll(() => server.calls).toContain("POST /api/upload");
    const other = openWindow().sync();
    await expect(run).rejects.toThrow();
    expect(await other).toMatchObject({ sent: 1, pending: 0 });
    expect([server.bodies(), server.files.size]).toEqual([["Фото"], 1]);
  });

  test("is left where it is when nobody wants it any more", async () => {
    const { server, owner, sync, entries, openWindow } = await createSlowDevice();
    const run = sync();
    await expect.poll(() => server.calls).toContain("POST /api/upload");
    const { controller } = openWindow();
    await controller.cancel(owner, (await entries())[0]?.id ?? "");
    // The run has to end by itself after this second on the clock, as the test doesn't call
    // arrive. No file, no message and no entry may be left.
    server.clock += 1000;
    await run;
    expect([server.files.size, server.bodies(), await entries()]).toEqual([0, [], []]);
  });

  test("does not stop when a text beside it fails; the text tries again", async () => {
    const { server, write, sync, arrive } = await createSlowDevice();
    await write("Борису", { target: "boris" });
    server.next("POST /api/thread", { status: 500 });
    // Only setInterval is replaced, so the other timers keep running in real time. The loop moves
    // the intervals on by 500 ms at a time until the failed text has been sent again, all within
    // the same run.
    vi.useFakeTimers({ toFake: ["setInterval"] });
    const run = sync();
    while (server.bodies().length === 0) await vi.advanceTimersByTimeAsync(500);
    vi.useRealTimers();
    expect(server.bodies()).toEqual(["Борису"]);
    arrive();
    // One run delivers both messages, and the single upload shows that the failed text did not
    // make the photo start over.
    expect(await run).toMatchObject({ sent: 2 });
    expect(server.calls.filter((call) => call === "POST /api/upload")).toHaveLength(1);
  });
});

// The second number is how far the clock must move before the refused file is tried again.
for (const [status, pauseMs] of [
  [413, 10_000],
  [500, 10_000],
  // the server restarts
  [503, 1_000],
] as const) {
  test(`a file refused with ${status} is not sent again with every text`, async () => {
    const { server, write, sync, controller } = await createTestDevice();
    const uploads = () => server.calls.filter((call) => call === "POST /api/upload").length;
    // The size is not the default one. A 5000-byte file refused with 413 in the conversation tests
    // goes up again in the next run with the clock unmoved, so a smaller photo may not show the
    // pause at all.
    await write("Фото", { file: photo(1_000_000) });
    // Each call arms one refusal, so the first three uploads fail and the fourth succeeds.
    for (let count = 0; count < 3; count += 1) server.next("POST /api/upload", { status });
    for (const text of ["Раз", "Два", "Три"]) {
      await write(text, { target: "boris" });
      // Two of these three runs don't touch the file, yet they still reject with the refusal that
      // made it wait.
      await expect(sync()).rejects.toMatchObject({ status, message: `Отказ ${status}` });
    }
    expect([uploads(), server.bodies()]).toEqual([1, ["Раз", "Два", "Три"]]);
    // The pause grows. After one pauseMs the second upload goes out and is refused; after another
    // pauseMs nothing is sent, so the count stays at 2. With 500 that means a try after 10 seconds
    // and none after 20.
    server.clock += pauseMs;
    await expect(sync()).rejects.toThrow();
    server.clock += pauseMs;
    await expect(sync()).rejects.toThrow();
    expect(uploads()).toBe(2);
    // Ends the waiting without moving the clock. The third upload uses up the last refusal, and
    // after the next call the fourth gets through.
    controller.queue.endUploadPauses();
    await expect(sync()).rejects.toThrow();
    controller.queue.endUploadPauses();
    await sync();
    expect([uploads(), server.bodies().at(-1)]).toEqual([4, "Фото"]);
  });
}

test("an outage ends the run, and nothing is lost", async () => {
  const { server, write, sync, entries } = await createTestDevice();
  for (const target of ["anna", "boris", "vera"]) await write(target, { target });
  // Unlike a refusal, an unreachable server stops the whole run: vera comes after boris and is not
  // tried, although the trouble was armed for boris alone.
  server.next("POST /api/thread", "down", "boris");
  await expect(sync()).rejects.toThrow("Не удалось связаться с сервером");
  expect(server.bodies()).toEqual(["anna"]);
  expect((await entries()).map((entry) => entry.status)).toEqual(["sent", "pending", "pending"]);
});

test("another account stops the run before its next message", async () => {
  const { server, write, sync, store, owner } = await createTestDevice();
  await write("Первое");
  await write("Второе");
  // The account changes while the first message is on its way. That message still arrives, but the
  // owner has to be checked again before the second. The run ends without an error, and the rest
  // waits until the owner is back.
  server.next("POST /api/thread", () => store.activateOfflineOwner("another", undefined, true));
  await sync();
  expect(server.bodies()).toEqual(["Первое"]);
  await store.activateOfflineOwner(owner, undefined, true);
  await sync();
  expect(server.bodies()).toEqual(["Первое", "Второе"]);
  // Here the device still has the old owner and only the server answers for another account. This
  // does count as an error, and "Третье" stays queued.
  server.account = "another";
  await write("Третье");
  await expect(sync()).rejects.toThrow("Аккаунт изменился. Очередь сохранена.");
  expect(server.messages.size).toBe(2);
});

describe("a message is taken back", () => {
  test("before it was sent, past everything that waits", async () => {
    const { server, owner, write, sync, controller, entries, changes } = await createTestDevice();
    await write("Остаётся");
    const { id } = await write("Отменить", { revision: "one" });
    await controller.cancel(owner, id);
    await sync();
    // The cancellation overtakes a message that was written earlier and is still waiting.
    expect(server.calls.filter((call) => call.startsWith("POST"))).toEqual([
      "POST /api/message-cancel",
      "POST /api/thread",
    ]);
    expect(server.bodies()).toEqual(["Остаётся"]);
    expect(changes.map(({ type }) => type)).toContain("cancelled");
    expect(await entries()).toMatchObject([{ body: "Остаётся" }]);
    // The revision stays spent after the cancellation, so a draft that is sent again can't bring
    // the message back.
    await expect(write("Отменить", { revision: "one" })).rejects.toThrow("Эта отправка отменена");
  });

  test("by another window, between two messages", async () => {
    const { server, owner, write, sync, openWindow } = await createTestDevice();
    await write("Первое");
    const { id } = await write("Второе");
    // The cancellation comes in while the first message is being posted. A run that worked through
    // a list read at its start would still send the second one.
    server.next("POST /api/thread", () => openWindow().controller.cancel(owner, id));
    await sync();
    expect([...server.messages.values()].map(({ body }) => body)).toEqual(["Первое"]);
  });

  test("while it is on its way", async () => {
    const { server, owner, write, sync, openWindow } = await createTestDevice();
    const { id } = await write("Отменить");
    // The other window's cancellation reaches the server before the post it interrupts goes on.
    // The message that comes in afterwards must not appear.
    server.next("POST /api/thread", async () => {
      const other = openWindow().controller;
      await other.cancel(owner, id);
      await other.flushCancellation(owner, id);
    });
    await sync();
    expect(server.bodies()).toEqual([]);
  });

  test("after it arrived, although the first answer is lost", async () => {
    const { server, owner, write, sync, controller, entries, store } = await createTestDevice();
    const { id } = await write("Отменить");
    await sync();
    await controller.cancel(owner, id);
    server.next("POST /api/message-cancel", "lost");
    await expect(controller.flushCancellation(owner, id)).rejects.toThrow();
    // The server has already carried out the first request, so the repeated one must be accepted
    // and not fail on a message that is gone.
    await controller.flushCancellation(owner, id);
    expect(server.bodies()).toEqual([]);
    expect(await entries()).toEqual([]);
    // Besides leaving the queue, the message gets a delete mark in the marks stored for its
    // conversation.
    const marks = await store.loadSnapshot(owner, "message-local-marks/chat/anna");
    expect(marks?.value).toMatchObject({ marks: { [id]: { delete: true } } });
  });
});

describe("a device without room", () => {
  // Starts as an empty function so that the hook has something to call even if a test fails before
  // it fills the device.
  let clearUp = () => {};
  // The arrow function looks up clearUp when the hook runs; passing clearUp itself would register
  // the empty function for good. Tests that have already cleared up themselves get a second call,
  // which has to do no harm.
  afterEach(() => clearUp());

  test("sends at once, after what it had stored before", async () => {
    const { server, write } = await createTestDevice();
    await write("Вчера");
    clearUp = fillDevice();
    // Without room the write itself delivers and answers "sent". What was stored earlier goes
    // first, so the order of the conversation holds.
    const { status } = await write("Привет", { file: photo() });
    expect([status, server.bodies(), server.files.size]).toEqual(["sent", ["Вчера", "Привет"], 1]);
  });

  for (const [accident, path, trouble] of [
    ["the answer is lost", "POST /api/thread", "lost"],
    ["the answer to the file is lost", "POST /api/upload", "lost"],
    ["the server can't be reached", "GET /api/me", "down"],
  ] as const)
    test(`says what is true when ${accident}; the next press makes no second message, with room or without`, async () => {
      const { server, write, sync } = await createTestDevice();
      // The fixed revision is what makes a second press the same message, as nothing about the
      // first press could be stored.
      const hello = () => write("Привет", { revision: "draft-a", file: photo() });
      const bye = () => write("Пока", { revision: "draft-b", file: photo() });
      clearUp = fillDevice();
      for (const press of [hello, bye]) {
        // Each first press runs into trouble once. The error must name both facts: there is no
        // room to keep the text, and the server has not confirmed it.
        server.next(path, trouble);
        await expect(press()).rejects.toThrow("нет места, чтобы сохранить написанное, а сервер его пока не");
      }
      // "Привет" is pressed again while the device is still full, "Пока" only once there is room
      // and the queue can store it. Both ways have to end in two messages and two files
      // altogether.
      await hello();
      clearUp();
      await bye();
      await sync();
      expect([server.bodies().sort(), server.files.size]).toEqual([["Пока", "Привет"], 2]);
    });

  test("says that a message was taken back, also after another sign-in", async () => {
    const { server, write, store, owner } = await createTestDevice();
    await store.parkOfflineOwner();
    await store.activateOfflineOwner(owner, undefined, true);
    clearUp = fillDevice();
    // Cancels at the server directly, so the device has no record of it and can learn of it only
    // from the server's answer. The id computed from the revision must equal the one that write
    // uses.
    await server.fetcher("/api/message-cancel", { method: "POST", body: JSON.stringify({ id: messageId("draft-a") }) });
    await expect(write("Привет", { revision: "draft-a" })).rejects.toThrow("Эта отправка отменена");
  });

  test("gives the server's own reason for a refusal", async () => {
    const { server, write } = await createTestDevice();
    clearUp = fillDevice();
    server.next("POST /api/thread", { status: 403 });
    // A refusal is a definite answer, so its own text is shown and not the one about missing room.
    await expect(write("Привет")).rejects.toThrow("Отказ 403");
  });
});

describe("a sent message leaves the queue", () => {
  test("when the history shows it, and its bytes become the saved copy", async () => {
    const { owner, write, sync, entries, saveHistory, store } = await createTestDevice();
    const { id } = await write("Фото", { file: photo() });
    await sync();
    expect(await entries()).toMatchObject([{ status: "sent" }]);
    await saveHistory();
    await sync();
    expect(await entries()).toEqual([]);
    const copy = (await store.loadSnapshot(owner, filePath(id)))?.value;
    expect(copy).toMatchObject({ name: "Ладога.png", type: "image/png", size: 5000 });
    // The bytes now exist only under the key of the saved copy; the one in the queue's own storage
    // is gone together with the entry.
    expect(await store.loadSnapshot(owner, `pending-send/message-file/${id}`)).toBeNull();
  });

  test("when the history shows a later one of the same conversation", async () => {
    const { server, write, sync, entries, saveHistory } = await createTestDevice();
    const { id } = await write("Выше страницы");
    await write("На странице");
    await write("Борису", { target: "boris" });
    await sync();
    // Imitates a history page that begins below the first message. "На странице" is later in the
    // same conversation and is there, which is enough to let both go. The entry for boris stays,
    // as only the history of anna is saved.
    server.messages.delete(id);
    await saveHistory();
    await sync();
    expect(await entries()).toMatchObject([{ body: "Борису" }]);
  });

  test("although its text was cut inside an emoji", async () => {
    const { write, sync, entries, saveHistory, server } = await createTestDevice();
    // The emoji takes two UTF-16 units, so the 9 units of the text become 8 and end in half a
    // character. The server receives "Привет", without the half and the space before it. The
    // comparison with the history has to allow for that, or the entry would stay for good.
    await write("Привет 😀".slice(0, -1));
    await sync();
    await saveHistory();
    await sync();
    expect([server.bodies(), await entries()]).toEqual([["Привет"], []]);
  });

  for (const [reason, more] of [
    ["somebody else wrote it", { sender: "boris" }],
    ["it says something else", { body: "Другое" }],
    ["it answers something else", { reply_to: "m1" }],
  ] as const) {
    test(`but not when ${reason}`, async () => {
      const { write, sync, entries, saveHistory } = await createTestDevice();
      await write("Привет");
      await sync();
      // Saves the history with one field changed. The id still fits, but sender, text and reply
      // target have to agree as well before the entry may go.
      await saveHistory("anna", more);
      await sync();
      expect(await entries()).toMatchObject([{ status: "sent" }]);
    });
  }

  test("but not while its draft can come back", async () => {
    const { owner, write, sync, entries, saveHistory, drafts, openWindow } = await createTestDevice();
    await write("Привет", { revision: "one" });
    await sync();
    await saveHistory();
    // Puts the draft back under the revision that has already been sent. While it is there, forget
    // lets go of nothing; the next sync clears the draft and then the entry can leave as well.
    await drafts.save(owner, "chat", "anna", "Привет", "one");
    const { controller } = openWindow();
    expect(await controller.queue.forget(owner, 0, await entries())).toEqual([]);
    await sync();
    expect(await entries()).toEqual([]);
    expect(await drafts.read(owner, "chat", "anna")).toMatchObject({ body: "" });
  });
});

test("a draft is cleared with its attachment when its message is safe, not before", async () => {
  const { owner, write, drafts, attachments } = await createTestDevice();
  const chat = [owner, "chat", "anna"] as const;
  const draft = async () => [(await drafts.read(...chat))?.body, (await attachments.read(...chat))?.name];
  await drafts.save(...chat, "Привет", "one");
  await attachments.save(...chat, photo(), "one-photo");
  const message = { revision: "one", attachmentRevision: "one-photo" };
  // 16 times 1024 times 1024 is 16,777,216 bytes, over the limit of 15 MB. The message is not
  // stored, so the draft and its attachment must survive.
  await expect(write("Привет", { ...message, file: photo(16 * 1024 * 1024) })).rejects.toThrow("не больше 15 МБ");
  expect(await draft()).toEqual(["Привет", "Ладога.png"]);
  await write("Привет", { ...message, file: photo() });
  expect(await draft()).toEqual(["", undefined]);
});

test("a draft is cleared although the page was closed right after its message was stored", async () => {
  const { owner, drafts, attachments, controller } = await createTestDevice();
  const address = { scope: "chat", target: "anna" } as const;
  const chat = [owner, "chat", "anna"] as const;
  const draft = async () => [(await drafts.read(...chat))?.body, (await attachments.read(...chat))?.revision];
  await drafts.save(...chat, "Привет", "one");
  await attachments.save(...chat, photo(), "one-photo");
  const message = { owner, ...address, body: "Привет", revision: "one", file: photo() };
  // Calls the queue directly, which stores the message but leaves the draft alone, just as if the
  // page had closed between the two steps.
  await controller.queue.enqueue({ ...message, attachmentRevision: "one-photo" });
  await controller.clearQueuedDrafts(owner, address);
  expect(await draft()).toEqual(["", undefined]);
  await drafts.save(...chat, "Как дела?", "two");
  await attachments.save(...chat, photo(), "two-photo");
  // The queued message still has the revisions "one" and "one-photo", so a newer draft in the same
  // conversation must be left untouched.
  await controller.clearQueuedDrafts(owner, address);
  expect(await draft()).toEqual(["Как дела?", "two-photo"]);
});

test("what the queue writes is on the disk when it says so", async () => {
  const { owner, controller, write, sync, saveHistory } = await createTestDevice();
  await write("Первое");
  await sync();
  await saveHistory();
  // The spy lets the calls through and keeps the transactions they return, so their mode and
  // durability can be read afterwards. With "strict" the browser reports a transaction as complete
  // only once the data has been flushed to storage.
  const open = vi.spyOn(IDBDatabase.prototype, "transaction");
  const message = { owner, scope: "chat", target: "anna", body: "Фото", revision: "photo", file: photo() } as const;
  await controller.queue.enqueue(message);
  await controller.queue.forget(owner, 0, (await controller.queue.read(owner)).slice(0, 1));
  const transactions = open.mock.results.map(({ value }) => value as IDBTransaction);
  open.mockRestore();
  const written = transactions.filter(({ mode }) => mode === "readwrite").map(({ durability }) => durability);
  // the photo, its message, the proof of the first one, the list without it
  expect(written).toEqual(["strict", "strict", "strict", "strict"]);
});

test("only attachments that no message refers to are deleted, and none that may be on its way into the queue", async () => {
  const { owner, store, write, controller } = await createTestDevice();
  // What is saved from here on is dated two hours back, 7,200,000 ms, until the clock is restored.
  // Date.now inside the argument still gives the real time, because a fresh spy passes calls
  // through.
  const hoursAgo = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 2 * 3_600_000);
  const { id } = await write("Фото", { file: photo() });
  const list = (await store.loadSnapshot(owner, "pending-send/message-queue"))?.value as { entries: object[] };
  // An entry with a status that this queue doesn't send. Its blobPath still counts as a reference,
  // so the file must stay.
  const newer = { ...list.entries[0], id: "newer", status: "scheduled", blobPath: "pending-send/message-file/newer" };
  await store.saveSnapshot(owner, "pending-send/message-queue", { version: 1, entries: [...list.entries, newer] });
  for (const name of ["newer", "lost"])
    await store.saveBlobSnapshot(owner, `pending-send/message-file/${name}`, photo());
  hoursAgo.mockRestore();
  await store.saveBlobSnapshot(owner, "pending-send/message-file/young", photo());
  // Of the four files only "lost" is both old and unreferred to. "young" has no entry either, but
  // it may belong to a message that is just being stored, since the bytes are written before the
  // entry.
  await controller.queue.removeLostFiles(owner);
  const left = await store.listSnapshots(owner, "pending-send/message-file/");
  expect(left.sort()).toEqual([id, "newer", "young"].map((name) => `pending-send/message-file/${name}`).sort());
});

test("the queue takes 500 messages", async () => {
  const { owner, store, write, entries } = await createTestDevice();
  const { id, ...first } = await write("Первое");
  // 499 copies with their own ids and revisions replace the list, so one more message reaches the
  // limit of 500 and the next is refused. Storing them one by one is not needed.
  const full = Array.from({ length: 499 }, (_, index) => ({ ...first, id: `m${index}`, revision: `r${index}` }));
  await store.saveSnapshot(owner, "pending-send/message-queue", { version: 1, entries: full });
  await write("Пятисотое");
  await expect(write("Лишнее", { file: photo() })).rejects.toThrow("Очередь заполнена. Дождитесь синхронизации.");
  expect(await entries()).toHaveLength(500);
  expect(id).toBeTruthy();
});

test("page and worker of different releases share the list", async () => {
  const { owner, store, write, sync, server } = await createTestDevice();
  const { replyTo: _, ...older } = await write("Старше");
  // All three lack replyTo, as an entry without that field would. The first also has an unknown
  // field, the second an unknown status and the third a body of the wrong type.
  const entries = [
    { ...older, id: "m1", revision: "r1", mood: "рад" },
    { ...older, id: "m2", revision: "r2", status: "scheduled" },
    { ...older, id: "m3", revision: "r3", body: 5 },
  ];
  await store.saveSnapshot(owner, "pending-send/message-queue", { version: 1, entries });
  expect(await sync()).toMatchObject({ sent: 1, pending: 0 });
  expect([...server.messages.keys()]).toEqual(["m1"]);
  const stored = (await store.loadSnapshot(owner, "pending-send/message-queue"))?.value;
  // Only m1 is sent, and its unknown field survives the rewriting. The other two are neither sent,
  // counted as pending nor dropped; they are kept ahead of the entries this queue understands, so
  // the stored order changes.
  expect(stored).toMatchObject({
    entries: [{ status: "scheduled" }, { body: 5 }, { id: "m1", status: "sent", mood: "рад" }],
  });
});

describe("the send that an earlier version left behind", () => {
  async function createOldDevice() {
    const device = await createTestDevice();
    const send = {
      id: "old-1",
      status: "pending",
      revision: "old",
      body: "Привет",
      media: null,
      file: null,
      created: 5,
    };
    // The old form keeps a single send for each conversation, under the conversation's own key and
    // outside the shared list.
    await device.store.saveSnapshot(device.owner, "pending-send/chat/anna", send);
    return device;
  }

  test("goes out under its old id", async () => {
    const { server, owner, write, sync, entries, saveHistory, legacy } = await createOldDevice();
    await expect(write("Другое")).rejects.toThrow("Есть прежняя неподтверждённая отправка. Сначала проверьте её");
    // Only the matching revision takes the old send over, with its id and creation time. A new id
    // could deliver the text twice if the earlier send had already arrived.
    expect(await write("Привет", { revision: "old" })).toMatchObject({ id: "old-1", created: 5 });
    await sync();
    await saveHistory();
    await sync();
    expect([...server.messages.keys()]).toEqual(["old-1"]);
    expect(await entries()).toEqual([]);
    // The old record is kept as "acknowledged" with an empty body, and from then on it no longer
    // blocks other texts.
    expect(await legacy.read(owner, "chat", "anna")).toMatchObject({ status: "acknowledged", body: "" });
    await write("Другое");
  });

  test("is taken over when the user asks", async () => {
    const { owner, controller, sync, server } = await createOldDevice();
    await controller.reviewLegacy(owner, "chat", "anna");
    await sync();
    expect(server.bodies()).toEqual(["Привет"]);
    // The first call moved the send into the queue, so a second one finds nothing left to take
    // over.
    expect(await controller.reviewLegacy(owner, "chat", "anna")).toBeNull();
  });
});
