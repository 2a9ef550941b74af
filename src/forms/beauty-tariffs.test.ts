/*
 * Pins the tariff sums, the refusals and the rendered price block to literal values. The expected
 * numbers are written out instead of being computed from the rates, so a changed rate, rounding or
 * discount fails here and has to be confirmed by hand. The last test goes through the real markup,
 * and so covers the quotes, the money format and the feature lists together.
 */
import { expect, test } from "vitest";
import { elementOf } from "../kit/html";
import { beautyPricingSummary } from "./beauty-pricing-summary";
import { addedPlanFeatures, discounted, quoteSubscription } from "./beauty-tariffs";

test("a network that pays by the month gets a discount of its own", () => {
  // Plan, months, employees, branches. The first two rows lie on either side of the network
  // threshold: three branches get the discount, two don't.
  const quotes: [string, number, number, number][] = [
    ["lite", 1, 1, 3],
    ["lite", 1, 1, 2],
    ["pro", 3, 1, 5],
    ["base", 1, 1, 10],
    ["lite", 12, 500, 1],
  ];
  const prices = quotes.map((terms) => {
    const quote = quoteSubscription(...terms);
    return [quote.beforeNetworkDiscountKopecks, quote.networkDiscountPercent, quote.totalKopecks, quote.monthlyKopecks];
  });
  // LITE for a month: 95 000 less 15 % is 80 750, and 10 % off that leaves 72 675.
  expect(prices).toEqual([
    [80_750, 10, 72_675, 72_675],
    [80_750, 0, 80_750, 80_750],
    [339_150, 0, 339_150, 113_050],
    [0, 0, 0, 0],
    [739_500, 0, 739_500, 61_625],
  ]);
  // 1190 × 0.85 is 1011.5, so this holds the rounding down.
  expect(discounted(1190)).toBe(1011);
});

test("what has no price says why", () => {
  // The first two rows differ only in the zero branches, which shows that branches are checked
  // before the plan.
  const refused = [
    [["none", 12, 1, 0], "Проверьте количество подразделений"],
    [["none", 12], "Проверьте тариф, срок и количество сотрудников"],
    [["lite", "12"], "Проверьте тариф, срок и количество сотрудников"],
    [["lite", 12, 1.5], "Проверьте тариф, срок и количество сотрудников"],
    [["base", 12, 4], "Базовый тариф рассчитан на трёх сотрудников"],
    [["vip", 1], "Месячный VIP ещё не оценён: "],
  ] as const;
  // The cast lets the string "12" past the compiler. toThrow looks for a part of the message, so
  // the start of the VIP reason is enough.
  for (const [terms, reason] of refused)
    expect(() => quoteSubscription(...(terms as unknown as Parameters<typeof quoteSubscription>))).toThrow(reason);
  expect(() => addedPlanFeatures("none")).toThrow("Тариф недоступен");
});

test("the table has each plan for each term, to the kopeck", () => {
  const summary = elementOf(beautyPricingSummary());
  const texts = (selector: string) =>
    [...summary.querySelectorAll(selector)].map(({ textContent }) => textContent?.replaceAll("\u00A0", " "));
  const cells = texts("td");
  // Four plans by five terms; plan names are th and don't count.
  expect(cells).toHaveLength(20);
  expect(cells.slice(0, 7)).toEqual([
    ...Array(5).fill("0,00 ₽0,00 ₽ / мес."),
    "807,50 ₽807,50 ₽ / мес.",
    "2 244,00 ₽748,00 ₽ / мес.",
  ]);
  expect(cells.slice(15)).toEqual([
    "Не предусмотрен",
    "7 395,00 ₽2 465,00 ₽ / мес.",
    "14 178,00 ₽2 363,00 ₽ / мес.",
    "27 030,00 ₽2 252,50 ₽ / мес.",
    "51 000,00 ₽2 125,00 ₽ / мес.",
  ]);
  expect(texts("h3")).toEqual([
    "Базовый — основа",
    "LITE — всё из Базовый плюс",
    "PRO — всё из LITE плюс",
    "VIP — всё из PRO плюс",
  ]);
  // Only the added features are listed under each plan, not the full sets.
  expect([...summary.querySelectorAll("h3 + ul")].map(({ children }) => children.length)).toEqual([9, 7, 5, 4]);
  expect(texts("details li")).toEqual(
    expect.arrayContaining([
      "Уведомления внутри Квилба: бесплатно во всех тарифах; автонапоминания CRM ещё подключаются",
      "Telegram: 1 096,50 ₽ / месяц — подключение пока недоступно",
      "SMS: от 10,11 ₽ / сообщение — подключение пока недоступно",
    ]),
  );
});
