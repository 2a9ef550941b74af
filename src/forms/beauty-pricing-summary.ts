/*
 * Builds the price block as markup: a table with a row per plan and a column per term, the
 * features each plan adds, and the terms of the notification channels. Figures come from the
 * tariff data and its quote function, so a changed rate reaches the table without edits here. The
 * introductory sentences are fixed text and have to be kept in step by hand.
 */
import { html, type Markup } from "../kit/html";
import { kopecks } from "../kit/money";
import {
  type BillingPeriod,
  billingPeriods,
  discounted,
  type NotificationChannel,
  notificationChannels,
  planUpgradeSummary,
  quoteSubscription,
  type TariffPlan,
  tariffPlans,
} from "./beauty-tariffs";

/** The prices of the CRM for salons in one block, for every screen that shows prices. */

function priceCell({ id, rates }: TariffPlan, months: BillingPeriod): Markup {
  // Asked before quoting, because quoteSubscription throws for a null rate and one such cell would
  // take the whole block down. A rate of 0 passes and is shown as a price.
  if (rates[months] === null) return html`<td>Не предусмотрен</td>`;
  const { totalKopecks, monthlyKopecks } = quoteSubscription(id, months);
  return html`<td>${kopecks(totalKopecks)}<br><small>${kopecks(monthlyKopecks)} / мес.</small></td>`;
}

function channelTerms({ id, unit, benchmark }: NotificationChannel): string {
  // Push has a benchmark of 0, so the general wording below would give it a zero monthly price.
  if (id === "push") return "бесплатно во всех тарифах; автонапоминания CRM ещё подключаются";
  // For SMS 1190 becomes 1011 kopecks, shown as "от 10,11 ₽ / сообщение".
  const price = `${id === "sms" ? "от " : ""}${kopecks(discounted(benchmark))}`;
  return `${price} / ${unit === "message" ? "сообщение" : "месяц"} — подключение пока недоступно`;
}

export const beautyPricingSummary = (): Markup => html`<section aria-label="Тарифы Lumessa">
  <h2>Lumessa — CRM для салонов и клиник</h2>
  <p>Планируемый прайс. Подписки и дополнительные каналы пока не продаются. Базовый — бесплатно, до 3 сотрудников.</p>
  <p>При оплате сразу за выбранный срок:</p>
  <div class="table" tabindex="0" role="group" aria-label="Цены по срокам"><table>
    <thead><tr><th scope="col">Тариф</th>${billingPeriods.map((months) => html`<th scope="col">${months} мес.</th>`)}</tr></thead>
    <tbody>${tariffPlans.map((plan) => html`<tr><th scope="row">${plan.title}</th>${billingPeriods.map((months) => priceCell(plan, months))}</tr>`)}</tbody></table></div>
  <p class="hint">В ячейке указана полная стоимость за выбранный срок и её эквивалент за месяц. Платные тарифы: лимиты сотрудников и подключение ещё уточняются.</p>
  ${planUpgradeSummary()}
  <details><summary>Дополнительные каналы уведомлений</summary>
    <ul>${notificationChannels.map((one) => html`<li>${one.title}: ${channelTerms(one)}</li>`)}</ul></details>
  <p><a class="text-button" href="/beauty-crm.html#tariffs">Состав тарифов и калькулятор Lumessa →</a></p></section>`;
