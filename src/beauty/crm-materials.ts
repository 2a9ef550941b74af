/*
 * Shows the stock of materials, its split between stores, the norms of use per procedure and the
 * cost of completed visits, and lets materials be moved and norms be edited. Quantities are whole
 * thousandths of a unit and costs are kopecks throughout; conversion happens only where a field is
 * read or filled and where a number is shown. `draw` parses `view.materials` once for its four
 * cards. Editing a norm runs through both halves: a row's button fills the form and stores the
 * original in the hidden `shown` field, and saving compares against it, so that changes made
 * elsewhere in the meantime survive.
 */
import { changesOf, stillShown } from "../forms/changes";
import type { Choice } from "../forms/choice-field";
import { emptyFields, fillFields } from "../forms/form-fields";
import { needChoice } from "../forms/long-choices";
import { ask, wordsOf } from "../kit/dialogs";
import { readFresh } from "../kit/fresh-read";
import { html, type Markup } from "../kit/html";
import { isRecord, recordsOf, textOf } from "../kit/records";
import { amount, inUnits } from "../kit/thousandths";
import {
  about,
  choice,
  deeds,
  fact,
  input,
  kopecks,
  longTable,
  moment,
  noRecords,
  sum,
  table,
  what,
} from "./crm-parts";
import type { CrmPage, CrmPart } from "./crm-sections";
import { type CrmView, recordOptions } from "./crm-view";
import { readItems, type StockItem } from "./stock-records";

/** The materials of a salon: how much each branch has, and how much one procedure uses up. */

interface CrmRecipe {
  /** "crm": a service of the salon's price list; "online": one that clients book themselves. */
  source: string;
  /**
   * An id within its `source`: the two belong together, and `keyOf` joins them.
   */
  service: string;
  item: string;
  /**
   * Comes with the recipe itself, so a row can name its material without a search in the stock
   * items.
   */
  item_title: string;
  /** Thousandths of the unit. */
  quantity: number;
  unit: string;
  /** Kopecks for one whole unit. */
  unit_cost: number;
}

interface MaterialLocation {
  item: string;
  /** Empty: the common store. */
  branch: string;
  /**
   * Thousandths of the item's unit. The unit is not repeated here and has to be looked up in the
   * items.
   */
  balance: number;
}

interface StockTransfer {
  created: number;
  title: string;
  /**
   * Ids of stores, as in `MaterialLocation`: an empty string in `source` or `target` is the common
   * store.
   */
  source: string;
  target: string;
  quantity: number;
  unit: string;
  reason: string;
}

interface VisitConsumption {
  created: number;
  source: string;
  visit: string;
  /** Kopecks. */
  cost: number;
}

interface CrmMaterials {
  items: readonly StockItem[];
  recipes: readonly CrmRecipe[];
  history: readonly VisitConsumption[];
  locations: readonly MaterialLocation[];
  transfers: readonly StockTransfer[];
}

/**
 * Keeps the recipes in the order of the reply. The buttons of the recipe table carry only an index
 * into this list, so filtering or sorting here without doing the same for `recipeAt` would make
 * them act on another norm. Amounts that are not numbers become 0.
 */
const readMaterials = (reply: Record<string, unknown>): CrmMaterials => ({
  items: readItems(reply.items),
  recipes: recordsOf(reply.recipes).map(({ source, service, item, item_title, quantity, unit, unit_cost }) => ({
    source: textOf(source),
    service: textOf(service),
    item: textOf(item),
    item_title: textOf(item_title),
    quantity: Number(quantity) || 0,
    unit: textOf(unit),
    unit_cost: Number(unit_cost) || 0,
  })),
  history: recordsOf(reply.history).map(({ created, source, visit, cost }) => ({
    created: Number(created),
    source: textOf(source),
    visit: textOf(visit),
    cost: Number(cost) || 0,
  })),
  locations: recordsOf(reply.locations).map(({ item, branch, balance }) => ({
    item: textOf(item),
    branch: textOf(branch),
    balance: Number(balance) || 0,
  })),
  transfers: recordsOf(reply.transfers).map(({ created, title, source, target, quantity, unit, reason }) => ({
    created: Number(created),
    title: textOf(title),
    source: textOf(source),
    target: textOf(target),
    quantity: Number(quantity) || 0,
    unit: textOf(unit),
    reason: textOf(reason),
  })),
});

/**
 * A balance below zero is reported before the mode, as it matters even where going negative is
 * allowed. At exactly 0 the mode is still shown.
 */
const modeOf = ({ balance, allow_negative }: StockItem): Markup | string => {
  if (balance < 0) return html`<span class="badge danger">Отрицательный остаток</span>`;
  return allow_negative ? "Списание в минус разрешено" : "Нехватка блокирует выполнение";
};

const balances = ({ items }: CrmMaterials): Markup => html`<section class="card"><h2>Остатки материалов</h2>
  ${
    items.length > 0
      ? longTable(
          "balances",
          ["Материал", ">Остаток", "Режим"],
          items,
          (item) => html`<tr>${what(item.title)}${sum(amount(item.balance, item.unit))}${fact(modeOf(item))}</tr>`,
        )
      : noRecords
  }</section>`;

const itemChoices = (items: readonly StockItem[]): Choice[] =>
  items.map(({ id, title, unit }) => [id, `${title} · ${unit}`]);

/**
 * The smallest step, 0.001, is one thousandth, the unit in which `thousandths` sends the amount.
 */
const quantityField = (label: string): Markup =>
  input("quantity", label, "number", html`required min="0.001" max="1000000" step="0.001"`);

/**
 * The empty id is answered before the search, since no branch stands for the common store. A
 * branch missing from the details still gets a label, so old transfers stay readable.
 */
function locationTitle({ details }: CrmView, id: string): string {
  if (!id) return "Общий склад";
  return details.branches.find((branch) => branch.id === id)?.title ?? "Объект недоступен";
}

const transferForm = ({ details, place }: CrmView, items: readonly StockItem[]): Markup => {
  // The common store comes first under an empty value. `store` selects the option equal to
  // `first`, so the source starts there by default. The target starts at the chosen branch or else
  // the first one; with no branches at all it is undefined, which falls back to the empty default.
  const stores: Choice[] = [["", "Общий склад"], ...details.branches.map(({ id, title }): Choice => [id, title])];
  // `choice` can't select another option than the first
  const store = (name: string, label: string, first = "") =>
    html`<label class="half">${label}<select name="${name}" autocomplete="off">${stores.map(([id, title]) => html`<option value="${id}"${id === first && html` selected`}>${title}</option>`)}</select></label>`;
  return html`<h3>Переместить материал</h3>
    <form id="stock-transfer" data-business="${place.business}" data-once>${choice("item", "Материал", itemChoices(items))}
      ${store("source", "Со склада")}${store("target", "На склад", place.branch || details.branches[0]?.id)}
      ${quantityField("Количество")}
      ${input("reason", "Основание", "text", html`required maxlength="500"`)}
      <button class="secondary">Переместить</button></form>`;
};

/**
 * With a branch chosen, only its own stock is listed, and the common store is left out; without
 * one, every store is. A transfer is shown if the branch is at either end of it.
 */
function branchStockPanel(view: CrmView, { items, locations, transfers }: CrmMaterials): Markup {
  const { branch } = view.place;
  const known = new Map(items.map((item) => [item.id, item]));
  // One material can lie in several stores, so its id alone would repeat among the rows. Adding
  // the branch makes the row's id distinct.
  const stores = locations
    .filter((store) => !branch || store.branch === branch)
    .map((store) => ({ ...store, id: `${store.item} ${store.branch}` }));
  // The reply's transfers are narrowed after it has arrived, so with a branch chosen fewer rows
  // than the heading's number can remain.
  const moved = transfers.filter(({ source, target }) => !branch || source === branch || target === branch);
  return html`<section class="card" id="stores"><h2>Склады объектов и перемещения</h2>
    <p>Верхняя таблица показывает ${branch ? "остатки выбранного объекта" : "сумму всех складов"}. Исторические остатки находятся на общем складе. Перемещение не меняет общий запас организации. Нехватка на складе отправителя блокирует перемещение.</p>
    ${
      stores.length > 0
        ? longTable("stores", ["Материал", "Склад", ">Остаток"], stores, (store) => {
            const item = known.get(store.item);
            return html`<tr>${what(item?.title ?? store.item)}${fact(locationTitle(view, store.branch))}${sum(amount(store.balance, item?.unit ?? ""))}</tr>`;
          })
        : noRecords
    }
    ${items.length > 0 && transferForm(view, items)}
    <details><summary>Последние 100 перемещений</summary>${table(
      ["Дата", "Материал", "Откуда", "Куда", ">Количество", "Основание"],
      moved.map(
        ({ created, title, source, target, quantity, unit, reason }) =>
          html`<tr>${fact(moment(created))}${what(title)}${fact(locationTitle(view, source), "Откуда")}${fact(locationTitle(view, target), "Куда")}${sum(amount(quantity, unit))}${fact(reason)}</tr>`,
      ),
      noRecords,
    )}</details></section>`;
}

/**
 * The source goes in front of the id, because a service of the price list and one booked online
 * may have the same id. The form sends this key back, and `bind` takes it apart again.
 */
const recipeServices = (view: CrmView): Choice[] => [
  ...recordOptions(view, "catalog", "service").map(([id, title]): Choice => [`crm:${id}`, `CRM · ${title}`]),
  ...view.details.services.map(({ id, title }): Choice => [`online:${id}`, `Онлайн · ${title}`]),
];

/**
 * Must build the same text as the options of `recipeServices`: the table finds titles by it, and
 * editing selects the service by it.
 */
const keyOf = ({ source, service }: Pick<CrmRecipe, "source" | "service">): string => `${source}:${service}`;

/** What a norm says, with the names of the call that saves it. */
const normOf = ({ quantity, unit_cost: unitCost }: CrmRecipe) => ({ quantity, unitCost });

/**
 * A norm links a service to a material, so the form needs at least one of each; otherwise a banner
 * says what to add. Recipes have no id of their own, and the rows are named by their index
 * instead.
 */
function technicalCards(view: CrmView, { items, recipes }: CrmMaterials): Markup {
  const services = recipeServices(view);
  const titles = new Map(services);
  const rows = recipes.map(
    (
      recipe,
      index,
    ) => html`<tr>${what(titles.get(keyOf(recipe)) ?? "Услуга недоступна", `recipe${index}`)}${fact(recipe.item_title, "", `recipe${index}`)}
      ${fact(amount(recipe.quantity, recipe.unit), "Норма")}${fact(kopecks(recipe.unit_cost), "За единицу")}
      ${deeds(html`<button class="icon-only" type="button" data-icon="edit" data-recipe-edit="${index}" ${about(`recipe${index}`)} title="Изменить">Изменить</button><button class="icon-only danger" type="button" data-icon="trash" data-recipe-remove="${index}" ${about(`recipe${index}`)} title="Убрать из техкарты">Убрать из техкарты</button>`)}</tr>`,
  );
  const canAdd = services.length > 0 && items.length > 0;
  // The hidden `shown` field is empty for a norm typed by hand. After the edit button it holds, as
  // JSON, the service, the material and the norm that the form was filled from.
  return html`<section class="card"><h2>Техкарты процедур</h2>
    <p>Норма задаётся в единицах склада с точностью до 0,001. Себестоимость — за одну полную единицу. Изменения действуют на будущие выполнения; уже списанные материалы и их стоимость сохраняются.</p>
    ${table(["Услуга", "Материал", "Норма", "За единицу", ""], rows, canAdd ? undefined : noRecords)}
    ${
      canAdd
        ? html`<h3>Добавить или изменить норму</h3>
          <form id="recipe" data-business="${view.place.business}" data-once>${choice("serviceKey", "Услуга", services)}${choice("item", "Материал", itemChoices(items))}
            ${quantityField("Расход на процедуру")}
            ${input("unitCost", "Себестоимость единицы, ₽", "number", html`required min="0" max="1000000" step="0.01"`)}
            <input name="shown" hidden autocomplete="off"><button class="secondary">Сохранить норму</button></form>`
        : html`<p class="banner">Для техкарты нужны услуга и складская позиция. Добавьте услугу в настройках и материал через склад.</p>`
    }</section>`;
}

const completions = ({ history }: CrmMaterials): Markup => html`<section class="card"><h2>Последние 100 выполнений</h2>
  ${table(
    ["Дата", "Визит", ">Себестоимость материалов"],
    history.map(
      ({ created, source, visit, cost }) =>
        html`<tr>${fact(moment(created))}${what(`${source === "online" ? "Онлайн" : "CRM"} · ${visit.slice(0, 12)}`)}${sum(kopecks(cost))}</tr>`,
    ),
    noRecords,
  )}
  <p class="hint">Завершённые визиты зафиксированы. Исправления остатков оформляются отдельным складским движением с причиной. Отмена до выполнения ничего не списывает.</p></section>`;

function bind(page: CrmPage): void {
  const { api, owner, content } = page;
  const post = (path: string, body: object) => api(`beauty-crm/${path}`, body, owner);
  // Reads the view again at the click and takes the recipe at the index the button carries, so it
  // counts on the same order as in the table. Returns undefined if there is no such recipe, and
  // the handlers then do nothing.
  const recipeAt = (index: string): CrmRecipe | undefined => {
    const { materials } = page.getView();
    return isRecord(materials) ? readMaterials(materials).recipes[Number(index)] : undefined;
  };
  // Rounding is needed because a decimal times 1000 may miss the whole number: 1.005 gives
  // slightly less than 1005. An absent or empty amount becomes 0.
  const thousandths = (units = "") => Math.round(Number(units) * 1000);
  // Gives the same units and key names as `normOf`, thousandths and kopecks, so that a typed norm
  // can be compared with a stored one field by field. For example, 0.25 at 12.50 rubles becomes
  // 250 and 1250.
  const normIn = ({ quantity, unitCost }: Record<string, string | undefined>) => ({
    quantity: thousandths(quantity),
    unitCost: Math.round(Number(unitCost) * 100),
  });

  /** The norm as the server has it now. */
  async function findNorm(business: string, serviceKey: string, item: string) {
    const reply = await readFresh(`beauty-crm/materials?${new URLSearchParams({ business })}`, owner);
    const { recipes } = readMaterials(isRecord(reply) ? reply : {});
    // The service and the material together identify a norm. If it is not found, the result is
    // undefined, and the caller sends the typed norm whole.
    const recipe = recipes.find((one) => keyOf(one) === serviceKey && one.item === item);
    return recipe && normOf(recipe);
  }

  // what leaves the form may arrive without an answer: its draft must know that before
  page.life.listen(
    content,
    "submit",
    ({ target: form }) => {
      if (!(form instanceof HTMLFormElement) || form.id !== "recipe") return;
      const field = form.elements.namedItem("shown") as HTMLInputElement;
      // A norm typed by hand has no original to compare with, and parsing an empty string as JSON
      // would throw.
      if (!field.value) return;
      const before = JSON.parse(field.value);
      const norm = normIn(Object.fromEntries(new FormData(form)) as Record<string, string>);
      // Only `norm` is replaced; the service and material stay, as the save needs them to see
      // whether the form still speaks of the same norm. Capturing makes this run before submit
      // listeners on the form itself.
      field.value = JSON.stringify({ ...before, norm: stillShown(before.norm, norm) });
    },
    { capture: true },
  );

  page.forms({
    async recipe({ form, fields: { serviceKey = "", item = "", shown, ...typed } }) {
      const { business = "" } = form.dataset;
      const [source] = serviceKey.split(":", 1);
      // Cut at the first colon only, so an id that contains colons stays whole: "online:a:b" gives
      // the source "online" and the service "a:b".
      const service = serviceKey.slice(serviceKey.indexOf(":") + 1);
      const norm = normIn(typed);
      const before = shown ? JSON.parse(shown) : {};
      // After the edit button somebody may choose another service or material. The original then
      // says nothing about the norm being saved, and the typed one is sent in full.
      const isSame = before.serviceKey === serviceKey && before.item === item;
      // Asks the server only when there is an original to compare with, since the view may be
      // older than the last change.
      const newest = isSame && (await findNorm(business, serviceKey, item));
      // Starts from the server's norm and lays the changes over it. Say the form opened with 250
      // and 1000, the quantity was typed as 0.3, and the cost became 1200 elsewhere: if
      // `changesOf` yields just the quantity, 300 and 1200 are sent, and the other person's cost
      // is kept.
      const next = newest ? { ...newest, ...changesOf(before.norm, norm) } : norm;
      await post("recipe", { business, source, service, item, ...next });
      return "Техкарта сохранена";
    },
    async "stock-transfer"({ form, fields: { quantity, ...fields }, requestId }) {
      const { business } = form.dataset;
      // The quantity is taken out of `fields` and put back in thousandths, so 1.5 is sent as 1500.
      // Material, both stores and the reason pass unchanged.
      await post("stock-transfer", { ...fields, business, quantity: thousandths(quantity), id: requestId });
      return "Перемещение сохранено; общий запас не изменился";
    },
  });

  page.buttons({
    async recipeEdit(index) {
      const recipe = recipeAt(index);
      const form = content.querySelector<HTMLFormElement>("#recipe");
      // The form is absent when there are no services or no materials to choose from, and then
      // there is nothing to fill.
      if (!recipe || !form) return;
      emptyFields(form);
      const fields = { serviceKey: keyOf(recipe), item: recipe.item };
      // A select cannot take a value that it has no option for, so each one is given its needed
      // choice before `fillFields` sets the values.
      for (const select of form.querySelectorAll("select"))
        needChoice(select, fields[select.name as keyof typeof fields]);
      fillFields(form, {
        ...fields,
        quantity: inUnits(recipe.quantity),
        unitCost: String(recipe.unit_cost / 100),
        shown: JSON.stringify({ ...fields, norm: normOf(recipe) }),
      });
      // as if somebody had typed it: from now on it is kept as a draft
      form.dispatchEvent(new Event("input", { bubbles: true }));
      form.scrollIntoView({ block: "center" });
    },
    async recipeRemove(index, button) {
      // The recipe and the business are fixed before the question is asked. If the list is
      // replaced while the dialog is open, the index may point elsewhere, but the norm confirmed
      // is still the one sent.
      const recipe = recipeAt(index);
      const { business } = page.getView().place;
      if (!recipe) return undefined;
      const isMeant = await ask({
        title: "Убрать из техкарты?",
        about: wordsOf(button),
        text: "Убрать материал из будущих списаний этой услуги?",
        yes: "Убрать",
        isHarmful: true,
      });
      if (!isMeant) return undefined;
      const { source, service, item, quantity, unit_cost } = recipe;
      // Goes to the same address as saving, with `active: false`. Quantity and cost are already in
      // thousandths and kopecks and must not be converted again.
      await post("recipe", { business, source, service, item, quantity, unitCost: unit_cost, active: false });
      return "Норма отключена; история сохранена";
    },
  });
}

export const materialsPanel: CrmPart = {
  draw(view) {
    if (!isRecord(view.materials)) return html``;
    // Parsed once for the four cards, so that they all show the same state of the stock.
    const materials = readMaterials(view.materials);
    return html`${balances(materials)}${branchStockPanel(view, materials)}${technicalCards(view, materials)}${completions(materials)}`;
  },
  bind,
};
