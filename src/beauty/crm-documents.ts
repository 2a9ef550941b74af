/*
 * Lists the documents made for clients, offers forms for a new document and a new template
 * version, and lets a document be printed or marked as reviewed. `draw` turns the raw reply in
 * `view.documents` into typed lists and hands them to three cards, whose markup carries ids and
 * places in data attributes. `bind` picks these up again: the forms and the review button post to
 * the service, while printing looks the document up in the current view. Nothing is stored here
 * between draws, except the page title that an open print dialog has to give back.
 */
import { ask, openDialog, wordsOf } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { isRecord, recordsOf, textOf } from "../kit/records";
import { about, choice, deeds, fact, input, longTable, moment, noRecords, state, table, what } from "./crm-parts";
import type { CrmPage, CrmPart } from "./crm-sections";
import { type CrmView, recordOptions } from "./crm-view";

/** Documents for clients: made from the salon's own templates, checked and printed. Nothing is signed here. */

interface DocumentTemplate {
  id: string;
  title: string;
  version: number;
  created: number;
}

interface CrmDocument {
  id: string;
  title: string;
  client: string;
  /**
   * True for the status "reviewed" alone; any other value the service sends is shown as a draft
   * and keeps its review button.
   */
  isReviewed: boolean;
  body: string;
  created: number;
}

/**
 * The reply is untyped, so each field is converted here and the cards can rely on strings and
 * numbers.
 */
const readTemplates = (reply: Record<string, unknown>): DocumentTemplate[] =>
  recordsOf(reply.templates).map(({ id, title, version, created }) => ({
    id: textOf(id),
    title: textOf(title),
    version: Number(version),
    created: Number(created),
  }));

const readDocuments = (reply: Record<string, unknown>): CrmDocument[] =>
  recordsOf(reply.documents).map(({ id, title, client, status, body, created }) => ({
    id: textOf(id),
    title: textOf(title),
    client: textOf(client),
    isReviewed: status === "reviewed",
    body: textOf(body),
    created: Number(created),
  }));

const stateName = ({ isReviewed }: CrmDocument): string => (isReviewed ? "Проверен сотрудником" : "Черновик");

/**
 * The data attributes pair with the handlers in `bind`: `data-doc-print` becomes `docPrint` in a
 * dataset, and `data-doc-review` becomes `docReview`. Renaming one side alone disconnects the
 * button. A reviewed document offers printing only.
 */
const documentDeeds = ({ id, isReviewed }: CrmDocument): Markup =>
  html`<button class="icon-only" type="button" data-icon="print" data-doc-print="${id}" ${about(id)} title="Открыть для печати">Открыть для печати</button>${!isReviewed && html`<button class="icon-only" type="button" data-icon="check" data-doc-review="${id}" ${about(id)} title="Отметить проверенным">Отметить проверенным</button>`}`;

/**
 * A document needs both a template and a client. The table and the form ask the same question
 * here, so that the table's note for an empty list agrees with whether a form follows it.
 */
const canWrite = (view: CrmView, templates: readonly DocumentTemplate[]): boolean =>
  templates.length > 0 && recordOptions(view, "client").length > 0;

const documentsCard = (
  view: CrmView,
  papers: readonly CrmDocument[],
  templates: readonly DocumentTemplate[],
): Markup => html`<section class="card"><h2>Документы организации</h2>
  <p>Создавайте экземпляры по своим шаблонам. Данные клиента и цена услуги фиксируются в момент создания. Печать и внутренняя проверка не означают получение подписи.</p>
  ${longTable(
    "papers",
    ["Дата", "Документ", "Клиент", "Состояние", ""],
    papers,
    (paper) =>
      html`<tr>${fact(moment(paper.created), "", paper.id)}${what(paper.title, paper.id)}${fact(view.name(paper.client))}${fact(state(paper.isReviewed ? "confirmed" : "draft", stateName(paper)))}${deeds(documentDeeds(paper))}</tr>`,
    { nothing: canWrite(view, templates) ? undefined : noRecords },
  )}
  <p class="hint">Показаны последние 200 экземпляров выбранного объекта. Электронная подпись и медицинские формы здесь не подключены.</p></section>`;

/** A form keeps the place it was drawn for: the choosers may name another one by the time it is sent. */
const placeOf = ({ place }: CrmView): Markup => html`data-business="${place.business}" data-branch="${place.branch}"`;

function documentForm(view: CrmView, templates: readonly DocumentTemplate[]): Markup {
  if (!canWrite(view, templates))
    return html`<p class="banner">Для документа добавьте клиента и шаблон организации.</p>`;
  // The version is part of each option's label because versions of one template may share a title
  // and differ only by number. The service is optional: its first option has an empty value, which
  // is sent when no price is to be filled in.
  return html`<div class="adding"><div class="card"><h2>Создать экземпляр</h2>
    <form id="document-create" ${placeOf(view)} data-once>${choice(
      "template",
      "Шаблон",
      templates.map(({ id, title, version }) => [id, `${title} · версия ${version}`]),
    )}
      ${choice("client", "Клиент", recordOptions(view, "client"))}
      ${choice("service", "Услуга для подстановки цены", [["", "Не выбрана"], ...recordOptions(view, "catalog", "service")])}
      <button class="secondary">Создать черновик</button></form></div></div>`;
}

/**
 * The names in double braces are plain text to the browser code, since only a dollar sign before a
 * brace starts a substitution. They reach the owner as written.
 */
const templateForm = (view: CrmView): Markup => html`<h3>Новая версия</h3>
  <p>Поля автозаполнения: {{организация}}, {{объект}}, {{адрес}}, {{клиент}}, {{телефон}}, {{дата}}, {{услуга}}, {{цена}}. Используйте проверенный вашей организацией текст немедицинского документа.</p>
  <form id="template-create" ${placeOf(view)} data-once>${input("title", "Название шаблона", "text", html`required maxlength="120"`)}
    ${input("version", "Номер версии", "number", html`required min="1" max="100000" step="1" value="1"`)}
    <label>Текст шаблона<textarea name="body" rows="10" required maxlength="10000" autocomplete="off"></textarea></label>
    <button class="secondary">Сохранить версию</button></form>`;

/**
 * The owner gets the form below the table; other roles get a sentence in its place, and
 * `noRecords` for an empty table.
 */
const versionsCard = (
  view: CrmView,
  templates: readonly DocumentTemplate[],
): Markup => html`<section class="card"><h2>Версии шаблонов</h2>
  ${table(
    ["Название", "Версия", "Дата"],
    templates.map(
      ({ title, version, created }) =>
        html`<tr>${what(title)}${fact(String(version), "Версия")}${fact(moment(created))}</tr>`,
    ),
    view.state.role === "owner" ? undefined : noRecords,
  )}
  ${view.state.role === "owner" ? templateForm(view) : html`<p>Шаблоны добавляет владелец организации.</p>`}</section>`;

/**
 * Shows the stored text in a dialog and leaves printing to the browser. Title, body and state come
 * from the document passed in, so no request is made.
 */
function printDocument(paper: CrmDocument): void {
  const { title, body, id, created } = paper;
  // the parser drops the first line break of a <pre>
  const dialog = openDialog(html`<dialog id="document-preview" class="salon" aria-label="${title}">
    <div class="dialog-actions"><button class="primary" type="button" data-print>Печать / сохранить PDF</button><button class="secondary" type="button" data-close>Закрыть</button></div>
    <h1>${title}</h1>
    <p class="banner">${stateName(paper)} · подпись не получена</p>
    <pre>\n${body}</pre>
    <p class="hint">Экземпляр ${id} · ${moment(created)}</p>
  </dialog>`);
  // browsers name the PDF after the page
  const pageTitle = document.title;
  // The old title must be read before this line replaces it. It comes back on the dialog's "close"
  // event rather than on a click of the close button, so that other ways of closing restore it
  // too.
  document.title = title;
  dialog.addEventListener("close", () => {
    document.title = pageTitle;
  });
  dialog.querySelector("[data-print]")?.addEventListener("click", () => print());
}

function bind(page: CrmPage): void {
  const post = (path: string, body: object) => page.api(`beauty-crm/${path}`, body);

  page.forms({
    async "template-create"({ form, fields, requestId }) {
      const { business, branch } = form.dataset;
      // The later keys win over the spread: the place the form was drawn for, and the version as a
      // number, so "3" from the field is sent as 3. The request's id becomes the id of the new
      // version.
      await post("template-create", { ...fields, business, branch, version: Number(fields.version), id: requestId });
      return "Версия шаблона сохранена";
    },
    async "document-create"({ form, fields, requestId }) {
      const { business, branch } = form.dataset;
      // Template, client and service travel in `fields` under the names of their choices; a
      // service left unchosen is an empty string.
      await post("document-create", { ...fields, business, branch, id: requestId });
      return "Черновик сохранён; подпись ещё не получена";
    },
  });

  page.buttons({
    async docPrint(id) {
      // The view is read at the click, not when the buttons were bound, so the handler sees the
      // documents the page holds now. An id that is no longer among them opens nothing.
      const reply = page.getView().documents;
      const paper = isRecord(reply) && readDocuments(reply).find((one) => one.id === id);
      if (paper) printDocument(paper);
    },
    async docReview(id, button) {
      // Taken before the question is asked: the business stays the one where the button was
      // pressed, even if the view changes while the dialog is open.
      const { business } = page.getView().place;
      const isMeant = await ask({
        title: "Отметить проверенным?",
        about: wordsOf(button),
        text: "Подтвердить внутреннюю проверку этого экземпляра? Подпись этим не оформляется.",
        yes: "Подтвердить",
      });
      // Declining sends nothing, and the document remains a draft.
      if (isMeant) await post("document-review", { business, id });
    },
  });
}

export const documentsPanel: CrmPart = {
  draw(view) {
    // Without a reply to read, the section is empty rather than a set of cards claiming that there
    // are no documents.
    if (!isRecord(view.documents)) return html``;
    // Read once and shared by the cards, as the templates decide the table's empty note, the
    // options of the form and the list of versions.
    const templates = readTemplates(view.documents);
    return html`${documentsCard(view, readDocuments(view.documents), templates)}${documentForm(view, templates)}${versionsCard(view, templates)}`;
  },
  bind,
};
