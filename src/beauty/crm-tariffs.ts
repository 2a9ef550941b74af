/*
 * Draws one card per tariff plan for the chosen term, and below them a table with the planned
 * prices of notification channels. The first drawing uses a fixed term; afterwards a change of the
 * term select redraws the cards alone, so the select and the table stay as they are. The plans,
 * terms and rates are imported, and neither step reads the CRM view.
 */
import {
  type BillingPeriod,
  billingPeriods,
  discounted,
  notificationChannels,
  quoteSubscription,
  type TariffPlan,
  tariffPlans,
} from "../forms/beauty-tariffs";
import { fill, html, type Markup } from "../kit/html";
import { kopecks, state, sum, table, what } from "./crm-parts";
import type { CrmPart } from "./crm-sections";

/** What the CRM is going to cost for each term. People without an organisation see it, too. */

const periodNames: Record<BillingPeriod, string> = {
  1: "1 месяц",
  3: "3 месяца",
  6: "6 месяцев",
  12: "1 год",
  24: "2 года",
};
/**
 * Both the preselected option and the first cards come from this value, so they agree. It has to
 * be one of `billingPeriods`, or no option would be marked as selected.
 */
const firstPeriod = 12;

function planPrice({ id, rates }: TariffPlan, months: BillingPeriod): Markup {
  // A plan may lack a rate for a term. This is settled before the quote, which is asked for only
  // when there is a rate.
  if (rates[months] === null) return html`<p>Этот срок пока не оценён.</p>`;
  const { totalKopecks, monthlyKopecks } = quoteSubscription(id, months);
  return html`<b>${kopecks(totalKopecks)}</b><p>За весь срок · ${kopecks(monthlyKopecks)} / мес</p>`;
}

const planCards = (months: BillingPeriod): Markup =>
  html`${tariffPlans.map(
    (plan) => html`<section class="card"><h2 id="plan-${plan.id}">${plan.title}</h2>${planPrice(plan, months)}
    <p>${plan.maxEmployees === null ? "Без лимита сотрудников в проекте тарифа" : `До ${plan.maxEmployees} сотрудников`}</p>
    <details><summary aria-describedby="plan-${plan.id}">Состав тарифа</summary><ul>${plan.features.map((feature) => html`<li>${feature}</li>`)}</ul>
      <p class="hint">Это комплектация тарифа; готовность каждого модуля проверяется отдельно. Интеграции не активируются подпиской.</p></details></section>`,
  )}`;

export const tariffs: CrmPart = {
  draw: () => html`
    <p class="banner">Планируемые тарифы. Пока действует бесплатный тестовый доступ; покупка подписки и автосписания недоступны. Перед запуском оплаты будет показан точный состав доступных функций.</p>
    <label>Срок оплаты<select id="period" autocomplete="off">${billingPeriods.map((months) => html`<option value="${months}"${months === firstPeriod && html` selected`}>${periodNames[months]}</option>`)}</select></label>
    <div id="plan-cards" class="joined">${planCards(firstPeriod)}</div>
    <section class="card"><h2>Уведомления — плановые дополнения</h2>
      <p>Внешние каналы пока недоступны для отправки. Стоимость годового подключения будет указана при запуске.</p>
      ${table(
        ["Канал", ">Плановая цена", "Доступность"],
        notificationChannels.map(({ title, unit, benchmark }) => {
          const price = `${kopecks(discounted(benchmark))}${unit === "message" ? " за SMS" : " / мес"}`;
          return html`<tr>${what(title)}${sum(price)}<td>${state("off", "Не подключён")}</td></tr>`;
        }),
      )}</section>`,

  // Listens on `content`, because the select doesn't exist yet when this is bound; its change
  // event bubbles up.
  bind({ life, content }) {
    life.listen(content, "change", ({ target }) => {
      const cards = content.querySelector("#plan-cards");
      if (!cards || !(target instanceof HTMLSelectElement) || target.id !== "period") return;
      // New cards come with closed folds, so the open ones are remembered by position: [false,
      // true] opens the second again. This works because each card has one fold and the plans keep
      // their order for every term.
      const opened = [...cards.querySelectorAll("details")].map(({ open }) => open);
      fill(cards, planCards(Number(target.value) as BillingPeriod));
      for (const [place, fold] of cards.querySelectorAll("details").entries()) fold.open = opened[place] ?? false;
    });
  },
};
