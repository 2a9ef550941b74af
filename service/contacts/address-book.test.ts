/*
 * Checks the address book through its HTTP routes with two people: the owner of the entries, and a
 * member whose login has a phone number by which an entry can find him. Each test begins with a
 * fresh service and saves through one helper, so that a case names just the fields that matter to
 * it.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;

beforeEach(() => {
  world = openTestService();
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
  world.service.run("insert into logins (contact, account, confirmed) values ('+79161234567', ?, 0)", boris.account);
});

/**
 * The defaults alone are refused, since phone and email are both empty; a valid entry has to add
 * at least one.
 */
const save = (more: Record<string, unknown>) =>
  anna.post("/api/address-book", { action: "save", name: "Боря", phone: "", email: "", ...more });

test.each([
  ["neither phone nor e-mail", {}],
  ["no name", { name: " ", email: "b@mail.example" }],
  ["a phone that is none", { phone: "12" }],
  ["a broken e-mail", { email: "b@" }],
])("an entry with %s is refused", async (_, more) => {
  expect((await save(more)).status).toBe(400);
  expect((await anna.get("/api/address-book")).body).toEqual([]);
});

test("an entry finds its member, and only its owner can change it", async () => {
  // Written differently from the number in the login, so the match needs both in the same form.
  const { id } = (await save({ phone: "8 (916) 123-45-67" })).body;
  const members = async () => (await anna.get("/api/address-book/members")).body;
  expect(await members()).toMatchObject([{ contact: id, member: boris.account, canCall: true }]);
  // The member decides about calls: refusing them from this peer leaves him in the list and turns
  // canCall off.
  await boris.post("/api/communication-preferences", { peer: anna.account, calls: false, voice: true });
  expect(await members()).toMatchObject([{ canCall: false }]);
  const foreign = await boris.post("/api/address-book", { action: "save", id, name: "Чужой", phone: "+79161234567" });
  expect(foreign.status).toBe(404);
  // Deleting somebody else's entry removes nothing, as the next line shows.
  await boris.post("/api/address-book", { action: "delete", id });
  expect((await anna.get("/api/address-book")).body).toMatchObject([{ id, name: "Боря", phone: "+79161234567" }]);
  await boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active: true });
  expect(await members()).toEqual([]);
});

test("a shared contact is one message", async () => {
  const contact = (await save({ phone: "+79161234567" })).body.id;
  const target = (await anna.post("/api/chats", { peer: boris.account })).body.id;
  const form = { contact, message_id: "m1", scope: "chat", target };
  // The same message_id is sent twice, as after a lost answer. Both requests get the same reply,
  // but the thread holds one message.
  for (let tries = 0; tries < 2; tries++)
    expect((await anna.post("/api/address-book/share", form)).body).toEqual({ ok: true });
  const { messages } = (await boris.get(`/api/thread?scope=chat&target=${target}`)).body;
  expect(messages).toMatchObject([{ id: "m1", body: "Боря\n+79161234567", sender: anna.account }]);
});

test("a save that is pressed again adds nothing", async () => {
  const entry = { phone: "+79161234567", comment: "Сосед" };
  const { id } = (await save(entry)).body;
  expect((await save(entry)).body.id).toBe(id);
  // Another comment makes another entry, although name and phone are equal.
  expect((await save({ ...entry, comment: "Сосед сверху" })).body.id).not.toBe(id);
});

test("a number without its country is one of the owner's own country", async () => {
  // This login gives the owner the code +375, which takes the place of the leading 8 and 0: 8
  // (029) becomes +375 29. A number with a written country keeps its own.
  world.service.run("insert into logins (contact, account, confirmed) values ('+375297654321', ?, 0)", anna.account);
  expect((await save({ phone: "8 (029) 123-45-67" })).body.phone).toBe("+375291234567");
  expect((await save({ phone: "+7 916 123-45-67" })).body.phone).toBe("+79161234567");
});
