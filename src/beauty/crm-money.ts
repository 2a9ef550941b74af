/*
 * Draws the sales, cash and pay sections of one month; each draw turns the view into markup and
 * changes nothing in it. Sales and salary start from doneVisits, finance from the income and
 * expense records, so the price of a visit never enters the cash result. Amounts are added up in
 * kopecks and become text only when a cell or figure is made.
 */
import { html, type Markup } from "../kit/html";
import { textOf } from "../kit/records";
import {
  actions,
  choice,
  deeds,
  fact,
  figures,
  input,
  kopecks,
  longTable,
  mainForms,
  noRecords,
  row,
  sum,
  table,
  what,
} from "./crm-parts";
import type { CrmRecord } from "./crm-records";
import type { CrmPart } from "./crm-sections";
import { doneVisits, staffOptions, sumOf } from "./crm-view";

/** What the salon has sold, taken and spent in a month, and what its people have earned. */

export const sales: CrmPart = {
  draw(view) {
    // Keyed by title, because an online visit has no catalog record to name: it joins the salon's
    // own visits when the titles are equal. A Map keeps the order in which titles were first met.
    const groups = new Map<string, { count: number; kopecks: number }>();
    for (const { payload, record } of doneVisits(view)) {
      const title = record ? view.name(payload.service) : textOf(payload.title);
      const group = groups.get(title) ?? { count: 0, kopecks: 0 };
      // A price that is missing or not a number adds 0, so one bad visit can't turn the whole sum
      // into NaN; the visit is still counted.
      groups.set(title, { count: group.count + 1, kopecks: group.kopecks + (Number(payload.price) || 0) });
    }
    const rows = [...groups].map(
      ([title, group]) =>
        html`<tr>${what(title)}${fact(String(group.count), "Выполненных визитов")}${sum(kopecks(group.kopecks))}</tr>`,
    );
    return html`
      <p class="hint">Стоимость выполненных визитов и фактически полученные деньги учитываются отдельно. Включены записи администратора и онлайн-записи организации.</p>
      ${table(["Услуга", "Выполненных визитов", ">Стоимость"], rows, noRecords)}`;
  },
};

/**
 * Amounts are typed in rubles, while the stored ones are read as kopecks. `placeholder` is a whole
 * attribute with its own leading space, as it follows maxlength directly.
 */
const cashFields = (placeholder: Markup | string = ""): Markup => html`
  ${input("title", "Описание", "text", html`required maxlength="120"${placeholder}`)}
  ${input("amount", "Сумма, ₽", "number", html`required min="0.01" step="0.01"`, true)}
  ${input("date", "Дата", "date", "required", true)}
  ${input("category", "Статья")}`;

export const finance: CrmPart = {
  draw(view) {
    // Dates are text such as "2026-12-31", so the prefix "2026-12" picks the month without any
    // time zone.
    const ofMonth = (kind: "income" | "expense") =>
      view.ofKind(kind).filter(({ payload }) => textOf(payload.date).startsWith(view.place.month));
    const [incomes, expenses] = [ofMonth("income"), ofMonth("expense")];
    const [taken, spent] = [sumOf(incomes, "amount"), sumOf(expenses, "amount")];
    // The sign comes from the kind of the record, not from its amount: an expense of 20 000 is
    // stored as a positive number.
    const moneyRow = (record: CrmRecord) =>
      row(view, record, [
        fact(textOf(record.payload.date)),
        what(textOf(record.payload.title), record.id),
        fact(textOf(record.payload.category)),
        sum(`${record.kind === "income" ? "+" : "−"}${kopecks(Number(record.payload.amount))}`),
        deeds(actions(record)),
      ]);
    return html`
      ${figures([
        [kopecks(taken), "Поступления"],
        [kopecks(spent), "Расходы"],
        [kopecks(taken - spent), "Денежный результат"],
      ])}
      ${longTable("money", ["Дата", "Операция", "Статья", ">Сумма", ""], [...incomes, ...expenses], moneyRow)}
      ${mainForms(
        view,
        { kind: "income", adds: "поступление", fields: cashFields() },
        { kind: "expense", adds: "расход", fields: cashFields(html` placeholder="Расход"`), icon: "minus" },
      )}`;
  },
};

export const salary: CrmPart = {
  draw(view) {
    if (view.state.role !== "owner") return html`<p class="banner">Расчёт зарплаты доступен владельцу.</p>`;
    const visits = doneVisits(view);
    // Each rule takes its percent of the full volume, so two rules for one person would both count
    // the same visits.
    const rows = view.ofKind("salary").map((rule) => {
      const { staff, fixed, percent } = rule.payload;
      const volume = sumOf(visits.filter(({ payload }) => payload.staff === staff));
      // rounds half a kopeck up
      const pay = Number(fixed) + Math.floor((volume * Number(percent) + 50) / 100);
      return row(view, rule, [
        what(view.name(staff), rule.id),
        fact(kopecks(Number(fixed)), "Ставка"),
        fact(`${Number(percent)}%`, "Процент от выполненных услуг"),
        sum(kopecks(pay)),
        deeds(actions(rule)),
      ]);
    });
    return html`
      ${table(["Сотрудник", "Ставка", "Процент от выполненных услуг", ">Расчёт за месяц", ""], rows)}
      ${mainForms(view, {
        kind: "salary",
        fields: html`${choice("staff", "Сотрудник", staffOptions(view))}
          ${input("fixed", "Ставка за месяц, ₽", "number", html`required min="0" step="0.01"`)}
          ${input("percent", "Процент от выполненных услуг", "number", html`required min="0" max="100" step="1"`)}`,
      })}
      <p class="hint">Управленческий расчёт: ставка плюс процент стоимости выполненных визитов. Налоги, удержания и выплата денег сюда не включены.</p>`;
  },
};
