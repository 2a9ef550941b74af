/*
 * Checks when a master's or a room's time counts as occupied, against one stored visit. The cases
 * run through both `isFree` and `takeTime`, which have to agree.
 */
import { expect, test } from "vitest";
import { openTestService } from "../test-service";
import { isFree, takeTime, type VisitTime } from "./beauty-times";

const now = Date.UTC(2026, 5, 1);
const hour = 3_600_000;

/** Vera has a visit from one to two o'clock, in a room that exists in every branch. */
function openSalon() {
  const { service, person } = openTestService({ now });
  const [vera, boris] = [person("Вера").account, person("Борис").account];
  service.run("insert into beauty_orgs values ('o', 'Студия', ?, 0)", vera);
  const visit: VisitTime = {
    visit: "v1",
    master: vera,
    org: "o",
    branch: "north",
    service: "colour",
    room: "any",
    start: now + hour,
    end: now + 2 * hour,
  };
  takeTime(service, visit);
  return { service, vera, boris, visit };
}

// The columns are the name, the changes to the stored visit and whether the result fits. A visit
// may start at the very moment when another ends.
test.each<[string, Partial<VisitTime>, boolean]>([
  ["the same hour, in another salon", { org: null, branch: "", room: null }, false],
  ["the minute after", { start: now + 2 * hour, end: now + 3 * hour }, true],
  ["somebody else's, in the same room", { master: "boris" }, false],
  ["somebody else's, in this room of another branch", { master: "boris", branch: "south" }, true],
  ["itself, moved by a little", { visit: "v1", start: now + hour + 1 }, true],
])("%s", (_, change, free) => {
  const { service, boris, visit } = openSalon();
  // The accounts don't exist yet when the table is written, so "boris" is replaced by the real id
  // here.
  const next = { ...visit, visit: "v2", ...change, ...(change.master && { master: boris }) };
  expect(isFree(service, next)).toBe(free);
  if (free) takeTime(service, next);
  else expect(() => takeTime(service, next)).toThrow(/занят/);
});
