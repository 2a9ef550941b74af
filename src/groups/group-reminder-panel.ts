/*
 * Shows a paged list of groups to which the account's access ends soon. A click either loads the
 * page named by the button's cursor or closes the panel and opens the group's chat. A load draws
 * its result just while its ticket and the panel are both current, so a slow answer can't replace
 * a newer one. The account is fixed when the panel opens, goes along with the request, and its
 * change empties the panel.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { openPanel } from "../forms/panel";
import { date } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import { isRecord, statusOf, textOf } from "../kit/records";
import { loading } from "../kit/screen-parts";
import { serverNow } from "../kit/server-time";
import { createTickets } from "../kit/ticket";

/** «Сроки доступа к группам»: the groups to which the user's access ends soon. */

interface Reminder {
  groupId: string;
  groupName: string;
  kind: string;
  expiresAt: number;
}

/**
 * Serves as wording and as filter: readReminders drops a row whose kind finds no text here, so a
 * new kind stays invisible until it gets an entry.
 */
const kinds: Record<string, string> = { "3days": "Напоминание за 3 дня.", "1day": "Напоминание за сутки." };
const mostReminders = 100;

/** Fails when the reply has another form. */
function readReminders(reply: unknown, now: number): Reminder[] {
  // A reply that isn't a record becomes null and fails the array check, so it ends in the same
  // error as a list of 101 rows.
  const rows = isRecord(reply) ? reply.reminders : null;
  if (!Array.isArray(rows) || rows.length > mostReminders) throw new Error("no reminders");
  return rows.filter(isRecord).flatMap(({ id, groupId, groupName, kind, expiresAt }) => {
    const isKnown = textOf(id) && textOf(groupId) && kinds[textOf(kind)] && Number.isSafeInteger(expiresAt);
    // A bad row is dropped alone and the others stay. With now at 1000, a row that expires at 1000
    // is gone and one at 1001 is kept.
    if (!isKnown || Number(expiresAt) <= now) return [];
    return [
      {
        groupId: textOf(groupId),
        groupName: textOf(groupName) || "Группа",
        kind: textOf(kind),
        expiresAt: Number(expiresAt),
      },
    ];
  });
}

/**
 * The refresh button carries an empty cursor, which means the first page. The button for the next
 * page needs a cursor that isn't empty.
 */
const page = (reminders: Reminder[], next: string): Markup => html`<ul class="items">${reminders.map(
  ({
    groupId,
    groupName,
    kind,
    expiresAt,
  }) => html`<li class="item"><div><b dir="auto">${groupName}</b><small>${kinds[kind]} Срок доступа: ${date(expiresAt)}</small></div>
    <button class="text-button" type="button" data-group-chat="${groupId}">Открыть группу</button></li>`,
)}</ul>${reminders.length === 0 && html`<p>Напоминаний об окончании доступа пока нет.</p>`}
  <div class="dialog-actions"><button class="secondary" type="button" data-cursor="">Обновить</button>${
    next && html`<button class="secondary" type="button" data-cursor="${next}">Следующая страница</button>`
  }</div>`;

export async function openGroupReminderPanel(app: App, { now = serverNow } = {}): Promise<void> {
  const owner = needOwner(app);
  const { root, life, dialog, isCurrent, close } = openPanel(app, { title: "Сроки доступа к группам", owner });
  const loads = createTickets();

  // after a change of the account nothing of the old one may stay on the screen
  life.listen(window, "quilba-account-context-changed", () => {
    // The event may also come while the owner is still the same; the panel then stays as it is.
    if (app.getOwner() === owner) return;
    root.replaceChildren();
    dialog.close();
  });

  async function load(cursor: string): Promise<void> {
    const ticket = loads.take();
    const isWanted = () => ticket.isCurrent() && isCurrent();
    fill(root, loading("Загружаем напоминания…"));
    try {
      // An empty cursor adds no query at all, while "a b" becomes "?cursor=a+b".
      const query = cursor && `?${new URLSearchParams({ cursor })}`;
      const reply = await app.api(`group-topics/reminders${query}`, undefined, owner);
      // The clock is read after the reply has come, so access that ran out during the wait isn't
      // listed.
      const reminders = readReminders(reply, now());
      const next = isRecord(reply) ? textOf(reply.nextCursor) : "";
      // A cursor of up to 1024 characters is passed on; a longer one counts as none, and the list
      // ends here.
      if (isWanted()) fill(root, page(reminders, next.length <= 1024 ? next : ""));
    } catch (error) {
      const text =
        statusOf(error) === 404
          ? "Напоминания пока не подключены."
          : "Не удалось загрузить напоминания. Проверьте соединение.";
      if (isWanted())
        fill(
          root,
          html`<p class="form-error error" role="alert">${text}</p><div class="dialog-actions"><button class="secondary" type="button" data-cursor="">Обновить</button></div>`,
        );
    }
  }

  root.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    if (!button || !isCurrent()) return;
    const { cursor, groupChat } = button.dataset;
    // Compared with undefined, because the empty string is a real value here: it asks for the
    // first page.
    if (cursor !== undefined) void load(cursor);
    if (groupChat === undefined) return;
    close();
    void app.press({ chat: groupChat });
  };
  await load("");
}

export const openSection = (app: App) => ({ actions: { groupReminders: () => openGroupReminderPanel(app) } });
