/*
 * Runs the page: loads people and cards, draws them, and turns forms and presses into requests.
 * loadAgreements fetches the people first and then refreshes the list, whose `show` passes the
 * cards on to showCards. No card is changed locally after a press: what it shows comes from the
 * next list that arrives. `people` and `affairs` are shared, so the search for people and the
 * question before leaving work on the cards drawn last.
 */
import { sendByButton } from "../forms/by-button";
import { choiceField } from "../forms/choice-field";
import { emptyFields } from "../forms/form-fields";
import { bindWritingLine } from "../forms/writing-line";
import { loadFirst } from "../frame/list-page";
import { type FormAction, type OwnPage, startOwnPage } from "../frame/own-page";
import { ask } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { pause } from "../kit/pause";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { type NamedPerson, readNames } from "../model/person";
import { agreementCard, othersOf, scenarios } from "./agreement-card";
import { type AgreementCard, readAgreements } from "./agreement-records";

/** «Общие дела»: cards that several people share. The server decides every rule; this page shows them and sends presses. */

const frame: Markup = html`<details class="create">
  <summary data-icon="plus">Новая карточка</summary>
  <form id="create" data-once><label>Название<input name="title" required maxlength="120" autocomplete="off"></label>
    ${choiceField("Кто участвует", "scenario", Object.entries(scenarios))}
    <label>Срок<input name="due" type="datetime-local" autocomplete="off"></label>
    <button type="submit">Создать карточку</button></form></details>
  <div id="cards"></div>
  <div class="empty" hidden><h2>Создайте первую карточку.</h2></div>`;

const leaving = {
  title: "Выйти из карточки?",
  text: "Незавершённые задачи будут отмечены как отказ. Завершённые останутся в истории остальных участников.",
  yes: "Выйти",
  isHarmful: true,
};

const searchPauseMs = 300;

const cardOf = (element: Element): string => element.closest<HTMLElement>("[data-card]")?.dataset.card ?? "";

async function start(page: OwnPage): Promise<() => Promise<void>> {
  const { api, owner, content, status, life } = page;
  /** The people whom the user knows best, or everybody in a small community. */
  let people: NamedPerson[] | undefined;
  let affairs: AgreementCard[] = [];
  let isShown = false;

  const send = (action: string, more: object) => api("agreements", { action, ...more }, owner);
  /** Sends the form of a card. Its fields have the names that the server expects. */
  const inCard =
    (action: string): FormAction =>
    ({ form, fields, requestId }) =>
      send(action, { ...fields, agreement: cardOf(form), ...(requestId && { requestId }) });

  const drawings = new WeakMap<Element, (markup: Markup) => void>();
  /** Draws each card by itself, so that a change in one doesn't disturb somebody who writes in another. */
  function showCards(cards: AgreementCard[]): void {
    affairs = cards;
    const written = content.querySelector(".message-form :focus");
    // Measured before the cards change. In a window 800 high, a field at 760 to 790 that moves
    // down by 60 is scrolled back into view, while one that began at 900 was out of sight and
    // stays there. Without a focused field both are 0 and nothing scrolls.
    const { top, bottom } = written?.getBoundingClientRect() ?? { top: 0, bottom: 0 };
    const shells = content.querySelector("#cards") as HTMLElement;
    patchList(
      shells,
      cards,
      "data-card",
      ({ id }) => id,
      ({ id }) => html`<section class="card affair" data-card="${id}"></section>`,
    );
    // Elements are matched to cards by position, which relies on patchList having just put them in
    // the order of `cards`.
    for (const [index, card] of cards.entries()) {
      const shell = shells.children[index] as HTMLElement;
      const draw = drawings.get(shell) ?? page.drawPart(shell);
      drawings.set(shell, draw);
      draw(agreementCard(card, owner, people ?? []));
      const field = shell.querySelector<HTMLTextAreaElement>(".message-form textarea");
      // A field that survived the last drawing has its key handler already; only a new one is
      // bound.
      if (field && !field.onkeydown) bindWritingLine(field, status);
    }
    (content.querySelector(".empty") as HTMLElement).hidden = cards.length > 0;
    // the message that was just sent pushes the line for the next one down
    if (bottom > 0 && top < innerHeight) written?.scrollIntoView({ block: "nearest" });
  }

  const searches = createTickets();
  /** Offers those whom the server finds in the choice beside the search. */
  async function findPeers(field: HTMLInputElement): Promise<void> {
    // Each input takes a new ticket and waits. With three letters typed 100 ms apart, the first
    // two find their tickets outdated after 300 ms, and only the third asks the server.
    const ticket = searches.take();
    await pause(searchPauseMs);
    if (!ticket.isCurrent()) return;
    const words = field.value.trim();
    const found = words ? await api(`people?${new URLSearchParams({ q: words })}`, undefined, owner) : people;
    // Looked up after the reply, because the list may have been drawn anew during the wait, with
    // other members.
    const card = affairs.find(({ id }) => id === cardOf(field));
    const choice = field.form?.elements.namedItem("peer");
    if (!ticket.isCurrent() || !card || !(choice instanceof HTMLSelectElement)) return;
    const others = othersOf(card, readNames(found));
    choice.replaceChildren(...others.map(({ id, name }) => new Option(name, id)));
    status(others.length > 0 ? "" : "Никого не нашли");
  }
  const followSearch = (field: HTMLInputElement) =>
    void findPeers(field).catch((error: unknown) => status(messageOf(error), true));
  sendByButton(content);
  life.listen(content, "input", ({ target }) => {
    if (target instanceof HTMLInputElement && target.matches("[data-find-peer]")) followSearch(target);
  });

  page.forms({
    async create({ form, fields: { title, scenario, due }, requestId }) {
      // The field gives local time without a zone, and Date reads it as such: 10:00 at UTC+3 is
      // sent as the milliseconds of 07:00 UTC. An empty field becomes null, which means no
      // deadline.
      await send("create", { title, scenario, due: due ? new Date(due).getTime() : null, requestId });
      (form.parentElement as HTMLDetailsElement).open = false;
    },
    message: inCard("message"),
    taskform: inCard("task"),
    // The fields are emptied only after the request has succeeded; a failure leaves the choice as
    // it was.
    async invite(sent) {
      await inCard("invite")(sent);
      emptyFields(sent.form);
      const search = sent.form.querySelector<HTMLInputElement>("[data-find-peer]");
      if (!search) return;
      search.value = "";
      // Setting the value by script fires no input event, so the search is started here. With no
      // words it offers the people loaded at the start again.
      followSearch(search);
    },
  });
  page.buttons({
    // The name in `data-action` goes to the server as it is. Only leaving asks first, and a "no"
    // there sends nothing.
    async action(action, button) {
      const agreement = cardOf(button);
      const about = affairs.find(({ id }) => id === agreement)?.title;
      if (action === "leave" && !(await ask({ ...leaving, about }))) return;
      await send(action, { agreement, task: button.dataset.task });
    },
  });

  const list = page.list<AgreementCard[]>({
    path: () => "agreements",
    read: readAgreements,
    show(cards) {
      // The frame is drawn only with the first list. Later lists go to showCards alone, so what
      // somebody has typed into the form for a new card isn't touched.
      if (!isShown) {
        page.draw(frame);
        if (cards.length === 0) (content.querySelector(".create") as HTMLDetailsElement).open = true;
      }
      isShown = true;
      showCards(cards);
    },
  });
  async function loadAgreements(): Promise<void> {
    // The people come first, because showCards needs them for the choices. They are loaded once; a
    // failed request leaves `people` unset, so the next load tries again.
    people ??= readNames(await api("people", undefined, owner));
    await list.refresh();
  }
  await loadFirst(page, loadAgreements, () => isShown);
  return loadAgreements;
}

startOwnPage({ room: "agreements", back: "/app#more", start });
