/*
 * Checks the sums that the sales, finance and salary sections show for December 2026. One raw
 * reply goes through readState and createView, a section draws it, and its text is compared with
 * the expected figures. The reply mixes records that belong in the sums with ones that must stay
 * out, so a lost filter changes a number.
 */
import { expect, test } from "vitest";
import { elementsOf } from "../kit/html";
import { finance, salary, sales } from "./crm-money";
import { readDetails, readState } from "./crm-records";
import type { CrmPart } from "./crm-sections";
import { createView, emptyReplies } from "./crm-view";

const visit = (id: string, price: number, start: number, status = "done") => ({
  id,
  kind: "appointment",
  branch: "b",
  version: 1,
  payload: { client: "c", service: "cut", staff: "guzel", start, end: start + 1, price, status },
});
/**
 * Own prices are in kopecks, the online one is in rubles: readVisit turns 1500 into 150 000. The
 * expected sums leave out visits 2 and 3.
 */
const salonState = readState({
  org: { role: "owner" },
  records: [
    { id: "cut", kind: "catalog", version: 1, payload: { title: "Стрижка", type: "service", price: 100 } },
    visit("1", 1_234_505, Date.UTC(2026, 11, 1)),
    visit("2", 900_000, Date.UTC(2026, 11, 2), "no_show"),
    // in Moscow December has begun
    visit("3", 900_000, Date.UTC(2026, 10, 30, 23)),
    { id: "rule", kind: "salary", version: 1, payload: { staff: "guzel", fixed: 3_000_000, percent: 10 } },
    { id: "in", kind: "income", version: 1, payload: { title: "Касса", amount: 10_050, date: "2026-12-01" } },
    { id: "out", kind: "expense", version: 1, payload: { title: "Аренда", amount: 20_000, date: "2026-12-31" } },
    { id: "old", kind: "income", version: 1, payload: { title: "Касса", amount: 1, date: "2026-11-30" } },
  ],
  staff: [{ peer: "guzel", name: "Гузель" }],
  onlineVisits: [
    { id: "o", start: Date.UTC(2026, 11, 5), status: "completed", price: 1500, title: "Стрижка", staff: "other" },
  ],
});

/**
 * Cells join without a space, so a count of 2 and a sum of 13 845,05 ₽ read as "213 845,05 ₽".
 * Non-breaking spaces become plain ones.
 */
function words({ draw }: CrmPart, state = salonState): string {
  const place = { business: "salon", branch: "b", month: "2026-12" };
  const details = readDetails({ org: { owner: "anna" }, branches: [] });
  const parts = elementsOf(draw(createView({ ...emptyReplies(place), details, state }, null)));
  return parts.map(({ textContent }) => textContent.replace(/\s+/g, " ")).join(" ");
}

// 10% of 1 234 505 kopecks is 123 450.5, which must become 123 451 on top of the fixed 3 000 000.
test("half a kopeck of the pay goes up, and only own visits of the month count", () => {
  expect(words(salary)).toContain("Гузель30 000,00 ₽10%31 234,51 ₽");
  expect(words(salary, { ...salonState, role: "manager" })).toBe("Расчёт зарплаты доступен владельцу.");
});

test("online visits are sold like all others", () => {
  expect(words(sales)).toContain("Стрижка213 845,05 ₽");
});

test("money counts in the month of its date", () => {
  expect(words(finance)).toContain("100,50 ₽Поступления200,00 ₽Расходы-99,50 ₽Денежный результат");
  expect(words(finance)).toContain("Аренда−200,00 ₽");
});
