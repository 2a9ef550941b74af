/*
 * Exercises the service's side of a renegotiation with two fixed devices and a clock that is moved
 * by hand, so lapsed offers and the rate limit need no real waiting. `openSession` builds a new
 * session for each test, and its `ask` turns a refusal into text, so that replies and refusals can
 * be compared in the same way.
 */
import { expect, test } from "vitest";
import { createIceRestartSession, type RestartParticipant } from "./demo-ice-restart-session";

/**
 * The accounts must differ, or creating the session throws.
 */
const caller = { account: "anna", session: "anna-phone" };
const callee = { account: "boris", session: "boris-phone" };
/**
 * The service checks only the type, the start `v=0` and the length, so this short text passes.
 */
const offer = { type: "offer", sdp: "v=0 offer" };
const answer = { type: "answer", sdp: "v=0 answer" };

function openSession({ isSupported = true } = {}) {
  const clock = { now: 1_000_000 };
  const session = createIceRestartSession({ caller, callee, clock: () => clock.now });
  /** Returns the reply, or status and text of a refusal. */
  function ask(who: RestartParticipant, action: string, more = {}): unknown {
    try {
      return session.act(who, { action, ...more });
    } catch (error) {
      const { status, message } = error as { status: number; message: string };
      return `${status} ${message}`;
    }
  }
  // Without both sides, requests and offers are refused with 409.
  if (isSupported) for (const who of [caller, callee]) ask(who, "advertise");
  return { clock, session, ask };
}

test("a break is repaired by one offer and one answer, however often they are sent", () => {
  const { ask, clock } = openSession();
  ask(callee, "request");
  expect(ask(caller, "read")).toEqual({ supported: true, requested: true, revision: 0, restart: null });
  const sent = { revision: 1, description: offer };
  // The repeat gets the same number because a pending offer with equal text is recognised before
  // the number is checked.
  expect([ask(caller, "offer", sent), ask(caller, "offer", sent)]).toEqual([{ revision: 1 }, { revision: 1 }]);
  const restart = { revision: 1, expiresAt: clock.now + 20_000 };
  expect(ask(caller, "read")).toMatchObject({ requested: false, revision: 1, restart: { ...restart, answer: null } });
  // Each side is shown only the other's description: the callee the offer, the caller the answer.
  expect(ask(callee, "read")).toMatchObject({ restart: { ...restart, offer } });
  const reply = { revision: 1, description: answer };
  expect([ask(callee, "answer", reply), ask(callee, "answer", reply)]).toEqual([{ ok: true }, { ok: true }]);
  expect(ask(caller, "read")).toMatchObject({ restart: { ...restart, answer } });
  for (const _ of [1, 2]) expect(ask(caller, "settled", { revision: 1 })).toEqual({ ok: true, revision: 1 });
});

test("an offer that nobody answers lapses, and the next one has the next number", () => {
  const { ask, clock } = openSession();
  ask(caller, "offer", { revision: 1, description: offer });
  // The limit itself counts as lapsed: the offer expires at 1,020,000, which is exactly the new
  // time.
  clock.now += 20_000;
  expect(ask(callee, "answer", { revision: 1, description: answer })).toBe("409 Stale restart answer");
  expect(ask(caller, "read")).toMatchObject({ revision: 1, restart: null });
  // A lapsed offer keeps its number, so 1 is used up.
  expect(ask(caller, "offer", { revision: 1, description: offer })).toBe("409 Restart revision conflict");
  expect(ask(caller, "offer", { revision: 2, description: offer })).toEqual({ revision: 2 });
});

test("three offers a minute are enough", () => {
  const { ask, clock } = openSession();
  for (const revision of [1, 2, 3]) {
    expect(ask(caller, "offer", { revision, description: offer })).toEqual({ revision });
    // An unanswered offer would make the next one fail with 409 before the rate is looked at.
    ask(callee, "answer", { revision, description: answer });
  }
  expect(ask(caller, "offer", { revision: 4, description: offer })).toBe("429 Restart rate limit");
  clock.now += 60_000;
  // The refused offer didn't raise the revision, so 4 is still the next number. The first three
  // were made exactly a minute ago and no longer count.
  expect(ask(caller, "offer", { revision: 4, description: offer })).toEqual({ revision: 4 });
});

// Each row holds the expected refusal, the sender, the action and the added fields. Offer 1 is
// already pending, so even the correct next number 2 conflicts. Descriptions are checked before
// that, so the bad ones give 400; the last is 24,003 characters long, three too many.
test.each([
  ["403 Wrong call participant or session", { ...caller, session: "anna-desk" }, "read", {}],
  ["403 Only caller offers: glare avoided", callee, "offer", { revision: 2, description: offer }],
  ["403 Only callee answers", caller, "answer", { revision: 1, description: answer }],
  ["409 Restart revision conflict", caller, "offer", { revision: 2, description: offer }],
  ["409 Conflicting restart answer", callee, "answer", { revision: 1, description: { ...answer, sdp: "v=0 b" } }],
  ["400 Invalid restart description", callee, "answer", { revision: 1, description: offer }],
  ["400 Invalid restart description", caller, "offer", { revision: 2, description: { ...offer, sdp: "o=" } }],
  [
    "400 Invalid restart description",
    caller,
    "offer",
    { revision: 2, description: { ...offer, sdp: `v=0${" ".repeat(24_000)}` } },
  ],
])("%s", (text, who, action, more) => {
  const { ask } = openSession();
  ask(caller, "offer", { revision: 1, description: offer });
  const isAnswered = text.includes("Conflicting");
  // A conflict needs an earlier answer with other text.
  if (isAnswered) ask(callee, "answer", { revision: 1, description: answer });
  expect(ask(who, action, more)).toBe(text);
});

test("both must be able to, and the call must go on", () => {
  const { ask, session } = openSession({ isSupported: false });
  expect(ask(caller, "advertise")).toEqual({ supported: false });
  expect(ask(callee, "request")).toBe("409 Both peers must support restart");
  expect(ask(caller, "offer", { revision: 1, description: offer })).toBe("409 Both peers must support restart");
  expect(ask(callee, "advertise")).toEqual({ supported: true });
  session.end();
  expect(ask(caller, "read")).toBe("409 Call ended");
});
