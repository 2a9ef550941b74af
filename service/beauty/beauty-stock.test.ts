/*
 * Follows a material from the common store to a branch and into completed visits, checking
 * balances, costs, the log and rights. openSalon sets everything up through the API except the
 * nickname, and returns short helpers for each kind of movement. Quantities in manual are in whole
 * units with decimals, while transfer, norm and the stored balances count thousandths. Visits are
 * completed by calling writeOff directly inside an atomic call.
 */
import { expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";
import { type CompletedVisit, writeOff } from "./beauty-stock";

/** Anna's salon with one branch, one paint in the common store, and a service that uses it. */
async function openSalon(paint: object = {}) {
  const world = openTestService();
  const anna = world.person("anna");
  // This and crm read business when they are called, so neither may be used before the salon is
  // created below.
  const office = (person: TestBrowser, path: string, body: object) =>
    person.post(`/api/beauty-business/${path}`, { business, ...body });
  const crm = (path: string, body: object) => anna.post(`/api/beauty-crm/${path}`, { business, ...body });
  const business: string = (await anna.post("/api/beauty-business/create", { title: "Студия" })).body.id;
  await office(anna, "branch", { title: "Центр", address: "Тверская, 1" });
  const stock = async () => (await anna.get(`/api/beauty-business/stock?business=${business}`)).body;
  // An empty branch gives the balance over the whole salon, a branch id that of its own store.
  const materials = async (branch = "") =>
    (await anna.get(`/api/beauty-crm/materials?business=${business}&branch=${branch}`)).body;
  const details = (await anna.get(`/api/beauty-business/details?business=${business}`)).body;
  const branch: string = details.branches[0].id;
  await office(anna, "stock-item", {
    title: "Краска",
    unit: "мл",
    kind: "consumable",
    allow_negative: false,
    ...paint,
  });
  const item: string = (await stock()).items[0].id;
  const haircut = { branch, title: "Окрашивание", nickname: "anna", price: 100, duration: 60, room: "" };
  // The service form names its master by nickname, so the account needs one first.
  world.service.run("update accounts set nickname = 'anna' where id = ?", anna.account);
  await office(anna, "service", { id: "colour", ...haircut });
  const manual = (id: string, action: string, quantity: number, reason = "Накладная") =>
    office(anna, "stock-move", { id, item, action, quantity, reason });
  // An empty source is the common store. By default the goods go from there to the branch.
  const transfer = (id: string, quantity: number, source = "", target = branch) =>
    crm("stock-transfer", { id, item, source, target, quantity, reason: "Запас" });
  const norm = (quantity: number, unitCost: number, more = {}) =>
    crm("recipe", { source: "online", service: "colour", item, quantity, unitCost, ...more });
  const visit = (id: string): CompletedVisit => ({ id, source: "online", org: business, branch, service: "colour" });
  const complete = (id: string) => world.service.atomic(() => writeOff(world.service, visit(id)));
  return { ...world, anna, office, business, branch, item, stock, materials, manual, transfer, norm, complete };
}

test("a movement is applied once, and one that was refused stays refused when there is enough again", async () => {
  const { stock, manual } = await openSalon();
  // The repeat gets the same reply as the first request, and the balance isn't doubled.
  for (const _ of [1, 2]) expect((await manual("m1", "receipt", 1.5)).body).toEqual({ negative: false, balance: 1.5 });
  const refused = { status: 422, body: { code: "stock_insufficient" } };
  expect(await manual("m2", "writeoff", 1.501)).toMatchObject(refused);
  await manual("m3", "receipt", 0.001);
  // 1.5 + 0.001 would now be enough, but m2 keeps its first answer. The same write-off needs a new
  // id, m4, and takes the balance to exactly 0.
  expect(await manual("m2", "writeoff", 1.501)).toMatchObject(refused);
  expect((await manual("m4", "writeoff", 1.501, " Брак ")).body).toEqual({ negative: false, balance: 0 });
  const { items, moves } = await stock();
  expect(items[0].balance).toBe(0);
  // The newest comes first, in thousandths. The reason is trimmed, and the refused m2 has no
  // entry.
  expect(moves.map(({ delta, reason }: Record<string, unknown>) => [delta, reason])).toEqual([
    [-1501, "Брак"],
    [1, "Накладная"],
    [1500, "Накладная"],
  ]);
  // Zero, a negative quantity, one finer than a thousandth, and one just above a million are
  // malformed.
  for (const quantity of [0, -1, 0.0001, 1_000_000.001])
    expect((await manual("m5", "receipt", quantity)).status).toBe(400);
});

test("a visit uses up the store of its branch once, at the cost of that day", async () => {
  const { service, materials, manual, transfer, norm, complete, branch, stock } = await openSalon();
  await manual("m1", "receipt", 100);
  // Applied once: 100_000 - 60_500 leaves 39_500 in the common store. So 39_501 is one thousandth
  // too many, and t3 fails because source and target are the same.
  for (const _ of [1, 2]) expect((await transfer("t1", 60_500)).status).toBe(200);
  expect([(await transfer("t2", 39_501)).status, (await transfer("t3", 1, "", "")).status]).toEqual([422, 422]);
  await norm(1, 1);
  // Replaces the norm of 1 instead of adding to it.
  for (const _ of [1, 2]) await norm(30_250, 615);
  // v1 is written off once in spite of the repeat. Two visits at 30_250 use up the 60_500 in the
  // branch, so v3 fails although the common store still has paint.
  for (const id of ["v1", "v1", "v2"]) complete(id);
  expect(() => complete("v3")).toThrow("«Краска» — нужно 30,25 мл, есть 0 мл");
  // A later price must not change the cost of visits already completed. It stays at 30,25 × 615 =
  // 18 603,75, rounded to 18_604.
  await norm(30_250, 999);

  const all = await materials();
  expect(all.items[0].balance).toBe(39_500);
  expect(all.locations.map(({ balance }: { balance: number }) => balance).sort()).toEqual([0, 39_500]);
  expect(all.history).toMatchObject([
    { visit: "v2", source: "online", cost: 18_604 },
    { visit: "v1", cost: 18_604 },
  ]);
  expect([(await materials(branch)).items[0].balance, (await stock()).items[0].balance]).toEqual([0, 39_500]);
  expect((await stock()).moves[0]).toMatchObject({ delta: -60_500, reason: "Запас" });

  await norm(0, 0, { active: false });
  const done = service.all<{ action: string }>("select action from crm_changes").map(({ action }) => action);
  // The norm at 615 was saved twice but is logged once. The second line with 30,25 comes from the
  // new price of 999.
  expect(done.slice(-5)).toEqual([
    "Перемещение: «Краска», 60,5 мл",
    "Норма техкарты: «Краска», 0,001 мл",
    "Норма техкарты: «Краска», 30,25 мл",
    "Норма техкарты: «Краска», 30,25 мл",
    "Убрано из техкарты: «Краска»",
  ]);
  // The failed attempt left no trace, so v3 can be completed now. With nothing in the recipe it
  // costs 0.
  complete("v3");
  expect((await materials()).history[0]).toMatchObject({ visit: "v3", cost: 0 });
});

test("what may go below zero does so in the branch and in the common store, but can't be moved from there", async () => {
  const { materials, manual, transfer, norm, complete, branch } = await openSalon({ allow_negative: true });
  expect((await manual("m1", "writeoff", 0.25)).body).toEqual({ negative: true, balance: -0.25 });
  await norm(1_000, 1);
  complete("v1");
  expect((await materials(branch)).items[0].balance).toBe(-1_000);
  // -250 from the manual write-off in the common store and -1_000 from the visit in the branch.
  expect((await materials()).items[0].balance).toBe(-1_250);
  // The permission covers using material up, not moving it: a transfer needs a real balance at its
  // source.
  expect((await transfer("t1", 1)).status).toBe(422);
});

test("a master only looks, and the permission to go below zero is the owner's", async () => {
  const { person, service, office, business, item } = await openSalon();
  const boris = person("boris");
  // Replaces the membership row, so the same person can be tried in one role after another.
  const work = (role: string) =>
    service.run("insert or replace into beauty_members values (?, ?, ?, 'accepted')", business, boris.account, role);
  const move = { id: "m1", item, action: "receipt", quantity: 1, reason: "Накладная" };
  const wish = { title: "Фольга", unit: "рул.", kind: "product", allow_negative: false };
  const tries = async () => [
    (await boris.get(`/api/beauty-business/stock?business=${business}`)).status,
    (await boris.get(`/api/beauty-crm/materials?business=${business}&branch=`)).status,
    (await office(boris, "stock-move", move)).status,
    (await office(boris, "stock-item", wish)).status,
    (await office(boris, "stock-settings", { item, allow_negative: true })).status,
  ];
  expect(await tries()).toEqual([403, 403, 403, 403, 403]);
  work("master");
  expect(await tries()).toEqual([200, 403, 403, 403, 403]);
  work("manager");
  // The id m1 was refused twice for lack of rights and still works here, unlike one refused for
  // lack of stock. The manager may add items but not change the permission to go below zero.
  expect(await tries()).toEqual([200, 200, 200, 200, 403]);
});
