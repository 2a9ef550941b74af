/*
 * Checks the selection toolbar from outside, through the elements it draws. A table of views
 * covers which buttons are enabled, and a separate test draws one toolbar several times to follow
 * its labels, its hint and its removal. The user is "anna" throughout, so the sender and the owner
 * of the group decide what counts as foreign.
 */
import { expect, test } from "vitest";
import { chatMessage } from "../chats/chat-testing";
import { elementOf, html } from "../kit/html";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import { drawToolbar, type SelectionView } from "./selection-toolbar";

const message = (more: Partial<ChatMessage> = {}) => chatMessage({ sender: "anna", name: "Анна", ...more });
const his = message({ sender: "boris" });
const chat: InboxRow = { id: "c1", scope: "chat", name: "Борис", unread: 0, updated: 1 };
const group: InboxRow = { ...chat, scope: "group", owner: "boris", format: "Чат" };

const everything = "reply hide delete favorite pin forward external";
// Each row has the view's differences from a personal chat with "boris" and the enabled buttons in
// the order of the toolbar. The 21 messages are one more than another app may get, so only
// "external" and "reply" drop out.
for (const [name, view, enabled] of [
  ["one own message", { rows: [message()] }, everything],
  ["somebody's message", { rows: [his] }, "reply hide favorite pin forward external"],
  ["two", { rows: [message(), message()] }, "hide delete favorite pin forward external"],
  ["one that is deleted", { rows: [message({ deleted: 1 })] }, "hide"],
  ["one that the loaded history has no more", { rows: [], count: 1 }, "hide forward"],
  ["21 messages", { rows: Array(21).fill(message()) }, "hide delete favorite pin forward"],
  ["somebody's group", { rows: [message()], chat: group }, "reply hide delete favorite forward external"],
  ["the own group", { rows: [his], chat: { ...group, owner: "anna" } }, everything],
  ["somebody's channel", { rows: [his], chat: { ...group, format: "Канал" } }, "hide favorite forward external"],
  ["a running action", { rows: [message()], isBusy: true }, ""],
] satisfies [string, Partial<SelectionView>, string][]) {
  test(`what can be done with ${name}`, () => {
    const list = elementOf(html`<div></div>`);
    // The list needs a parent, because the toolbar is inserted as its sibling.
    elementOf(html`<section></section>`).append(list);
    // The view comes last, so its own `count` wins over the number of rows: a count of 1 without
    // rows stands for a message that isn't loaded.
    const shown = { count: view.rows.length, chat, owner: "anna", isBusy: false, ...view };
    drawToolbar(list, shown, () => undefined);
    const buttons = [...(list.previousElementSibling?.querySelectorAll<HTMLButtonElement>("button:enabled") ?? [])];
    // "cancel" is left out because it is enabled in every case but the running action.
    const actions = buttons.map(({ dataset }) => dataset.selection).filter((action) => action !== "cancel");
    expect(actions.join(" ")).toBe(enabled);
  });
}

test("only marks that all have are taken away; the toolbar follows and goes", () => {
  const section = elementOf(html`<section><div></div></section>`);
  const list = section.lastElementChild as Element;
  const view = { count: 2, chat, owner: "anna", isBusy: false };
  const marked = message({ favorite: 1, pinned: 1 });
  drawToolbar(list, { ...view, rows: [marked, message()] }, () => undefined);
  expect(section.textContent).toMatch(/☆ В избранное.*Закрепить/);
  drawToolbar(list, { ...view, rows: [marked, marked] }, () => undefined);
  expect(section.textContent).toMatch(/★ Убрать из избранного.*Открепить/);
  // An empty selection leaves only the count, the cancel button and the hint, so the buttons drawn
  // before must be gone.
  drawToolbar(list, { ...view, count: 0, rows: [] }, () => undefined);
  expect(section.textContent).toBe("Выбрано: 0Отменить выборНажмите на нужные сообщения");
  drawToolbar(list, null, () => undefined);
  expect(section.children).toHaveLength(1);
});
