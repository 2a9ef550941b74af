/*
 * Shows the price list of the marketplace in a dialog. The texts are put together once, when the
 * module loads, with sums taken from the pricing policy, and showMarketPricing turns them into
 * sections when it is called. It reads and explains prices; no payment starts from here.
 */
import { beautyPricingSummary } from "../forms/beauty-pricing-summary";
import { openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import { loadStyle } from "../kit/load-style";
import { priceOf } from "../kit/money";
import { onDemand } from "../kit/on-demand";
import { recipientKopeks } from "../model/listing";
import { marketPricingPolicy as policy } from "./market-price-policy";

/** «Тарифы QUILBA»: what a placement will cost once payments are there. */

/** A sum that doesn't break over two lines. */
const sum = (kopeks: number): string => priceOf(kopeks).replace(" ", "\u00A0");
/**
 * Short names for the three tables that are keyed by days: own[15] is 16 000 kopecks, which is 160
 * roubles.
 */
const { privatePlacementKopeks: own, propertyPlacementKopeks: property, beautyFeaturedKopeks: featured } = policy;

/**
 * Each entry is a title followed by any number of paragraphs. Sums come from the policy, but many
 * other figures are typed into the sentences: the free listings per month, the 30 days and 30
 * listings of a subscription, the 10 seconds and 50 places of the ticker, the 3% of the wallet.
 * Whoever changes those in the policy must change the words here too.
 */
const priceList: readonly [title: string, ...terms: string[]][] = [
  [
    "Rozo-vozide: частные объявления",
    "3 объявления о продаже своих вещей бесплатно за календарный месяц. Продажа автомобиля — 1 объявление бесплатно в месяц.",
    `Далее: 15 дней — ${sum(own[15])}, 30 дней — ${sum(own[30])}. Дополнительные объявления о продаже авто: отдельный тариф ещё не задан.`,
  ],
  ["Бизнес и поставщики", `От ${sum(policy.businessFromKopeks)}. Точный срок и ставки по категориям ещё уточняются.`],
  [
    "Недвижимость",
    `Собственник, риелтор, представитель: 15 дней — ${sum(property[15])}; 30 дней — ${sum(property[30])}.`,
  ],
  [
    "Абонемент на размещение",
    `${sum(policy.standardSubscriptionKopeks)} на 30 дней — до 30 объявлений. Не включает продажу недвижимости, бизнеса и автомобилей.`,
    `${sum(policy.premiumSubscriptionKopeks)} на 30 дней — до 30 объявлений о продаже автомобилей и недвижимости. Продажа бизнеса: тариф уточняется.`,
  ],
  [
    "Реклама",
    `Бегущая рекламная лента: ${sum(policy.tickerDailyKopeks)} за сутки за одно размещение; фото или видео показывается 10 секунд, затем очередь повторяется. До 50 рекламных размещений на сутки в одной ленте.`,
    `Верхняя лента Beauty: ${sum(featured[1])} за сутки или ${sum(featured[3])} за 3 суток.`,
    `Предложение скидки избранным — ${priceOf(recipientKopeks)} за получателя.`,
  ],
  [
    "Кошелёк",
    "При оплате услуг с кошелька — скидка 3%. Пополнение само по себе скидки не даёт.",
    "Для платных размещений публикация — только после подтверждения оплаты. Планируются СБП по QR-коду и оплата картой; привязка карты — через платёжного провайдера.",
  ],
];

export async function showMarketPricing(): Promise<void> {
  // Awaited before the dialog opens, so it doesn't appear without its style. If loading fails, the
  // error goes to the caller and no dialog opens; the market page shows it as a notice.
  await onDemand(loadStyle("market-prices"));
  const dialog = openDialog(html`<dialog class="price-list" aria-label="Тарифы QUILBA"><form>
    <div class="modal-head"><button type="button" data-close aria-label="Закрыть тарифы">×</button><h2>Тарифы QUILBA</h2></div>
    <p>Утверждённый прайс. Приём платежей ещё не подключён; этот экран не оформляет платное размещение.</p>
    ${beautyPricingSummary()}
    ${priceList.map(([title, ...terms]) => html`<section><h3>${title}</h3>${terms.map((term) => html`<p>${term}</p>`)}</section>`)}
    <button class="primary" type="button" data-close>Понятно</button></form></dialog>`);
  // The form has nothing to send, and an unhandled submit would make the browser load the page
  // anew. The cast holds because the markup above contains the form.
  (dialog.querySelector("form") as HTMLFormElement).onsubmit = (event) => event.preventDefault();
}
