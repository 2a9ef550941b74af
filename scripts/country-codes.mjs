// Writes the country codes into a file of the site, so that the login page needs no library for phone numbers to
// list them. The contact form makes the same table in the page (src/contacts/contact-countries.ts).
import { getCountries, getCountryCallingCode } from "libphonenumber-js/min";

export const countryCodes = () =>
  getCountries()
    .filter((region) => region !== "UA")
    .sort()
    .map((region) => ({ region, code: getCountryCallingCode(region) }));
