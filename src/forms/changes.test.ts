/*
 * Checks how edits in a form are laid over a record that others may have changed meanwhile: for
 * single values, for repeated saves and for lists. The repeated saves play a small service that
 * rewrites what it gets and may lose a save. Their changes go through one `createChanges`
 * function, whose states pile up from save to save, and only the final record counts.
 */
import { expect, test } from "vitest";
import { changedList, changesOf, createChanges, stillShown } from "./changes";

test("what was changed elsewhere stays, unless it was changed here as well", () => {
  const shown = { name: "Анна", phone: "1", days: ["пн"], isOpen: true };
  const newest = { name: "Анна", phone: "2", days: ["вт"], isOpen: true };
  const now = { name: "Анна Ким", phone: "1", days: ["пн"], isOpen: false };
  expect({ ...newest, ...changesOf(shown, now) }).toEqual({
    name: "Анна Ким",
    phone: "2",
    days: ["вт"],
    isOpen: false,
  });
  // An emptied list is a change like any other, so `[]` replaces the newer days.
  expect({ ...newest, ...changesOf(shown, { ...now, days: [] }) }).toMatchObject({ days: [] });
});

test("a draft names again what went out from it without an answer, also when it was taken back since", () => {
  const shown = { name: "Анна", phone: "" };
  // The phone differs from the shown one, so `left` holds only the name. The emptied phone is then
  // named again; otherwise the number that arrived would stay.
  const left = stillShown(shown, { name: "Анна", phone: "8 917 100" });
  const [arrived, now] = [{ name: "Анна Ким", phone: "+7917100" }, shown];
  expect({ ...arrived, ...changesOf(left, now) }).toEqual({ name: "Анна Ким", phone: "" });
});

interface Card {
  name: string;
  phone: string;
  excluded: string[];
}

/** The service keeps a card in a form of its own. */
const stored = ({ name, phone, excluded }: Card): Card => ({
  name: name.trim(),
  phone: phone.replace(/\D/g, "").replace(/^8/, "7"),
  excluded: [...excluded].sort().reverse(),
});

const card: Card = { name: "Анна", phone: "", excluded: ["anton"] };

test.each<[what: string, typed: Partial<Card>[], expected: Partial<Card>]>([
  ["a person let in, and excluded again", [{ excluded: ["boris", "vera"] }, {}], { excluded: ["anton"] }],
  [
    "the same, while others stay excluded",
    [{ excluded: ["boris", "vera"] }, { excluded: ["anton", "boris", "vera"] }],
    { excluded: ["anton", "boris", "vera"] },
  ],
  ["a person excluded, and let in again", [{ excluded: ["anton", "vera"] }, {}], { excluded: ["anton"] }],
  ["a number that was emptied", [{ phone: "8 917 100" }, { phone: "" }], { phone: "" }],
  ["a number that was corrected", [{ phone: "8 917 100" }, { phone: "8 917 200" }], { phone: "8 917 200" }],
  ["a name with a blank, sent twice", [{ name: "Анна Ким " }, { name: "Анна Ким " }], { name: "Анна Ким" }],
  ["three tries, the last as the first", [{ phone: "1" }, { phone: "2" }, { phone: "1" }], { phone: "1" }],
])("after saves without an answer the record says what the form does: %s", (_, typed, expected) => {
  // each save but the last may have arrived or not
  for (let arrivals = 0; arrivals < 2 ** (typed.length - 1); arrivals += 1) {
    // Begun anew for each pattern of arrivals, since the function remembers the states it was
    // given.
    const changes = createChanges(card);
    let record = { ...stored(card), photo: "1.jpg" };
    for (const [index, change] of typed.entries()) {
      // For the emptied number the states are "", "8 917 100", "". Replaying both steps ends at ""
      // even if the record already holds 7917100; comparing just the first and the last would find
      // no change.
      const next = changes(record, { ...card, ...change });
      const isLast = index === typed.length - 1;
      // Bit `index` says whether that save arrived: with three tries, `arrivals` 2 loses the first
      // and stores the second. `stored` drops the photo, so `next` is spread first.
      if (isLast || arrivals & (2 ** index)) record = { ...next, ...stored(next) };
      // meanwhile another device excludes somebody
      if (!isLast) record = { ...record, excluded: [...new Set([...record.excluded, "yana"])] };
    }
    const { excluded = card.excluded, ...texts } = expected;
    expect(record).toEqual({
      photo: "1.jpg",
      ...stored({ ...card, ...texts, excluded: typed.length > 1 ? [...excluded, "yana"] : excluded }),
    });
  }
});

test.each([
  ["added here", ["пн"], ["пн", "ср"], ["пн", "ср", "вт"]],
  ["removed here", ["пн"], [], ["вт"]],
  ["added on both sides", ["пн"], ["пн", "вт"], ["пн", "вт"]],
  ["not touched here", ["пн"], ["пн"], ["пн", "вт"]],
])("of two devices' ticks both count: %s", (_, shown, now, days) => {
  const changes = createChanges({ days: shown });
  // In the row "removed here", пн was shown and is gone now, so it goes; вт was never shown here,
  // so it stays.
  expect(changes({ days: ["пн", "вт"] }, { days: now })).toEqual({ days });
  // the same once more after a lost answer
  expect(changes({ days }, { days: now })).toEqual({ days });
});

const town = (city: string, radius = 5, active = true) => ({ city, radius, active });
const [tula, oryol, tver] = [town("Тула"), town("Орёл"), town("Тверь")];

// Each row gives the shown list, the newest, the one in the form and the result. With one town
// changed on both sides, radius 9 from there and `active` false from here meet in one record.
test.each([
  ["the main one changed here, another added there", [tula], [tula, tver], [oryol], [oryol, tver]],
  [
    "the main one changed there, another added here",
    [tula, oryol],
    [oryol, tula],
    [tula, oryol, tver],
    [oryol, tula, tver],
  ],
  ["one town changed on both sides", [tula], [town("Тула", 9)], [town("Тула", 5, false)], [town("Тула", 9, false)]],
  ["changed here, removed there", [tula, oryol], [oryol], [town("Тула", 9), oryol], [oryol, town("Тула", 9)]],
  ["two places in one town, one removed", [tula, town("Тула", 9)], [tula, town("Тула", 9)], [tula], [tula]],
])("in a list of towns only what was touched changes: %s", (_, shown, newest, now, expected) => {
  expect(changedList(newest, shown, now, ({ city }) => city)).toEqual(expected);
});
