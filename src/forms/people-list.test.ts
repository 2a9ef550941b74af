/*
 * Runs a people list against a stub server that answers from one fixed array, by cursor or by
 * search. What the list shows is kept as ids, and the stub's calls tell how often and from where
 * it has read.
 */
import { expect, test, vi } from "vitest";
import { type PublicPerson, peopleAtOnce } from "../model/person";
import { createPeopleList } from "./people-list";

/**
 * Two full pages and a last one of three, which is how the list can tell that it has come to the
 * end.
 */
const people = Array.from({ length: 2 * peopleAtOnce + 3 }, (_, index) => ({ id: `p${index}` }));

function setUp() {
  const read = vi.fn(async (path: string): Promise<unknown> => {
    const fields = new URLSearchParams(path.slice("people?".length));
    if (fields.has("q")) return [people[5], people.at(-1)];
    // Without `after` nothing is found, and -1 + 1 starts at the first person.
    const start = people.findIndex(({ id }) => id === fields.get("after")) + 1;
    return people.slice(start, start + peopleAtOnce);
  });
  let shown: readonly PublicPerson[] = [];
  const list = createPeopleList({
    read,
    query: { role: "Мастер" },
    show: (next) => {
      shown = next;
    },
  });
  return { read, list, shown: () => shown.map(({ id }) => id) };
}

const ids = people.map(({ id }) => id);

test("a list grows to its end, asks once at a time, and a failure ends nothing", async () => {
  const { read, list, shown } = setUp();
  list.begin(people.slice(0, peopleAtOnce));
  read.mockRejectedValueOnce(new Error("offline"));
  await list.readOn();
  expect(shown()).toHaveLength(peopleAtOnce);
  // Both calls share one request: a second one would make the count below 4 instead of 3.
  await Promise.all([list.readOn(), list.readOn()]);
  expect(shown()).toEqual(ids.slice(0, 2 * peopleAtOnce));
  // the first people are read again: those further down stay
  list.begin(people.slice(0, peopleAtOnce));
  await list.readOn();
  expect(shown()).toEqual(ids);
  expect(list.isWhole()).toBe(true);
  await list.readOn();
  expect(read).toHaveBeenCalledTimes(3);
  expect(read).toHaveBeenLastCalledWith(`people?role=${encodeURIComponent("Мастер")}&after=p${2 * peopleAtOnce - 1}`);
});

test("a search adds people without moving the place where the list goes on", async () => {
  const { list, shown } = setUp();
  list.begin(people.slice(0, peopleAtOnce));
  await list.find("кто");
  // The search also finds `p5`, who is shown already and isn't added twice.
  expect(shown()).toEqual([...ids.slice(0, peopleAtOnce), ids.at(-1)]);
  await list.readOn();
  await list.readOn();
  // Sorted, because the last person was found early and needn't stand at the end; a person missing
  // or shown twice would still fail here.
  expect(shown().toSorted()).toEqual(ids.toSorted());
});
