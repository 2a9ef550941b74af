/*
 * Checks which catalogue rows are offered, and what a chosen community shows for its membership
 * and access. The first test runs one mixed list through several filters. The second is made once
 * for each row of a table, with stubs that collect the dialog texts and count the calls of
 * `onAccepted`.
 */
import { expect, test } from "vitest";
import { catalogMembershipCaption, inboxCatalogRows, showInboxCatalogEntry } from "./inbox-catalog-search";

const row = (id: string, more: object = {}) => ({ id, title: "Лес", format: "Чат", access: "open", ...more });

test("communities that match and were not joined are offered, channels last", () => {
  // "topic" is found by its topic in capitals, though its title is "Хор". The joined one, the
  // repeated "group", the empty id, the unknown access and the two values that are no records drop
  // out.
  const rows = [
    row("channel", { format: "Канал" }),
    row("topic", { title: "Хор", topic: "ЛЕСНОЙ" }),
    row("joined"),
    row("group"),
    row("group"),
    row("other", { title: "Море" }),
    row("", {}),
    row("odd", { access: "secret" }),
    null,
    "лес",
  ];
  const ids = (filter?: Parameters<typeof inboxCatalogRows>[3]) =>
    inboxCatalogRows(rows, " лес", [{ id: "joined" }], filter).map(({ id }) => id);
  expect(ids()).toEqual(["topic", "group", "channel"]);
  expect(ids("group")).toEqual(["topic", "group"]);
  expect(ids("channel")).toEqual(["channel"]);
  expect([...ids("unread"), ...ids("archive"), ...inboxCatalogRows(rows, " ", [])]).toEqual([]);
});

// `shown` is a part of the dialog's text. Null means that no dialog opens and `onAccepted` runs
// once instead.
for (const [membership, access, caption, shown] of [
  ["accepted", "closed", "Вы участник", null],
  ["rejected", "open", "Доступ ограничен владельцем", "Доступ ограничен владельцем группы."],
  ["rejected", "closed", "Заявка отклонена · можно подать снова", "Предыдущая заявка отклонена."],
  [
    "pending",
    "closed",
    "Заявка отправлена · откройте, чтобы проверить решение",
    "Содержание откроется после одобрения.",
  ],
  [null, "open", "Открытая", "Вступить"],
  [null, "closed", "Вступление по заявке", "Подать заявку"],
] as const)
  test(`${membership ?? "nobody yet"} in a community that is ${access}`, async () => {
    expect(catalogMembershipCaption({ membership, access })).toBe(caption);
    const dialogs: string[] = [];
    let entered = 0;
    const isShown = await showInboxCatalogEntry({
      id: "g",
      query: "лес",
      owner: "anna",
      notice: () => undefined,
      api: async () => [row("g", { membership, access })],
      modal(_, { text }) {
        dialogs.push(text);
        // The dialog is empty, so the entry finds no form in it and returns true before binding
        // one.
        return document.createElement("dialog");
      },
      isCurrent: () => true,
      needProfile: () => true,
      onMembership: (now) => expect(now).toBe(membership),
      async onAccepted() {
        entered += 1;
      },
    });
    expect(isShown).toBe(true);
    expect(entered).toBe(shown === null ? 1 : 0);
    expect(dialogs).toEqual(shown === null ? [] : [expect.stringContaining(shown)]);
  });
