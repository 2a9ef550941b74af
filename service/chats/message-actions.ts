/*
 * Applies a member's action to one existing message, and records the receipts that a device
 * reports. Both routes get the chat from `openChat` and then touch only messages of that chat.
 * Personal state, such as a star, a reaction or a receipt, goes to `marks` with one row per
 * message and account, while a pin or an edit changes the message row that everybody shares.
 * Hiding and deleting come before the visibility check; the other actions have to pass it.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { longestMessage } from "../../src/model/longest-texts";
import { MESSAGE_REACTIONS } from "../../src/model/reactions";
import { choiceOf, idOf, listOf, neededText, readBody, textOf } from "../body";
import { hasCard } from "../groups/chat-cards";
import { importantNotebook, keepCopy } from "../notes/notes";
import { once } from "../once";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { addMessage, deleteMessage, openChat } from "./chats";
import { needShown } from "./inbox";

/**
 * No key covers message and account, so one account can report a message several times and each
 * reason is kept.
 */
export const tables = `
  create table if not exists reports (
    message text not null references messages (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    reason text not null,
    created integer not null
  );`;

interface Message {
  id: string;
  sender: string;
  body: string;
  media: string | null;
  deleted: number;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic, now } = service;

  // The upsert changes one column, so setting a reaction leaves a star in the same row alone. A
  // column name can't be a bound parameter and is put into the SQL as text, so `field` must stay a
  // fixed literal and never come from a request.
  function mark(message: string, account: string, field: "favorite" | "hidden" | "reaction", value: unknown): void {
    run(
      `insert into marks (message, account, ${field}) values (?, ?, ?)
       on conflict (message, account) do update set ${field} = excluded.${field}`,
      message,
      account,
      value,
    );
  }

  app.post("/api/message-action", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const chat = openChat(service, account, form.scope, form.target);
    // The chat is part of the condition, so the id of a message from another conversation gives
    // the same 404 as an unknown one.
    const message = one<Message>(
      "select id, sender, body, media, deleted from messages where id = ? and chat = ?",
      textOf(form.message, 100),
      chat.id,
    );
    if (!message) throw new Refusal(404, "Сообщение не найдено.");
    const isOwn = message.sender === account;
    const isOwner = chat.owner === account;

    // Stands before `needShown`, which would answer a repeated hide with 404 because the message
    // is hidden by then.
    if (form.action === "hide") {
      mark(message.id, account, "hidden", 1);
      return context.json({ ok: true });
    }
    // Also before the check, so the chat's owner can delete for everyone a message that he has
    // hidden for himself.
    if (form.action === "delete") {
      if (!isOwn && !isOwner) throw new Refusal(403, "Удалить у всех можно только своё сообщение.");
      deleteMessage(service, message.id);
      return context.json({ ok: true });
    }
    // a forwarded message stays, even if the original was deleted before the request is repeated
    if (form.action !== "forward") needShown(service, account, message.id);

    switch (form.action) {
      case "reaction": {
        const emoji = choiceOf(form.emoji, [...MESSAGE_REACTIONS.keys()]);
        // Removal names the emoji: if the account has switched to another reaction meanwhile, a
        // late request to take back the old one matches no row and the new one stays.
        if (form.active === true) mark(message.id, account, "reaction", emoji);
        else
          run(
            "update marks set reaction = null where message = ? and account = ? and reaction = ?",
            message.id,
            account,
            emoji,
          );
        break;
      }
      case "favorite":
        mark(message.id, account, "favorite", form.active === true ? 1 : 0);
        break;
      case "pin":
        // In a conversation of two either side may pin; in a group only its owner.
        if (chat.scope === "group" && !isOwner) throw new Refusal(403, "Закрепляет сообщения создатель группы.");
        run("update messages set pinned = ? where id = ?", form.active === true ? 1 : 0, message.id);
        break;
      case "edit": {
        if (!isOwn) throw new Refusal(403, "Изменить можно только своё сообщение.");
        if (hasCard(service, message.id)) throw new Refusal(403, "Опрос или мероприятие изменить нельзя.");
        // The text beside a file may be emptied, but a message without a file must keep some text.
        const body = message.media
          ? textOf(form.body, longestMessage).trim()
          : neededText(form.body, longestMessage, "Текст");
        // Saving the same text again writes nothing, so the message isn't marked as edited.
        if (body !== message.body) run("update messages set body = ?, edited = 1 where id = ?", body, message.id);
        break;
      }
      case "report": {
        const reason = neededText(form.reason, 1000, "Причина");
        run(
          "insert into reports (message, account, reason, created) values (?, ?, ?, ?)",
          message.id,
          account,
          reason,
          now(),
        );
        break;
      }
      case "important":
      case "notebook": {
        const isImportant = form.action === "important";
        const keepNote = () => {
          const notebook = isImportant ? importantNotebook(service, account) : textOf(form.notebook, 100);
          keepCopy(service, account, notebook, message);
          return null;
        };
        // older apps send no key
        if (form.requestId === undefined) keepNote();
        else once(service, { account, call: "keep-message", key: idOf(form.requestId), body: message.id }, keepNote);
        break;
      }
      case "forward": {
        const { destination, destinationScope } = form;
        // The destination belongs to the remembered request as well as the message, since both
        // decide what the copy is.
        const body = { message: message.id, destination, destinationScope };
        // The checks are inside the callback, so they apply when the copy is made and not to a
        // repeat that `once` answers from its record.
        once(service, { account, call: "forward", key: idOf(form.requestId), body }, () => {
          needShown(service, account, message.id);
          const target = openChat(service, account, destinationScope, destination);
          // The copy has a new id and belongs to the account that forwards it, but it points to
          // the same media as the original.
          const copy = { id: randomUUID(), body: message.body, media: message.media, isForwarded: true };
          addMessage(service, account, target, copy);
          return { ok: true };
        });
        break;
      }
      default:
        throw new Refusal(400, "Неверный запрос.");
    }
    return context.json({ ok: true });
  });

  app.post("/api/demo-receipts", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const chat = openChat(service, account, form.scope, form.target);
    // The numbers are ordered so that `max` in the upsert can only raise a receipt: a "delivered"
    // that comes after "read" leaves 2 in place.
    const receipt = choiceOf(form.state, ["delivered", "read"]) === "read" ? 2 : 1;
    const ids = listOf(form.messages, 100, idOf);
    atomic(() => {
      for (const id of ids) {
        // Selecting from `messages` filters the list: ids from other chats, unknown ids and the
        // reader's own messages yield no row and are skipped without an error.
        run(
          `insert into marks (message, account, receipt)
             select id, @account, @receipt from messages where id = @id and chat = @chat and sender <> @account
           on conflict (message, account) do update set receipt = max(receipt, excluded.receipt)`,
          { id, chat: chat.id, account, receipt },
        );
      }
    });
    if (receipt === 1) return context.json({ ok: true });
    // who has read a message has read up to it: his device needn't say that in a second request
    const where = { chat: chat.id, account, ids: JSON.stringify(ids) };
    // `read_at` only moves forward. At 500, messages from 300 and 450 leave it at 500, and one
    // from 700 moves it to 700. When no id matches, the inner max is null and becomes 0, which
    // changes nothing. The list is bound as one JSON parameter and unpacked by `json_each`.
    const read = one<{ readAt: number }>(
      `update members set read_at = max(read_at, coalesce((select max(created) from messages
           where chat = @chat and id in (select value from json_each(@ids))), 0))
       where chat = @chat and account = @account returning read_at as readAt`,
      where,
    );
    return context.json({ ok: true, ...read });
  });
}
