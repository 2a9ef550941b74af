/*
 * Checks profiles, the search for people, nicknames, phone numbers, account details, photos and
 * call preferences through the routes of a test service. Anna mostly changes her data, and Boris
 * looks at what others get to see. Where a test needs a state such as an account with a phone
 * number, it writes to the database directly and moves the clock itself.
 */
import { beforeEach, expect, test } from "vitest";
import { mayLack } from "../../src/kit/may-lack";
import { addSamples, welcome } from "../samples/samples";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;

// A new service for each test, so a profile, block or nickname from one test can't change the
// result of the next.
beforeEach(() => {
  world = openTestService();
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
});

const territory = {
  country: "Россия",
  city: "Казань",
  districts: ["Вахитовский"],
  lat: 55.79,
  lng: 49.12,
  radius: 10,
  active: true,
};
/**
 * The spaces around the name are there to be trimmed. The place is the same as that of the
 * territory, so both lead to one point on the map.
 */
const profile = {
  name: " Анна Белова ",
  bio: "",
  role: "Мастер",
  roles: ["Мастер", "Клиент"],
  courier: "",
  invite_policy: "all",
  invite_allow: [],
  allow_messages: true,
  allow_calls: true,
  territories: [territory],
  country: "Россия",
  city: "Казань",
  district: "Вахитовский",
  lat: 55.79,
  lng: 49.12,
  radius: 10,
};

// The form also carries dating_consent, which readProfile doesn't read: an unknown field is left
// out, not refused.
test("lists come as lists and go back as JSON text; others never see the exact place", async () => {
  expect((await anna.post("/api/profile", { ...profile, dating_consent: "on" })).body).toEqual({ ok: true });
  const own = (await anna.get("/api/me")).body.profile;
  expect(own).toMatchObject({ name: "Анна Белова", roles: '["Мастер","Клиент"]', lat: 55.79 });
  expect(JSON.parse(own.territories)).toEqual([territory]);
  const [seen] = (await boris.get("/api/people?q=белова")).body;
  expect(seen).toMatchObject({ id: anna.account, roles: ["Мастер", "Клиент"], territories: [{ city: "Казань" }] });
  // Looks through the whole answer as text, because the latitude could also slip out through a
  // territory and not just through the profile's own fields.
  expect(JSON.stringify(seen)).not.toContain("55.79");
});

// Each row spoils one field of a profile that is otherwise accepted, so the refusal can come from
// that field alone.
test.each([
  ["no name", { name: " " }],
  ["no role", { roles: [] }],
  ["an unknown role", { roles: ["Админ"] }],
  ["half a point", { lng: null }],
  ["a point off the globe", { lat: 91 }],
])("a profile with %s is refused and changes nothing", async (_, more) => {
  expect((await anna.post("/api/profile", { ...profile, ...more })).status).toBe(400);
  // The name is still the one that the person was created with, not "Анна Белова": the form is
  // read completely before anything is written.
  expect((await anna.get("/api/me")).body.profile.name).toBe("Анна");
});

test("people are found by place and distance, role and nickname", async () => {
  await anna.post("/api/profile", profile);
  await anna.post("/api/public-identity", { nickname: "@Anna_Bel", phone_visibility: "none" });
  const found = async (query: string) =>
    (await boris.get(`/api/people?${query}`)).body.map((one: { id: string }) => one.id);
  // This centre is less than 2 km from her point, well within 20 km. The second case below asks
  // from a place more than 1000 km away.
  const near = "lat=55.8&lng=49.1&radius=20";
  // Several roles must all be met: she is "Мастер" but not "Курьер", so the pair finds nobody. The
  // words of q may come in any order, but each must fit. Neither the @ nor capital letters matter.
  const cases: [string, boolean][] = [
    [`${near}&role=${encodeURIComponent("Мастер")}`, true],
    ["lat=59.9&lng=30.3&radius=50", false],
    [`role=${encodeURIComponent("Мастер")}&role=${encodeURIComponent("Курьер")}`, false],
    ["q=%40anna_bel", true],
    ["q=белова анна", true],
    ["q=белова борис", false],
    [`district=${encodeURIComponent("вахитовский")}`, true],
    [`city=${encodeURIComponent("Москва")}`, false],
  ];
  // The query stands in both compared pairs, so that a failure shows which case it was.
  for (const [query, isFound] of cases)
    expect([query, (await found(query)).includes(anna.account)]).toEqual([query, isFound]);
});

test("one and the same territory must meet country, city, district and circle; a whole one includes its parts", async () => {
  // No districts means the whole city, therefore "Адлер" is found here although it is named
  // nowhere.
  const sochi = { ...territory, city: "Сочи", districts: [], lat: 43.6, lng: 39.73 };
  // No city means the whole country. Without a point this territory can't meet a circle, which is
  // why the last case below finds nobody.
  const turkey = { ...territory, country: "Турция", city: "", districts: [], lat: null, lng: null };
  const off = { ...territory, city: "Пермь", active: false };
  // "РФ" must count as "Россия", just as "Russia" does in a query.
  const samara = { ...territory, country: "РФ", city: "Самара" };
  await anna.post("/api/profile", { ...profile, territories: [territory, sochi, turkey, off, samara] });
  const kazan = { lat: "55.8", lng: "49.1", radius: "20" };
  // The cases with a circle show that conditions don't add up across territories: the circle
  // around Казань is met by the first territory and the city "Сочи" by the second, but no single
  // one meets both. "Пермь" fails because its territory isn't active.
  const cases: [Record<string, string>, boolean][] = [
    [{ country: "турция" }, true],
    [{ country: "Турция", city: "Анталья", district: "Лара" }, true],
    [{ country: "Россия", city: "Сочи", district: "Адлер" }, true],
    [{ country: "Россия", city: "Казань", district: "Адлер" }, false],
    [{ country: "Весь мир", city: "казань" }, true],
    [{ country: "Russia", city: "Казань" }, true],
    [{ city: "Стамбул" }, true],
    [{ city: "Самара" }, true],
    [{ city: "Берлин" }, false],
    [{ city: "Пермь" }, false],
    [kazan, true],
    [{ ...kazan, city: "Казань" }, true],
    [{ ...kazan, city: "Сочи" }, false],
    [{ ...kazan, country: "Турция" }, false],
  ];
  for (const [query, isFound] of cases) {
    const found = (await boris.get(`/api/people?${new URLSearchParams(query)}`)).body as { id: string }[];
    expect([query, found.some(({ id }) => id === anna.account)]).toEqual([query, isFound]);
  }
});

test("without a radius an own territory is searched, unless a place is named", async () => {
  // The parameter area counts active territories from 0. The first entry here is inactive and gets
  // no number, so area=0 is the whole of "Казань" and area=1 is "Сочи".
  const places = [
    { ...territory, active: false },
    { ...territory, districts: [] },
    { ...territory, city: "Сочи", districts: [] },
  ];
  await boris.post("/api/profile", { ...profile, territories: places });
  await anna.post("/api/profile", profile);
  const post = (client_id: string, city: string) =>
    anna.post("/api/posts", { kind: "post", client_id, body: city, audience: "all", country: "", city });
  await post("kazan", "Казань");
  // A post without a city belongs to no territory, and the search by area below doesn't return it.
  await post("nowhere", "");
  const found = async (list: string, query: string) =>
    (await boris.get(`/api/${list}${query}`)).body.map((one: { id: string }) => one.id);
  expect(await found("posts", "?kind=post&area=0")).toEqual(["kazan"]);
  expect(await found("posts", "?kind=post&area=1")).toEqual([]);
  // The named city wins over area=1, which alone would have looked in "Сочи". The circle in the
  // last line does the same for people.
  expect(await found("posts", `?kind=post&area=1&city=${encodeURIComponent("Казань")}`)).toEqual(["kazan"]);
  expect(await found("people", "?area=0")).toContain(anna.account);
  expect(await found("people", "?area=1")).not.toContain(anna.account);
  expect(await found("people", "?area=1&lat=55.8&lng=49.1&radius=20")).toContain(anna.account);
});

// Boris moves east in 40 steps of 50 m and asks twice at each. If the answers changed at different
// steps for two near addresses, he could work out which one is hers.
test("distances do not tell where somebody lives, only about where", async () => {
  const answers = async (lat: number, lng: number) => {
    await anna.post("/api/profile", { ...profile, lat, lng, territories: [{ ...territory, lat, lng }] });
    const found: unknown[] = [];
    for (let metres = 0; metres < 2000; metres += 50) {
      // At this latitude one degree of longitude is about 62,600 m, so 50 m are about 0.0008
      // degrees.
      const from = `lat=55.8&lng=${49.1 + metres / 62_600}`;
      found.push((await boris.get(`/api/people?${from}`)).body.map((one: { distance?: number }) => one.distance));
      // The number of hits within a radius is compared as well, because the step at which she
      // enters the circle would give her place away even without any distance in the answer.
      found.push((await boris.get(`/api/people?${from}&radius=1.23`)).body.length);
    }
    return found;
  };
  // two addresses 500 m apart give the same answers
  expect(await answers(55.7961, 49.1064)).toEqual(await answers(55.8002, 49.1096));
});

test("a nickname belongs to one account", async () => {
  const identity = { nickname: "@Anna_Bel", phone_visibility: "all" };
  expect((await anna.post("/api/public-identity", identity)).status).toBe(200);
  // Saving one's own nickname again is no conflict.
  expect((await anna.post("/api/public-identity", identity)).status).toBe(200);
  // Without the @ and in small letters it is still the same nickname, so the second account is
  // refused.
  expect((await boris.post("/api/public-identity", { ...identity, nickname: "anna_bel" })).status).toBe(409);
  expect((await anna.get("/api/public-identity")).body).toEqual({
    nickname: "anna_bel",
    phone_visibility: "all",
    phone: "",
  });
});

test.each([
  ["none", false, ""],
  ["contacts", false, ""],
  ["contacts", true, "+79001234567"],
  ["all", false, "+79001234567"],
])("a phone shown to %s (reader is a contact: %s)", async (visibility, isContact, phone) => {
  // The number goes straight into the table, which spares the test a whole sign-in by phone.
  world.service.run("insert into logins (contact, account, confirmed) values ('+79001234567', ?, 0)", anna.account);
  await anna.post("/api/public-identity", { nickname: "anna", phone_visibility: visibility });
  // Anna's own list decides: "contacts" shows the number to those whom she has entered, so this
  // line makes the difference between the second and the third row.
  await anna.post("/api/privacy", { kind: "contacts", peer: boris.account, active: isContact });
  // it doesn't matter that the reader has her as a contact: she hasn't allowed it
  await boris.post("/api/privacy", { kind: "contacts", peer: anna.account, active: true });
  expect((await boris.get(`/api/peer-contact?peer=${anna.account}`)).body.phone).toBe(phone);
});

test("a second number isn't shown until its owner hides the first and shows one anew", async () => {
  const add = (contact: string) => {
    // The clock moves before each number is added, so that no two have the same time and their
    // order is certain.
    world.clock.now += 1;
    world.service.run("insert into logins values (?, ?, ?)", contact, anna.account, world.clock.now);
  };
  const show = (phone_visibility: string) => anna.post("/api/public-identity", { nickname: "anna", phone_visibility });
  // Compares what the owner is told with what Boris sees. The two must agree while the number is
  // shown to all.
  const shown = async () => {
    const { phone } = (await anna.get("/api/public-identity")).body;
    expect((await boris.get(`/api/peer-contact?peer=${anna.account}`)).body.phone).toBe(phone);
    return phone;
  };
  await show("all");
  add("+79000000001");
  add("+79000000002");
  expect(await shown()).toBe("+79000000001");
  // The visibility was "all" already, so saving it again isn't a new choice and the first number
  // stays.
  await show("all");
  expect(await shown()).toBe("+79000000001");
  // Hiding ends the old choice, and the owner is now offered the second number. Showing it again
  // fixes that choice at the present time, so the third number, added later, changes nothing.
  await show("none");
  expect((await anna.get("/api/public-identity")).body.phone).toBe("+79000000002");
  await show("all");
  add("+79000000003");
  expect(await shown()).toBe("+79000000002");
});

test("details change one by one; a caption is counted in signs as people see them", async () => {
  const save = async (body: unknown) => (await anna.post("/api/account-details", body)).status;
  // This family is one visible sign but seven code points: four people and three joiners. Fifty of
  // them are 350 code points and still fit, while 51 plain letters in the next line don't.
  expect(await save({ caption: "👨‍👩‍👧‍👦".repeat(50), accountType: "personal" })).toBe(200);
  expect(await save({ caption: "я".repeat(51) })).toBe(400);
  // 2001 was no leap year, so this day doesn't exist, though it has the right form.
  expect(await save({ birth: "2001-02-29" })).toBe(400);
  expect(await save({ birth: "2001-02-28" })).toBe(200);
  // Only the caption is sent here. The account type and the date of birth from the earlier
  // requests must survive, as the next check shows.
  expect(await save({ caption: " Привет " })).toBe(200);
  const details = (await anna.get("/api/account-details")).body;
  expect(details).toMatchObject({ caption: "Привет", accountType: "personal", avatar: false, birth: "2001-02-28" });
  expect(details.age).toBeGreaterThan(18);
});

// The requests claim to send a PNG throughout, but the JPEG comes back as image/jpeg, because the
// type is taken from the bytes.
test("a photo is a photo, and a block hides it", async () => {
  const put = (body: BodyInit) =>
    anna.fetch("/api/avatar", { method: "POST", body, headers: { "content-type": "image/png" } });
  expect((await put("<script>")).status).toBe(415);
  // One byte more than 3 MiB. The zeros are no photo either, but the size is checked first, hence
  // 413 and not 415.
  expect((await put(new Uint8Array(3 * 1024 * 1024 + 1))).status).toBe(413);
  expect((await put(new Uint8Array([0xff, 0xd8, 0xff, 0xe0]))).status).toBe(200);
  const seen = () => boris.fetch(`/api/peer-avatar?peer=${anna.account}`);
  expect((await seen()).headers.get("content-type")).toBe("image/jpeg");
  await anna.post("/api/privacy", { kind: "blocks", peer: boris.account, active: true });
  expect((await seen()).status).toBe(404);
  // Readers who announce that a photo may be lacking, and image elements of a page, get an empty
  // 204 in place of the 404 above.
  for (const headers of [mayLack, { "sec-fetch-dest": "image" }])
    expect((await boris.fetch(`/api/peer-avatar?peer=${anna.account}`, { headers })).status).toBe(204);
  expect((await boris.get(`/api/peer-contact?peer=${anna.account}`)).status).toBe(404);
});

// The peer "*" stands for everybody. The choice must be the same in both places: a no given here
// appears in the profile, and a profile saved with calls allowed lifts it again.
test("a general no to calls is the profile's own box", async () => {
  const all = { peer: "*", calls: false, voice: true };
  expect((await anna.post("/api/communication-preferences", all)).body).toEqual(all);
  expect((await anna.get("/api/me")).body.profile.allow_calls).toBe(false);
  await anna.post("/api/profile", profile);
  expect((await anna.get("/api/communication-preferences?peer=*")).body.calls).toBe(true);
});

test("whoever has no profile yet can switch his calls off, too", async () => {
  const vera = world.person("Вера");
  const none = { peer: "*", calls: false, voice: true };
  // A test person starts with a profile, so it is taken away here. The no to calls then has no
  // profile to go into and must be kept elsewhere.
  world.service.run("update accounts set profile = null where id = ?", vera.account);
  expect((await vera.post("/api/communication-preferences", none)).body).toEqual(none);
  // The first profile saved says no as well, so nothing changes. The next one says yes and must
  // outweigh the no from before.
  await vera.post("/api/profile", { ...profile, allow_calls: false });
  expect((await vera.get("/api/communication-preferences?peer=*")).body).toEqual(none);
  await vera.post("/api/profile", profile);
  expect((await vera.get("/api/communication-preferences?peer=*")).body.calls).toBe(true);
});

test("a new account starts with conversations, an old one keeps its own", async () => {
  const empty = openTestService();
  addSamples(empty.service);
  const vera = empty.person("Вера");
  empty.service.atomic(() => welcome(empty.service, vera.account));
  const inbox = (await vera.get("/api/inbox")).body;
  expect(inbox.length).toBeGreaterThan(4);
  // Opens each conversation of the inbox, because a row in the list alone doesn't prove that its
  // messages can be read.
  for (const row of inbox) {
    const { body } = await vera.get(`/api/thread?scope=${row.scope}&target=${row.id}`);
    expect(body.messages.length).toBeGreaterThan(0);
  }
  addSamples(world.service);
  expect((await anna.get("/api/people")).body).toHaveLength(2);
});
