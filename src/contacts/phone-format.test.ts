/*
 * Checks how typed numbers become international ones and how the select of countries keeps its
 * choice. The first test is a table of pure conversions; the last one carries a single select
 * through several steps, so their order matters.
 */
import { expect, test } from "vitest";
import { contactCountryOptions, mountContactCountries, restoreContactCountry } from "./contact-countries";
import { formatPhoneInput } from "./phone-format";

const noCountry = "Введите полный номер с кодом страны";
const badNumber = "Проверьте номер и выбранный код страны";

// The columns are the typed value, the chosen code and the result. A plus sign outweighs the code:
// "+1 234 567 8" stays +12345678 under 7. Without one, a leading trunk digit is dropped: "020 7946
// 0018" under +44 loses its 0. Eight digits after the plus pass, seven or sixteen don't.
test.each([
  ["8 (916) 123-45-67", undefined, "+79161234567"],
  ["8 (916) 123\u201145\u00a067", "+7", "+79161234567"],
  ["7 916 123.45.67", "7", "+79161234567"],
  ["9161234567", "+7", "+79161234567"],
  ["00 7 916 123 45 67", "44", "+79161234567"],
  ["+1 234 567 8", "7", "+12345678"],
  ["+380 44 123 45 67", undefined, "+380441234567"],
  ["020 7946 0018", "+44", "+442079460018"],
  ["8 029 123-45-67", "+375", "+375291234567"],
  // behind the "+7" of a field
  ["+7 8 916 123-45-67", "7", "+79161234567"],
  ["+77 916 123-45-67", undefined, "+79161234567"],
  ["+7+79161234567", undefined, "+79161234567"],
  ["+7 \u202a+7 916 123-45-67\u202c", undefined, "+79161234567"],
  ["+7 007 916 123-45-67", undefined, "+79161234567"],
  ["+7 +375 29 123-45-67", undefined, "+375291234567"],
  ["+7 00 44 20 7946 0018", undefined, "+442079460018"],
  ["+7 800 555-35-35", undefined, "+78005553535"],
  ["+7 701 123-45-67", undefined, "+77011234567"],
  ["+7", undefined, noCountry],
  ["+1234567", undefined, noCountry],
  ["+1234567890123456", "7", noCountry],
  ["+0 123 456 789", "7", noCountry],
  ["9161234567", "", noCountry],
  [undefined, undefined, noCountry],
  ["0012345678901234567", undefined, noCountry],
  ["9161234567", "0", "Выберите код страны"],
  ["9161234567", "1234", "Выберите код страны"],
  ["89161234567", "+44", badNumber],
  ["тел. 9161234567", "+7", badNumber],
  ["4155552671 ext 5", "1", badNumber],
  ["123", "7", badNumber],
] as const)("%s under %s is %s", (value, code, expected) => {
  // A result starting with a plus is a number; the others are the messages of expected errors.
  if (expected.startsWith("+")) expect(formatPhoneInput(value, code)).toBe(expected);
  else expect(() => formatPhoneInput(value, code)).toThrow(expected);
});

test("the calling codes are those of the world, without Ukraine", () => {
  const rows = contactCountryOptions();
  const withCode = (code: string) => rows.filter(({ value }) => value === code).length;
  // There is a row for each region, not for each code, so one code can occur often: 25 times for
  // +1.
  expect([rows.length, withCode("+1"), withCode("+7"), withCode("+380")]).toEqual([244, 25, 2, 0]);
  expect(rows).toContainEqual({ value: "+7", label: "Казахстан +7", region: "KZ" });
  expect(rows[0]?.label).toBe("Австралия +61");
});

test("a select keeps its choice, and a saved contact gets its own country back", () => {
  const select = document.createElement("select");
  // The value alone can't tell regions with a shared code apart, so the region is read from the
  // option's data.
  const region = () => select.selectedOptions[0]?.dataset.region;
  mountContactCountries(select);
  expect(region()).toBe("RU");
  restoreContactCountry(select, "+44", "JE");
  expect(region()).toBe("JE");
  // Mounting again must not reset the select to Russia.
  mountContactCountries(select);
  expect(select.value).toBe("+44");
  // An unknown region such as XX falls back to the main one of its code, and an empty code leaves
  // no region. Each case starts from the choice of the one before, so a choice that stuck would
  // show.
  for (const [code, saved, expected] of [
    ["+7", "KZ", "KZ"],
    ["+7", "XX", "RU"],
    ["+375", "", "BY"],
    ["", "", undefined],
  ] as const) {
    restoreContactCountry(select, code, saved);
    expect([select.value, region()]).toEqual([code, expected]);
  }
});
