/*
 * Runs calls between three people against a test service, through the same requests that devices
 * send. Two clocks are at work: `clock.now` is the time the service reads and decides when calls
 * are missed or forgotten, while the fake timers drive only the wait of an idle request.
 * `openCalls` gives each test a fresh world with helpers to start, act on and list calls. The
 * tests follow a call through answer, rejection, timeout and cleanup, and check who is busy and
 * who may do what.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";

const offer = { type: "offer", sdp: "v=0 offer" };
const answer = { type: "answer", sdp: "v=0 answer" };
const busy = "Вы или собеседник уже участвуете в звонке";

// skips the six seconds that an idle device would wait
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

function openCalls() {
  const world = openTestService();
  const [anna, boris, vera] = ["Анна", "Борис", "Вера"].map((name) => world.person(name)) as [
    TestBrowser,
    TestBrowser,
    TestBrowser,
  ];
  const start = (from: TestBrowser, to: TestBrowser, more = {}) =>
    from.post("/api/calls", { action: "start", peer: to.account, mode: "audio", offer, ...more });
  const act = (who: TestBrowser, action: string, id: string, more = {}) =>
    who.post("/api/calls", { action, id, ...more });
  // With `active` this is the regular request of a device in a call, which also keeps the call
  // alive; without it, it is that of a device that only looks. The reply is awaited after moving
  // the timers, because an idle request would otherwise never be answered.
  const list = async (who: TestBrowser, active?: string) => {
    const reply = who.get(`/api/calls${active ? `?active=${active}` : ""}`);
    await vi.advanceTimersByTimeAsync(6000);
    return (await reply).body.items as Record<string, unknown>[];
  };
  const missed = async (who: TestBrowser) => (await who.get("/api/calls/missed")).body;
  return { ...world, anna, boris, vera, start, act, list, missed };
}

test("two people find each other, talk and part", async () => {
  const { anna, boris, start, act, list, missed } = openCalls();
  const { id } = (await start(anna, boris, { mode: "video" })).body;
  expect(await list(boris)).toEqual([
    expect.objectContaining({
      id,
      name: "Анна",
      status: "ringing",
      mode: "video",
      offer,
      notification_section: "chats",
    }),
  ]);
  const accepted = await act(boris, "accept", id, { answer });
  expect(accepted.body).toMatchObject({ id, callee: boris.account, status: "active" });
  expect(await list(anna, id)).toEqual([expect.objectContaining({ name: "Борис", status: "active", answer })]);
  expect((await act(anna, "end", id)).body).toEqual({ ok: true });
  // A call that has ended is no longer listed, so the empty list is how the other side learns that
  // it is over.
  expect(await list(boris, id)).toEqual([]);
  expect(await missed(boris)).toEqual({ items: [], unread: 0 });
  expect((await boris.get("/api/calls/history")).body.items).toEqual([
    { peer: anna.account, name: "Анна", mode: "video", status: "ended", created: expect.any(Number) },
  ]);
});

test("who is signed out in a talk leaves nobody behind in it", async () => {
  const { anna, boris, start, act, list } = openCalls();
  const { id } = (await start(anna, boris)).body;
  await act(boris, "accept", id, { answer });
  expect(await list(anna, id)).toHaveLength(1);
  const [session] = (await boris.get("/auth/sessions")).body;
  // After this, Boris's device can't send an `end` any more. Anna's next request finds that his
  // session is gone and ends the call.
  await boris.post("/auth/logout", { all: true, expectedSession: session.id });
  expect(await list(anna, id)).toEqual([]);
});

test("whoever talks or rings is busy for others, and also for who calls back at the same moment", async () => {
  const { anna, boris, vera, start, act, list } = openCalls();
  const { id } = (await start(anna, boris)).body;
  // The caller asks once for her call, which marks its start as received. Without this, her own
  // start in the loop below would delete the ringing call as one whose reply was lost, and she
  // wouldn't be busy.
  await list(anna, id);
  for (const [from, to] of [
    [boris, anna],
    [vera, anna],
    [vera, boris],
    [anna, vera],
  ] as const) {
    const { status, body } = await start(from, to);
    expect([status, body.error]).toEqual([409, busy]);
  }
  // of two people who call each other, the later one gets the incoming call
  expect((await list(boris)).map((call) => call.status)).toEqual(["ringing"]);
  // The caller hangs up, which frees both people for others.
  await act(anna, "end", id);
  expect((await start(vera, boris)).status).toBe(200);
});

test("who calls anew has left what no window of this browser holds any more, and nothing else", async () => {
  const { anna, boris, vera, person, start, act, list } = openCalls();
  const phone = person("Анна");
  // `held` notes the call under this session, and `alone` in a later start says that no window of
  // the browser holds a call any more.
  const { id } = (await start(anna, boris, { held: true })).body;
  await list(anna, id);
  // The phone is another session of Anna and has held nothing, so its `alone` frees nothing. The
  // same goes for Boris, whose device has only been rung.
  expect((await start(phone, vera, { alone: true })).body.error).toBe(busy);
  expect((await start(boris, vera, { alone: true })).body.error).toBe(busy);
  expect((await start(anna, vera)).body.error).toBe(busy);
  // This session did hold the call and now says that no window has it, so the old call ends before
  // the busy check.
  const next = await start(anna, boris, { held: true, alone: true });
  expect((await list(boris)).map((call) => call.id)).toEqual([next.body.id]);
  await act(boris, "accept", next.body.id, { answer, held: true });
  // Boris accepted with `held`, so his `alone` ends a running talk as well, and Anna then no
  // longer finds it.
  expect((await start(boris, vera, { alone: true })).status).toBe(200);
  expect(await list(anna, next.body.id)).toEqual([]);
});

test("a talk in a window of the release before, which no other one can see, goes on when a new window calls", async () => {
  const { anna, boris, vera, start, act, list } = openCalls();
  const { id } = (await start(anna, boris)).body;
  await list(anna, id);
  // The first start came without `held`, so there is no note by which `alone` could end the call,
  // and it goes on.
  expect((await start(anna, vera, { held: true, alone: true })).body.error).toBe(busy);
  await act(boris, "accept", id, { answer, held: true });
  expect((await start(anna, vera, { held: true, alone: true })).body.error).toBe(busy);
  expect(await list(anna, id)).toEqual([expect.objectContaining({ id, status: "active" })]);
  // the page of the other one is new, and has died
  expect((await start(boris, vera, { held: true, alone: true })).status).toBe(200);
});

test("an answer that is sent twice is one; a second device with another one learns that it came late", async () => {
  const { anna, boris, person, start, act, list } = openCalls();
  const phone = person("Борис");
  const { id } = (await start(anna, boris)).body;
  // Whichever answer comes second finds the call active with the same text and changes nothing.
  const replies = await Promise.all([act(boris, "accept", id, { answer }), act(boris, "accept", id, { answer })]);
  expect(replies.map(({ status }) => status)).toEqual([200, 200]);
  // The text of the answer tells a second device from a repeat, so this one must differ.
  const late = await act(phone, "accept", id, { answer: { ...answer, sdp: "v=0 another" } });
  expect([late.status, late.body.error]).toEqual([409, "На звонок ответили на другом устройстве."]);
  // closing another device or window doesn't end the call for those who talk
  await act(phone, "end", id);
  // Boris's device is in the talk and could end it, but `ringing` limits the request to a call
  // that still rings.
  await act(boris, "end", id, { ringing: true });
  expect((await list(anna, id))[0]).toMatchObject({ status: "active", answer });
});

test("a rejected call says so to its caller for a while, and to nobody else", async () => {
  const { anna, boris, clock, start, act, list, missed } = openCalls();
  const { id } = (await start(anna, boris)).body;
  // The second rejection finds the first one done and gets the same reply instead of an error.
  for (const _ of [1, 2]) expect((await act(boris, "reject", id)).body).toMatchObject({ id, status: "rejected" });
  expect((await list(anna, id))[0]).toMatchObject({ id, status: "rejected" });
  expect(await list(boris)).toEqual([]);
  expect((await missed(boris)).unread).toBe(0);
  // One second more than the 30 s during which the caller can still find the rejected call.
  clock.now += 31_000;
  expect(await list(anna, id)).toEqual([]);
});

// The numbers are the milliseconds from the start to the end of the call and to the caller's last
// request; with -1 she never asks. In the third case she last asks at 10000 and the call ends
// 35000 later, at 45000. In the second she keeps asking, so the longest ringing time of 65000
// decides.
test.each([
  ["the caller gives up", 0, 0],
  ["nobody answers", 65_000, 65_000],
  ["the caller has gone without a word", 45_000, 10_000],
  ["the caller never heard that it rings", 15_000, -1],
])("a call is missed when %s", async (_, ms, lastAskedMs) => {
  const { anna, boris, clock, start, act, list, missed } = openCalls();
  const { id } = (await start(anna, boris)).body;
  const begun = clock.now;
  // Goes on in steps of 5 s and stops exactly at the expected end, so the call must still ring at
  // the step before and be missed at this one.
  while (clock.now < begun + ms) {
    expect(await list(boris)).toHaveLength(1);
    if (clock.now <= begun + lastAskedMs) expect(await list(anna, id)).toHaveLength(1);
    clock.now += 5000;
  }
  // In the first case the loop doesn't run, and the caller's own `end` makes the call a missed
  // one.
  if (!ms) await act(anna, "end", id);
  expect(await list(boris)).toEqual([]);
  const item = { id, peer: anna.account, name: "Анна", mode: "audio", finished: begun + ms, read_at: null };
  expect(await missed(boris)).toEqual({ items: [item], unread: 1 });
  expect(await missed(anna)).toEqual({ items: [], unread: 0 });

  // Reading sets `read_at` and lowers the count, but the call stays in the list.
  await boris.post("/api/calls/missed", { action: "read", peer: anna.account, ids: [id] });
  expect(await missed(boris)).toEqual({ items: [{ ...item, read_at: clock.now }], unread: 0 });
});

test("a start whose reply got lost doesn't keep its caller busy", async () => {
  const { anna, boris, start, list, missed } = openCalls();
  // Nobody asks for this call afterwards, so the next start from the same session deletes it. It
  // is not ended, which is why Boris has no missed call from it.
  await start(anna, boris);
  const { id } = (await start(anna, boris)).body;
  expect((await list(boris)).map((call) => call.id)).toEqual([id]);
  expect((await missed(boris)).items).toEqual([]);
});

test("a call that no device asks for any more ends by itself", async () => {
  const { anna, boris, clock, start, act, list } = openCalls();
  const { id } = (await start(anna, boris)).body;
  await act(boris, "accept", id, { answer });
  // One device that asks is enough to keep the talk alive for both, so they take turns, each time
  // 110 s after the last request.
  for (const who of [anna, boris, anna]) {
    clock.now += 110_000;
    expect(await list(who, id)).toHaveLength(1);
  }
  clock.now += 60_000;
  // a reloaded page finds the call in the list, but no longer takes part in it
  expect(await list(boris)).toHaveLength(1);
  // The plain list above didn't count as a sign of life. That makes 120 s since a device last
  // asked for the call by its id, so it has ended and both are free.
  clock.now += 60_000;
  expect((await start(boris, anna)).status).toBe(200);
});

test("of a call that is over, only that it was remains", async () => {
  const { anna, boris, clock, service, start, act } = openCalls();
  const { id } = (await start(anna, boris)).body;
  await act(boris, "accept", id, { answer });
  // Puts a row into `call_upgrades`, so that the cleanup has something to delete there.
  await act(boris, "video_offer", id, { upgrade: "picture", offer });
  await act(anna, "end", id);
  // One millisecond more than an hour, because the cleanup takes only calls that finished strictly
  // earlier than an hour ago.
  clock.now += 3_600_001;
  runHourly(service);
  expect(service.one("select offer, answer, status from calls")).toEqual({ offer: "", answer: null, status: "ended" });
  expect(service.all("select * from call_upgrades")).toEqual([]);
});

test("who isn't wanted can't call", async () => {
  const { anna, boris, vera, start } = openCalls();
  const refused = "Контакт не разрешил входящие звонки. Можно написать ему в QUILBA.";
  // Boris refuses one person, and Vera refuses everybody with `*`. The caller gets the same reply
  // in both cases.
  await boris.post("/api/communication-preferences", { peer: anna.account, calls: false, voice: true });
  await vera.post("/api/communication-preferences", { peer: "*", calls: false, voice: true });
  for (const peer of [boris, vera]) {
    const { status, body } = await start(anna, peer);
    expect([status, body.error]).toEqual([403, refused]);
  }
  // A block also works against the one who is blocked: Boris can't call Anna, though she has
  // refused no calls.
  await anna.post("/api/privacy", { kind: "blocks", peer: boris.account, active: true });
  expect((await start(boris, anna)).body.error).toBe("Пользователь недоступен для звонков.");
  expect((await start(anna, anna)).status).toBe(400);
});

test("a call belongs to its two", async () => {
  const { anna, boris, vera, start, act } = openCalls();
  const { id } = (await start(anna, boris)).body;
  // For a third person the call doesn't exist, so the reply is 404 and doesn't reveal that the id
  // is right.
  for (const action of ["accept", "reject", "end", "presence"]) {
    expect((await act(vera, action, id, { answer })).status).toBe(404);
  }
  // Anna gets past the search because the call is hers, and is then refused because only the
  // callee may answer or reject.
  expect((await act(anna, "accept", id, { answer })).status).toBe(403);
  expect((await act(anna, "reject", id)).status).toBe(403);
  expect((await vera.get(`/api/call-avatar?call=${id}`)).status).toBe(404);
  expect((await act(boris, "presence", id, { heartbeat: 1 })).body).toMatchObject({ id, status: "ringing" });
});

test("a call that is started from a conversation rings as that does", async () => {
  const { anna, boris, vera, start, list } = openCalls();
  const open = async (peer: TestBrowser, more = {}) =>
    (await anna.post("/api/chats", { peer: peer.account, ...more })).body.id;
  // One conversation with the callee about a listing, and one that has nothing to do with him.
  const [market, foreign] = [await open(boris, { listing: "bicycle" }), await open(vera)];
  await start(anna, boris, { notification_chat: market });
  expect((await list(boris))[0]).toMatchObject({ notification_section: "market", notification_chat: market });
  // the message can only go to a conversation of these two people
  await start(anna, boris, { notification_chat: foreign });
  expect((await list(boris))[0]).not.toHaveProperty("notification_chat");
});

test("an idle device is answered after a few seconds, or as soon as somebody calls", async () => {
  const { anna, boris, start } = openCalls();
  let isAnswered = false;
  const reply = boris.get("/api/calls").finally(() => {
    isAnswered = true;
  });
  // Still short of the 6 s after which an idle request is answered anyway.
  await vi.advanceTimersByTimeAsync(5900);
  expect(isAnswered).toBe(false);
  // The timers aren't moved from here on, so only the start itself can release the waiting
  // request.
  const { id } = (await start(anna, boris)).body;
  expect((await reply).body.items).toEqual([expect.objectContaining({ id })]);
});
