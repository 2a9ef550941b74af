/*
 * Draws the price lists, the separate prices of a branch and the settings of the organisation.
 * Services and goods are records of one kind, told apart by payload.type, and catalog() draws
 * both: settings asks for "service", goodsPrices for "product". An empty place.branch stands for
 * all branches and hides what needs a single one, the room buttons and the separate prices.
 * settings.bind then serves the branch form and the room buttons that settings.draw has put on the
 * page.
 */
import { html, type Markup } from "../kit/html";
import { textOf } from "../kit/records";
import {
  about,
  actions,
  choice,
  deeds,
  fact,
  input,
  kopecks,
  moment,
  moreForms,
  noRecords,
  row,
  sum,
  table,
  what,
} from "./crm-parts";
import type { CrmRecord } from "./crm-records";
import type { CrmPart } from "./crm-sections";
import { type CrmView, priceOf, recordOptions } from "./crm-view";
import { openServiceRoom, roomRequest } from "./service-room-ui";

/** What the salon sells, and for how much in which branch. */

type CatalogType = "service" | "product";

/**
 * In a dataset this attribute reads as serviceRoom, the name of the handler in settings.bind, so
 * the two have to be renamed together.
 */
const roomButton = ({ id }: CrmRecord) =>
  html`<button class="text-button" type="button" data-icon="room" data-service-room="${id}" ${about(id)} title="Кабинет филиала">Кабинет филиала</button>`;

function catalogTable(view: CrmView, type: CatalogType): Markup {
  // A room belongs to one service in one branch, so goods get no button, nor do services while all
  // branches are shown.
  const hasRooms = type === "service" && view.place.branch !== "";
  const rows = view
    .ofKind("catalog")
    .filter(({ payload }) => payload.type === type)
    .map((item) => {
      // The price and its origin come from one priceOf call, so the sum and the label beside it
      // can't disagree.
      const price = priceOf(view, item);
      return row(view, item, [
        what(textOf(item.payload.title), item.id),
        fact(textOf(item.payload.category)),
        sum(kopecks(price.kopecks)),
        fact(price.isOwn ? "Цена объекта" : "Общий прайс"),
        deeds(html`${actions(item)}${hasRooms && roomButton(item)}`),
      ]);
    });
  return html`<section class="card"><h2>${type === "service" ? "Услуги и прайс" : "Цены товаров"}</h2>
    ${table(["Название", "Категория", ">Цена", "Источник", ""], rows)}</section>`;
}

/**
 * The hidden type is saved with the record and has to equal the form's variant, by which
 * recordForm later knows the record as its own.
 */
const catalogFields = (type: CatalogType): Markup => html`
  ${input("title", type === "service" ? "Название услуги" : "Название товара", "text", html`required maxlength="120"`)}
  <input name="type" type="hidden" value="${type}">
  ${input("price", "Общая цена, ₽", "number", html`required min="0" step="0.01"`, true)}
  ${input("duration", "Длительность, мин", "number", html`required min="5" max="480" value="30"`, true)}
  ${input("category", "Категория")}`;

/**
 * The variant is needed because both types share the kind "catalog": without it, a product being
 * edited would also open the form for services as its editor.
 */
const catalog = (view: CrmView, type: CatalogType): Markup => html`${catalogTable(view, type)}
  ${moreForms(view, { kind: "catalog", variant: type, adds: type === "service" ? "услугу" : "товар", fields: catalogFields(type) })}`;

export const goods: CrmPart = {
  draw: ({ place }) => html`<section class="card"><h2>Товары и расходные материалы</h2>
    <p>Приход и ручные корректировки через склад относятся к общему складу. Распределяйте материалы по объектам перемещениями ниже. Визит расходует запас своего объекта. В техкарте укажите расход материалов на одну процедуру: при выполнении визита они спишутся автоматически один раз.</p>
    <a class="text-button" href="/beauty-stock.html?business=${encodeURIComponent(place.business)}">Приход, корректировки и ручные движения →</a></section>`,
};

/**
 * Needs no bind for rooms, since catalogTable gives goods no room buttons.
 */
export const goodsPrices: CrmPart = { draw: (view) => catalog(view, "product") };

const branchPrices = (view: CrmView): Markup => {
  // settings calls this only with a branch chosen. With an empty one the filter would pick the
  // records that have no branch. The form below offers the whole catalog, services and goods
  // alike, and the hidden words in each row tell a separate price from the catalog row of the same
  // title.
  const own = view.ofKind("override").filter(({ branch }) => branch === view.place.branch);
  return html`${moreForms(view, {
    kind: "override",
    adds: "отдельную цену",
    fields: html`${choice("item", "Услуга / товар", recordOptions(view, "catalog"))}
      ${input("price", "Цена только в этом объекте, ₽", "number", html`required min="0" step="0.01"`)}`,
  })}
  <section class="card"><h2>Отдельная цена</h2>${table(
    ["Отдельная цена", ">Цена", ""],
    own.map((price) =>
      row(view, price, [
        what(html`${view.name(price.payload.item)}<span class="unseen"> · отдельная цена</span>`, price.id),
        sum(kopecks(Number(price.payload.price))),
        deeds(actions(price)),
      ]),
    ),
  )}</section>`;
};

export const settings: CrmPart = {
  draw(view) {
    const { details, state, place } = view;
    // The owner alone gets the form for a new branch and the history. The hint of an empty table
    // follows from that: undefined brings in the default of table, which points to the form, while
    // the other roles get noRecords, as they have no form here.
    const isOwner = state.role === "owner";
    return html`
      <section class="card"><h2>Салоны и клиники</h2>
        <p>Переключатель слева меняет текущий объект. «Все объекты» показывает общие данные. Общий прайс действует во всех объектах, отдельная цена заменяет его только в выбранном филиале.</p>
        ${table(
          ["Название", "Адрес"],
          details.branches.map(({ title, address }) => html`<tr>${what(title)}${fact(address)}</tr>`),
          isOwner ? undefined : noRecords,
        )}
        ${
          isOwner &&
          html`<form id="create-branch" data-business="${place.business}" data-once>${input("title", "Название объекта", "text", html`required maxlength="120"`)}
            ${input("address", "Адрес", "text", html`required maxlength="500"`)}<button class="secondary">Добавить объект</button></form>`
        }</section>
      ${catalog(view, "service")}
      ${place.branch && branchPrices(view)}
      <section class="card"><a class="text-button" href="/beauty-business.html">Сотрудники, приглашения и роли →</a></section>
      ${
        isOwner &&
        html`<details class="card"><summary>История изменений</summary>${table(
          ["Дата", "Действие", "Пользователь"],
          state.audit.map(
            ({ created, action, actor }) =>
              html`<tr>${fact(moment(created))}${what(action)}${fact(view.name(actor))}</tr>`,
          ),
          noRecords,
        )}</details>`
      }`;
  },

  bind(page) {
    page.forms({
      // The key is the id of the form drawn above. The business comes from the form's own data,
      // written when it was drawn.
      async "create-branch"({ form, fields, requestId }) {
        // the chooser may have gone on to another organisation
        const { business } = form.dataset;
        // business and requestId stand after the spread, so a field of the same name can't replace
        // them.
        await page.api("beauty-business/branch", { ...fields, business, requestId });
        return "Объект добавлен";
      },
    });
    page.buttons({
      async serviceRoom(service) {
        // The view is read at the click, not when the handlers are bound, so the room opens for
        // the branch chosen at that moment.
        const { place, find } = page.getView();
        const { business, branch } = place;
        const item = find(service);
        // Without the service or a branch there is no room to open, and the click does nothing.
        if (!item || !branch) return;
        await openServiceRoom({
          request: roomRequest(page, "beauty-crm"),
          business,
          branch,
          service,
          title: textOf(item.payload.title),
          // Compares the place of the click with the place at the time of asking: after a switch
          // to another branch or organisation it gives false, while a change of month alone leaves
          // it true.
          isCurrent() {
            const now = page.getView().place;
            return now.business === business && now.branch === branch;
          },
          onSaved: () => page.guarded(async () => "Кабинет филиала сохранён"),
          onFailed: (text) => page.status(text, true),
        });
      },
    });
  },
};
