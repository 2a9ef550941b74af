/*
 * Holds `money` to the platform's Russian format, down to 0.1 + 0.2, shown as 0,3.
 */
import { expect, test } from "vitest";
import { money } from "./money";

test("sums read as the platform writes them", () => {
  for (const sum of [0, 5, 999, 1000, 5999.97, 18_500, 1_234_567.5, 999_999_999_999.99, 0.1 + 0.2])
    expect(money(sum)).toBe(`${sum.toLocaleString("ru-RU")} ₽`);
});
