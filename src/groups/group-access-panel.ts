/*
 * Shows a group's owner the members and until when each may read, and sets a new term. The panel
 * opens with a loading text, reads members and terms together, checks that the reader is the
 * owner, and then draws the form. `terms` maps a member's id to a time in ms; it feeds the line
 * under the choice and is updated after a confirmed saving, so nothing has to be read again.
 * `parseAccessExpiry` turns the typed date into that time.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { readField } from "../forms/field-error";
import { drawFields, readFields } from "../forms/form-fields";
import { createFormRun } from "../forms/form-run";
import { openPanel } from "../forms/panel";
import { shortDateTime } from "../kit/formats";
import { readFresh } from "../kit/fresh-read";
import { fill, html, type Markup } from "../kit/html";
import { isRecord, messageOf } from "../kit/records";
import { loading } from "../kit/screen-parts";
import { serverNow } from "../kit/server-time";
import { type GroupMember, groupInfoPath, readGroupInfo } from "./group-record";

/** «Сроки доступа»: until when each member may read the group. */

/** The time of the field in ms, by the clock of this device. Fails when there is no such time, or it is past. */
export function parseAccessExpiry(value: string, now = serverNow()): number {
  // Takes minutes but no seconds: "2030-05-01T10:00" fits, "2030-05-01T10:00:00" and an empty
  // field don't.
  const parts = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d)$/.exec(value)?.slice(1).map(Number);
  if (!parts) throw new Error("Укажите дату и время окончания");
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0] = parts;
  const time = new Date(year, month - 1, day, hour, minute);
  // `Date` doesn't refuse a wrong day but rolls on: 2030-02-31 becomes 3 March, and month 3
  // differs from the typed 2. A year such as 0050 is read as 1950 and refused in the same way.
  const read = [time.getFullYear(), time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes()];
  // for example 31 February, or an hour that is skipped when the clocks change
  if (read.some((part, index) => part !== parts[index])) throw new Error("Укажите существующую дату и время");
  // A time equal to `now` is refused, too.
  if (time.getTime() <= now) throw new Error("Выберите будущую дату окончания");
  return time.getTime();
}

const noRights = "Не удалось подтвердить права владельца";

const form = (members: GroupMember[]): Markup => html`
  <p>Срок назначает владелец принятому участнику. Оплата здесь не проводится. Материалы при окончании срока не удаляются.</p>
  <form id="accessTerm">
    <label>Участник<select name="member" required autocomplete="off">${members.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}</select></label>
    <p class="hint" role="status"></p>
    <label>Дата и время окончания<input name="end" type="datetime-local" required autocomplete="off"></label>
    <p class="form-error" role="alert"></p>
    <button type="submit"${members.length === 0 && html` disabled`}>Сохранить срок</button></form>
  <p class="hint">Время указано в часовом поясе этого устройства.</p>`;

/**
 * A failed loading is told inside the panel and doesn't reject; the form is never drawn then.
 */
export async function openGroupAccessPanel(app: App, group: string): Promise<void> {
  const owner = needOwner(app);
  const { isCurrent: isThere } = app.takeTicket();
  const panel = openPanel(app, {
    title: "Сроки доступа",
    owner,
    isThere,
    content: loading("Загружаем участников и сроки…"),
  });
  const { root, isCurrent } = panel;
  let members: GroupMember[];
  let terms: Map<string, number>;
  try {
    const [info, access] = await Promise.all([
      readFresh(groupInfoPath(group), owner),
      readFresh(`group-topics/access?${new URLSearchParams({ group })}`, owner),
    ]);
    const { group: about, members: everybody } = readGroupInfo(info, noRights);
    // Null means that the reply had no list, which is an error below; an empty list just means
    // that no terms are set.
    const grants = isRecord(access) && Array.isArray(access.grants) ? access.grants.filter(isRecord) : null;
    if (about.owner !== owner || !grants) throw new Error(noRights);
    // The owner is left out, so no term can be chosen for him.
    members = everybody.filter(({ id }) => id !== owner);
    // Ids become strings to match `choice.value`. If a member comes twice, the last term counts.
    terms = new Map(grants.map(({ memberId, expiresAt }) => [String(memberId), Number(expiresAt)]));
  } catch (error) {
    if (isCurrent())
      fill(root, html`<p class="form-error error" role="alert">${messageOf(error, "Не удалось загрузить сроки")}</p>`);
    return;
  }
  if (!isCurrent()) return;
  fill(root, form(members));
  const [choice, end] = [root.querySelector("select"), root.querySelector("input")] as [
    HTMLSelectElement,
    HTMLInputElement,
  ];
  const accessTerm = choice.form as HTMLFormElement;
  const line = root.querySelector("[role=status]") as HTMLElement;

  function showTerm(): void {
    const term = terms.get(choice.value);
    line.textContent = term === undefined ? "Срок пока не назначен" : `Текущий срок: ${shortDateTime(term)}`;
  }
  /** What stands in the form now is saved, or nothing was changed yet: closing it asks nothing. */
  const noteShown = () => drawFields(accessTerm, readFields(accessTerm));
  // The date is cleared before the form is noted as unchanged. It was meant for the former member
  // and must not be saved for the next one.
  choice.onchange = () => {
    end.value = "";
    noteShown();
    showTerm();
  };
  // With no members the value is "" and the line stays empty.
  if (choice.value) showTerm();

  createFormRun(app.notice)("#accessTerm", async () => {
    // Taken before the request, because another member can be chosen while it runs.
    const member = choice.value;
    // The arrow passes the text alone, so `now` is the server's time at this moment.
    const expiresAt = readField(end, (text) => parseAccessExpiry(text));
    const reply = await app.api("group-topics/grant", { group, member, expiresAt }, owner);
    if (!isCurrent()) return;
    // Compared strictly: the same time sent back as a string doesn't count as confirmed.
    if (!isRecord(reply) || reply.memberId !== member || reply.expiresAt !== expiresAt)
      throw new Error("Сервер не подтвердил выбранный срок");
    // Kept even when another member is chosen by now, so that going back shows the new term. The
    // line below is written only if the choice is still the same.
    terms.set(member, expiresAt);
    noteShown();
    if (choice.value === member) line.textContent = `Срок сохранён: ${shortDateTime(expiresAt)}`;
  });
}

export const openSection = (app: App) => ({
  actions: { groupTerms: (group: string) => openGroupAccessPanel(app, group) },
});
