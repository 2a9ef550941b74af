/*
 * Checks how entries are joined with members, and which of two overlapping loads may show its
 * results. The loads are settled by hand, so their order is fixed.
 */
import { expect, test } from "vitest";
import { createContactLoader } from "./contact-loader";
import { joinMatches } from "./contact-members";

const blank = { phone: "", email: "", comment: "", info: "" };
/**
 * Each id tells the case: "both" has the phone of one person and the e-mail address of another,
 * and "name" shares nothing but a name.
 */
const contacts = [
  { ...blank, id: "phone", name: "Марина", phone: "+79160001422" },
  { ...blank, id: "email", name: "Илья", email: "Gromov@mail.example" },
  { ...blank, id: "both", name: "Соня", phone: "+79270006127", email: "timur@mail.example" },
  { ...blank, id: "name", name: "Тимур", email: "nobody@mail.example" },
];
/**
 * Numbers and addresses are spelled differently from those of the entries, so they fit only after
 * being normalised.
 */
const people = [
  { id: "marina", name: "Марина", phone: "+7 916 000-14-22", allow_calls: 1, allow_messages: 0 },
  { id: "ilya", name: "Илья", public_email: " gromov@mail.example" },
  { id: "sonya", name: "Соня", phone: "79270006127" },
  { id: "timur", name: "Тимур", phone: "", public_email: "timur@mail.example" },
];

test("an entry is a member by what the server says, else by one profile that fits it alone", () => {
  // By e-mail address this entry would fit "ilya", so the member "real" shows that the server's
  // word comes first.
  const exact = { contact: "email", member: "real", canCall: false, allow_calls: false, allow_messages: true };
  const found = joinMatches(contacts, { checked: true, matches: [exact], people });
  // "both" is left out because it fits two profiles, and "name" because a name alone is no proof.
  expect([...found.keys()].sort()).toEqual(["email", "phone"]);
  expect(found.get("email")?.member).toBe("real");
  expect(found.get("phone")).toMatchObject({ member: "marina", canCall: true, allow_messages: false });
});

test("an older load shows nothing once a newer one has begun", async () => {
  const shown: string[] = [];
  const answers: ((contacts: string) => void)[] = [];
  let members = async (): Promise<string> => "members";
  const load = createContactLoader({
    readContacts: () => new Promise<string>((resolve) => answers.push(resolve)),
    readMembers: () => members(),
    showContacts: (contacts) => shown.push(contacts),
    showMembers: (found) => shown.push(String(found)),
  });
  const loads = [load()];
  // The first load has already asked for its members, so only the second one meets the failure.
  members = async () => Promise.reject(new Error("no network"));
  loads.push(load());
  answers[1]?.("new");
  answers[0]?.("old");
  await Promise.all(loads);
  // The old entries arrive too late and are dropped with their members. The empty text is the
  // empty list that replaces the failed members.
  expect(shown).toEqual(["new", ""]);
});
