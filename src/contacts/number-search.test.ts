/*
 * Checks which typed queries find which stored numbers, with both sides reduced to digits before
 * they are compared.
 */
import { expect, test } from "vitest";
import { numberDigits, numberSearch } from "./number-search";

test.each([
  ["8916", "+79161234567", true],
  ["8 (916) 123-45-67", "+79161234567", true],
  ["916 123", "+79161234567", true],
  ["+7 916", "8 (916) 123-45-67", true],
  ["8916", "8 (916) 123-45-67", true],
  ["７916", "+79161234567", true],
  ["8916", "+79031234567", false],
  ["+8916", "+79161234567", false],
  ["8 90", "+819012345678", false],
  ["+", "+79161234567", undefined],
  ["дом 8", "+79161234567", undefined],
])("a search for %j and the number %j", (query, phone, isFound) => {
  // When numberSearch returns null, the optional call gives undefined, which the last two rows
  // expect.
  expect(numberSearch(query)?.(numberDigits(phone))).toBe(isFound);
});
