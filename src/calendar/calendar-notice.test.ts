/*
 * Runs the header reminder against a fake clock and a table of replies by path. Before each test a
 * header is mounted, three stays for today are put into the table among other rows, and the
 * reminder is started. Each test then changes the replies or the time and waits for the badge to
 * follow.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { elementOf, html } from "../kit/html";
import { localDay } from "../kit/local-time";

import { openSection } from "./calendar-notice";

const minute = 60_000;
let header: HTMLElement;
let replies: Record<string, unknown>;

const badge = () => document.querySelector("#calendarNotice") as HTMLElement;
const day = (kind: string, date = localDay()) => ({
  calendar_date: date,
  kind,
  booking_id: Math.random(),
  title: "Дом",
});
const settled = () => new Promise((resolve) => setTimeout(resolve));

beforeEach(() => {
  // setTimeout stays real, since `settled` relies on it; with it faked, that promise would wait
  // for the clock to be moved.
  vi.useFakeTimers({ toFake: ["setInterval", "Date"] });
  header = elementOf(html`<header><details class="header-actions"></details></header>`);
  document.body.append(header);
  replies = {
    "calendar-preferences": { enabled: true, channel: "in_app" },
    events: [
      day("checkin"),
      day("checkin"),
      day("checkout"),
      day("checkin", "2020-01-01"),
      { title: "Врач", start: 1 },
    ],
  };
  const api = async (path: string) => {
    // A path set to null fails like a lost connection; the first test uses this.
    if (!replies[path]) throw new Error("Нет связи");
    return replies[path];
  };
  openSection(testApp({ state: testState("anna"), api }));
});

afterEach(() => {
  header.remove();
  vi.useRealTimers();
});

test("it counts who arrives and leaves today, and stays in sight while it asks again", async () => {
  await vi.waitFor(() => expect(badge().hidden).toBe(false));
  // The stay of 2020 and the event without a day aren't counted: 3 of the 5 rows remain.
  expect(badge().textContent).toBe("Сегодня: заездов 2, выездов 1");
  const changes: MutationRecord[] = [];
  const observer = new MutationObserver((records) => changes.push(...records));
  observer.observe(badge(), { attributes: true, childList: true, subtree: true });
  // The first round brings the same rows and the second fails; neither may touch the badge, not
  // even to write the same text again.
  for (const events of [replies.events, null]) {
    replies.events = events;
    vi.advanceTimersByTime(minute);
    await settled();
  }
  expect(changes).toEqual([]);
  observer.disconnect();

  replies.events = [day("checkin", "2020-01-01")];
  vi.advanceTimersByTime(minute);
  await vi.waitFor(() => expect(badge().hidden).toBe(true));
});

test("a phone that has slept doesn't begin the day with the reminder of yesterday", async () => {
  await vi.waitFor(() => expect(badge().hidden).toBe(false));
  // Only the date jumps: the interval doesn't fire for the skipped day, so the visibility event is
  // what makes the badge ask again.
  vi.setSystemTime(Date.now() + 24 * 60 * minute);
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.waitFor(() => expect(badge().hidden).toBe(true));
});

test("who doesn't want to be reminded isn't", async () => {
  await vi.waitFor(() => expect(badge().hidden).toBe(false));
  replies["calendar-preferences"] = { enabled: false, channel: "in_app" };
  window.dispatchEvent(new Event("quilba-calendar-changed"));
  await vi.waitFor(() => expect(badge().hidden).toBe(true));
});
