/*
 * Plays the Android shell, the page and the clock for the SMS code entry. One log takes the calls
 * to stop listening, the codes filled in and the reported states, so the expectations also check
 * their order. The tests change `page` to imitate a user or a reply that moves on while the SMS is
 * under way.
 */
import { expect, test } from "vitest";
import { createSmsCodeFill } from "./demo-sms-code-fill";

const phone = "+79161234567";
/**
 * 32 hexadecimal digits, the only form of id that `start` accepts.
 */
const attempt = "0".repeat(32);

function setUp(device?: QuilbaDevice) {
  const log: string[] = [];
  const page = { channel: "phone", contact: phone, challenge: null as string | null };
  let time = 0;
  let timeout = () => {};
  const fill = createSmsCodeFill({
    device: device ?? {
      smsCodeAvailable: () => true,
      startSmsCode: () => true,
      cancelSmsCode: () => void log.push("stop"),
    },
    getContext: () => page,
    onCode: (code) => log.push(code),
    onState: (state) => log.push(state),
    now: () => time,
    schedule: (run) => {
      timeout = run;
      return 1;
    },
    cancelTimer: () => {},
    makeAttempt: () => attempt,
  });
  const start = () => fill.start({ channel: page.channel, contact: page.contact, enabled: true });
  const sms = (code: string, id = attempt) => fill.receive({ attempt: id, state: "code", code });
  const bind = () => {
    // Set before `bind`, which cancels the attempt if the page shows a different challenge.
    page.challenge = "c";
    return fill.bind(attempt, "c", phone);
  };
  return { fill, log, page, start, sms, bind, timeout: () => timeout(), pass: (ms: number) => (time += ms) };
}

test("a code that is faster than the reply waits for it, and only the first one counts", () => {
  const { log, start, sms, bind } = setUp();
  expect(start()).toEqual({ smsAttempt: attempt });
  // Six digits are refused, then a foreign attempt id. The eight digits are kept until `bind`, and
  // the later "3333" finds that place taken.
  expect([sms("123456"), sms("11112222", "f".repeat(32)), sms("11112222"), sms("3333")]).toEqual([
    false,
    false,
    true,
    false,
  ]);
  expect(log).toEqual([]);
  expect(bind()).toBe(true);
  // "stop" comes first because the attempt is cancelled before its code is handed over.
  expect(log).toEqual(["stop", "11112222", "filled"]);
  expect(sms("44445555")).toBe(false);
});

test.each([
  ["another contact", (world: ReturnType<typeof setUp>) => Object.assign(world.page, { contact: "+79160000000" })],
  ["e-mail", (world) => Object.assign(world.page, { channel: "email" })],
  ["a newer request", (world) => Object.assign(world.page, { challenge: "d" })],
  ["too late", (world) => world.pass(300_000)],
] as [string, (world: ReturnType<typeof setUp>) => unknown][])("a code for %s is not filled in", (_, change) => {
  const world = setUp();
  world.start();
  world.bind();
  change(world);
  expect(world.sms("11112222")).toBe(false);
  // The attempt ends without a code and without a state: "manual" is reported only for a code that
  // the page itself rejects.
  expect(world.log).toEqual(["stop"]);
});

// `startSmsCode` has to return exactly `true`, so the truthy "yes" counts as a refusal. These
// devices have no `cancelSmsCode`, hence no "stop" in the log.
test.each<[string, QuilbaDevice]>([
  ["cannot", { smsCodeAvailable: () => false, startSmsCode: () => true }],
  ["is too old", { smsCodeAvailable: () => true }],
  ["refuses", { smsCodeAvailable: () => true, startSmsCode: () => "yes" }],
  [
    "fails",
    {
      smsCodeAvailable: () => {
        throw new Error();
      },
      startSmsCode: () => true,
    },
  ],
])("a shell that %s leaves the typing to the user", (_, device) => {
  const { log, start } = setUp(device);
  expect(start()).toBeUndefined();
  expect(log).toEqual(["manual"]);
});

test("the time is up", () => {
  const { log, start, timeout, bind } = setUp();
  start();
  timeout();
  expect(log).toEqual(["stop", "timeout"]);
  // The timeout has dropped the attempt, so a reply that arrives later has nothing to bind to.
  expect(bind()).toBe(false);
});
