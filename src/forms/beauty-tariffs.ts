/*
 * Holds the plans and notification channels as data and works out prices from them. A quote checks
 * its input, looks up the monthly rate for the term, takes 15 % off, multiplies by the months and
 * then applies the network discount. The order of the plan list matters: the comparison of plans
 * takes the entry before a plan as the one it builds on. Nothing here keeps state, and bad input
 * ends in an error whose message is the reason.
 */
import { html, type Markup } from "../kit/html";

/**
 * What the CRM for salons is going to cost: four plans, each with all of the one before it, and ways to notify clients.
 * Nothing of it is sold yet. All sums are whole kopecks.
 */

export const billingPeriods = [1, 3, 6, 12, 24] as const;
/**
 * Taken from the list above, so a term added there makes the compiler demand a rate for it in each
 * plan.
 */
export type BillingPeriod = (typeof billingPeriods)[number];

export interface TariffPlan {
  id: string;
  title: string;
  /** Null: no limit. */
  maxEmployees: number | null;
  /**
   * The full set, including what comes from the cheaper plans. addedPlanFeatures compares these by
   * their exact text, so a shared feature must be spelled the same in both plans.
   */
  features: readonly string[];
  /** The monthly price of competitors. Null: the plan isn't offered for that term. */
  rates: Readonly<Record<BillingPeriod, number | null>>;
}

export const baseFeatures: readonly string[] = [
  "Журнал записи",
  "Клиентская база и аналитика",
  "Графики сотрудников",
  "Кабинеты и оборудование",
  "Онлайн-запись",
  "История общения",
  "Предоплата",
  "Настройки доступа",
  "Уведомления внутри Квилба — бесплатно",
];

export const liteFeatures: readonly string[] = [
  "Продажи",
  "Зарплата",
  "Доходы и расходы",
  "Возвращаемость клиентов",
  "Ручные уведомления",
  "Свободные окна",
  "Календарь",
];

export const proFeatures: readonly string[] = [
  "Товары и расходники",
  "Бонусы",
  "Сертификаты",
  "Реферальная программа",
  "Абонементы",
];

const vipFeatures: readonly string[] = [
  "ИИ-помощник в текстовом чате: тексты для клиентов, акции, организация работы и объяснение отчётов; без фото и видео — планируется; 20 000 токенов в сутки на организацию, общие для сотрудников; учитываются запросы, ответы и передаваемая история; обновление в 00:00 по Москве, без автоматических доплат",
  "Персональное сопровождение — планируется",
  "VIP-оформление карточки в каталоге — планируется",
  "Расширенные лимиты — планируются",
];

export const tariffPlans: readonly TariffPlan[] = [
  {
    id: "base",
    title: "Базовый",
    maxEmployees: 3,
    features: baseFeatures,
    rates: { 1: 0, 3: 0, 6: 0, 12: 0, 24: 0 },
  },
  {
    id: "lite",
    title: "LITE",
    maxEmployees: null,
    features: [...baseFeatures, ...liteFeatures],
    rates: { 1: 95_000, 3: 88_000, 6: 84_500, 12: 72_500, 24: 59_000 },
  },
  {
    id: "pro",
    title: "PRO",
    maxEmployees: null,
    features: [...baseFeatures, ...liteFeatures, ...proFeatures],
    rates: { 1: 145_000, 3: 133_000, 6: 127_000, 12: 100_000, 24: 90_000 },
  },
  {
    id: "vip",
    title: "VIP",
    maxEmployees: null,
    features: [...baseFeatures, ...liteFeatures, ...proFeatures, ...vipFeatures],
    rates: { 1: null, 3: 290_000, 6: 278_000, 12: 265_000, 24: 250_000 },
  },
];

export interface NotificationChannel {
  id: string;
  title: string;
  /**
   * What one benchmark price pays for; it also picks the word after the price in the summary.
   */
  unit: "month" | "message";
  /** The price of competitors for one unit. */
  benchmark: number;
  available: boolean;
}

/**
 * The unit is a month unless given; SMS is the one channel below that is priced by the message.
 */
const channel = (id: string, title: string, benchmark: number, unit: NotificationChannel["unit"] = "month") => ({
  id,
  title,
  unit,
  benchmark,
  available: false,
});

export const notificationChannels: readonly NotificationChannel[] = [
  channel("push", "Уведомления внутри Квилба", 0),
  channel("telegram", "Telegram", 129_000),
  channel("max", "MAX", 129_000),
  channel("whatsapp", "WhatsApp", 129_000),
  channel("telegram-max", "Telegram + MAX", 199_000),
  channel("telegram-mailing", "Telegram + рассылки", 199_000),
  channel("max-mailing", "MAX + рассылки", 199_000),
  channel("yandex-go", "Яндекс GO", 90_000),
  channel("sms", "SMS", 1190, "message"),
];

/** How much the assistant of the VIP plan will answer. */
export const vipAiPolicy = Object.freeze({
  dailyTokens: 20_000,
  scope: "organization",
  timezone: "Europe/Moscow",
  resetHour: 0,
  // these three use up the daily tokens
  input: true,
  output: true,
  history: true,
  textOnly: true,
  automaticOverage: false,
  available: false,
});

/** Every price is 15 % below that of competitors. */
export const discounted = (kopecks: number): number => Math.floor((kopecks * 85) / 100);

export interface SubscriptionQuote {
  plan: string;
  months: number;
  employees: number;
  branches: number;
  networkDiscountPercent: number;
  beforeNetworkDiscountKopecks: number;
  /** The price of the whole term. */
  totalKopecks: number;
  /**
   * Comes out whole: the total is a whole monthly price times the months, and the network
   * discount, which could break that, applies only when months is 1.
   */
  monthlyKopecks: number;
  /**
   * The undiscounted rate times the months, for comparison with the total.
   */
  benchmarkTotalKopecks: number;
  /**
   * Covers the general discount only, not the one for networks. It is a literal 15 in the quote,
   * separate from the 85 in discounted, so the two have to change together.
   */
  discountPercent: number;
  chargeEnabled: false;
}

/**
 * Nothing is converted: 0, 1.5, NaN and the string "2" are all refused.
 */
const isCount = (value: number): boolean => Number.isSafeInteger(value) && value >= 1;
const isPeriod = (months: number): months is BillingPeriod => billingPeriods.some((period) => period === months);

/** Fails with the reason why there is no price. */
export function quoteSubscription(planId: string, months: number, employees = 1, branches = 1): SubscriptionQuote {
  // Comes first, so a wrong number of branches is reported even when the plan is unknown too.
  if (!isCount(branches)) throw new Error("Проверьте количество подразделений");
  const plan = tariffPlans.find(({ id }) => id === planId);
  // isPeriod also narrows months to BillingPeriod, which the lookup in rates below relies on. A
  // term between the listed ones, such as 2, is refused and not rounded to a neighbour.
  if (!plan || !isPeriod(months) || !isCount(employees))
    throw new Error("Проверьте тариф, срок и количество сотрудников");
  // Null means no limit and must be ruled out before comparing. The message names the base plan
  // and three employees in words, so it has to follow any change to the limits.
  if (plan.maxEmployees !== null && employees > plan.maxEmployees)
    throw new Error("Базовый тариф рассчитан на трёх сотрудников");
  // Compared with null and not tested for truth, because the base plan has a rate of 0 and must
  // get a quote of zero.
  const rate = plan.rates[months];
  if (rate === null)
    throw new Error("Месячный VIP ещё не оценён: внешние цены проверены только для сроков от трёх месяцев");
  // Rounded per month before multiplying, so each month costs the same whole sum. LITE for a year:
  // 72 500 becomes 61 625, times 12 is 739 500.
  const beforeNetworkDiscountKopecks = discounted(rate) * months;
  // the discount for networks: three or more salons that pay by the month
  const networkDiscountPercent = months === 1 && branches > 2 && plan.id !== "base" ? 10 : 0;
  // Without the network discount this multiplies and divides by 100 and leaves the sum as it was.
  // With it, 80 750 becomes 72 675.
  const totalKopecks = Math.floor((beforeNetworkDiscountKopecks * (100 - networkDiscountPercent)) / 100);
  return {
    plan: plan.id,
    months,
    employees,
    branches,
    networkDiscountPercent,
    beforeNetworkDiscountKopecks,
    totalKopecks,
    monthlyKopecks: totalKopecks / months,
    benchmarkTotalKopecks: rate * months,
    discountPercent: 15,
    chargeEnabled: false,
  };
}

/** The features that the plan has and the one before it hasn't. */
export function addedPlanFeatures(id: string): string[] {
  // An unknown id gives -1, which finds no plan and so ends in the error below.
  const place = tariffPlans.findIndex((plan) => plan.id === id);
  const plan = tariffPlans[place];
  if (!plan) throw new Error("Тариф недоступен");
  // The first plan has nothing before it, so all of its features count as added. For PRO the LITE
  // set is taken away and five remain.
  const previous = tariffPlans[place - 1]?.features ?? [];
  return plan.features.filter((feature) => !previous.includes(feature));
}

export function planUpgradeSummary(): Markup {
  // place is the index in tariffPlans: at 0 the title gets "основа", at 2 it reads "PRO — всё из
  // LITE плюс".
  const heading = ({ title }: TariffPlan, place: number) => {
    const previous = tariffPlans[place - 1];
    return previous ? `${title} — всё из ${previous.title} плюс` : `${title} — основа`;
  };
  return html`<section aria-label="Сравнение функций тарифов"><h2>Что добавляется при повышении тарифа</h2>
    <p>Каждый следующий тариф включает предыдущий. При оплате за 1 месяц для организации с 3 и более подразделениями — дополнительная скидка 10% на абонентскую плату. Внешние каналы и SMS в скидку не входят; для оплаты за несколько месяцев действуют цены выбранного срока. Уведомления внутри Квилба бесплатны во всех тарифах, включая Базовый. Автоматические напоминания CRM ещё подключаются; бесплатная цена не означает, что доставка уже работает.</p>
    ${tariffPlans.map(
      (plan, place) =>
        html`<h3>${heading(plan, place)}</h3><ul>${addedPlanFeatures(plan.id).map((feature) => html`<li>${feature}</li>`)}</ul>`,
    )}
    <p>Состав — проект комплектации. Предоплата и внешние интеграции не подключены; аналитика возвращаемости, ручные шаблоны уведомлений, свободные окна, синхронизация календарей, автоматические рефералы и VIP-возможности ещё требуют доработки. Доступные сейчас модули работают в бесплатном тестовом режиме. SMS на номер телефона и сторонние мессенджеры рассчитываются отдельно.</p></section>`;
}
