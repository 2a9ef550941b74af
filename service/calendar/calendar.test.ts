/*
 * Runs the calendar through its HTTP routes with three people and a clock that stands at noon UTC
 * on 10 March 2026. The tests create stays, conversation events, notes and own entries by posting
 * forms, and then compare what each person's list contains. Two states, a membership that runs out
 * and an entry that lasts decades, are written into the tables directly. The service and its
 * people are made anew before each test, so none builds on another.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;

const hour = 3_600_000;
/**
 * Appends Z so that the times are read as UTC whatever the zone of the machine.
 */
const at = (time: string) => Date.parse(`${time}Z`);

beforeEach(() => {
  world = openTestService({ now: at("2026-03-10T12:00") });
  [anna, boris, vera] = [world.person("Анна"), world.person("Борис"), world.person("Вера")];
});

const place = { country: "Россия", city: "Казань", district: "", lat: null, lng: null };
/**
 * The extra fields are spread last, so a test can replace a single valid field with a wrong one,
 * or add a requestId.
 */
const add = (who: TestBrowser, title: string, start: string, hours = 1, more: object = {}) =>
  who.post("/api/events", { title, start: at(start), end: at(start) + hours * hour, ...place, ...more });
const events = async (who: TestBrowser): Promise<Record<string, unknown>[]> => (await who.get("/api/events")).body;
const titles = async (who: TestBrowser) => (await events(who)).map(({ title }) => title);

/** Anna rents out a flat, and Boris books a stay there. */
async function agree(start: string, end: string) {
  const offer = {
    kind: "Аренда",
    category: "Недвижимость",
    seller_type: "personal",
    item_condition: "unspecified",
    rental_period: "daily",
    audiences: [],
    publication_days: "30",
    title: "Студия",
    body: "У парка",
    photos: [],
    price: "2000",
    city: "Казань",
    district: "Центр",
    allow_messages: true,
    allow_calls: true,
  };
  const listing = (await anna.post("/api/listings", offer)).body.id;
  await boris.post("/api/rental-bookings", { listing, start, end });
  const { id } = (await boris.get("/api/rental-bookings/mine")).body[0];
  return (action: string) => anna.post("/api/rental-bookings", { listing, id, action });
}

test("a confirmed stay is in the calendars of both sides, one that is called off in none", async () => {
  const decide = await agree("2026-03-10", "2026-03-12");
  // A booking without an answer is still invisible to the guest who asked for it.
  expect(await events(boris)).toEqual([]);
  await decide("confirm");
  const stay = { booking_id: expect.any(String), city: "Казань", district: "Центр" };
  const days = (role: string) => [
    { ...stay, title: "Заезд: Студия", calendar_date: "2026-03-10", role, kind: "checkin" },
    { ...stay, title: "Выезд: Студия", calendar_date: "2026-03-12", role, kind: "checkout" },
  ];
  expect([await events(anna), await events(boris), await events(vera)]).toEqual([
    days("Вы хозяин"),
    days("Вы гость"),
    [],
  ]);
  // a stay doesn't block the calendar
  expect((await add(boris, "Музей", "2026-03-10T15:00")).status).toBe(200);
  await decide("cancel");
  expect([await events(anna), await titles(boris)]).toEqual([[], ["Музей"]]);
});

// Anna has the events as their sender, without any answer, while Boris needs one. Three events are
// made so that the later steps can take them away one at a time, each by a different means.
test("an event of a conversation comes with the answer «Пойду», and leaves with whatever takes it away", async () => {
  const chat = (await anna.post("/api/chats", { peer: boris.account })).body.id;
  const [scope, target] = ["chat", chat];
  const call = (name: string) => ({ id: name, scope, target });
  const create = (id: string) =>
    anna.post("/api/chat-events", {
      ...call(id),
      action: "create",
      title: id,
      description: "",
      location: "",
      startsAt: at("2026-03-11T10:00"),
      endsAt: at("2026-03-11T11:00"),
    });
  const answer = (id: string, status: string | null) =>
    boris.post("/api/chat-events", { action: "respond", id, status });
  for (const id of ["walk", "lunch", "film"]) expect((await create(id)).status).toBe(200);
  expect(await titles(boris)).toEqual([]);
  // A maybe is not enough for the calendar; the loop below turns it into going.
  await answer("walk", "maybe");
  expect(await titles(boris)).toEqual([]);
  for (const id of ["walk", "lunch", "film"]) await answer(id, "going");
  const start = at("2026-03-11T10:00");
  expect((await events(boris)).find(({ title }) => title === "walk")).toEqual({
    title: "walk",
    start,
    end: start + hour,
    chat_event_id: "walk",
    scope,
    target,
    expires: null,
  });
  // Sorted because the three begin at the same moment, so the time alone doesn't settle their
  // order.
  expect([(await titles(anna)).sort(), (await titles(boris)).sort(), await titles(vera)]).toEqual([
    ["film", "lunch", "walk"],
    ["film", "lunch", "walk"],
    [],
  ]);

  // Withdrawing the answer concerns Boris alone, whereas the cancelled event leaves both lists. Of
  // film, lunch and walk, Anna keeps film and walk, Boris only film.
  await answer("walk", null);
  await anna.post("/api/chat-events", { action: "cancel", id: "lunch" });
  expect([(await titles(anna)).sort(), await titles(boris)]).toEqual([["film", "walk"], ["film"]]);
  // The event shares its id with the message that stands for it, so deleting that message removes
  // the event.
  await anna.post("/api/message-action", { scope, target, message: "walk", action: "delete" });
  expect(await titles(anna)).toEqual(["film"]);
  // The block is Boris's, yet it hides the last event from Anna too, although she sent it.
  await boris.post("/api/privacy", { kind: "blocks", peer: anna.account, active: true });
  expect([await titles(anna), await titles(boris)]).toEqual([[], []]);
});

test("an event of a group is gone for who has no access any more", async () => {
  const form = { requestId: "r1", title: "Лыжи", topic: "Спорт", format: "Чат", access: "open", radius: "5" };
  const target = (await anna.post("/api/groups", { ...form, ...place, description: "Собираемся", rules: "" })).body.id;
  await boris.post("/api/groups/join", { group: target });
  const times = { startsAt: at("2026-03-11T10:00"), endsAt: at("2026-03-11T11:00") };
  const event = { id: "race", scope: "group", target, title: "Гонка", description: "", location: "", ...times };
  await anna.post("/api/chat-events", { action: "create", ...event });
  await boris.post("/api/chat-events", { action: "respond", id: "race", status: "going" });
  const end = at("2026-03-10T13:00");
  // The membership is to end at 13:00, an hour after the clock's start and long before the race,
  // so that only access decides whether the event is shown.
  world.service.run("update members set expires = ? where chat = ? and account = ?", end, target, boris.account);
  expect(await events(boris)).toMatchObject([{ title: "Гонка", expires: end }]);
  // The clock stands exactly on the expiry: the query wants a later one, so the membership is
  // already over.
  world.clock.now = end;
  expect([await titles(anna), await titles(boris)]).toEqual([["Гонка"], []]);
});

test("dated notes are there unless they lie in the archive or the bin", async () => {
  const notebook = (await anna.post("/api/notebooks", { title: "Дом" })).body.id;
  const write = async (body: string, due: number | null) => {
    const note = { notebook, body, due_at: due, pinned: false, media: null, id: null, revision: null };
    return (await anna.post("/api/note-operations", { operation: `o${due}`, ...note })).body.id;
  };
  const due = at("2026-03-11T09:00");
  const note = await write("Вода", due);
  await write("Без даты", null);
  expect(await events(anna)).toEqual([{ title: "Вода", start: due, note_id: note, notebook }]);
  // This entry lasts from 8:30 to 9:30, across the note at 9:00, and is accepted because notes
  // block no time.
  expect((await add(anna, "Встреча", "2026-03-11T08:30")).status).toBe(200);
  const move = (revision: number, state: string) =>
    anna.post("/api/notes", { action: "state", id: note, revision, state });
  // Each move raises the note's revision by one, and the next move names the new one. The count
  // includes the meeting, so 1 means that the note is gone and 2 that it is back.
  for (const [revision, state, count] of [
    [0, "archive", 1],
    [1, "trash", 1],
    [2, "active", 2],
  ] as const) {
    await move(revision, state);
    expect([state, (await events(anna)).length]).toEqual([state, count]);
  }
  expect(await events(boris)).toEqual([]);
});

test("the next thing stands first, what is over comes last", async () => {
  for (const [title, start] of [
    ["вчера", "2026-03-09T10:00"],
    ["завтра", "2026-03-11T10:00"],
    ["утром", "2026-03-10T08:00"],
    ["идёт", "2026-03-10T11:30"],
    ["вечером", "2026-03-10T19:00"],
  ] as const)
    await add(anna, title, start);
  const decide = await agree("2026-03-10", "2026-03-12");
  await decide("confirm");
  // At noon the day of arrival and the entry begun at 11:30 are not over, so they lead. The
  // morning entry ended at 9:00 and therefore stands behind the departure of 12 March, with
  // yesterday's last.
  const order = ["Заезд: Студия", "идёт", "вечером", "завтра", "Выезд: Студия", "утром", "вчера"];
  expect(await titles(anna)).toEqual(order);
});

test("own events don't overlap, and an answer that was lost is given again", async () => {
  for (let time = 0; time < 2; time += 1)
    expect((await add(anna, "Врач", "2026-03-11T10:00", 1, { requestId: "r1" })).status).toBe(200);
  // the form is sent again with a new id
  expect((await add(anna, "Врач", "2026-03-11T10:00")).status).toBe(200);
  // The same id with another day is a different request, so it is refused instead of being taken
  // for a repeat.
  expect((await add(anna, "Врач", "2026-03-12T10:00", 1, { requestId: "r1" })).body.code).toBe("request-taken");
  expect(await titles(anna)).toEqual(["Врач"]);

  const refused = await add(anna, "Каток", "2026-03-11T10:30");
  expect([refused.status, refused.body.error]).toEqual([
    409,
    "В это время у вас уже есть «Врач». Выберите другое время.",
  ]);
  // an entry may begin when another one ends, and other people have their own calendars
  for (const [who, start] of [
    [anna, "2026-03-11T11:00"],
    [anna, "2026-03-11T09:00"],
    [boris, "2026-03-11T10:30"],
  ] as const)
    expect((await add(who, "Каток", start)).status).toBe(200);
});

test("an event of decades, which an earlier version has taken, no longer takes the calendar", async () => {
  // These 744 hours are the longest that the route accepts; the update then stretches the entry to
  // 2062, which the form would be refused for.
  await add(anna, "Отпуск", "2026-03-10T10:00", 31 * 24);
  const end = at("2062-03-11T10:00");
  world.service.run("update own_events set ends_at = ?", end);
  expect((await add(anna, "Врач", "2026-03-11T10:00")).status).toBe(200);
  expect(await events(anna)).toMatchObject([{ title: "Отпуск", end }, { title: "Врач" }]);
});

test.each<[string, object]>([
  ["no title", { title: " " }],
  ["a title that is too long", { title: "я".repeat(121) }],
  ["an end before its beginning", { end: at("2026-03-11T09:00") }],
  ["a mistyped year in its end", { end: at("2062-03-11T11:00") }],
  ["no beginning", { start: null }],
  ["a time beyond all calendars", { end: 9e15 }],
  ["a place beyond the earth", { lat: 91, lng: 0 }],
])("%s is refused", async (_, fields) => {
  // Each case overrides one part of an otherwise valid form, so nothing else can cause the
  // refusal.
  expect((await add(anna, "Врач", "2026-03-11T10:00", 1, fields)).status).toBe(400);
  expect(await events(anna)).toEqual([]);
});

test("reminders are off until somebody wants them", async () => {
  const read = async (who: TestBrowser) => (await who.get("/api/calendar-preferences")).body;
  expect(await read(anna)).toEqual({ enabled: false, channel: "in_app" });
  await anna.post("/api/calendar-preferences", { enabled: true, channel: "in_app" });
  // The refused form also says false, so the next line shows that none of it was saved.
  expect((await anna.post("/api/calendar-preferences", { enabled: false, channel: "push" })).status).toBe(400);
  expect([(await read(anna)).enabled, (await read(boris)).enabled]).toEqual([true, false]);
});
