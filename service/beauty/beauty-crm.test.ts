/*
 * Tests the salon's journal through its HTTP routes: records and their versions, free hours,
 * materials, monthly views, roles and online bookings. Each test starts from `openSalon`, which
 * fixes the time and saves one client and one catalogue item. The returned helpers send requests,
 * and `visit` is a valid form that tests spread and then spoil in one place. Where a test needs a
 * change made by somebody else, it often writes to the tables directly.
 */
import { expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";
import { isFree } from "./beauty-times";
import { foundSalon } from "./test-salon";

/**
 * Months count from 0, so this is midnight UTC on 10 June 2026.
 */
const now = Date.UTC(2026, 5, 10);
const hour = 3_600_000;

/** Anna's salon with two branches, its administrator Boris, and Vera, a master who also has private clients. */
async function openSalon() {
  const world = openTestService({ now });
  const { anna, boris, vera } = foundSalon(world);

  // Sends a request for salon "o" and returns the status with the outcome: `ok`, else the
  // refusal's code, else its text. `body` is spread last, so a test can name another salon.
  const post = async (person: TestBrowser, path: string, body: object) => {
    const { status, body: reply } = await person.post(`/api/beauty-crm/${path}`, { business: "o", ...body });
    return [status, reply.ok ?? reply.code ?? reply.error];
  };
  // By default Boris makes a new record: version 0 and no branch. `more` overrides these, as {
  // version: 1 } does for a change to the first version.
  const save = (kind: string, id: string, payload: object, more: object = {}, person = boris) =>
    post(person, "save", { kind, id, branch: "", version: 0, payload, ...more });
  // By default Boris reads June for the whole salon.
  const state = async (query = "branch=&month=2026-06", person = boris) =>
    (await person.get(`/api/beauty-crm/state?business=o&${query}`)).body;

  // Both records are saved before any test goes on, because `visit` mentions them. Lists of
  // records in the tests therefore contain "maria" and "cut" too.
  await save("client", "maria", { name: "Мария", phone: "", note: "", marketingConsent: false });
  const cut = { title: "Стрижка", type: "service", price: 150_000, duration: 60, category: "" };
  await save("catalog", "cut", cut);
  // Lasts from 01:00 to 02:00 UTC, an hour after the test's clock, so it can't be completed until
  // a test moves the clock.
  const visit = {
    client: "maria",
    service: "cut",
    staff: vera.account,
    start: now + hour,
    end: now + 2 * hour,
    price: 150_000,
    status: "confirmed",
  };
  const north = { branch: "north" };
  return { ...world, anna, boris, vera, post, save, state, cut, visit, north };
}

test("a record is made once and changed by who has seen its newest version", async () => {
  const { save, state, cut, anna } = await openSalon();
  const names = async () => (await state()).records.map((one: { payload: { title?: string } }) => one.payload.title);
  const dyed = { ...cut, title: "Окрашивание" };
  // `openSalon` has already sent exactly this form, so it counts as a repeat and succeeds. The
  // next line sends other content under the same id and is refused.
  expect(await save("catalog", "cut", cut)).toEqual([200, true]);
  expect(await save("catalog", "cut", dyed)).toEqual([409, "request-taken"]);
  // The second round still names version 1, although the first has replaced it. The same form from
  // the same person is a repeat, not a conflict.
  for (const _ of ["sent", "sent again after a lost answer"])
    expect(await save("catalog", "cut", dyed, { version: 1 })).toEqual([200, true]);
  // Anna's form also names version 1, but it is a different change to a record that has moved on,
  // so she gets the conflict.
  expect((await save("catalog", "cut", cut, { version: 1 }, anna))[0]).toBe(409);
  // the request has succeeded before, whatever has happened to the record since
  expect(await save("catalog", "cut", cut)).toEqual([200, true]);
  // The client has a `name` and no `title`, hence undefined. There is one catalogue item, so the
  // repeats have added nothing.
  expect(await names()).toEqual([undefined, "Окрашивание"]);
});

test("a master has one time and so has a room; what is cancelled or archived is free again", async () => {
  const { save, post, service, visit, north, vera, anna } = await openSalon();
  const isFreeNow = () => isFree(service, { master: vera.account, start: visit.start, end: visit.end });
  expect(await save("appointment", "v1", visit, north)).toEqual([200, true]);
  // The branch differs, but Vera and the hour are the same: a master's time is shared by all
  // branches.
  expect((await save("appointment", "v2", visit, { branch: "south" }))[0]).toBe(422);
  // a refused form can succeed later, when there is enough material
  const cancelled = { ...visit, status: "cancelled" };
  expect(await save("appointment", "v1", cancelled, { ...north, version: 1 })).toEqual([200, true]);
  // The elements are evaluated from left to right, so the hour is seen free before "v2" takes it.
  expect([isFreeNow(), await save("appointment", "v2", visit, { branch: "south" })]).toEqual([true, [200, true]]);
  // The cancelled visit can't be confirmed again, as "v2" now has the hour. Version 2 is its
  // newest, so the cause isn't a conflict of versions.
  expect((await save("appointment", "v1", visit, { ...north, version: 2 }))[0]).toBe(422);
  for (const _ of ["sent", "sent again"])
    expect(await post(anna, "archive", { kind: "appointment", id: "v2", version: 1 })).toEqual([200, true]);
  expect(isFreeNow()).toBe(true);

  await save("resource", "hall", { title: "Зал", type: "room" }, north);
  // From here on, visits for this service in the north branch take up the hall.
  await post(anna, "service-room", { service: "cut", branch: "north", room: "hall", version: 0 });
  expect(await save("appointment", "v3", visit, north)).toEqual([200, true]);
  // Anna has no visits of her own at this hour, so only the hall, which "v3" occupies, can be the
  // obstacle.
  const beside = { ...visit, staff: anna.account };
  expect((await save("appointment", "v4", beside, north))[1]).toMatch(/^Кабинет/);
  // an archived room is never occupied
  await post(anna, "archive", { kind: "resource", id: "hall", version: 1 });
  expect(await save("appointment", "v4", beside, north)).toEqual([200, true]);
});

test("whoever is dismissed has his hours back, and the owner is told of the visits that stay", async () => {
  const { save, state, service, visit, north, vera, anna, boris } = await openSalon();
  const isVeraFree = () => isFree(service, { master: vera.account, start: visit.start, end: visit.end });
  // The later visit is saved first, so the expected list shows that the details order visits by
  // their start and not by when they were added.
  await save("appointment", "later", { ...visit, start: visit.end, end: visit.end + hour }, north);
  await save("appointment", "next", visit, north);
  const { members } = (await anna.get("/api/beauty-business/details?business=o")).body;
  const visitsOf = (peer: string) => members.find((one: { peer: string }) => one.peer === peer).visits;
  expect([visitsOf(vera.account), visitsOf(boris.account)]).toEqual([[visit.start, visit.end], []]);

  expect(isVeraFree()).toBe(false);
  // Dismissing Vera frees the hour without touching the record, which the journal still lists
  // below.
  await anna.post("/api/beauty-business/revoke", { business: "o", peer: vera.account });
  expect(isVeraFree()).toBe(true);
  expect((await state()).records.map(({ id }: { id: string }) => id)).toContain("next");
});

test("a visit that can't be written says why, also when somebody else has changed the salon meanwhile", async () => {
  const { save, visit, north, vera, service } = await openSalon();
  // Each attempt uses the id "v1" with version 0, so a refused form must leave no record behind
  // for the next attempt to meet.
  const refusal = async (more: object) => (await save("appointment", "v1", { ...visit, ...more }, north))[1];
  expect(await refusal({ client: "" })).toBe("Выберите клиента из списка.");
  // a mistyped year would block the master until then
  expect(await refusal({ end: visit.end + 365 * 24 * hour })).toMatch(/Проверьте окончание/);
  // The hour right after the visit would be taken if the refused form had blocked anything.
  expect(isFree(service, { master: vera.account, start: visit.end, end: visit.end + hour })).toBe(true);
  service.run("update crm_records set archived = 1 where id = 'maria'");
  expect(await refusal({})).toBe("Этого клиента больше нет в списке. Выберите другого.");
  // Sets `archived` to the result of a comparison: 1 for "cut" and 0 for the rest. This also
  // brings "maria" back, so only the service is missing now.
  service.run("update crm_records set archived = id = 'cut'");
  expect(await refusal({})).toBe("Этой услуги больше нет в прайсе. Выберите другую.");
  service.run("update crm_records set archived = 0");
  service.run("update beauty_members set status = 'revoked' where account = ?", vera.account);
  expect(await refusal({})).toBe("Этот сотрудник больше не работает в организации. Выберите другого.");
});

test("a visit uses up its materials when it is done, and stays as it is", async () => {
  const { save, post, visit, north, anna, service, clock } = await openSalon();
  // The item has no balance yet, which the first attempt to complete the visit runs into.
  service.run("insert into stock_items values ('dye', 'o', 'Краска', 'г', 'consumable', 0)");
  service.run("insert into stock_recipes values ('o', 'crm', 'cut', 'dye', 30000, 5)");
  const done = { ...visit, status: "done" };
  expect(await save("appointment", "v1", visit, north)).toEqual([200, true]);
  expect((await save("appointment", "v1", done, { ...north, version: 1 }))[1]).toBe("Визит ещё не начался.");
  // A visit can be completed from the moment it starts. The refusal before this line came from the
  // clock and the next one comes from the stock, and neither raises the version above 1.
  clock.now = visit.start;
  expect((await save("appointment", "v1", done, { ...north, version: 1 }))[1]).toMatch(/не хватает материалов/);
  service.run("insert into stock_balances values ('dye', 'north', 40000)");
  for (const _ of ["sent", "sent again"])
    expect(await save("appointment", "v1", done, { ...north, version: 1 })).toEqual([200, true]);
  // 40,000 - 30,000 leaves 10,000, so the form sent twice has used up the material once.
  expect(service.one("select balance from stock_balances")).toEqual({ balance: 10_000 });
  // Version 2 is the newest, so the 422 here and below comes from the visit being done and not
  // from an outdated form.
  expect((await save("appointment", "v1", { ...visit, price: 1 }, { ...north, version: 2 }))[0]).toBe(422);
  expect((await post(anna, "archive", { kind: "appointment", id: "v1", version: 2 }))[0]).toBe(422);
});

test("a month shows its own, and names whom and what it mentions", async () => {
  const { save, post, state, service, visit, north, vera, anna, cut } = await openSalon();
  const ids = async (query?: string) => (await state(query)).records.map(({ id }: { id: string }) => id);
  // The first moment of July in UTC, so the visit there must not appear in June, while the rent
  // dated 30 June must.
  const july = Date.UTC(2026, 6, 1);
  await save("appointment", "june", visit, north);
  await save("appointment", "july", { ...visit, start: july, end: july + hour }, north);
  await save("income", "rent", { title: "Аренда", amount: 1, date: "2026-06-30", category: "" }, { branch: "south" });
  for (const [id, price] of Object.entries({ first: 1, second: 2 }))
    await save("override", id, { item: "cut", price }, north);
  expect(await ids()).toEqual(["second", "first", "maria", "cut", "june", "rent"]);
  // South has nothing of its own in July: the rent belongs to June and the July visit to the north
  // branch. The client and the service have no branch and appear anyway.
  expect(await ids("branch=south&month=2026-07")).toEqual(["maria", "cut"]);

  await post(anna, "archive", { kind: "client", id: "maria", version: 1 });
  const maria = async (query?: string) =>
    (await state(query)).records.find(({ id }: { id: string }) => id === "maria")?.archived;
  // In June a visit still mentions the archived client, so she is sent along with her mark. August
  // mentions her nowhere and leaves her out.
  expect([await maria(), await maria("branch=&month=2026-08")]).toEqual([true, undefined]);
  // a master who has left keeps the old visits but gets no new ones
  service.run("update beauty_members set status = 'revoked' where account = ?", vera.account);
  expect(await save("appointment", "june", { ...visit, price: 7 }, { ...north, version: 1 })).toEqual([200, true]);
  expect((await save("appointment", "new", { ...visit, start: 1, end: 2 }, north))[0]).toBe(422);
  // A fraction is refused as a malformed form, with 400 and not 422.
  expect((await save("catalog", "cut", { ...cut, price: 0.5 }, { version: 1 }))[0]).toBe(400);
});

test("nobody does or sees what his role doesn't allow", async () => {
  const { save, post, state, boris, vera, anna, visit, north, service } = await openSalon();
  const pay = { staff: vera.account, fixed: 1, percent: 10 };
  expect((await save("salary", "pay", pay))[0]).toBe(403);
  expect(await save("salary", "pay", pay, {}, anna)).toEqual([200, true]);
  // One person can have only one salary record, even under another id.
  expect((await save("salary", "second", pay, {}, anna))[0]).toBe(422);
  expect((await post(boris, "archive", { kind: "salary", id: "pay", version: 1 }))[0]).toBe(403);
  const [forBoris, forAnna] = [await state(), await state(undefined, anna)];
  // Boris gets the client and the service but neither the salary nor the audit log. Anna gets all
  // three records.
  expect([forBoris.records.length, forBoris.audit, forAnna.records.length]).toEqual([2, [], 3]);
  // The log names the person by name, although the record holds only the account.
  expect(forAnna.audit[0]).toEqual({ created: now, actor: anna.account, action: "Добавлено: расчёт зарплаты «Вера»" });

  // Vera is refused even for a visit of her own: masters don't write in the journal.
  expect((await save("appointment", "v1", visit, north, vera))[0]).toBe(403);
  service.run("update beauty_members set status = 'revoked' where account = ?", boris.account);
  // The role is read anew for each request, so the dismissal stops Boris from reading at once, and
  // from writing on the next line.
  expect((await boris.get("/api/beauty-crm/state?business=o&branch=&month=2026-06")).status).toBe(403);
  expect((await save("client", "c", { name: "Я" }))[0]).toBe(403);
  // another salon can't reach the records of this one
  service.run("insert into beauty_orgs values ('other', 'Чужая', ?, 0)", boris.account);
  // Boris owns the other salon, so his role suffices there. Only the record's belonging to "o" can
  // cause the 404s.
  const change = { business: "other", kind: "client", id: "maria" };
  expect((await post(boris, "archive", { ...change, version: 1 }))[0]).toBe(404);
  expect((await post(boris, "save", { ...change, branch: "", version: 1, payload: { name: "Я" } }))[0]).toBe(404);
  // The staff and the branch are valid in the other salon, so the refusal must come from the
  // client, who belongs to "o".
  const theft = { ...visit, staff: boris.account };
  service.run("insert into beauty_branches values ('b', 'other', 'b', 'b')");
  const made = { business: "other", kind: "appointment", id: "t", branch: "b", version: 0, payload: theft };
  expect((await post(boris, "save", made))[1]).toMatch(/клиента/);
});

test("the office ends what a client has booked, once", async () => {
  const { post, state, service, boris, vera, anna, visit, clock } = await openSalon();
  service.run(
    "insert into beauty_services (id, owner, org, branch, title, duration, price, created) values ('s', ?, 'o', 'north', 'Укладка', 60, 900, 0)",
    vera.account,
  );
  service.run(
    `insert into beauty_slots (id, owner, service, start, "end") values ('slot', ?, 's', 0, 1)`,
    vera.account,
  );
  // The third visit has no salon, so it stands for one of Vera's private clients, at the same hour
  // and for the same service.
  for (const [id, org] of [
    ["done", "o"],
    ["off", "o"],
    ["private", null],
  ])
    service.run(
      `insert into beauty_visits (id, slot, service, client, master, org, branch, start, "end", price)
       values (?, 'slot', 's', ?, ?, ?, 'north', ?, ?, 900)`,
      id,
      anna.account,
      vera.account,
      org,
      visit.start,
      visit.end,
    );
  const end = (id: string, action: string) => post(boris, "online-action", { branch: "", id, action });
  expect(await end("done", "complete")).toEqual([422, "Визит ещё не начался."]);
  clock.now = visit.start;
  // The calls run in this order. Completing the same visit twice succeeds both times, and the
  // stock check below finds a single write-off.
  expect([await end("done", "complete"), await end("done", "complete"), await end("off", "cancel")]).toEqual(
    Array(3).fill([200, true]),
  );
  // A completed visit can't be cancelled any more, and a private one doesn't exist for the salon's
  // office, hence 422 and 404.
  expect([(await end("done", "cancel"))[0], (await end("private", "cancel"))[0]]).toEqual([422, 404]);
  // completing a visit writes off its materials
  expect(service.all("select source, visit from stock_visits")).toEqual([{ source: "online", visit: "done" }]);
  // The private visit is missing for the owner too, as the exact list below shows.
  const { onlineVisits, audit } = await state(undefined, anna);
  expect(onlineVisits).toEqual([
    {
      id: "done",
      branch: "north",
      start: visit.start,
      end: visit.end,
      price: 900,
      status: "completed",
      title: "Укладка",
      clientName: "Анна",
      staffName: "Вера",
      staff: vera.account,
    },
    expect.objectContaining({ id: "off", status: "cancelled" }),
  ]);
  // The newest entry comes first, so the cancellation stands before the completion.
  expect(audit.map(({ action }: { action: string }) => action).slice(0, 2)).toEqual([
    "Отменено: онлайн-запись «Укладка»",
    "Завершено: онлайн-запись «Укладка»",
  ]);
});
