import { expect, test } from "vitest";
import type { CallRecord } from "../model/call-records";
import { goesOnFrom } from "../model/draft-revision";
import { createTestDevice } from "../outbox/outbox-testing";
import { createTextDraftStore } from "../store/draft-store";
import { createCallReplySender } from "./call-reply-sender";

type Sent = [path: string, body: Record<string, unknown>];

const callTo = (callee: string, more: Partial<CallRecord> = {}): CallRecord => ({
  id: "call-1",
  caller: "boris",
  callee,
  status: "ringing",
  name: "Борис",
  notification_section: "chats",
  ...more,
});

async function openSender(more: Partial<CallRecord> = {}, reply: unknown = { id: "chat-1" }) {
  const device = await createTestDevice();
  const { owner, store, controller } = device;
  const asked: unknown[] = [];
  const account = { isCurrent: true };
  const show = () =>
    createCallReplySender({
      owner,
      call: callTo(owner, more),
      queue: controller.queue,
      store,
      isCurrent: () => account.isCurrent,
      async api(path, body, asking) {
        asked.push([path, body, asking]);
        return reply;
      },
    });
  return { ...device, asked, account, show, sender: show() };
}

test("one call gets one answer, however often it is shown and whatever has arrived", async () => {
  const { owner, asked, sender, show, sync, entries, saveHistory, server } = await openSender();
  const [receipt, again] = await Promise.all([sender.save(" Перезвоню позже. "), sender.save("Перезвоню позже.")]);
  expect(receipt).toEqual({ queued: true, id: receipt.id, status: "pending", target: "chat-1" });
  expect(again).toBe(receipt);
  expect(asked).toEqual([["chats", { peer: "boris" }, owner]]);
  expect(await show().save("Перезвоню позже.")).toEqual(receipt);
  await sync();
  await saveHistory("chat-1");
  await sync();
  expect(await entries()).toEqual([]);
  expect(await show().save("Перезвоню позже.")).toEqual({ ...receipt, status: "sent" });
  await expect(show().save("Уже еду")).rejects.toThrow("Сообщение изменилось. Подготовьте новую отправку.");
  await sync();
  expect(server.bodies()).toEqual(["Перезвоню позже."]);
});

test("the answer goes where the call came from", async () => {
  const { asked, sender, entries } = await openSender({ notification_chat: "chat-7" });
  await expect(sender.save("я".repeat(4001))).rejects.toThrow("Введите ответ до 4000 символов");
  await expect(sender.save("  ")).rejects.toThrow("Введите ответ до 4000 символов");
  await sender.save("я".repeat(4000));
  expect(asked).toEqual([]);
  expect(await entries()).toMatchObject([{ scope: "chat", target: "chat-7", body: "я".repeat(4000) }]);
});

test("what was typed and not sent stands in the draft of the conversation, behind what was there", async () => {
  const { owner, asked, sender, store, entries } = await openSender({ notification_chat: "chat-7" });
  const drafts = createTextDraftStore(store);
  const read = () => drafts.read(owner, "chat", "chat-7");
  await sender.keep("Не могу, я в п");
  expect(await read()).toMatchObject({ body: "Не могу, я в п", conflicts: [] });
  await drafts.save(owner, "chat", "chat-7", "Привет", "phone_7_desk_2", undefined, "question");
  await sender.keep("я".repeat(4000));
  const body = `Привет\n${"я".repeat(4000)}`;
  const draft = await read();
  expect(draft).toMatchObject({ body, replyTo: "question", conflicts: [] });
  // the other devices of the account get it, too, and know that it goes on from what they have
  expect(["phone_7", "desk_2"].map((seen) => goesOnFrom(draft?.revision ?? "", seen))).toEqual([true, true]);
  const [path, sent] = asked.at(-1) as Sent;
  expect([path, sent]).toEqual([
    "chat-options",
    { scope: "chat", target: "chat-7", action: "draft", value: body, revision: draft?.revision },
  ]);
  expect(await entries()).toEqual([]);
});

test("nothing is kept for an account that has gone meanwhile", async () => {
  const { owner, account, sender, show, store } = await openSender();
  const ending = sender.save("Не могу говорить");
  account.isCurrent = false;
  await expect(ending).rejects.toThrow("Аккаунт или звонок изменился");
  account.isCurrent = true;
  await store.activateOfflineOwner("vera", undefined, true);
  await expect(show().save("Не могу говорить")).rejects.toThrow("Аккаунт или звонок изменился");
  await store.activateOfflineOwner(owner, undefined, true);
  expect((await store.loadSnapshot(owner, "pending-send/message-queue"))?.value ?? null).toBeNull();
});

test("a conversation that the service doesn't name is no place for an answer", async () => {
  const { sender } = await openSender({}, { id: "" });
  await expect(sender.save("Не могу говорить")).rejects.toThrow("Сервер не подтвердил переписку");
});

test.each<[more: Partial<CallRecord>, why: string]>([
  [{ callee: "vera" }, "Входящий звонок недоступен"],
  [{ caller: "" }, "Входящий звонок недоступен"],
  [{ id: "../me" }, "Входящий звонок недоступен"],
  [{ notification_section: "dating" }, "Для ответа откройте защищённый раздел знакомств"],
  [{ notification_chat: "" }, "Переписка звонка недоступна"],
])("no answer in words to %j", async (more, why) => {
  await expect(openSender(more)).rejects.toThrow(why);
});
