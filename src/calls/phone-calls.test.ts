/*
 * Runs the phone side of calls against a simulated shell and a scripted service. `join` wires
 * `joinPhone` to a small engine made of the shared `job`, `notices` and `sent`, and each test
 * queues the replies of the service in `answers` before it acts. Time is faked, so `outcome` has
 * to move the clock before an answer of the phone or a deadline can arrive.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { calls, type PhoneCalls } from "../../tests/native-shell/calls";
import type { Api } from "../app/app";
import type { ActiveCallLease } from "./active-call-service";
import type { CallJob } from "./call-job";
import { joinPhone } from "./phone-calls";

let phone: PhoneCalls;
let job: CallJob | null;
let notices: string[];
let sent: string[];
/** The next answers of the service; an error is thrown. */
let answers: unknown[];

const ringing = { id: "c1", callee: "me", status: "ringing", mode: "audio", offer: { type: "offer", sdp: "v=0" } };
/**
 * Logs the action of each request, or "read" when it has none, so that `sent` shows both what was
 * asked and how often. With an empty queue the reply is undefined.
 */
const api: Api = async (_path, body) => {
  sent.push(String((body as Record<string, unknown> | undefined)?.action ?? "read"));
  const answer = answers.shift();
  if (answer instanceof Error) throw answer;
  return answer;
};

function join() {
  // Ends the lease before it forgets the job, since the lease is looked up by that job.
  const finish = vi.fn(async () => {
    if (job) lease.end(job);
    job = null;
  });
  const extras = joinPhone(window.QuilbaDevice ?? {}, {
    api,
    finish,
    getOwner: () => "me",
    getJob: () => job,
    active: (one) => one === job,
    notice: (text) => notices.push(text),
  });
  const lease = extras.lease as ActiveCallLease;
  return { finish, lease, announce: extras.announcePresence, read: extras.nativeActions?.read };
}

/** Waits for the phone and returns the result, or the error as text. */
async function outcome(work: Promise<unknown> | undefined, ms = 100): Promise<unknown> {
  // Errors become their text before the clock moves, so a rejection during the advance is already
  // handled. The race yields "still waiting" when the work hasn't settled within `ms`.
  const ended = Promise.resolve(work).catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(ms);
  return Promise.race([ended, "still waiting"]);
}

const tell = (type: string, detail: object) => window.dispatchEvent(new CustomEvent(type, { detail }));

beforeEach(() => {
  vi.useFakeTimers();
  Reflect.deleteProperty(window, "QuilbaDevice");
  calls();
  phone = window.phone.calls;
  const pc = {} as RTCPeerConnection;
  // This call is already connected: it has a `pc` and speaks the presence protocol. Tests about
  // notification presses remove the `pc` or the whole job.
  job = { id: "c1", owner: "me", mode: "audio", name: "Анна", answer: true, pc, presenceProtocol: true };
  [notices, sent, answers] = [[], [], []];
});
afterEach(() => {
  vi.useRealTimers();
  Reflect.deleteProperty(window, "QuilbaDevice");
});

test("a phone that refuses or says nothing doesn't hold the call; a late refusal changes nothing", async () => {
  const warning = "Android не подтвердил работу звонка в фоне. Держите QUILBA открытым.";
  for (const [service, ms] of [
    ["failed", 100],
    [null, 5000],
  ] as const) {
    // A refusal comes within 100 ms, while null means no answer at all and needs the full 5000 ms
    // to run out.
    phone.service = service;
    const { lease } = join();
    const begun = lease.begin(job as CallJob);
    // A confirmation with a foreign id must not count, or `begin` would give true here.
    tell("quilba-active-call-service", { id: "another", phase: "confirmed" });
    expect(await outcome(begun, ms)).toBe(false);
    // `splice(0)` also empties the list, so the second round sees only its own warning.
    expect(notices.splice(0)).toEqual([warning]);
  }
  phone.service = "confirmed";
  const { lease } = join();
  expect(await outcome(lease.begin(job as CallJob))).toBe(true);
  // This carries the id of the held lease, so it is ignored because the service was already
  // confirmed and not because it is foreign.
  tell("quilba-active-call-service", { id: phone.held?.lease, phase: "failed" });
  expect(await outcome(lease.speaker(job as CallJob, true))).toBe("speaker");
  expect(notices).toEqual([]);
});

test("an older shell without that service lets calls through, and has no loudspeaker", async () => {
  Reflect.deleteProperty(window.QuilbaDevice ?? {}, "beginActiveCall");
  const { lease, announce } = join();
  expect(await outcome(lease.begin(job as CallJob))).toBe(true);
  expect(lease.speakerSupported()).toBe(false);
  // Without an active lease the phone is never bound, so the service isn't told anything either.
  await outcome(announce?.(job as CallJob));
  expect([phone.bound, sent]).toEqual([[], []]);
});

test("the service learns once that the phone stands for the call, and anew when the phone had lost it", async () => {
  const { lease, announce, finish } = join();
  const own = job as CallJob;
  const poll = () => outcome(announce?.(own));
  await outcome(lease.begin(own));
  // The first announcement fails with 502, the second makes the call promoted, and the third is
  // used after the phone has lost the call.
  answers = [new Error("502"), ringing, ringing];
  await poll();
  // This poll falls within the 10 seconds of pause after the failed request, so it sends nothing.
  await poll();
  expect(sent).toEqual(["presence"]);
  await vi.advanceTimersByTimeAsync(10_000);
  // The first round sends the request again and succeeds; the second finds the call promoted and
  // stays silent.
  for (const _ of [1, 2]) await poll();
  expect(sent).toEqual(["presence", "presence"]);

  // After a confirmation, "failed" is a late answer and changes nothing, whereas "lost" below
  // withdraws the promise.
  phone.tell("failed");
  await poll();
  expect(phone.bound).toHaveLength(1);
  phone.tell("lost");
  await poll();
  await poll();
  expect(notices).toEqual(["Android потерял подтверждение фонового звонка. Вернитесь в QUILBA и проверьте связь."]);
  expect(phone.bound).toHaveLength(1);
  // A lost promise isn't asked for again for 10 seconds. Then one poll both binds the phone a
  // second time and sends the third request.
  await vi.advanceTimersByTimeAsync(10_000);
  await poll();
  expect([phone.bound.length, sent.length]).toEqual([2, 3]);

  phone.tell("ended");
  await vi.advanceTimersByTimeAsync(100);
  // `finish` ends the lease as well, which is why the phone holds nothing afterwards.
  expect(finish).toHaveBeenCalledExactlyOnceWith(false);
  expect(phone.held).toBeNull();
});

test("the sound goes where the phone says, one switch at a time", async () => {
  const { lease } = join();
  const own = job as CallJob;
  const speak = () => lease.speaker(own, true);
  expect(await outcome(speak())).toBe("Android ещё не подтвердил работу звонка");
  await outcome(lease.begin(own));
  const first = speak();
  // With 0 ms the first switch is still open, so the second is refused without disturbing it.
  expect(await outcome(speak(), 0)).toBe("Дождитесь переключения звука");
  expect(await outcome(first)).toBe("speaker");
  phone.canRoute = false;
  expect(await outcome(lease.speaker(own, false))).toBe("Не удалось переключить динамик");
  const last = speak();
  lease.end(own);
  // Ending the call settles the open question at once; no time has to pass for the deadline.
  expect(await outcome(last, 0)).toBe("Звонок завершён");
});

test("the phone's camera takes one step at a time", async () => {
  const { lease } = join();
  const own = job as CallJob;
  await outcome(lease.begin(own));
  const first = lease.video(own, "u1", "prepare");
  // Even a different phase of the same upgrade is refused while "prepare" is unanswered.
  expect(await outcome(lease.video(own, "u1", "commit"), 0)).toBe("Android ещё выполняет переключение камеры");
  await outcome(first);
  expect(phone.cameraPhase).toBe("prepare");
  phone.camera = "failed";
  expect(await outcome(lease.video(own, "u1", "commit"))).toBe("Android не подтвердил переключение камеры");
  phone.camera = null;
  expect(await outcome(lease.video(own, "u1", "abort"), 5000)).toBe("Android не ответил на запрос камеры");
});

const isCurrent = () => true;

test("a press on the notification is taken once, by the first who asks", async () => {
  job = null;
  const { read } = join();
  phone.press("answer", ringing);
  answers = [{ items: [ringing] }];
  // The second reader waits for the first and then gets null. The third read below finds no press,
  // so the service is asked only once in all.
  const both = Promise.all([read?.({ isCurrent }), read?.({ isCurrent })]);
  expect(await outcome(both)).toEqual([{ action: "answer", call: ringing }, null]);
  expect([phone.pressed, await outcome(read?.({ isCurrent })), sent]).toEqual([null, null, ["read"]]);
});

test("a declined call stays pressed until the service has confirmed it", async () => {
  const { read } = join();
  // A call with a connection would make `canConsume` refuse the press.
  Object.assign(job ?? {}, { pc: undefined });
  phone.press("reject", ringing);
  // Each attempt takes two replies: the list of calls, then the answer to the rejection. The first
  // rejection comes back as still "ringing", so it throws before the press is acknowledged.
  answers = [{ items: [ringing] }, ringing, { items: [ringing] }, { ...ringing, status: "rejected" }];
  expect(await outcome(read?.({ isCurrent }))).toBe("Отклонение звонка не подтверждено сервером");
  expect(phone.pressed).not.toBeNull();
  expect(await outcome(read?.({ isCurrent }))).toMatchObject({ action: "reject" });
  expect(phone.pressed).toBeNull();
});

// The first two rows sit just outside the limits: a press must expire later than now and at most
// 120000 ms ahead.
test.each<[string, () => void]>([
  ["is too old", () => Object.assign(phone.pressed ?? {}, { expires: Date.now() })],
  ["claims to last for ever", () => Object.assign(phone.pressed ?? {}, { expires: Date.now() + 120_001 })],
  ["is none", () => Object.assign(phone.pressed ?? {}, { action: "open" })],
  ["comes during another call", () => Object.assign(job ?? {}, { id: "c2" })],
  ["comes while the call is being answered", () => Object.assign(job ?? {}, { accepting: true })],
])("a press that %s is left alone", async (_, change) => {
  const { read } = join();
  Object.assign(job ?? {}, { pc: undefined });
  phone.press("answer", ringing);
  change();
  // An empty `sent` shows that such a press is dropped before the service is asked.
  expect([await outcome(read?.({ isCurrent })), sent]).toEqual([null, []]);
  expect(phone.pressed).not.toBeNull();
});

test("what is pressed anew while the service answers counts next time", async () => {
  job = null;
  const { read } = join();
  phone.press("answer", ringing);
  const device = window.QuilbaDevice as { pendingIncomingCallAction(): unknown };
  const ask = device.pendingIncomingCallAction;
  // Each look at the press is followed by a new one. The second look, after the reply of the
  // service, therefore sees another nonce than the first, and the older press isn't taken.
  device.pendingIncomingCallAction = () => {
    const seen = ask();
    phone.press("reject", ringing);
    return seen;
  };
  answers = [{ items: [ringing] }];
  expect(await outcome(read?.({ isCurrent }))).toBeNull();
  expect(phone.pressed?.action).toBe("reject");
});

test("a press for a call that is over says so and is gone; a silent service leaves it for later", async () => {
  job = null;
  const { read } = join();
  phone.press("answer", ringing);
  // A 502 says nothing about the call, so the press is kept. An empty list means that the call is
  // over, so the press is acknowledged and, being an "answer", explained to the user.
  answers = [new Error("502"), { items: [] }];
  expect(await outcome(read?.({ isCurrent }))).toBe("502");
  expect(phone.pressed).not.toBeNull();
  expect(await outcome(read?.({ isCurrent }))).toBeNull();
  expect(phone.pressed).toBeNull();
  expect(notices).toEqual(["Этот звонок уже завершён или принят на другом устройстве"]);
});
