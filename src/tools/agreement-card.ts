/*
 * Builds the markup of one shared affair from its record, sending nothing and keeping no state.
 * agreementCard writes the heading and hands over to contentOf, where the reader's membership
 * decides between the full card, an answer to the invitation and a closing line. Buttons carry
 * `data-action` and `data-task`, which the page reads on a press, so a renamed attribute or action
 * has to change on both sides.
 */
import { selectOf } from "../forms/long-choices";
import { shortDateTime } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { type agreementScenarios, type TaskStatus, taskSteps } from "../model/agreement-steps";
import { type NamedPerson, peopleAtOnce } from "../model/person";
import type { AgreementCard, AgreementMember, AgreementMessage, AgreementTask } from "./agreement-records";

/** A shared affair as its reader sees it: what he can do depends on whether he is invited, takes part, or owns the card. */

export const scenarios: Record<string, string> = {
  family: "Семья",
  friends: "Друзья",
  work: "Работа",
  beauty: "Клиент и мастер",
  client: "Клиент",
  master: "Мастер",
  other: "Дополнительные",
} satisfies Record<(typeof agreementScenarios)[number], string>;

/**
 * `satisfies` makes the compiler ask for a text for each TaskStatus, while the wider type lets
 * taskRow look up whatever string the server sent.
 */
const taskStatuses: Record<string, string> = {
  proposed: "Предложено",
  accepted: "Принято",
  done: "Выполнено",
  refused: "Отказ",
} satisfies Record<TaskStatus, string>;

const tick = html`<span class="glyph">✓ </span>`;

const actionButton = (action: string, text: Markup | string, look = "secondary", task?: string): Markup =>
  html`<button class="${look}" type="button" data-action="${action}"${task !== undefined && html` data-task="${task}"`}>${text}</button>`;

/**
 * The order here is the order of the buttons in a row. Whether one appears is decided by
 * `taskSteps[action].from`, not by this list.
 */
const taskActions: readonly [action: keyof typeof taskSteps, text: Markup | string, look?: string][] = [
  ["take", "Беру"],
  ["refuse", "Отказываюсь", "text-button danger"],
  ["done", html`${tick}Выполнено`],
];

/** A green dot says that somebody takes part: only what is still open needs words. */
const memberName = ({ name, isInvited }: AgreementMember): Markup =>
  isInvited
    ? html`<span data-status="invited">${name} (приглашение отправлено)</span>`
    : html`<span data-status="accepted">${name}<i class="unseen"> (участвует)</i></span>`;

const messageEntry = ({ name, created, body }: AgreementMessage): Markup =>
  html`<p class="entry"><b>${name}</b><span class="glyph"> · </span><time>${shortDateTime(created)}</time><br><span class="message-text" dir="auto">${body}</span></p>`;

/**
 * Keeps those actions whose step starts from the task's present status, so a status from which no
 * step starts leaves the row without buttons. The task's id travels with each button, since one
 * card can hold several tasks.
 */
function taskRow({ id, title, name, assignee, status }: AgreementTask, reader: string): Markup {
  const isOwn = assignee === reader;
  return html`<div class="task" data-state="${status}"><p><b>${title}</b><span class="glyph"> — </span><small>${name} · ${taskStatuses[status] ?? status}</small></p>
    ${isOwn && taskActions.filter(([action]) => taskSteps[action].from === status).map(([action, text, look]) => actionButton(action, text, look, id))}</div>`;
}

const messageForm = (id: string): Markup =>
  html`<form id="message-${id}" class="message-form" data-message data-once>
    <textarea name="body" required maxlength="2000" rows="1" autocomplete="off" enterkeyhint="send" placeholder="Сообщение участникам" aria-label="Сообщение участникам"></textarea>
    <button type="submit" aria-label="Отправить">Отправить</button></form>`;

/**
 * Has the same field name as the full choice, so that a search can find it in the form and fill it
 * with people.
 */
const emptyChoice = html`<select name="peer" autocomplete="off" aria-label="Кого пригласить"></select>`;

/** Finds those whom the choice below doesn't have, because the server knows too many people for one list. */
const personSearch = html`<input type="search" data-find-peer maxlength="100" autocomplete="off" placeholder="Имя или @ник" aria-label="Найти участника">`;

/** The people who can still be invited. An empty list can be sent, too: the server then says what is wrong. */
const peerChoice = (id: string, others: readonly NamedPerson[]): Markup =>
  others.length === 0
    ? emptyChoice
    : selectOf(
        "peer",
        `peer-${id}`,
        others.map((person) => [person.id, person.name] as const),
        "Кого пригласить",
      );

/**
 * Invited members count as known, too: with members 1 and 2, of whom 2 hasn't answered yet, the
 * people 1, 2 and 3 leave only 3. The order of `people` is kept.
 */
export function othersOf({ members }: AgreementCard, people: readonly NamedPerson[]): NamedPerson[] {
  const known = new Set(members.map(({ user }) => user));
  return people.filter((person) => !known.has(person.id));
}

/**
 * The search appears by the length of the whole list, before members are taken out: a list that
 * reaches `peopleAtOnce` may not be everybody, however few are left to choose from.
 */
function ownerForms(card: AgreementCard, people: readonly NamedPerson[]): Markup {
  const { id, members } = card;
  // A task can be offered only to those who have joined, not to somebody whose invitation is still
  // open.
  const accepted = members.filter(({ isInvited }) => !isInvited);
  return html`<form id="invite-${id}" class="line-form" data-invite data-draft>
      ${people.length >= peopleAtOnce && personSearch}
      ${peerChoice(id, othersOf(card, people))}
      <button class="icon-only" data-icon="contact" type="submit" title="Пригласить участника">Пригласить участника</button></form>
    <form id="task-${id}" class="line-form" data-taskform data-once>
      <input name="title" required maxlength="120" autocomplete="off" placeholder="Задача" aria-label="Задача">
      ${selectOf(
        "assignee",
        `assignee-${id}`,
        accepted.map(({ user, name }) => [user, name] as const),
        "Кому предложить задачу",
      )}
      <button class="icon-only" data-icon="plus" type="submit" title="Предложить задачу">Предложить задачу</button></form>`;
}

/**
 * Ownership splits the controls: the owner archives, invites and gives tasks, while another member
 * can leave. An archived card loses the archive button but keeps its forms in the markup, and
 * `data-over` marks it as finished.
 */
function memberContent(card: AgreementCard, reader: string, people: readonly NamedPerson[]): Markup {
  const { id, members, messages, tasks, isArchived, scenario } = card;
  const isOwner = card.owner === reader;
  return html`<p class="members"${isArchived && html` data-over`}>Участники: ${members.map((one, index) => [index > 0 && ", ", memberName(one)])}</p>
    ${messages.length > 0 && html`<div class="thread">${messages.map(messageEntry)}</div>`}
    ${messageForm(id)}
    ${isOwner && !isArchived && actionButton("archive", html`${tick}Выполнено · в архив`)}
    ${tasks.map((task) => taskRow(task, reader))}
    ${isOwner && ownerForms(card, people)}
    ${!isOwner && actionButton("leave", "Выйти из карточки", "text-button danger")}
    ${scenario === "beauty" && html`<p class="hint"><a href="/beauty.html">Выбрать услугу и записаться</a> — запись подтверждается отдельно, карточка сама не бронирует время.</p>`}`;
}

/**
 * A membership other than the two known ones ends as a declined invitation, so an unexpected value
 * from the server opens neither forms nor messages.
 */
function contentOf(card: AgreementCard, reader: string, people: readonly NamedPerson[]): Markup {
  if (card.membership === "accepted") return memberContent(card, reader, people);
  if (card.membership !== "invited") return html`<p>Приглашение отклонено</p>`;
  return html`${actionButton("accept", "Принять приглашение", "primary")}${actionButton("decline", "Отказаться")}`;
}

/**
 * The content of a card. When the affair is over, the field for a message shows only what was still being written, for
 * copying: the styles see to that.
 */
export function agreementCard(card: AgreementCard, reader: string, people: readonly NamedPerson[]): Markup {
  // The deadline is compared with null because 0 is a valid time and would fail a plain truth
  // check. A scenario without a name here is shown as the server wrote it.
  const { title, scenario, due, isArchived } = card;
  return html`<h2>${isArchived && html`${tick}Архив · `}${title}</h2>
    <p>${scenarios[scenario] ?? scenario}${due !== null && ` · ${shortDateTime(due)}`}</p>
    ${contentOf(card, reader, people)}`;
}
