import type { Choice } from "../forms/choice-field";
import { selectOf } from "../forms/long-choices";
import { tableOf } from "../forms/long-tables";
import { clock, shortDate } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import type { CrmRecord, RecordKind } from "./crm-records";
import type { CrmView } from "./crm-view";

export { kopecks } from "../kit/money";

/** What all sections of the CRM are built of: cells, tables, fields and forms. */

/** "02.12.2025, 11:30:00". The parts stand apart, so that a list can drop the seconds, and a journal the day. */
export function moment(value: unknown): Markup {
  const ms = Number(value);
  const seconds = String(new Date(ms).getSeconds()).padStart(2, "0");
  return html`<time><span>${shortDate(ms)}</span><i>, </i><b>${clock(ms)}</b><i>:${seconds}</i></time>`;
}

/**
 * Cells of a row: `what` it is about, its `sum` at the right edge, any other `fact`, and `deeds`, its buttons. Each row has
 * the same ones. `about` describes them by the cells that were given the `id` of the row: `what`, and a `fact` that tells
 * it from others of that name.
 */
export const what = (content: Markup | string, id = ""): Markup =>
  html`<th scope="row"${id && html` id="what-${id}"`}>${content}</th>`;
export const about = (id: string): Markup => html`aria-describedby="what-${id} fact-${id}"`;
export const sum = (content: Markup | string): Markup => html`<td class="sum">${content}</td>`;
/** `head`: for a value that doesn't speak alone where the heads of the columns aren't seen. */
export const fact = (content: Markup | string, head = "", id = ""): Markup =>
  html`<td${head && html` data-head="${head}"`}${id && html` id="fact-${id}"`}>${content}</td>`;
export const deeds = (content: Markup | string): Markup => html`<td class="row-actions">${content}</td>`;

/** A status in words. `id` gives it its colour: done, confirmed, cancelled, frozen… */
export const state = (id: unknown, text: string): Markup =>
  html`<span class="state" data-state="${String(id)}">${text}</span>`;

/** Where there is no form to add a row by: the salon's work leaves it, or something else has to come first. */
export const noRecords = html`<p class="hint">Пока нет записей.</p>`;
const addFirst = html`<p class="hint">Пока нет записей. Добавьте первую через форму.</p>`;

const headsOf = (heads: readonly string[]): Markup =>
  html`<thead><tr>${heads.map((text) => (text.startsWith(">") ? html`<th class="sum">${text.slice(1)}</th>` : html`<th>${text}</th>`))}</tr></thead>`;

/** Each row is a whole `<tr>`. The head of a column of sums begins with ">". `nothing` stands there without rows. */
export const table = (heads: readonly string[], rows: readonly Markup[], nothing = addFirst): Markup =>
  rows.length === 0 ? nothing : html`<div><table class="records">${headsOf(heads)}<tbody>${rows}</tbody></table></div>`;

/**
 * A table that may have thousands of rows: those far from the view are never drawn. `name` is unique on the page,
 * `start` is the row that is in view at first.
 */
export const longTable = <Item extends { id: string }>(
  name: string,
  heads: readonly string[],
  items: readonly Item[],
  draw: (item: Item) => Markup,
  { start, nothing = addFirst }: { start?: Item | undefined; nothing?: Markup | undefined } = {},
): Markup => (items.length === 0 ? nothing : tableOf(name, { heads: headsOf(heads), items, row: draw, start }));

/** A row of the table that belongs to a record: the one that is being changed stands out. */
export const row = (view: CrmView, record: CrmRecord | null, cells: readonly Markup[]): Markup =>
  record && record === view.editing ? html`<tr class="selected">${cells}</tr>` : html`<tr>${cells}</tr>`;

/** The buttons of a record. A completed visit can't be changed any more. */
export function actions({ id, kind, payload }: CrmRecord): Markup {
  if (kind === "appointment" && payload.status === "done")
    return html`<span class="icon-only" data-icon="lock" title="Зафиксирован">Зафиксирован</span>`;
  return html`<button class="icon-only" type="button" data-icon="edit" data-edit="${id}" ${about(id)} title="Изменить">Изменить</button><button class="icon-only danger" type="button" data-icon="archive" data-archive="${id}" ${about(id)} title="В архив">В архив</button>`;
}

export const figures = (values: readonly (readonly [value: string | number, name: string])[]): Markup =>
  html`<div class="figures joined">${values.map(([value, name]) => html`<p><b>${value}</b>${name}</p>`)}</div>`;

const half = html` class="half"`;

/** `limits`: more attributes of the field. */
export const input = (
  name: string,
  label: string,
  type = "text",
  limits: Markup | string = "",
  isHalf = false,
): Markup =>
  html`<label${isHalf && half}>${label}<input name="${name}" type="${type}" autocomplete="off" ${limits}></label>`;

export const choice = (name: string, label: string, choices: readonly Choice[], isHalf = false): Markup =>
  html`<label${isHalf && half}>${label}${selectOf(name, `${name} ${label}`, choices)}</label>`;

export interface RecordForm {
  kind: RecordKind;
  fields: Markup;
  /** Tells two forms of one kind apart. */
  variant?: string;
  icon?: string;
  /** What it adds: heard where a section has several forms, which are told apart by their place. */
  adds?: string;
}

function recordForm(view: CrmView, { kind, fields, variant = "", icon = "plus", adds }: RecordForm): Markup {
  const { editing } = view;
  const isEdited = editing?.kind === kind && (!variant || editing.payload.type === variant);
  return html`<details class="card"${isEdited && html` open`}><summary><h2 data-icon="${isEdited ? "edit" : icon}">${isEdited ? "Редактирование" : html`Добавить${adds && html`<span class="unseen"> ${adds}</span>`}`}</h2></summary>
    <form data-kind="${kind}" data-variant="${variant}" data-record="${isEdited ? editing.id : ""}" data-draft>${fields}
      <button type="submit">${isEdited ? "Сохранить изменения" : "Сохранить"}</button>
      ${isEdited && html`<button class="secondary" type="button" data-cancel>Отмена</button>`}
      <p class="hint" data-form-draft-status role="status"></p><div class="draft-offer"></div>
    </form></details>`;
}

/** The main forms of a section: beside its list where there is room, else behind its main buttons. */
export const mainForms = (view: CrmView, ...forms: readonly RecordForm[]): Markup =>
  html`<div class="adding in-reach">${forms.map((form) => recordForm(view, form))}</div>`;

/** The forms of one list among several in a section. */
export const moreForms = (view: CrmView, ...forms: readonly RecordForm[]): Markup =>
  html`<div class="adding">${forms.map((form) => recordForm(view, form))}</div>`;
