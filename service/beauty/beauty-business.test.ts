/*
 * Checks a salon's staff, branches and services through the HTTP API, and how they decide what
 * clients can find and book. Each test opens its own salon, sends requests as its people, and
 * reads roles or public services directly from the service where a page wouldn't show them. Arrays
 * of awaited calls are evaluated from left to right, so the order inside an expectation is part of
 * the scenario.
 */
import { expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";
import { isPublicService, roleIn } from "./beauty-business";

/** Anna's salon with one branch. The other people have nicknames by which they can be invited. */
async function openSalon() {
  const world = openTestService();
  // map returns an array of unknown length, so the cast states that there are exactly three
  // people. The nickname is also the name given to world.person.
  const [anna, boris, vera] = ["anna", "boris", "vera"].map((nickname) => {
    const person = world.person(nickname);
    world.service.run("update accounts set nickname = ? where id = ?", nickname, person.account);
    return person;
  }) as [TestBrowser, TestBrowser, TestBrowser];
  const post = (person: TestBrowser, path: string, body: object) => person.post(`/api/beauty-business/${path}`, body);
  const business = (await post(anna, "create", { title: "Студия", requestId: "o1" })).body.id as string;
  await post(anna, "branch", { business, title: "Центр", address: "Тверская, 1", requestId: "b1" });
  const details = async (person: TestBrowser) =>
    (await person.get(`/api/beauty-business/details?business=${business}`)).body;
  // The branch id is read back from the details, as the answer to its creation isn't used here.
  const branch = (await details(anna)).branches[0].id as string;
  const haircut = { business, branch, title: "Стрижка", nickname: "@Boris", price: 1500, duration: 60, room: "" };
  return { ...world, anna, boris, vera, business, branch, details, post, haircut };
}

test("who is invited works there once he has accepted, until he leaves or is dismissed", async () => {
  const { service, anna, boris, business, details, post } = await openSalon();
  const invite = { business, nickname: "@Boris", role: "manager" };
  const role = () => roleIn(service, business, boris.account);
  // A pair of counts: open invitations, then salons where Boris works. Accepting moves him from
  // [1, 0] to [0, 1].
  const lists = async () => [
    (await boris.get("/api/beauty-business/invitations")).body.length,
    (await boris.get("/api/beauty-business/list")).body.length,
  ];
  const respond = async (accept: boolean) => (await post(boris, "respond", { business, accept })).status;

  await post(anna, "invite", invite);
  // An invitation alone gives no role.
  expect([role(), await lists()]).toEqual([null, [1, 0]]);
  expect([await respond(true), await respond(true), role(), await lists()]).toEqual([200, 200, "manager", [0, 1]]);
  expect((await post(anna, "invite", invite)).status).toBe(200);
  // Repeating the same invitation is harmless, but it can't be used to change the role of somebody
  // who already works there.
  expect((await post(anna, "invite", { ...invite, role: "master" })).status).toBe(422);
  // toMatchObject compares the length of arrays too, so Boris is the one member listed, and the
  // owner isn't among them.
  expect((await details(boris)).members).toMatchObject([{ peer: boris.account, name: "boris", status: "active" }]);

  // Leaving twice succeeds like accepting twice. After that the old invitation is used up, and he
  // needs a new one to return.
  expect([await respond(false), await respond(false), role(), await respond(true)]).toEqual([200, 200, null, 422]);
  await post(anna, "invite", invite);
  await respond(true);
  await post(anna, "revoke", { business, peer: boris.account });
  expect([role(), await respond(true)]).toEqual([null, 422]);
  // A dismissed member stays in the owner's list with this status, though he himself can't open
  // the details any more.
  expect((await details(anna)).members[0].status).toBe("revoked");
  expect((await boris.get(`/api/beauty-business/details?business=${business}`)).status).toBe(403);
});

test("only the owner changes staff, branches and services", async () => {
  const { anna, boris, vera, business, post, haircut } = await openSalon();
  await post(anna, "invite", { business, nickname: "boris", role: "manager" });
  await post(boris, "respond", { business, accept: true });
  const changes: [string, object][] = [
    ["branch", { business, title: "Мой", address: "Мой" }],
    ["invite", { business, nickname: "vera", role: "master" }],
    ["revoke", { business, peer: boris.account }],
    ["service", { ...haircut, id: "s1" }],
  ];
  // Boris is a manager and Vera has no part in the salon, and both get 403. The path stands on
  // both sides so that a failure shows which change went through.
  for (const person of [boris, vera])
    for (const [path, body] of changes) expect([path, (await post(person, path, body)).status]).toEqual([path, 403]);
  // Vera was not invited at all, which gives 404; somebody whose invitation is used up gets 422.
  expect((await post(vera, "respond", { business, accept: true })).status).toBe(404);
});

test("a service is public while its master works there, and a repeated form makes no second one", async () => {
  const { service, anna, boris, business, details, post, haircut } = await openSalon();
  const found = () => service.all(`select id from beauty_services where ${isPublicService("beauty_services")}`).length;
  // The form is sent twice with the same id, and the second one succeeds without adding a service.
  for (const status of [200, 200]) expect((await post(anna, "service", { ...haircut, id: "s1" })).status).toBe(status);
  const changed = await post(anna, "service", { ...haircut, id: "s1", price: 2000 });
  // The same id with another price isn't a repetition, so it is refused. The price of 1500
  // expected below shows that nothing was changed.
  expect([changed.status, changed.body.code]).toEqual([409, "request-taken"]);
  expect((await post(anna, "service", { ...haircut, id: "s2", branch: "elsewhere" })).status).toBe(422);

  const { services, members } = await details(anna);
  expect(services).toEqual([
    { id: "s1", title: "Стрижка", master_name: "boris", price: 1500, duration: 60, active: true },
  ]);
  // Adding the service has invited its master too: Boris is pending without a separate invitation,
  // and the service isn't public yet.
  expect([members[0].status, found()]).toEqual(["pending", 0]);
  await post(boris, "respond", { business, accept: true });
  // Once he accepts, the service is public, but the details that Boris gets as a master list no
  // services.
  expect([found(), (await details(boris)).services]).toEqual([1, []]);
  await post(anna, "revoke", { business, peer: boris.account });
  expect([found(), (await details(anna)).services[0].active]).toEqual([0, false]);
});

test("nobody becomes a master without a name, and those who are already aren't found or booked", async () => {
  const { service, anna, boris, vera, business, post, haircut } = await openSalon();
  // Returns the result of the update, which is truthy when a row was changed. The expectation with
  // && below relies on that.
  const setName = ({ account }: TestBrowser, name: string) =>
    service.run("update accounts set profile = json_set(profile, '$.name', ?) where id = ?", name, account);
  setName(anna, "");
  // Anna names herself as the master while her own name is empty, so owning the salon is no
  // exception.
  expect((await post(anna, "service", { ...haircut, nickname: "anna", id: "s0" })).status).toBe(422);
  expect((await post(anna, "service", { ...haircut, id: "s1" })).status).toBe(200);
  const accept = async () => (await post(boris, "respond", { business, accept: true })).status;
  setName(boris, "");
  // The first answer comes while the name is empty. The refusal leaves the invitation open, so the
  // same request works after the name is set.
  expect([await accept(), setName(boris, "Борис") && (await accept())]).toEqual([422, 200]);

  const openTime = async (id: string, hours: number) =>
    (await boris.post("/api/beauty/slots", { id, service: "s1", start: service.now() + hours * 3_600_000 })).status;
  const seen = async (person: TestBrowser) => (await person.get("/api/beauty/services")).body.length;
  const times = async () => (await vera.get("/api/beauty/slots?service=s1")).body.length;
  const book = async () => (await vera.post("/api/beauty/book", { id: "v1", slot: "t1" })).status;
  expect([await openTime("t1", 5), await seen(vera), await times()]).toEqual([200, 1, 1]);
  setName(boris, "");
  // The slot t1 still exists, but neither it nor the service is found without a master's name, and
  // knowing the id doesn't help to book it.
  expect([await openTime("t2", 9), await seen(vera), await times(), await book()]).toEqual([422, 0, 0, 422]);
  // The master himself still sees his service, so the rule about names hides it just from others.
  expect(await seen(boris)).toBe(1);
  setName(boris, "Борис");
  // The key v1 was refused above and is accepted now. The slot came back with the name, without
  // being opened again.
  expect([await seen(vera), await times(), await book()]).toEqual([1, 1, 200]);
});

test("nobody is invited past a block", async () => {
  const { anna, boris, business, post } = await openSalon();
  await boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active: true });
  // Boris blocked Anna, so his nickname gives her 404, as if there were nobody to invite, and not
  // a refusal that mentions a block.
  expect((await post(anna, "invite", { business, nickname: "boris", role: "master" })).status).toBe(404);
});
