import { loadFirst } from "../account/list-page";
import { type FormAction, type OwnPage, startOwnPage } from "../account/own-page";
import { emptyFields } from "../forms/form-fields";
import { bindWritingLine } from "../forms/writing-line";
import { ask } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { agreementCard, scenarios } from "./agreement-card";
import { type AgreementCard, type Person, readAgreements, readPeople } from "./agreement-records";

/** «Общие дела»: cards that several people share. The service decides every rule; here one sees them and presses. */

const creation = (isFirst: boolean): Markup => html`<details class="create"${isFirst && html` open`}>
  <summary data-icon="plus">Новая карточка</summary>
  <form id="create" data-once><label>Название<input name="title" required maxlength="120" autocomplete="off"></label>
    <label>Кто участвует<select name="scenario" autocomplete="off">${Object.entries(scenarios).map(([key, label]) => html`<option value="${key}">${label}</option>`)}</select></label>
    <label>Срок<input name="due" type="datetime-local" autocomplete="off"></label>
    <button type="submit">Создать карточку</button></form></details>`;

const leaving = {
  title: "Выйти из карточки?",
  text: "Незавершённые задачи будут отмечены как отказ. Завершённые останутся в истории остальных участников.",
  yes: "Выйти",
  isHarmful: true,
};

const cardOf = (element: Element): string => element.closest<HTMLElement>("[data-card]")?.dataset.card ?? "";

async function start(page: OwnPage): Promise<() => Promise<void>> {
  const { api, owner, content, status } = page;
  let people: Person[] | undefined;
  let isShown = false;

  const send = (action: string, more: object) => api("agreements", { action, ...more }, owner);
  /** What somebody does in a card: its fields have the names that the service gives them. */
  const inCard =
    (action: string): FormAction =>
    ({ form, fields, requestId }) =>
      send(action, { ...fields, agreement: cardOf(form), ...(requestId && { requestId }) });

  page.forms({
    async create({ form, fields: { title, scenario, due }, requestId }) {
      await send("create", { title, scenario, due: due ? new Date(due).getTime() : null, requestId });
      (form.parentElement as HTMLDetailsElement).open = false;
    },
    message: inCard("message"),
    taskform: inCard("task"),
    async invite(sent) {
      await inCard("invite")(sent);
      emptyFields(sent.form);
    },
  });
  page.buttons({
    async action(action, button) {
      if (action === "leave" && !(await ask(leaving))) return;
      await send(action, { agreement: cardOf(button), task: button.dataset.task });
    },
  });

  const list = page.list<AgreementCard[]>({
    path: () => "agreements",
    read: readAgreements,
    show(cards) {
      isShown = true;
      page.draw(html`${creation(cards.length === 0)}
        <div id="cards">${cards.map((card) => agreementCard(card, owner, people ?? []))}
          ${cards.length === 0 && html`<div class="empty"><h2>Создайте первую карточку.</h2></div>`}</div>`);
      for (const field of content.querySelectorAll<HTMLTextAreaElement>(".message-form textarea"))
        if (!field.onkeydown) bindWritingLine(field, status);
    },
  });
  async function load(): Promise<void> {
    people ??= readPeople(await api("people", undefined, owner));
    await list.refresh();
  }
  await loadFirst(page, load, () => isShown);
  return load;
}

startOwnPage({ room: "agreements", back: "/app#more", start });
