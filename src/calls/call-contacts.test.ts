/*
 * Checks how profiles, address book, matches and call history become one sorted list, how that
 * list is searched, and which numbers a phone can dial. The first fixture is shared by the order
 * test and the search test, so a new person in it changes both expectations.
 */
import { expect, test } from "vitest";
import { callContacts, filterCallContacts } from "./call-contacts";
import { simPhoneUri } from "./sim-phone";

/**
 * Some entries are there to be dropped: the user's own profile and match, a match whose book entry
 * "gone" doesn't exist, and a caller nobody knows.
 */
const found = callContacts({
  me: "me",
  people: [
    { id: "me", name: "Я", allow_calls: true },
    { id: "yana", name: "Яна", allow_calls: true },
    { id: "egor", name: "Егор", allow_calls: 0 },
    { id: "anna", name: "Анна", allow_calls: 1 },
    { id: "mother", name: "Мария Петровна", allow_calls: true },
  ],
  book: [
    { id: "1", name: "Мама", phone: "домой", phones: ["8 (912) 345-67-89", "8 (912) 345-67-89", "+7 900 111-22-33"] },
    { id: "2", name: "", phone: "" },
  ],
  matches: [
    { contact: "1", member: "mother", canCall: true },
    { contact: "2", member: "hidden", canCall: false },
    { contact: "gone", member: "anna", canCall: false },
    { contact: "1", member: "me", canCall: true },
  ],
  history: [{ peer: "yana" }, { peer: "yana" }, { peer: "stranger" }],
});

test("own contacts come first, then who is called most, then the alphabet", () => {
  // "Контакт" stands in for an empty name without a profile. Яна has two calls and so comes before
  // Анна, whose zero calls leave only the alphabet to decide.
  expect(found.map(({ name, contact, allow_calls }) => [name, contact, allow_calls])).toEqual([
    ["Контакт", true, false],
    ["Мама", true, true],
    ["Яна", false, true],
    ["Анна", false, true],
    ["Егор", false, false],
  ]);
  // "домой" can't be dialled and the repeated number counts once, so the first of two numbers
  // remains.
  expect(found[1]).toMatchObject({
    simPhone: "8 (912) 345-67-89",
    simPhones: ["8 (912) 345-67-89", "+7 900 111-22-33"],
  });
});

test("the phone's own book has the last word on a name, and more numbers", () => {
  const deviceContacts = [
    { id: "yana", name: "Яночка", phones: ["доб. 5", "8 900 111-22-33"] },
    { id: "mother", name: "Мамуля", phones: ["8 (912) 345-67-89", "+7 495 000-00-00"] },
    { id: "stranger", name: "Чужой", phones: [] },
  ];
  const book = [{ id: "1", name: "Мама", phone: "8 (912) 345-67-89" }];
  const matches = [{ contact: "1", member: "mother", canCall: true }];
  const people = [{ id: "yana", name: "Яна", allow_calls: true }];
  // The device's numbers come first and the book's after them without repeats. "доб. 5" is
  // skipped, and the stranger isn't added, because the device only completes people already found.
  expect(callContacts({ me: "me", people, book, matches, deviceContacts })).toMatchObject([
    { id: "mother", name: "Мамуля", simPhones: ["8 (912) 345-67-89", "+7 495 000-00-00"] },
    { id: "yana", name: "Яночка", contact: true, simPhone: "8 900 111-22-33" },
  ]);
});

// "+7912" must find a number written with 8. A bare plus finds nobody, whereas an empty search
// gives the whole list.
test.each([
  ["  МАМ ", ["Мама"]],
  ["8 (912) 34", ["Мама"]],
  ["+7912", ["Мама"]],
  ["+", []],
  ["", ["Контакт", "Мама", "Яна", "Анна", "Егор"]],
])("a search for %j", (search, names) => {
  expect(filterCallContacts(found, search).map(({ name }) => name)).toEqual(names);
});

// Seven digits pass, six and sixteen don't. The last text has seven digits too, but 80 spaces
// after them.
test.each([
  ["123-45-67", "tel:1234567"],
  ["+7 (912) 345.67.89", "tel:+79123456789"],
  ["123-456", null],
  ["1234567890123456", null],
  ["*100#", null],
  ["7+9123456789", null],
  [`1234567${" ".repeat(80)}`, null],
  [null, null],
])("a phone can dial %j: %j", (phone, address) => {
  expect(simPhoneUri(phone)).toBe(address);
});
