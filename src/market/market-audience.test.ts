/*
 * Checks the audience boxes of an offer form in a DOM, and the validation of audience lists that
 * come from outside. The first test draws the fields, binds the counter, then ticks by click and
 * unticks by script; the second needs no form.
 */
import { expect, test } from "vitest";
import { elementOf, html } from "../kit/html";
import { audienceFields, bindAudienceFields, checkedAudiences, validatedAudiences } from "./market-audience";

test("the summary counts the ticked boxes, whoever ticks them", () => {
  // The quote and the tags would end the `value` attribute if they went in unescaped; the form
  // must give the text back whole.
  const promotion = `"><b>${"скидка"}</b>`;
  const form = elementOf(
    html`<form>${audienceFields(["salons", "it", "vets"], "training", promotion)}</form>`,
  ) as HTMLFormElement;
  document.body.append(form);
  const summary = () => form.querySelector("summary")?.textContent;
  expect(summary()).toBe("Выбрать аудиторию · 3");
  const update = bindAudienceFields(form);
  const box = (id: string) => form.querySelector(`[value="${id}"]`) as HTMLInputElement;

  box("hair").click();
  expect(summary()).toBe("Выбрать аудиторию · 4");
  // Setting `checked` from script fires no change event, so the count stays at 4 until `update`
  // runs.
  box("it").checked = false;
  update();
  expect(summary()).toBe("Выбрать аудиторию · 3");
  expect(checkedAudiences(form)).toEqual(["salons", "hair", "vets"]);
  expect(Object.fromEntries(new FormData(form))).toMatchObject({
    product_group: "training",
    promotion_text: promotion,
  });
});

test("audiences from outside are known ones, each once", () => {
  expect(validatedAudiences(["salons", "salons", "it"])).toEqual(["salons", "it"]);
  expect(validatedAudiences([])).toEqual([]);
  for (const wrong of ["salons", ["salons", "everybody"], [1], Array(31).fill("it"), null])
    expect(() => validatedAudiences(wrong)).toThrow("Выберите аудиторию из списка");
});
