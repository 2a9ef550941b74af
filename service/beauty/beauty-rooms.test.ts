/*
 * Checks which room a service gets, who may choose it, and what the choice does to visits already
 * booked. openSalon fills the tables directly and returns visit, which builds a booking from
 * defaults. The tests change the setting over HTTP, book with takeTime, and read the outcome
 * through the route, roomOf or the table.
 */
import { expect, test } from "vitest";
import { openTestService } from "../test-service";
import { roomOf } from "./beauty-rooms";
import { takeTime, type VisitTime } from "./beauty-times";
import { foundSalon } from "./test-salon";

/**
 * Two branches with a room each, a room that exists in both, a service from the catalogue, and one from the price
 * list.
 */
function openSalon() {
  const world = openTestService();
  const { service } = world;
  const { anna, boris, vera } = foundSalon(world);
  const add = (id: string, branch: string, kind: string, payload: object) =>
    service.run(
      "insert into crm_records (id, org, branch, kind, version, payload) values (?, 'o', ?, ?, 1, ?)",
      id,
      branch,
      kind,
      JSON.stringify(payload),
    );
  add("hall-north", "north", "resource", { title: "Зал", type: "room" });
  add("hall-south", "south", "resource", { title: "Зал", type: "room" });
  add("any", "", "resource", { title: "Выездной", type: "room" });
  // Equipment is a resource too, but it must not appear among the rooms.
  add("lamp", "north", "resource", { title: "Лампа", type: "equipment" });
  add("colour", "", "catalog", { title: "Окрашивание", type: "service" });
  service.run(
    `insert into beauty_services (id, owner, org, branch, title, duration, price, created)
     values ('cut', ?, 'o', 'north', 'Стрижка', 60, 1500, 0)`,
    vera.account,
  );
  // By default a visit lasts from one to two hours after the current time, in the north and
  // without a room.
  const visit = (change: Partial<VisitTime>): VisitTime => ({
    visit: "v1",
    master: vera.account,
    org: "o",
    branch: "north",
    service: "colour",
    room: null,
    start: world.clock.now + 3_600_000,
    end: world.clock.now + 7_200_000,
    ...change,
  });
  return { ...world, anna, boris, vera, visit };
}

test.each([
  ["a service of the cabinet, in its branch", "beauty-business", "cut", {}],
  ["a service of the price list, in each branch", "beauty-crm", "colour", { branch: "north" }],
])("%s", async (_, office, id, place) => {
  const { service, anna } = openSalon();
  const path = `/api/${office}/service-room`;
  // The assigned service is asked for without a branch, since its own row holds it. The one from
  // the price list has to name it.
  const ask = { business: "o", service: id, ...place };
  const read = async () => (await anna.get(`${path}?${new URLSearchParams(ask as Record<string, string>)}`)).body;
  const { mapping, rooms, canEdit } = await read();
  expect([mapping.room, rooms.map(({ id }: { id: string }) => id), canEdit]).toEqual(["", ["any", "hall-north"], true]);

  // Sends the version read at the start every time, so after the first change it is out of date.
  const choose = async (room: string | null) => {
    const { status, body } = await anna.post(path, { ...ask, room, version: mapping.version });
    return [status, body.ok];
  };
  // This room belongs to the other branch.
  expect(await choose("hall-south")).toEqual([422, undefined]);
  // The second request has an old version but asks for the room already set, so it passes as a
  // repeat. A different room with the same old version gives 409 below.
  expect([await choose("any"), await choose("any")]).toEqual([
    [200, true],
    [200, true],
  ]);
  // another window still shows the old choice
  expect(await choose("hall-north")).toEqual([409, undefined]);
  // The choice for the north leaves the south without a room.
  expect([roomOf(service, id, "north"), roomOf(service, "colour", "south")]).toEqual(["any", null]);
});

test("a manager changes the price list only, a master nothing", async () => {
  const { boris, vera } = openSalon();
  const change = async (person: typeof boris, id: string) =>
    (
      await person.post("/api/beauty-crm/service-room", {
        business: "o",
        service: id,
        branch: "north",
        room: "any",
        version: 0,
      })
    ).status;
  // The manager's role opens both services, but the one assigned to a master can be edited by the
  // owner alone. The master is turned away by the role check.
  expect([await change(boris, "colour"), await change(boris, "cut"), await change(vera, "colour")]).toEqual([
    200, 403, 403,
  ]);
  expect((await vera.get("/api/beauty-business/rooms?business=o&branch=north")).status).toBe(403);
});

test("visits to come get the new room, all of them or none", async () => {
  const { service, anna, boris, visit, clock } = openSalon();
  const path = "/api/beauty-crm/service-room";
  const read = async () => (await anna.get(`${path}?business=o&service=colour&branch=north`)).body;
  const choose = async (room: string) =>
    (await anna.post(path, { business: "o", service: "colour", branch: "north", room, version: 0 })).status;
  // Two masters work in the same hour, which is fine as long as neither visit has a room.
  takeTime(service, visit({}));
  takeTime(service, visit({ visit: "v2", master: boris.account }));
  // Ends exactly now, so it isn't counted among the visits to come.
  takeTime(service, visit({ visit: "past", start: 0, end: clock.now }));
  expect((await read()).futureUnassigned).toBe(2);
  // Both visits would need the same room at once. The setting is written before the visits are
  // placed, so the empty room read afterwards shows that the write was undone too.
  expect([await choose("any"), (await read()).mapping.room]).toEqual([422, ""]);
  // Taking time again for v2 replaces its earlier booking. It now starts at the moment v1 ends,
  // and visits that merely touch don't collide.
  takeTime(service, visit({ visit: "v2", start: clock.now + 7_200_000, end: clock.now + 9_000_000 }));
  expect([await choose("any"), (await read()).futureUnassigned]).toEqual([200, 0]);
  // a visit keeps its room when it moves to another time
  takeTime(service, visit({ start: clock.now, end: clock.now + 60_000 }));
  // The move above passed a null room, yet the room given earlier stays.
  expect(service.one("select room from beauty_times where visit = 'v1'")).toEqual({ room: "any" });
});
