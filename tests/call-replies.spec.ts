/*
 * Declines a ringing call with a message and checks that the message is neither lost nor doubled.
 * Two requests are involved, the message to `/api/thread` and the decline to `/api/calls`, and
 * either can fail without the other. The tests disturb them through `line`, a second device, a
 * full device or a caller who hangs up, and then count the bubbles on both sides. Text that was
 * typed but never sent must end up in the draft of the conversation.
 */
import { expect, expectFree, press, screen, startCall, state, test } from "./callers";
import { fillDevice } from "./filled-device";
import { openApp } from "./service";

const send = "Отправить сообщение и отклонить звонок";

test("who declines with a message is read once, whatever becomes of line, page and call", async ({
  anna,
  boris,
  line,
}) => {
  const panel = screen(boris).getByRole("region", { name: "Ответ на входящий звонок" });
  await startCall(anna);
  await press(boris, "Ответить сообщением");
  await press(boris, send);
  // With an empty field the press sends nothing and the call goes on ringing; the panel asks for a
  // text instead.
  await expect(panel.getByRole("status")).toHaveText("Введите сообщение или выберите готовый ответ.");
  // A ready answer only fills the field. Sending it takes a press of its own.
  await press(boris, "Перезвоню позже.");
  await expect(panel.getByRole("textbox")).toHaveValue("Перезвоню позже.");

  // Two different failures at once: no decline gets through until `closed` is reset, while the
  // message arrives and only its answer is spoiled.
  line.closed = "POST /api/calls";
  line.next("POST /api/thread", "broken answer");
  await press(boris, send);
  await expect(panel.getByRole("status")).toHaveText(
    "Ответ сохранён для отправки. Отклонение звонка не подтверждено — повторите действие.",
  );
  await expect(screen(boris).getByRole("button", { name: "Повторить отклонение звонка" })).toBeEnabled();
  const received = anna.locator("#messages .bubble", { hasText: "Перезвоню позже." });
  await expect(received).toHaveCount(1);
  // Анна can already read the message, yet her call still waits, because the decline hasn't
  // reached the service.
  await expect(state(anna)).toHaveText("Вызов зарегистрирован · ожидаем ответа…");

  // the call still rings, so it appears again
  await boris.reload();
  line.closed = null;
  await press(boris, "Ответить сообщением");
  // A sending from before the reload is still unfinished. Another text must not pass under it, so
  // the panel refuses; with the first text restored, the repeat goes through.
  await panel.getByRole("textbox").fill("Уже еду");
  await press(boris, send);
  await expect(panel.getByRole("status")).toHaveText("Сообщение изменилось. Подготовьте новую отправку.");
  await press(boris, "Перезвоню позже.");
  await press(boris, send);
  await expect(anna.locator("#notice")).toHaveText("Звонок отклонён");
  for (const page of [anna, boris]) await expectFree(page);
  // The same message was sent before and after the reload. One bubble on each side shows that the
  // service took both for one.
  await expect(boris.locator("#messages .bubble", { hasText: "Перезвоню позже." })).toHaveCount(1);
  await expect(received).toHaveCount(1);
});

test("one answer arrives once, although it was given on both devices that rang", async ({
  anna,
  boris,
  browser,
  line,
  service,
}) => {
  // A context of its own has its own storage, so this is a second device of Борис that knows
  // nothing of what the first one has sent.
  const context = await browser.newContext();
  await service.signIn(context, "Борис");
  const tablet = await context.newPage();
  await openApp(tablet, service);
  await startCall(anna);
  // Keeps the first device's decline from arriving, so that the tablet still rings when its turn
  // comes. The tablet was opened with `service` rather than `line`, and its decline does get
  // through.
  line.closed = "POST /api/calls";
  for (const page of [boris, tablet]) {
    await press(page, "Ответить сообщением");
    await press(page, "Перезвоню позже.");
    await press(page, send);
    // Checked after each device: the second round would show two bubbles if the answers were
    // treated as separate messages.
    await expect(anna.locator("#messages .bubble", { hasText: "Перезвоню позже." })).toHaveCount(1);
  }
  await expect(anna.locator("#notice")).toHaveText("Звонок отклонён");
  await tablet.locator(".chat-row", { hasText: "Анна" }).click();
  await expect(tablet.locator("#messages .bubble.mine .message-receipt")).toHaveCount(1);
  await context.close();
});

test("whose device is full can answer with a message, too", async ({ anna, boris }) => {
  // Done before the call, so that everything from typing to declining happens on a full device.
  await fillDevice(boris);
  await startCall(anna);
  await press(boris, "Ответить сообщением");
  await press(boris, "Перезвоню позже.");
  await press(boris, send);
  await expect(anna.locator("#notice")).toHaveText("Звонок отклонён");
  await expect(anna.locator("#messages .bubble", { hasText: "Перезвоню позже." })).toHaveCount(1);
});

test("who has pressed has sent, though the caller hangs up; what was only typed waits in the conversation", async ({
  anna,
  boris,
  line,
}) => {
  const field = screen(boris).getByRole("textbox");
  const draft = boris.locator("#messageInput");
  // An earlier draft has to survive: the unfinished reply is added below it on a new line and
  // doesn't replace it.
  await draft.fill("Привет!");
  await startCall(anna);
  await press(boris, "Ответить сообщением");
  await field.fill("Не могу, я в п");
  await press(anna, "Завершить");
  await expectFree(boris);
  await expect(draft).toHaveValue("Привет!\nНе могу, я в п");
  await expect(boris.locator("#notice")).toHaveText("Ответ остался в черновике переписки.");
  // The joined draft must come from storage, not just from the field on the open page.
  await boris.reload();
  await expect(draft).toHaveValue("Привет!\nНе могу, я в п");

  // a call from the list has no conversation yet, so the service has to name it
  await anna.goBack();
  await anna.locator('.bottom [data-route="calls"]').click();
  const person = anna.locator("[data-call-people] .call-person", { hasText: "Борис" });
  await person.getByRole("button", { name: "Аудио-звонок" }).click();
  await press(boris, "Ответить сообщением");
  await field.fill("Перезвоню в шесть");
  // The delay holds the message on its way while Анна hangs up. It was sent by a press, so it must
  // still arrive.
  line.delayMs = 1500;
  await press(boris, send);
  await press(anna, "Завершить");
  await expectFree(boris);
  line.delayMs = 0;
  await anna.locator('.bottom [data-route="chats"]').click();
  await expect(anna.locator(".chat-row", { hasText: "Борис" })).toContainText("Перезвоню в шесть");
  // Unlike the reply that was only typed, the one sent is not added to the draft.
  await expect(draft).toHaveValue("Привет!\nНе могу, я в п");
});

test("who was called past the conversation answers there, and the call stands among the recent ones", async ({
  anna,
  boris,
}) => {
  await anna.goBack();
  await anna.locator('.bottom [data-route="calls"]').click();
  const person = anna.locator("[data-call-people] .call-person", { hasText: "Борис" });
  await person.getByRole("button", { name: "Аудио-звонок" }).click();
  await press(boris, "Ответить сообщением");
  await screen(boris).getByRole("textbox").fill("Буду после шести");
  await press(boris, send);
  for (const page of [anna, boris]) await expectFree(page);
  // One pattern for both words, so that the name and the outcome have to stand in the same entry.
  await expect(anna.locator("[data-call-history] .call-person")).toContainText(/Борис.*Отклонён/);
  await expect(boris.locator("#messages .bubble", { hasText: "Буду после шести" })).toHaveCount(1);
  await anna.locator('.bottom [data-route="chats"]').click();
  await expect(anna.locator(".chat-row", { hasText: "Борис" })).toContainText("Буду после шести");
});
