/*
 * Checks how the fragment of a message notification is read, compared with the signed-in account
 * and matched with a row of the inbox. The parser decides first whether the text is a target at
 * all, then the owner has to be the current account, and last the id and the scope must point to
 * one row. The tests share no state but the small builder of fragments.
 */
import { expect, test } from "vitest";
import {
  authorizedMessageNotificationRoute,
  notificationInboxTarget,
  parseMessageNotificationRoute,
} from "./message-notification-route";

const fragment = (owner = "a", more = "", route = "chats") =>
  `#${route}?notification_owner=${owner}&notification_chat=b${more}`;
const group = "&notification_scope=group";

test("only a whole fragment is a target", () => {
  expect(parseMessageNotificationRoute(fragment("a", group))).toEqual({
    route: "chats",
    owner: "a",
    chat: "b",
    scope: "group",
  });
  // A group is refused under dating, 101 characters are one more than an owner may have, the case
  // of letters counts, and `$` without the m flag lets no final line break pass.
  for (const text of [
    fragment("a", group, "dating"),
    fragment("a", "&x=1"),
    fragment("a".repeat(101)),
    fragment("a", "", "market"),
    fragment().toUpperCase(),
    `${fragment()}\n`,
    "#chats",
    null,
  ])
    expect(parseMessageNotificationRoute(text)).toBeNull();
});

test("it leads the account that it was meant for, and nobody else", () => {
  expect(authorizedMessageNotificationRoute(fragment(), "a")).toEqual({ route: "chats", chat: "b" });
  expect(authorizedMessageNotificationRoute(fragment(), "c")).toBeNull();
  expect(authorizedMessageNotificationRoute(fragment(), null)).toBeNull();
  const dating = { route: "dating", chat: null, requiresDatingUnlock: true };
  expect(authorizedMessageNotificationRoute(fragment("a", "", "dating"), "a")).toEqual(dating);
});

test("a conversation that could be two is none", () => {
  const [chat, group] = [{ id: "b", scope: "chat" } as const, { id: "b", scope: "group" } as const];
  const target = { route: "chats", chat: "b" } as const;
  expect(notificationInboxTarget(target, [{ id: "c", scope: "chat" }, chat])).toBe(chat);
  expect(notificationInboxTarget({ ...target, scope: "group" }, [group])).toBe(group);
  // A target without a scope means a chat, so a lone group with the same id is not its
  // conversation.
  expect(notificationInboxTarget(target, [group])).toBeNull();
  expect(notificationInboxTarget(target, [chat, group])).toBeNull();
});
