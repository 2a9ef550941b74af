/*
 * Draws the page of a stock as markup and attaches no behaviour to it. `stockScreen` gets the
 * whole record, picks out the articles below zero for the warnings, and lets the role decide which
 * forms and buttons appear. The ids and `data-` attributes are what other code finds the forms and
 * buttons by. The movement form arrives with its fields disabled, and `bindMovementForm` enables
 * them once it has read what the device holds.
 */
import { html, type Markup } from "../kit/html";
import { amount } from "../kit/thousandths";
import { moment } from "./crm-parts";
import type { Stock, StockItem } from "./stock-records";

/** The page of a stock: its articles, and the last movements. */

const warning = ({ title, balance, unit }: StockItem) =>
  html`<p class="form-error error" role="alert"><b>Отрицательный остаток: ${title} — ${amount(balance, unit).replace(/\.$/, "")}. Проверьте приход и движения.</b></p>`;

/**
 * The button carries either `data-forbid` or `data-allow`, and its label names what a press will
 * do, not the present state. `aria-describedby` points at the title that `itemCard` draws with the
 * id `item-…`; the two must stay alike, or the button no longer tells which article it belongs to.
 */
const permissionButton = ({ id, allow_negative }: StockItem) =>
  html`<button class="text-button" type="button" ${allow_negative ? html`data-forbid="${id}"` : html`data-allow="${id}"`} aria-describedby="item-${id}">${allow_negative ? "Запретить" : "Разрешить"}<span class="unseen"> отрицательный остаток</span></button>`;

/**
 * Takes the role first, so that the result can be handed straight to `map`. Only a balance below
 * zero is marked as danger; exactly zero is not.
 */
const itemCard =
  (isOwner: boolean) =>
  (item: StockItem): Markup =>
    html`
  <article><b id="item-${item.id}">${item.title}</b><p>${item.kind === "product" ? "Товар" : "Расходник"}<i> · Остаток: </i><b${item.balance < 0 && html` class="danger"`}>${amount(item.balance, item.unit)}</b></p>
    <p>${item.allow_negative ? "Списание в минус разрешено" : "Нехватка блокирует списание"}</p>${isOwner && permissionButton(item)}</article>`;

/**
 * A plus is added for a positive `delta` only; zero and negative ones get no sign here.
 */
const moveLine = ({ created, title, delta, unit, reason }: Stock["moves"][number]) =>
  html`<p>${moment(created)}<i> · </i><b>${title}</b><i> · </i><b>${delta > 0 && "+"}${amount(delta, unit)}</b><i> · </i>${reason}</p>`;

/**
 * Holds no data of the stock, so it is built once, when the module loads, and shared by each
 * drawing of the page.
 */
const itemForm = html`
  <div class="adding"><details class="card"><summary><h2 data-icon="plus">Добавить товар или расходник</h2></summary>
    <form id="item" data-once>
      <label>Название<input name="title" required maxlength="120" autocomplete="off"></label>
      <label class="half">Единица измерения<input name="unit" required maxlength="20" placeholder="шт, мл, г" autocomplete="off"></label>
      <label class="half">Вид<select name="kind" autocomplete="off"><option value="product">Товар</option><option value="consumable">Расходник</option></select></label>
      <label><input name="allow_negative" type="checkbox" autocomplete="off"><span>Разрешить списание при нулевом остатке и в минус</span></label>
      <button class="secondary">Добавить</button>
    </form></details></div>`;

/**
 * The names of the fields are the keys of `StockMovement`: the text is read and filled in by them,
 * so a renamed field would make `readMovement` refuse the movement. The fields start disabled
 * because `restore` overwrites them, and anything typed before that would be lost. The limit of
 * 500 for the reason is also the one in `longest`.
 */
const moveForm = (items: readonly StockItem[]) => html`
  <div class="adding in-reach"><details class="card"><summary><h2 data-icon="plus">Движение</h2></summary>
    <form id="move" data-draft>
      <label>Позиция<select name="item" disabled autocomplete="off">${items.map(({ id, title, unit }) => html`<option value="${id}">${title} (${unit})</option>`)}</select></label>
      <label class="half">Операция<select name="action" disabled autocomplete="off"><option value="receipt">Приход</option><option value="writeoff">Списание</option></select></label>
      <label class="half">Количество<input name="quantity" type="number" required min="0.001" max="1000000" step="0.001" disabled autocomplete="off"></label>
      <label>Причина / документ<input name="reason" required maxlength="500" disabled autocomplete="off"></label>
      <button type="submit">Сохранить движение</button>
    </form></details></div>`;

/**
 * An owner gets everything; a manager gets both forms but no permission buttons; any other role
 * only sees balances and movements. The movement form also needs at least one article, as a
 * movement without an item is refused. `moves` is drawn as it comes, so its order and length are
 * up to the caller.
 */
export function stockScreen({ title, role, items, moves }: Stock): Markup {
  const isOffice = role === "owner" || role === "manager";
  // Strictly below zero: an article that has just run out gives no warning.
  const missing = items.filter(({ balance }) => balance < 0);
  return html`
    <header class="intro"><h2>${title}</h2><p>Приход и списание ведутся вручную. Количество — до трёх знаков после запятой. Материалы процедур списываются по техкартам.</p>
      ${missing.length > 0 && html`<div class="alerts">${missing.map(warning)}</div>`}</header>
    <section><h2>Остатки</h2><div class="positions lines joined">${items.length > 0 ? items.map(itemCard(role === "owner")) : html`<p>Позиций пока нет.</p>`}</div></section>
    ${isOffice && itemForm}
    ${isOffice && items.length > 0 && moveForm(items)}
    <section><h2>Последние 100 движений</h2><div class="moves lines joined">${moves.length > 0 ? moves.map(moveLine) : html`<p>Движений пока нет.</p>`}</div></section>`;
}
