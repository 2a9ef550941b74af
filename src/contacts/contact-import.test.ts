/*
 * Runs the import against one existing entry and a `save` that logs each written row and refuses
 * chosen numbers. `run` returns the log together with the counts, so a test can compare both at
 * once.
 */
import { expect, test } from "vitest";
import { importContacts } from "./contact-import";

const entry = { id: "old", name: "Мама", phone: "+79160001422", email: "mama@mail.example", comment: "", info: "" };
const row = (name: string, phone: string, email = "") => ({ name, phone, email, comment: "", info: "" });

/** `refused` lists the numbers that the server refuses, once each. */
async function run(
  rows: ReturnType<typeof row>[],
  { refused = [] as string[], status = 500, countryCode = "+7" } = {},
) {
  const saved: string[] = [];
  // A copy from which each refused number is taken out, so a second attempt with it succeeds.
  const left = [...refused];
  const result = importContacts({
    rows,
    countryCode,
    contacts: [entry],
    onProgress: () => undefined,
    async save({ name, phone, email }) {
      if (left.includes(phone)) {
        left.splice(left.indexOf(phone), 1);
        // The import reads `status` from the error: 401 and 409 end it, anything else counts as
        // one failed row.
        throw Object.assign(new Error("Нет"), { status });
      }
      saved.push([name, phone, email].filter(Boolean).join(" "));
    },
  });
  return { saved, ...(await result) };
}

test("whoever is there already, however he is written, does not come in again", async () => {
  // The first row has the number of `entry` and the second its e-mail address, apart from case and
  // a space. The third is new and gets its number as a name. "Отец" repeats that number, so one
  // row is imported, and skipped rows aren't counted as failed.
  const rows = [row("Мама", "8 (916) 000-14-22"), row("М", "", "Mama@Mail.example "), row("", "916 000 14 23")];
  expect(await run([...rows, row("Отец", "+7 916 000-14-23")])).toEqual({
    saved: ["916 000 14 23 +79160001423"],
    imported: 1,
    failed: 0,
  });
});

test("a number without its country belongs to that of the own number", async () => {
  // With "+375" the leading 8 and 0 give way to the country code. "Янка" is then a repetition, and
  // "Мама" keeps the +7 that she came with.
  const rows = [row("Алесь", "8 (029) 123-45-67"), row("Янка", "+375 29 123 45 67"), row("Мама", "+7 916 000 14 22")];
  expect((await run(rows, { countryCode: "+375" })).saved).toEqual(["Алесь +375291234567"]);
});

test("what fails is counted, and the same number further on is tried again", async () => {
  // A refused number isn't remembered as held, so the second "Соня" is saved. "доб. 12" fails
  // while being formatted, before `save`, which makes the second failure.
  const rows = [row("Соня", "9160000001"), row("Соня", "9160000001"), row("Такси", "доб. 12"), row("Ян", "9160000002")];
  expect(await run(rows, { refused: ["+79160000001"] })).toEqual({
    saved: ["Соня +79160000001", "Ян +79160000002"],
    imported: 2,
    failed: 2,
  });
});

test("nothing more is written once somebody else is signed in", async () => {
  const rows = [row("Соня", "9160000001"), row("Ян", "9160000002")];
  await expect(run(rows, { refused: ["+79160000001"], status: 409 })).rejects.toThrow("Нет");
});
