/** How much of an address book the service takes. */

/** The longest texts of an entry. */
export const mostCharacters = { name: 100, phone: 40, email: 254, comment: 500, info: 500 };

/** One request for the members among the phone's contacts: a row has the numbers of one contact, under a key. */
export const lookupLimits = { bytes: 120_000, rows: 500, phonesPerRow: 50, longestPhone: 100, longestKey: 80 };
