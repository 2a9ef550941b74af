/*
 * Checks the choice of relay through the plan's public methods, with plain objects in place of
 * connections. The tests cover moving on after a closed connection, the limits on what the service
 * may send, and restarts of a connection in use. A plan remembers its failed relays and the
 * connections it has seen, so the order of calls within a test matters, and each test or table row
 * starts with a new plan.
 */
import { expect, test } from "vitest";
import type { CallConfig } from "../model/call-records";
import { createTurnRoutePlan } from "./turn-route-plan";

const entry = { username: "u", credential: "c" };
/**
 * The cast lets malformed entries through to the check at run time. `more` is spread last, so it
 * can replace the name or password or add a field.
 */
const relay = (urls: unknown, more: object = {}): CallConfig =>
  ({ enabled: true, iceTransportPolicy: "relay", iceServers: [{ urls, ...entry, ...more }] }) as CallConfig;
const at = (port: number) => `turn:relay.example:${port}?transport=udp`;
const ports = (count: number) => Array.from({ length: count }, (_, index) => at(index + 1));
const peer = (connectionState: string, signalingState = "stable") =>
  ({ connectionState, signalingState }) as unknown as RTCPeerConnection;

test("one relay at a time, in the order of the service", () => {
  const plan = createTurnRoutePlan();
  expect(plan.configuration(relay(ports(2)))).toEqual({
    iceTransportPolicy: "relay",
    bundlePolicy: "max-bundle",
    iceCandidatePoolSize: 0,
    iceServers: [{ urls: [at(1)], ...entry }],
  });
  // A connection that has failed but isn't closed is refused, and the plan stays with port 1.
  expect(() => plan.advanceAfterClosedPeer(peer("failed"))).toThrow("Сначала закройте предыдущее соединение");
  const closed = peer("closed");
  // Reporting the same connection twice counts once. Otherwise the second report would use up port
  // 2, which nobody has tried.
  expect([plan.advanceAfterClosedPeer(closed), plan.advanceAfterClosedPeer(closed)]).toEqual([true, false]);
  expect(plan.configuration(relay(ports(2))).iceServers).toMatchObject([{ urls: [at(2)] }]);
  plan.advanceAfterClosedPeer(peer("closed"));
  // Both relays have now failed. Reading the same list again doesn't bring them back.
  expect(() => plan.configuration(relay(ports(2)))).toThrow("Нет доступного маршрута TURN.");
});

// Values at the very edge of what is allowed: twelve addresses, 512 characters of name and 8192 of
// password. Even with twelve addresses the answer holds one server.
test.each([
  ["a single text", relay(at(1))],
  ["twelve", relay(ports(12))],
  ["an IPv6 host", relay("turns:[2001:db8::1]:443?transport=tcp")],
  ["the longest entry", relay(at(1), { username: "u".repeat(512), credential: "c".repeat(8192) })],
])("taken: %s", (_, config) => {
  expect(createTurnRoutePlan().configuration(config).iceServers).toHaveLength(1);
});

const unsound = "Неверная конфигурация TURN";
const wrongAddress = "Неверный адрес TURN";
// Each row goes one step past a rule. Among the addresses are `turns` over UDP, a missing port,
// the ports 0 and 65536 on either side of the range, and an extra parameter.
test.each<readonly [string, CallConfig]>([
  [unsound, { ...relay(at(1)), iceTransportPolicy: "all" } as unknown as CallConfig],
  [unsound, relay(at(1), { username: "u".repeat(513) })],
  [unsound, relay(at(1), { credential: "c".repeat(8193) })],
  [unsound, relay(at(1), { credentialType: "oauth" })],
  [unsound, relay([])],
  ...[
    "turns:relay.example:443?transport=udp",
    "turn:user@relay.example:1?transport=udp",
    "turn:relay.example?transport=udp",
    "turn:relay.example:0?transport=udp",
    "turn:relay.example:65536?transport=udp",
    "turn:relay.example:1/x?transport=udp",
    "turn:relay.example:1?transport=udp&x=1",
    "stun:relay.example:1?transport=udp",
  ].map((url) => [wrongAddress, relay(url)] as const),
  ["Повторяющийся адрес TURN", relay([at(1), at(1)])],
  ["Неверное количество маршрутов TURN", relay(ports(13))],
  ["Неверное количество маршрутов TURN", { ...relay(at(1)), iceServers: [] }],
])("%s", (text, config) => {
  expect(() => createTurnRoutePlan().configuration(config)).toThrow(text);
});

test("a restart moves a connection that is down once, and never away from the last relay", () => {
  const plan = createTurnRoutePlan();
  const config = relay(ports(2));
  plan.configuration(config);
  // The plan recognises connections by identity, so `down` has to be the same object in all the
  // calls below.
  const [alive, down] = [peer("connected"), peer("failed")];
  const used = (pc: RTCPeerConnection, revision: number) =>
    plan.restartConfiguration(config, pc, revision).iceServers?.[0]?.urls;
  expect(used(alive, 1)).toEqual([at(1)]);
  // Revision 2 leaves port 1 for port 2; repeating it changes nothing. Revision 3 may move again,
  // but port 2 is the last relay left and is kept.
  expect([used(down, 2), used(down, 2), used(down, 3)]).toEqual([[at(2)], [at(2)], [at(2)]]);
  // Revision 3 was recorded although the relay stayed the same, so 1 is now out of date.
  expect(() => used(down, 1)).toThrow("Stale active restart revision");
  // While an offer is still open, a connection that is down can't be restarted again.
  expect(() => used(peer("disconnected", "have-local-offer"), 4)).toThrow("already pending");
});
