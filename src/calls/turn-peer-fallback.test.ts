/*
 * Runs prepareTurnPeer against pretend connections, with no network and with steps that a test can
 * replace. The helper `run` combines three relays, steps that succeed at once and short time
 * limits, then lays the test's own options over them. It turns success into the number of attempts
 * and failure into the error text, and adds the last state of the connections made, so one
 * comparison shows both the result and which connections were closed.
 */
import { expect, test } from "vitest";
import type { CallConfig } from "../model/call-records";
import { prepareTurnPeer, type TurnPeerOptions } from "./turn-peer-fallback";

const configuration: CallConfig = {
  enabled: true,
  iceTransportPolicy: "relay",
  iceServers: [1, 2, 3].map((port) => ({ urls: `turn:r:${port}?transport=udp`, username: "u", credential: "c" })),
};

/** Connections that only know whether they are closed. */
function pretendPeers() {
  const made: { url: unknown; connectionState: string }[] = [];
  const createPeer = ({ iceServers }: RTCConfiguration) => {
    // every connection is closed before the next relay is tried: two at once would need two allocations
    expect(made.every((pc) => pc.connectionState === "closed")).toBe(true);
    // The plan passes its single address as a list, so `urls[0]` is the whole address here.
    const pc = { url: iceServers?.[0]?.urls[0], connectionState: "new", close: () => {} };
    pc.close = () => {
      pc.connectionState = "closed";
    };
    made.push(pc);
    return pc as unknown as RTCPeerConnection;
  };
  return { made, createPeer };
}

/**
 * Stands for a step that hangs: only a time limit or a cancellation can end an attempt that waits
 * for it.
 */
const never = () => new Promise<never>(() => {});

async function run(options: Partial<TurnPeerOptions>) {
  const { made, createPeer } = pretendPeers();
  const steps = { prepare: async () => {}, gather: async () => {}, routeTimeoutMs: 20, totalTimeoutMs: 200 };
  const outcome = await prepareTurnPeer({ configuration, createPeer, ...steps, ...options }).then(
    ({ attempts }) => attempts,
    (error: Error) => error.message,
  );
  return { outcome, states: made.map(({ connectionState }) => connectionState) };
}

test("a relay that doesn't answer is left for the next one", async () => {
  let tries = 0;
  // The first wait ends at the 20 ms route limit, the second at once, hence two attempts with the
  // first connection closed.
  const gather = () => (++tries === 1 ? never() : Promise.resolve());
  expect(await run({ gather })).toEqual({ outcome: 2, states: ["closed", "new"] });
});

test("when no relay is left, that is said", async () => {
  const gather = async () => {
    throw new Error("Не удалось получить сетевой адрес");
  };
  const { outcome, states } = await run({ gather });
  // The fourth pass fails while choosing a relay, before a connection is made, so there are three
  // states and not four.
  expect(outcome).toBe("Нет доступного маршрута TURN. Повторите звонок после восстановления сети.");
  expect(states).toEqual(["closed", "closed", "closed"]);
});

test("what isn't the relay's fault ends it at once", async () => {
  const prepare = async () => {
    throw new Error("Предложение не подходит");
  };
  expect(await run({ prepare })).toEqual({ outcome: "Предложение не подходит", states: ["closed"] });
  expect(await run({ prepare: never })).toEqual({ outcome: "Маршрут TURN не ответил вовремя", states: ["closed"] });
});

test("who gives up waits for nothing", async () => {
  const abort = new AbortController();
  const gather = () => {
    abort.abort();
    return never();
  };
  // The limits of 8 seconds are longer than the test runner's default patience, so the test can
  // pass only if the cancellation itself ends the wait.
  const { outcome, states } = await run({ gather, signal: abort.signal, routeTimeoutMs: 8000, totalTimeoutMs: 8000 });
  expect([outcome, states]).toEqual(["Подготовка звонка отменена", ["closed"]]);
});
