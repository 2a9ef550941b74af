/*
 * Opens the filter dialog with a count that simply returns city and district, so the text of the
 * submit button reveals which filters would be searched.
 */
import { expect, test } from "vitest";
import { openMarketFilters } from "./market-filters";
import type { MarketFilters } from "./market-ui";

test("the count is that of what will be searched: another city without the old district, and with a new one", () => {
  const applied: MarketFilters[] = [];
  const dialog = openMarketFilters({
    filters: { city: "Казань", district: "Вахитовский" },
    count: ({ city, district }) => [city, district].join("/"),
    apply: (filters) => void applied.push(filters),
  });
  const field = (name: string) => dialog.querySelector(`[name=${name}]`) as HTMLInputElement;
  const submit = dialog.querySelector("[type=submit]") as HTMLButtonElement;
  // Setting a value from a script fires no event, so the input event is sent by hand. It bubbles
  // because the form listens, not the field.
  function type(name: string, text: string): void {
    field(name).focus();
    field(name).value = text;
    field(name).dispatchEvent(new Event("input", { bubbles: true }));
  }
  type("city", "Тверь");
  // The old district is left out of the count but still stands in its field, so returning to the
  // first city loses nothing.
  expect([submit.textContent, field("district").value]).toEqual(["Показать Тверь/", "Вахитовский"]);
  // back to the same city: nothing has happened
  type("city", "Казань");
  expect(submit.textContent).toBe("Показать Казань/Вахитовский");
  type("city", "Тверь");
  // A browser sends change once an edited field is left. From here on the city counts as chosen,
  // and a district typed next belongs to it.
  field("city").dispatchEvent(new Event("change", { bubbles: true }));
  type("district", "Заволжский");
  expect(submit.textContent).toBe("Показать Тверь/Заволжский");
  submit.click();
  // The form also hands over its other fields, so only these two are compared.
  expect(applied).toMatchObject([{ city: "Тверь", district: "Заволжский" }]);
});
