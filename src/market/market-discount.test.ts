/*
 * Runs the discount dialog against a fake `api` that answers through the real
 * `discountCampaignQuote`, so the wording, the sums and the error for a bad value are checked
 * together. The fake waits for `held` and then reads `recipients` at each call, which lets the
 * test hold an answer back and change the number of people.
 */
import { afterEach, expect, test, vi } from "vitest";
import { discountCampaignQuote } from "./discount-quote";
import { audienceLabel, openDiscountCampaign } from "./market-discount";

// the page of the tests has no files of the site
vi.mock("../kit/load-style", () => ({ loadStyle: async () => undefined }));

afterEach(() => document.querySelector("dialog")?.close());

// 11 and 112 end in 1 and 2 but take the form of the teens, while 21 and 122 follow their last
// digit.
test("people are counted in Russian", () => {
  expect([1, 2, 5, 11, 21, 112, 122].map(audienceLabel)).toEqual([
    "1 получатель",
    "2 получателя",
    "5 получателей",
    "11 получателей",
    "21 получатель",
    "112 получателей",
    "122 получателя",
  ]);
});

test("the price of telling everybody belongs to the numbers in the form", async () => {
  let recipients = 3;
  let release = () => {};
  let held = Promise.resolve();
  const api = vi.fn(async (_path: string, body?: unknown) => {
    await held;
    return discountCampaignQuote({ priceKopeks: 100_050, recipients, ...(body as { mode: string; value: number }) });
  });
  await openDiscountCampaign(
    { api, notice: vi.fn() },
    { owner: "anna", listing: { id: "chair", title: "<b>Кресло</b>" } },
  );
  const find = (selector: string) => document.querySelector(`dialog ${selector}`) as HTMLInputElement;
  // Formatted amounts may hold non-breaking spaces; evening them out lets the expectations use
  // plain ones.
  const output = () => find("output").textContent?.replace(/\s+/g, " ") ?? "";
  const type = (value: string) => {
    find('[name="value"]').value = value;
    find('[name="value"]').dispatchEvent(new Event("input", { bubbles: true }));
  };
  const submit = () => find('[type="submit"]').click();

  type("10");
  submit();
  await vi.waitFor(() => expect(output()).toContain("3 получателя × 50 ₽ = 150 ₽"));
  // 10% of 100 050 kopecks is 10 005, which leaves 90 045.
  expect(output()).toContain("скидку на «<b>Кресло</b>»: было 1 000,5 ₽, стало 900,45 ₽. Экономия 100,05 ₽.");
  expect(api).toHaveBeenLastCalledWith("listings/discount-quote", { id: "chair", mode: "percent", value: 10 }, "anna");

  // The request for 10% hangs on this promise while 20 is typed; its late answer must not fill the
  // cleared output.
  held = new Promise((resolve) => {
    release = resolve;
  });
  submit();
  type("20");
  expect(output()).toBe("");
  release();
  await vi.waitFor(() => expect(find('[type="submit"]').disabled).toBe(false));
  expect(output()).toBe("");

  recipients = 0;
  submit();
  await vi.waitFor(() => expect(output()).toContain("Пока нет доступных получателей. Платить не за кого."));
  type("100.01");
  submit();
  await vi.waitFor(() => expect(find(".form-error").textContent).toBe("Скидка должна быть от 0,01 до 100%"));
});
