/*
 * Runs the salon's wallets and client documents through the HTTP routes of a test service and
 * compares replies, balances and texts. Each test starts with openSalon, which inserts the salon,
 * its branch and two members by SQL and saves one client through the API. The tests then write
 * with post and read the result back with get. post turns a reply into "ok" or a status with its
 * reason, so that a refusal can be matched as one string. The clock starts at a fixed moment that
 * the expiry checks and the date in a document depend on.
 */
import { expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

/** Half past midnight in Moscow. */
const now = Date.UTC(2026, 5, 9, 21, 30);

/** Anna's salon with one branch, its administrator Boris, its master Vera, and a client. */
async function openSalon() {
  const world = openTestService({ now });
  const { service } = world;
  const [anna, boris, vera] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
  service.run("insert into beauty_orgs values ('o', 'Студия', ?, 0)", anna.account);
  service.run("insert into beauty_branches values ('north', 'o', 'Север', 'Казань, 1')");
  // The owner isn't among the members: her rights come from the account in the beauty_orgs row.
  for (const [member, role] of [
    [boris, "manager"],
    [vera, "master"],
  ] as const)
    service.run("insert into beauty_members values ('o', ?, ?, 'accepted')", member.account, role);
  // Acts as the manager unless another person is given. The body is spread after the business, so
  // a test can name another one. A refusal becomes its status followed by its code or, without a
  // code, its message, such as "409 request-taken".
  const post = async (path: string, body: object, person: TestBrowser = boris) => {
    const { status, body: reply } = await person.post(`/api/beauty-crm/${path}`, { business: "o", ...body });
    return reply.ok === true ? "ok" : `${status} ${reply.code ?? reply.error}`;
  };
  const save = (kind: string, id: string, payload: object, branch = "") =>
    post("save", { kind, id, branch, version: 0, payload });
  // The name holds a placeholder and "$&", which String.replace would read as a pattern in a
  // replacement. Documents must print both exactly as they stand.
  await save("client", "maria", { name: "Мария {{цена}} $&", phone: "+7 905", note: "", marketingConsent: false });
  const get = async (path: string, person = boris) =>
    person.get(`/api/beauty-crm/${path}?business=o&branch=&month=2026-06`);
  return { ...world, anna, boris, vera, post, save, get };
}

test("a wallet is issued once, and its balance is the sum of its operations", async () => {
  const { post, get } = await openSalon();
  // Money is counted in hundredths: 150_050 is shown as 1 500,50.
  const gift = { client: "maria", kind: "certificate", title: "Новогодний", initial: 150_050, expires: now + 1000 };
  for (const _ of ["sent", "sent again after a lost answer"])
    expect(await post("wallet-create", { ...gift, id: "w1" })).toBe("ok");
  // The same id with another amount is a different request, so it is refused and not answered like
  // a repeat.
  expect(await post("wallet-create", { ...gift, initial: 1, id: "w1" })).toBe("409 request-taken");
  const loyalty = async () => (await get("loyalty")).body;
  const [{ id: wallet }] = (await loyalty()).wallets;
  const move = (id: string, action: string, quantity: number) =>
    post("wallet-move", { id, wallet, action, quantity, reason: "Визит" });
  // Both calls succeed, but one debit is booked: 150_050 - 100_000 leaves 50_050. That is why
  // 50_051 is refused on the next line, with 500,50 left.
  for (const _ of [1, 2]) expect(await move("m1", "debit", 100_000)).toBe("ok");
  expect(await move("m2", "debit", 50_051)).toMatch(/^422 .*осталось 500,50/);
  // a refused payment isn't stored, so the same id can be used for a smaller one
  expect(await move("m2", "debit", 50_050)).toBe("ok");
  // The balance is now 0, and a credit can bring it back up to the initial 150_050 at most. After
  // a credit of 1 the limit falls to 150_049, shown as 1 500,49.
  expect(await move("m3", "credit", 150_051)).toMatch(/^422 Вернуть можно не больше.*1.500,50/);
  expect(await move("m3", "credit", 1)).toBe("ok");
  expect(await move("m4", "credit", 150_050)).toMatch(/^422 .*1.500,49/);
  const { wallets, moves } = await loyalty();
  expect(wallets).toMatchObject([{ client: "maria", balance: 1, status: "active" }]);
  // The newest operation comes first, and the issue itself is the oldest one. The sum is 150_050 -
  // 100_000 - 50_050 + 1 = 1, the balance above; refused and repeated requests leave no row.
  expect(moves.map(({ delta }: { delta: number }) => delta)).toEqual([1, -50_050, -100_000, 150_050]);
});

test("points and visits are whole; what is frozen or over can't be spent, but given back", async () => {
  const { post, get, clock } = await openSalon();
  const visits = { client: "maria", kind: "package", title: "Массаж", expires: now + 1000 };
  // A part of a visit is malformed input and gives 400, while a day that has passed is a
  // well-formed request refused with 422. Neither uses up the id w1, which is issued right after.
  expect(await post("wallet-create", { ...visits, initial: 1.5, id: "w1" })).toMatch(/^400 .*визитов/);
  expect(await post("wallet-create", { ...visits, expires: now - 1, initial: 10, id: "w1" })).toMatch(/^422 Этот день/);
  await post("wallet-create", { ...visits, initial: 10, id: "w1" });
  await post("wallet-create", { ...visits, kind: "bonus", initial: 300, id: "w2" });
  // The wallet issued later comes first, so the package is at index 1 here and in the last check.
  const [bonus, sessions] = (await get("loyalty")).body.wallets;
  const move = (id: string, action: string) =>
    post("wallet-move", { id, wallet: sessions.id, action, quantity: 1, reason: "Визит" });
  const freeze = (wallet: string, status: string) => post("wallet-status", { wallet, status });
  expect(await freeze(bonus.id, "frozen")).toMatch(/^422/);
  expect(await freeze(sessions.id, "frozen")).toBe("ok");
  // A frozen wallet refuses the debit but accepts the credit, which makes 11 visits. The id m1 is
  // free again after its refusal and is used once the wallet is active.
  expect([await move("m1", "debit"), await move("m2", "credit")]).toEqual([
    expect.stringMatching(/^422 .*заморожен/),
    "ok",
  ]);
  await freeze(sessions.id, "active");
  expect(await move("m1", "debit")).toBe("ok");
  // One millisecond past the expiry at now + 1000.
  clock.now += 1001;
  expect([await move("m3", "debit"), await move("m4", "credit")]).toEqual([
    expect.stringMatching(/^422 .*истёк/),
    "ok",
  ]);
  // 10 issued, +1 while frozen, -1 when active, +1 after expiry. Unlike the certificate, a package
  // may rise above its initial quantity.
  expect((await get("loyalty")).body.wallets[1].balance).toBe(11);
});

test("a document keeps what was true on its day, with the price of the branch", async () => {
  const { post, get, save, anna, service } = await openSalon();
  const cut = { title: "Стрижка", type: "service", price: 150_000, duration: 60, category: "" };
  await save("catalog", "cut", cut);
  // Two overrides for the same service and branch, saved under different ids. The document must
  // show the later one, 540_050, and not the 1 or the catalogue's 150_000.
  for (const price of [1, 540_050]) await save("override", `price-${price}`, { item: "cut", price }, "north");
  // The outer space and line breaks must survive, and {{имя}} is a placeholder the service doesn't
  // know, so it has to stay in the text.
  const body =
    " {{организация}}\n{{объект}}, {{адрес}}\n{{клиент}} {{телефон}} {{дата}}\n{{услуга}}: {{цена}} {{имя}}\n";
  const text = { title: "Договор", version: 1, body };
  for (const _ of [1, 2]) expect(await post("template-create", { ...text, id: "t1" }, anna)).toBe("ok");
  // Title and version together are unique: a new id can't bring a second version 1, while the
  // repeated t1 above is answered with "ok".
  expect(await post("template-create", { ...text, id: "t2" }, anna)).toMatch(/^422 Версия 1/);
  const { templates } = (await get("documents")).body;
  expect(templates).toEqual([{ id: expect.any(String), title: "Договор", version: 1, created: now }]);

  // No branch is given. As the salon has one, the document takes its address and its price.
  const paper = { template: templates[0].id, client: "maria", branch: "", service: "cut" };
  for (const _ of [1, 2]) expect(await post("document-create", { ...paper, id: "d1" })).toBe("ok");
  expect(await post("document-create", { ...paper, service: "", id: "d2" })).toBe("ok");
  expect(await post("document-create", { ...paper, client: "nobody", id: "d3" })).toMatch(/^422/);
  // The newest document comes first. The repeated d1 and the refused d3 add nothing, so two are
  // left.
  const [empty, filled, ...others] = (await get("documents")).body.documents;
  expect(others).toEqual([]);
  expect(filled.body).toBe(
    " Студия\nСевер, Казань, 1\nМария {{цена}} $& +7 905 10.06.2026\nСтрижка: 5\u00A0400,50\u00A0₽ {{имя}}\n",
  );
  // Without a service, its title and price become blanks to fill in by hand.
  expect(empty.body).toContain("____________: ____________");
  for (const _ of [1, 2]) expect(await post("document-review", { id: filled.id })).toBe("ok");
  expect((await get("documents")).body.documents[1].status).toBe("reviewed");

  // with two branches, each document shows its own address
  service.run("insert into beauty_branches values ('south', 'o', 'Юг', 'Казань, 2')");
  await post("document-create", { ...paper, branch: "south", id: "d4" });
  const south = (await anna.get("/api/beauty-crm/documents?business=o&branch=south")).body.documents;
  expect(south).toMatchObject([{ body: expect.stringContaining("Юг, Казань, 2") }]);
  // The override belongs to the northern branch, so the southern one falls back to the catalogue
  // price of 150_000.
  expect(south[0].body).toContain("1\u00A0500,00");
});

test("an archived client keeps his name on his papers and wallets", async () => {
  const { post, get } = await openSalon();
  const points = { client: "maria", kind: "bonus", title: "За отзывы", initial: 1, expires: now };
  await post("wallet-create", { ...points, id: "w1" });
  // The client was saved from version 0 and so is at version 1, which archiving has to name.
  await post("archive", { kind: "client", id: "maria", version: 1 });
  // The archived client can't get a new wallet, yet the record stays in the state, marked as
  // archived, so that his name can still be found.
  expect(await post("wallet-create", { ...points, id: "w2" })).toMatch(/^422/);
  const { records } = (await get("state")).body;
  expect(records).toMatchObject([{ id: "maria", archived: true }]);
});

test("templates are the owner's, and a master has no part in any of it", async () => {
  const { post, get, boris, vera, anna, service } = await openSalon();
  const text = { title: "Договор", version: 1, body: "Текст", id: "t1" };
  expect(await post("template-create", text)).toMatch(/^403/);
  expect(await post("template-create", text, anna)).toBe("ok");
  const points = { client: "maria", kind: "bonus", title: "За отзывы", initial: 1, expires: now, id: "w1" };
  const template = (await get("documents")).body.templates[0].id;
  // parseInt takes the status from the start of a refusal. An "ok" would give NaN and fail the
  // comparison.
  const tries = async () => [
    (await get("documents", vera)).status,
    (await get("loyalty", vera)).status,
    Number.parseInt(await post("wallet-create", points, vera), 10),
    Number.parseInt(await post("document-create", { template, client: "maria", id: "d1" }, vera), 10),
  ];
  expect(await tries()).toEqual([403, 403, 403, 403]);
  // another salon can't see the document either
  service.run("insert into beauty_orgs values ('other', 'Другая', ?, 0)", vera.account);
  await post("wallet-create", points);
  const wallet = (await get("loyalty", boris)).body.wallets[0].id;
  const theirs = { business: "other", wallet, action: "debit", quantity: 1, reason: "Визит", id: "m1" };
  expect((await vera.post("/api/beauty-crm/wallet-move", theirs)).status).toBe(404);
});
