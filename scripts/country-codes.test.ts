/*
 * Compares the login page's table with the contact form's options, sorted by region and without
 * the first character of each form value.
 */
import { expect, test } from "vitest";
import { contactCountryOptions } from "../src/contacts/contact-countries";
import { countryCodes } from "./country-codes.mjs";

test("the login page and the contact form offer the same calling codes", () => {
  const ofForm = contactCountryOptions()
    .map(({ region, value }) => ({ region, code: value.slice(1) }))
    .sort((a, b) => (a.region < b.region ? -1 : 1));
  expect(countryCodes()).toEqual(ofForm);
});
