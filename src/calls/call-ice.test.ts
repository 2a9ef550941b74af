import { expect, test } from "vitest";
import { callIceCoverage, waitForCallIce } from "./call-ice";

/**
 * Port 0 marks a section as switched off. Without a `kind` the candidate line is left out, so the
 * section has no address.
 */
const section = (mid: string, kind = "", port = 9) =>
  [`m=audio ${port} UDP/TLS/RTP/SAVPF 111`, `a=mid:${mid}`, kind && `a=candidate:1 1 udp 1 10.0.0.1 5 typ ${kind}`]
    .filter(Boolean)
    .join("\r\n");
const describe = (...parts: string[]) => ["v=0", ...parts, ""].join("\r\n");
const bundle = "a=group:BUNDLE 0 1";

// Columns: name, description, usable, public. A bundled section may rely on the addresses of the
// first one in its group, but not if that one has port 0. A repeated mid makes the whole
// description unusable, even with a relay in both sections.
test.each([
  ["nothing", describe(), false, false],
  ["a relay", describe(section("0", "relay")), true, true],
  ["the own network only", describe(section("0", "host")), true, false],
  ["the second without a way", describe(section("0", "relay"), section("1")), false, false],
  ["the second bundled with the first", describe(bundle, section("0", "relay"), section("1")), true, true],
  ["bundled with one that is switched off", describe(bundle, section("0", "relay", 0), section("1")), false, false],
  ["one that is switched off", describe(section("0", "relay"), section("1", "", 0)), true, true],
  ["one name for two", describe(section("0", "relay"), section("0", "relay")), false, false],
])("%s", (_, sdp, usable, isPublic) => {
  expect(callIceCoverage(sdp)).toEqual({ usable, public: isPublic });
});

class Peer extends EventTarget {
  connectionState = "new";
  iceGatheringState = "gathering";
  localDescription = { sdp: describe(section("0")) };
  /** Pretends that the browser has found an address of this kind. */
  find(kind: string): void {
    // Has to change before the event, because the listener reads the description at once.
    this.localDescription = { sdp: describe(section("0", kind)) };
    this.dispatchEvent(Object.assign(new Event("icecandidate"), { candidate: {} }));
  }
  findAll(): void {
    this.find("relay");
    this.complete();
  }
  complete(): void {
    this.iceGatheringState = "complete";
    this.dispatchEvent(new Event("icegatheringstatechange"));
  }
}

const wait = (work: (pc: Peer) => void, more: object = {}) => {
  const pc = new Peer();
  const waiting = waitForCallIce(pc as unknown as RTCPeerConnection, { timeoutMs: 60, quietMs: 5, ...more });
  // The listeners are in place by now: `waitForCallIce` runs up to its first await before it
  // returns.
  work(pc);
  return waiting.then(
    () => "ready",
    (error: Error) => error.message,
  );
};

// A relay is accepted after 5 ms of quiet, a complete list at once. An address of the own network
// starts no quiet timer, so it is accepted only at the deadline of 60 ms.
test.each<[string, string, (pc: Peer) => void, object?]>([
  ["a relay, and then nothing more", "ready", (pc) => pc.find("relay")],
  ["all found", "ready", (pc) => pc.findAll(), { quietMs: 1000 }],
  ["only the own network until the deadline", "ready", (pc) => pc.find("host")],
  ["none", "Не удалось получить сетевой адрес для звонка. Проверьте сеть.", (pc) => pc.complete()],
  ["silence", "Не удалось подготовить сетевое соединение. Проверьте Wi-Fi или мобильную сеть.", () => {}],
  ["given up", "Звонок отменён", () => {}, { isCurrent: () => false }],
])("waits for ways: %s", async (_, outcome, work, more) => {
  expect(await wait(work, more)).toBe(outcome);
});
