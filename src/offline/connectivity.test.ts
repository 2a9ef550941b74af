/*
 * Drives the connectivity state with reports, browser events, a native shell and a replaced
 * recovery probe, and watches the offline mark, the announcements and the held controls. Each test
 * gets the window of a new iframe, so listeners from an earlier test hear nothing. Time comes from
 * `clock`, which tests move by hand. The last test is different: it watches the class on the
 * page's own document.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createConnectivity, whenOnline } from "./connectivity";
import type { OfflineRecoveryOptions } from "./offline-recovery";

let events: Window;
/**
 * Holds, in order, announcements ("online"), calls to the shell ("native") and starts and stops of
 * the probe ("probe", "rest").
 */
let log: string[];
/**
 * The options that the code under test hands to its recovery. Calling `onReachable` on them plays
 * a probe that has reached the server.
 */
let probe: OfflineRecoveryOptions;
/**
 * Not reset between tests, so they may rely on differences but not on absolute times.
 */
let clock = 0;

beforeEach(() => {
  const frame = document.createElement("iframe");
  document.body.append(frame);
  if (!frame.contentWindow) throw new Error("no window");
  events = frame.contentWindow;
  log = [];
  events.addEventListener("quilba-online", () => log.push("online"));
});
afterEach(() => {
  vi.useRealTimers();
  document.querySelector("iframe")?.remove();
});

/**
 * `isOnline` is what the browser claims, and it stays the same for the whole test, whatever events
 * are sent.
 */
function setUp(isOnline = true) {
  return createConnectivity({
    document: events.document,
    events,
    isOnline: () => isOnline,
    now: () => clock,
    recovery(options) {
      probe = options;
      return { start: () => log.push("probe"), stop: () => log.push("rest") };
    },
  });
}

const isMarked = () => events.document.documentElement.classList.contains("quilba-offline");

test("the return is announced once, whoever reports it", () => {
  events.QuilbaDevice = { networkRestored: () => log.push("native") };
  const { report, isOffline } = setUp(false);
  expect([isMarked(), isOffline(), events.__quilbaServerReachable]).toEqual([true, true, false]);

  // a copy that is shown during a read says nothing about the network
  report({ offline: false, savedFallback: true, reason: "pending" });
  expect(isMarked()).toBe(true);
  // Drops what was logged while starting, so that just the return is counted.
  log = [];

  events.dispatchEvent(new CustomEvent("quilba-local-network", { detail: { offline: false } }));
  report({ offline: false });
  events.dispatchEvent(new Event("online"));
  // Three sources report the same return, yet the shell and the page are each told once, the shell
  // first.
  expect(log.filter((entry) => entry !== "rest")).toEqual(["native", "online"]);
  expect([isMarked(), isOffline()]).toEqual([false, false]);

  events.dispatchEvent(new Event("offline"));
  probe.onReachable();
  // One entry is from the first return and one from the probe after the second loss.
  expect(log.filter((entry) => entry === "online")).toHaveLength(2);
  expect(events.__quilbaServerReachable).toBe(true);
});

test("an answer that was on its way when the network went brings nothing back", () => {
  const { report } = setUp();
  events.dispatchEvent(new Event("offline"));
  // The clock has not moved since the loss, so this answer may have set out before it.
  report({ offline: false });
  expect(isMarked()).toBe(true);
  clock += 1000;
  // a server that answers later is really there, whatever the browser says
  report({ offline: false });
  expect(isMarked()).toBe(false);
  events.dispatchEvent(new Event("offline"));
  events.dispatchEvent(new Event("online"));
  expect(isMarked()).toBe(false);
  // The first is from the late answer, the second from the browser's own event after the second
  // loss.
  expect(log.filter((entry) => entry === "online")).toHaveLength(2);
});

test.each([
  ["reads at once", 80],
  ["reads every three seconds", 3000],
  ["only asks whether the server is there", 5000],
])("what waits for the line is not sent again and again when it always breaks, while the page %s", (_, readMs) => {
  vi.useFakeTimers();
  const { report } = setUp();
  // Fake timers and `clock` are separate, so both move in steps of 10 ms. Moving the timers alone
  // would leave the code under test at the old time.
  const pass = (ms: number) => {
    for (const end = clock + ms; clock < end; clock += 10) vi.advanceTimersByTime(10);
  };
  let tries = 0;
  // Each try fails at once, and `readMs` later the server answers. If that is announced, the
  // listener sends again, which closes the circle that has to be slowed down.
  const send = () => {
    tries += 1;
    report({ offline: true });
    setTimeout(() => report({ offline: false }), readMs);
  };
  events.addEventListener("quilba-online", send);
  send();
  pass(60_000);
  // Four to six tries fit into the first minute, but just nine to eleven into the next ten: by
  // then they are about a minute apart.
  expect(tries).toBeGreaterThan(3);
  expect(tries).toBeLessThan(7);
  tries = 0;
  pass(600_000);
  expect(tries).toBeGreaterThan(8);
  expect(tries).toBeLessThan(12);

  // a line that was really away is answered at once, and so is one that goes now and then for a moment
  events.removeEventListener("quilba-online", send);
  const isToldAfter = (ms: number) => {
    log = [];
    pass(ms);
    report({ offline: false });
    return log.includes("online");
  };
  report({ offline: true });
  expect(isToldAfter(15_000)).toBe(true);
  events.dispatchEvent(new Event("offline"));
  expect(isToldAfter(1000)).toBe(true);
  // Three rounds, one for each character: a break of two seconds after twenty quiet ones is
  // announced each time.
  for (const _ of "123") {
    pass(20_000);
    report({ offline: true });
    expect(isToldAfter(2000)).toBe(true);
  }
});

test("the browser's word does not count while the native shell has no network", () => {
  let hasNetwork = false;
  events.QuilbaDevice = { isOffline: () => !hasNetwork };
  const { isOffline } = setUp();
  expect(isOffline()).toBe(true);
  // The shell still reports no network, so this event must not end the offline state. The same
  // event counts once the shell agrees.
  events.dispatchEvent(new Event("online"));
  expect(isOffline()).toBe(true);
  hasNetwork = true;
  events.dispatchEvent(new Event("online"));
  expect(isOffline()).toBe(false);
});

test("controls that need the server are held, also those that appear later, and come back as they were", async () => {
  const page = events.document;
  page.body.innerHTML = `<form id="sendForm"><button id="off" disabled></button><button id="send"></button>
    <button id="local" data-offline-local="true"></button></form><button id="call" data-audio-call></button>`;
  const state = () =>
    Object.fromEntries([...page.querySelectorAll("button")].map((button) => [button.id, button.disabled]));
  const { report } = setUp();
  report({ offline: true });
  // "off" was disabled before the loss, "local" is marked as working without a server, and the
  // call button is not held either.
  expect(state()).toEqual({ off: true, send: true, local: false, call: false });

  page.body.insertAdjacentHTML("beforeend", '<button id="recordVoice"></button>');
  // Polled, because a control that is added later is not held within the same step.
  await expect.poll(() => state().recordVoice).toBe(true);
  const voice = page.querySelector<HTMLButtonElement>("#recordVoice");
  const off = page.querySelector<HTMLButtonElement>("#off");
  if (!voice || !off) throw new Error("no buttons");
  // a recording can always be finished
  voice.dataset.recording = "1";
  await expect.poll(() => state().recordVoice).toBe(false);
  // the screen enables a control while there is no network
  off.disabled = false;
  // The control is held again, but what the screen wanted is remembered.
  await expect.poll(() => state().off).toBe(true);

  report({ offline: false });
  // "off" started out disabled and still comes back enabled, since the screen enabled it during
  // the loss.
  expect(state()).toEqual({ off: false, send: false, local: false, call: false, recordVoice: false });
  expect(page.querySelector("[aria-disabled]")).toBeNull();
});

test("who goes on when the page is online again waits for no pause", async () => {
  const root = document.documentElement;
  root.classList.add("quilba-offline");
  let isOver = false;
  const waiting = whenOnline().then(() => {
    isOver = true;
  });
  // A change of the class that leaves the offline mark in place must not end the wait. The short
  // pause gives a wrong ending time to show.
  root.classList.add("other");
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(isOver).toBe(false);
  root.classList.remove("quilba-offline", "other");
  await waiting;
});
