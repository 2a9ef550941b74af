/*
 * Checks how two recoveries repair a broken connection together, step by step. `openCall` joins
 * two peer connections and lets both sides talk to one in-memory session, with a clock that moves
 * only when a test moves it. Nothing happens by itself: a test sets the connection state, calls
 * `tick` on the sides in a chosen order, and compares the returned status with the log in `asked`.
 * The order of the ticks is therefore part of each test, since one side can only react to what the
 * other has already sent.
 */
import { expect, onTestFinished, test } from "vitest";
import { type CallRecoveryOptions, createCallRecovery, type RecoveryTransport } from "./demo-call-recovery";
import { createIceRestartSession } from "./demo-ice-restart-session";

type Role = "caller" | "callee";
type Action = keyof RecoveryTransport;

const parties = { caller: { account: "anna", session: "a" }, callee: { account: "boris", session: "b" } };
const refusal = (status: number) => Object.assign(new Error("no"), { status });

/**
 * Two real connections and the state that the service keeps for them. The test decides whether they count as
 * connected.
 */
async function openCall(more: Partial<Record<Role, Partial<CallRecoveryOptions>>> = {}) {
  // The session and both recoveries read this one clock, so a single step ages the offer and the
  // waiting on both sides alike.
  const clock = { now: 1_000_000 };
  const session = createIceRestartSession({ ...parties, clock: () => clock.now });
  const asked: string[] = [];

  function open(role: Role) {
    const pc = new RTCPeerConnection();
    const side = { pc, state: "connected", fault: null as null | ((action: Action) => unknown) };
    // An own property hides the getter of the prototype, so the recovery sees the state the test
    // chose while the descriptions and signalling states remain real.
    Object.defineProperty(pc, "connectionState", { get: () => side.state });
    onTestFinished(() => pc.close());
    const ask = async (action: Action, form: object = {}) => {
      // Readings are left out of the log, because the tests count only what a side sends.
      if (action !== "read") asked.push(`${role} ${action}`);
      // Runs after the log entry and before the session. A fault that throws or hangs therefore
      // leaves a trace in `asked`, but the session never receives the action.
      await side.fault?.(action);
      return session.act(parties[role], { action, ...form }) as never;
    };
    const recovery = createCallRecovery({
      protocol: 2,
      role,
      pc,
      isCurrent: () => true,
      clock: () => clock.now,
      transport: {
        advertise: async () => ask("advertise"),
        read: async () => ask("read"),
        request: async () => ask("request"),
        offer: async (revision, description) => ask("offer", { revision, description }),
        answer: async (revision, description) => ask("answer", { revision, description }),
        settled: async (revision) => ask("settled", { revision }),
      },
      // No servers and no waiting for addresses by default. The options spread in below can
      // replace these, as the test with the failing `gather` does.
      refreshIceServers: async () => [],
      gather: async () => {},
      ...more[role],
    });
    const tick = async () => (await recovery.tick()).status;
    // Returns the same `side` object, not a copy: the getter above reads `side.state`, so
    // `anna.state = "failed"` would have no effect on a copy.
    return Object.assign(side, { recovery, tick });
  }

  const anna = open("caller");
  const boris = open("callee");
  // Gives the offer something to negotiate. Without a channel or a track the description has no
  // media section, and so no ICE user name to compare.
  anna.pc.createDataChannel("talk");
  await anna.pc.setLocalDescription();
  await boris.pc.setRemoteDescription(anna.pc.localDescription as RTCSessionDescription);
  await boris.pc.setLocalDescription();
  await anna.pc.setRemoteDescription(boris.pc.localDescription as RTCSessionDescription);
  // The opening exchange takes place while both sides count as connected. Its log is emptied on
  // the next line, so the tests see only what follows the break.
  for (const side of [boris, anna, boris]) await side.tick();
  asked.length = 0;
  const setState = (state: string) => {
    for (const side of [anna, boris]) side.state = state;
  };
  return { clock, anna, boris, asked, setState };
}

/** The ICE user name: it changes with every renegotiation. */
const wayOf = (pc: RTCPeerConnection) => /a=ice-ufrag:(\S+)/.exec(pc.localDescription?.sdp ?? "")?.[1];

test("a broken connection gets a new way on both sides, and rests afterwards", async () => {
  const { anna, boris, asked, setState } = await openCall();
  const before = [anna, boris].map(({ pc }) => wayOf(pc));
  const looking = anna.tick();
  // the camera may be switched while the connection is checked
  expect([anna.recovery.busy, await looking]).toEqual([false, "ready"]);
  setState("disconnected");
  expect([await anna.tick(), await boris.tick()]).toEqual(["recovering", "recovering"]);
  expect([anna.recovery.busy, await anna.tick()]).toEqual([true, "recovering"]);
  setState("connected");
  expect([await anna.tick(), await boris.tick(), await anna.tick()]).toEqual(["ready", "ready", "ready"]);
  // The exact list also shows that the extra ticks sent no second offer and no second answer.
  expect(asked).toEqual(["caller offer", "callee answer", "caller settled", "caller settled"]);
  for (const [index, { pc, recovery }] of [anna, boris].entries()) {
    expect(wayOf(pc)).not.toBe(before[index]);
    expect([pc.signalingState, recovery.busy]).toEqual(["stable", false]);
  }
});

test("who answers asks for an offer when it alone has lost the other one, once", async () => {
  const { anna, boris, asked, clock } = await openCall();
  boris.state = "failed";
  // The first two ticks are both Boris's, yet the log has one request: the second adds nothing
  // while the first is still fresh. Anna makes an offer although her own connection counts as
  // connected.
  for (const side of [boris, boris, anna, boris, anna]) await side.tick();
  expect(asked).toEqual(["callee request", "caller offer", "callee answer", "caller settled"]);
  // nobody has answered, so it asks again
  clock.now += 2000;
  for (const side of [boris, boris]) await side.tick();
  expect(asked.slice(4)).toEqual(["callee request"]);
});

test("an offer that nobody answers is taken back, and the next one finds the other side", async () => {
  const { anna, boris, asked, clock, setState } = await openCall();
  setState("disconnected");
  await anna.tick();
  // Long enough for the offer to lapse. The next tick rolls it back, which is why the signalling
  // state is stable again before a new one goes out.
  clock.now += 20_000;
  expect([await anna.tick(), anna.pc.signalingState]).toEqual(["retrying", "stable"]);
  for (const side of [anna, boris, anna]) expect(await side.tick()).toBe("recovering");
  expect(asked).toEqual(["caller offer", "caller settled", "caller offer", "callee answer", "caller settled"]);
  // Anna's own name must equal the one Boris holds for her; if he had taken the withdrawn offer,
  // they would differ.
  expect(wayOf(anna.pc)).toBe(/a=ice-ufrag:(\S+)/.exec(boris.pc.remoteDescription?.sdp ?? "")?.[1]);
});

test.each<[string, Role, Action]>([
  ["an offer", "caller", "offer"],
  ["an answer", "callee", "answer"],
])("%s whose reply got lost is sent again just as it was", async (_, role, lost) => {
  const { anna, boris, setState } = await openCall();
  const side = role === "caller" ? anna : boris;
  setState("disconnected");
  // The callee needs an offer before it has anything to answer.
  if (role === "callee") await anna.tick();
  side.fault = (action) => {
    if (action === lost) throw new Error("Нет связи");
  };
  expect(await side.tick()).toBe("retrying");
  // Taken after the failed attempt and compared at the end. A different name would mean that a new
  // description had been made instead of the first one being sent again.
  const way = wayOf(side.pc);
  side.fault = null;
  for (const next of [side, boris, anna]) await next.tick();
  setState("connected");
  expect([await anna.tick(), await boris.tick(), wayOf(side.pc)]).toEqual(["ready", "ready", way]);
});

test("an answer that comes too late waits for the next offer", async () => {
  const { anna, boris, clock, setState } = await openCall();
  setState("disconnected");
  await anna.tick();
  boris.fault = (action) => {
    // Time passes while the answer is on its way, so the session receives it 20 seconds after the
    // offer and Boris is left waiting for another.
    if (action === "answer") clock.now += 20_000;
  };
  expect(await boris.tick()).toBe("waiting-offer");
  boris.fault = null;
  for (const side of [anna, anna, boris, anna]) await side.tick();
  setState("connected");
  expect([await anna.tick(), await boris.tick()]).toEqual(["ready", "ready"]);
});

test("no way to be had: the offer is taken back before anybody hears of it", async () => {
  let hasWay = false;
  const gather = async () => {
    if (!hasWay) throw new Error("Не удалось получить сетевой адрес");
  };
  const { anna, asked, setState } = await openCall({ caller: { gather } });
  setState("disconnected");
  // The empty log shows that the offer was made locally but never sent, and the stable state that
  // it was rolled back.
  expect([await anna.tick(), anna.pc.signalingState, asked]).toEqual(["retrying", "stable", []]);
  hasWay = true;
  expect([await anna.tick(), asked]).toEqual(["recovering", ["caller offer"]]);
});

test("while the picture is being negotiated the restart waits", async () => {
  let isFree = false;
  const canRenegotiate = () => isFree;
  const { anna, boris, setState } = await openCall({ caller: { canRenegotiate }, callee: { canRenegotiate } });
  setState("disconnected");
  expect(await anna.tick()).toBe("waiting-media");
  isFree = true;
  await anna.tick();
  // Closed again after Anna's offer has gone out, so Boris has an offer to take but may not. His
  // stable state shows that he hasn't applied it.
  isFree = false;
  expect([await boris.tick(), boris.pc.signalingState]).toEqual(["waiting-media", "stable"]);
});

/**
 * Never settles, so only a time limit or closing the recovery can end the wait.
 */
const never = () => new Promise(() => {});
const refuse = (status: number) => () => {
  throw refusal(status);
};
/**
 * Limits a fault to one action, so the requests before it still succeed and the tick gets as far
 * as the step in question.
 */
const only = (wanted: Action, fault: () => unknown) => (action: Action) => (action === wanted ? fault() : undefined);

test.each<[string, string, (action: Action) => unknown]>([
  ["the service says no", "failed", refuse(403)],
  ["the service is away", "retrying", refuse(503)],
  ["too many offers", "retrying", only("offer", refuse(429))],
  ["a question without an answer", "retrying", never],
  ["a step without an end", "failed", only("offer", never)],
])("%s: %s", async (_, status, fault) => {
  // The shared clock stands still in this test, so the limit has to run in real time; 300 ms keeps
  // the hanging cases short.
  const { anna, setState, asked } = await openCall({ caller: { requestTimeoutMs: 300 } });
  setState("failed");
  anna.fault = fault;
  // Hanging on every action can be retried, but hanging on the offer alone is final: in the first
  // case the tick stops at an earlier request.
  expect(await anna.tick()).toBe(status);
  anna.fault = null;
  asked.length = 0;
  const isFinal = status === "failed";
  // After a final failure the next tick sends nothing, although the service works again. After a
  // passing one it carries on by itself.
  expect([await anna.tick(), asked.length > 0]).toEqual(isFinal ? ["failed", false] : ["recovering", true]);
});

test("after half a minute it is over; a call that has ended asks for nothing", async () => {
  const { anna, boris, clock, setState, asked } = await openCall();
  setState("disconnected");
  await boris.tick();
  // Counted from Boris's first tick after the break, not from the start of the call.
  clock.now += 30_000;
  expect([await boris.tick(), boris.recovery.busy]).toEqual(["failed", false]);
  asked.length = 0;
  anna.fault = never;
  const running = anna.tick();
  // Closing releases the tick that is still waiting for its answer, and later ticks end the same
  // way. The log stays empty, so the request that hung was a reading.
  anna.recovery.close();
  expect([await running, await anna.tick(), asked]).toEqual(["cancelled", "cancelled", []]);
});
