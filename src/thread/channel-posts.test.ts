/*
 * Checks which action buttons stand under a channel post, and whether the person at the screen may
 * write there. The first table draws the buttons into a detached div and compares their texts in
 * order. The second one draws a whole conversation screen, puts it into the page and lets the
 * compose policy act on it, because visibility can be judged only in a rendered document.
 */
import { expect, test } from "vitest";
import { applyChannelComposePolicy } from "../chats/channel-compose-policy";
import { chatMessage } from "../chats/chat-testing";
import { elementOf, html } from "../kit/html";
import { channelPostButtonsHtml } from "../messages/channel-post-buttons";
import type { InboxRow } from "../model/chat-records";
import { chatScreen } from "./chat-screen";

/**
 * Neither object has counts, so a case that expects numbers adds them itself.
 */
const off = { comments: false, discuss: false, question: false, direct: false, pollId: null, canConfigure: false };
const on = { comments: true, discuss: true, question: true, direct: true, pollId: "p1", canConfigure: true };
/**
 * Lays the fields of a case over a default message, so a case names only what differs. The texts
 * come in document order, which makes the order of the buttons part of the expectation.
 */
const labels = (message: object) => {
  const row = elementOf(html`<div>${channelPostButtonsHtml({ ...chatMessage(), ...message })}</div>`);
  return [...row.querySelectorAll("button")].map((button) => button.textContent);
};

test.each<[string, object, string[]]>([
  [
    "every button with what stands behind it",
    { channelPostActions: { ...on, counts: { comments: 12, discussion: 3, questions: 0 } } },
    ["💬 Комментировать · 12", "Обсудить · 3", "Задать вопрос · 0", "Опрос", "✉ Написать в директ", "Настроить кнопки"],
  ],
  [
    "no number that is none",
    { channelPostActions: { ...off, comments: true, discuss: true, counts: { comments: -1, discussion: 1.5 } } },
    ["💬 Комментировать", "Обсудить"],
  ],
  ["nothing where nothing is open", { channelPostActions: off }, []],
  ["nothing under a message of a chat", {}, []],
  ["nothing under a deleted post", { channelPostActions: on, deleted: 1 }, []],
  ["nothing under what still waits here", { channelPostActions: on, queued: true }, []],
  ["nothing under a comment", { channelPostActions: on, parent: "m0" }, []],
])("a post shows %s", (_, message, expected) => {
  expect(labels(message)).toEqual(expected);
});

test.each([
  ["a reader of a channel", "Канал", "boris", true],
  ["its owner", "Канал", "anna", false],
  ["a member of a group", "Чат", "boris", false],
])("%s", (_, format, owner, isReader) => {
  // The channel belongs to anna in each case, so the format and the viewer alone decide who is a
  // reader.
  const chat: InboxRow = { id: "g", scope: "group", name: "Лес", format, owner: "anna", unread: 0, updated: 0 };
  const root = elementOf(html`<div>${chatScreen(chat, owner, "Давно написано")}</div>`);
  document.body.append(root);
  expect(applyChannelComposePolicy({ root, chat, owner })).toBe(isReader);
  const field = root.querySelector("textarea") as HTMLTextAreaElement;
  // The reader's field is disabled and hidden but keeps its text, so a draft written earlier isn't
  // lost. An element outside the document would count as hidden for everybody.
  expect([field.disabled, field.checkVisibility(), field.value]).toEqual([isReader, !isReader, "Давно написано"]);
  expect(root.querySelector(".read-only")?.textContent ?? "").toBe(
    isReader ? "Публикации добавляет владелец канала. Доступные действия — под постами." : "",
  );
  // Ids such as messageInput would else stand in the page twice during the next case.
  root.remove();
});
