/*
 * Shows the market's filters in a dialog and tells on its submit button how many listings they
 * would find. The form's fields hold the state: readFilters turns them into filters for both the
 * count and the final apply, so the number shown and the search that follows rest on the same
 * values. Input and the reset button lead to a recount, while submitting checks the price range,
 * closes the dialog and hands the filters to the caller.
 */
import { type Choice, choiceField } from "../forms/choice-field";
import { openDialog } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import {
  type itemConditions,
  listingCategories,
  listingKinds,
  mostListings,
  type rentalPeriods,
  type sellerTypes,
} from "../model/listing";
import { bindDistricts } from "../territory/districts";
import type { MarketFilters } from "./market-ui";

/**
 * For lists whose values are also their labels.
 */
const alike = (values: readonly string[]): Choice[] => values.map((value) => [value, value]);

/** One can't look for what nobody has specified. */
type Names<Values extends readonly string[]> = Record<Exclude<Values[number], "unspecified">, string>;

/**
 * The type demands a label for each value of the model but "unspecified", so a new seller type
 * without one fails to compile.
 */
const sellers: Names<typeof sellerTypes> = { personal: "Частный", business: "Компания" };
const conditions: Names<typeof itemConditions> = { new: "Новое", used: "Б/у" };
const periods: Names<typeof rentalPeriods> = { daily: "Посуточно", monthly: "На месяц и дольше" };
const orders: Choice[] = [
  ["relevant", "По соответствию"],
  ["newest", "Сначала новые"],
  ["cheap", "Сначала дешевле"],
  ["expensive", "Сначала дороже"],
];

function filterForm(filters: MarketFilters): Markup {
  // The empty value comes first and means no restriction; the reset button relies on it when it
  // sets a select to "".
  const choice = (label: string, name: keyof MarketFilters, values: Choice[]) =>
    choiceField(label, name, [["", "Все"], ...values], filters[name]);
  const place = (label: string, name: "city" | "district", placeholder: string) =>
    html`<label>${label}<input name="${name}" maxlength="100" autocomplete="off" placeholder="${placeholder}" value="${filters[name]}"></label>`;
  const price = (label: string, name: "min" | "max") =>
    html`<label>${label}<input name="${name}" type="number" min="0" step="any" inputmode="decimal" autocomplete="off" value="${filters[name]}"></label>`;
  // The submit button has no text here, as the first recount writes it. The reset button is of
  // type "button", or pressing it would submit the form.
  return html`<form role="search">
    <div class="modal-head"><button type="button" data-close aria-label="Закрыть фильтры">×</button><h2>Фильтры</h2><button class="text-button" type="button">Сбросить</button></div>
    <div class="halves">${choice("Категория", "category", alike(listingCategories))}${choice("Что ищем", "kind", alike(listingKinds))}</div>
    <fieldset><legend>Где искать</legend><div class="halves">${place("Город", "city", "Любой город")}${place("Район", "district", "Любой район")}</div></fieldset>
    <fieldset><legend>Цена, ₽</legend><div class="halves">${price("От", "min")}${price("До", "max")}</div></fieldset>
    <div class="halves">${choice("Продавец", "seller_type", Object.entries(sellers))}${choice("Состояние", "item_condition", Object.entries(conditions))}${choice("Аренда", "rental_period", Object.entries(periods))}${choice("Сортировка", "sort", orders)}</div>
    <p class="form-error error" role="alert"></p>
    <button type="submit"></button>
    <p class="hint">Поиск среди последних ${mostListings} доступных объявлений</p>
  </form>`;
}

export interface MarketFiltersOptions {
  filters: MarketFilters;
  /** "3 объявления": how many listings these filters would show. */
  count: (filters: MarketFilters) => string;
  /**
   * Called after the dialog has closed, with the complete set of filters and not just the changed
   * ones.
   */
  apply: (filters: MarketFilters) => void;
}

/** Opens the dialog with the filters. It counts the listings at each change; only its last button applies anything. */
export function openMarketFilters({ filters, count, apply }: MarketFiltersOptions): HTMLDialogElement {
  const dialog = openDialog(html`<dialog class="market-filters" aria-label="Фильтры">${filterForm(filters)}</dialog>`);
  const form = dialog.querySelector("form") as HTMLFormElement;
  const error = form.querySelector(".form-error") as HTMLElement;
  const submit = form.querySelector("[type=submit]") as HTMLButtonElement;
  const findLeaving = bindDistricts(form);
  // Later parts win: the filters from the opening, then the trimmed fields, then blanks for what
  // the city leaves behind. A filter without a field here thus survives, and an emptied field
  // overrides its old value with "".
  const readFilters = (): MarketFilters => ({
    ...filters,
    ...Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value).trim()])),
    // while another city is being written, its count is without the old district
    ...Object.fromEntries(findLeaving().map(({ name }) => [name, ""])),
  });

  // Also removes the price error, which may no longer hold after a change.
  function recount(): void {
    error.textContent = "";
    submit.textContent = `Показать ${count(readFilters())}`;
  }

  // Input events bubble, so one handler on the form covers its fields.
  form.oninput = recount;
  // Must follow bindDistricts, since reading the filters calls findLeaving.
  recount();
  (form.querySelector(".modal-head > .text-button") as HTMLButtonElement).onclick = () => {
    // form.elements also contains buttons and fieldsets, which the check skips. Setting values
    // from a script fires no input event, hence the recount by hand. The search itself stays as it
    // was until the form is submitted.
    for (const field of form.elements)
      if (field instanceof HTMLInputElement || field instanceof HTMLSelectElement) field.value = "";
    recount();
  };
  form.onsubmit = (event) => {
    event.preventDefault();
    const wanted = readFilters();
    // Compared as numbers, because as text "900" would be greater than "1000". With one bound
    // empty there is nothing to compare, and equal bounds pass.
    if (wanted.min && wanted.max && Number(wanted.min) > Number(wanted.max)) {
      error.textContent = "Цена «от» должна быть не больше цены «до»";
      return;
    }
    dialog.close();
    apply(wanted);
  };
  return dialog;
}
