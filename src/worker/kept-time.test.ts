/*
 * Runs the kept server time against a real test store, first directly and then through the offline
 * handlers. In the first test, begin stands for a new worker: a fresh time object that shares
 * nothing with the last one but the store, so whatever carries over went through the saved record.
 * The second test fills copies online, lets the network fail, and moves the faked date to and past
 * the end of a message.
 */
import { expect, test, vi } from "vitest";
import { createServerTime } from "../kit/server-time";
import { useDevice } from "../store/store-testing";
import { createKeptTime, seenMs } from "./kept-time";
import { createOfflineHandlers } from "./offline-sw-handlers";

const open = useDevice();
const hour = 3_600_000;
const start = Date.parse("2026-03-05T12:00:00Z");

test("each worker goes on where the last one ended, also when the clock was set back in between", async () => {
  const store = open();
  const identity = { owner: "anna", epoch: await store.offlineEpoch() };
  let clock = start + hour;
  const begin = async () => {
    const time = createServerTime(() => clock);
    const keep = createKeptTime(store, time);
    await keep(identity, seenMs.copies);
    return { ...time, keep };
  };

  const first = await begin();
  // The device runs an hour ahead here: the server says 12:00 while clock shows 13:00. The next
  // worker must therefore start near 12:00.
  first.follow(new Response("", { headers: { date: new Date(start).toUTCString() } }), clock);
  await first.keep(identity, seenMs.answers);
  // The Date header has whole seconds, and keepTime leaves a clock difference below 2000 ms
  // unwritten, so equality can't be asked for.
  const near = (time: number) => expect(Math.abs(time)).toBeLessThanOrEqual(2000);
  near((await begin()).now() - start);

  clock += hour;
  near((await begin()).now() - (start + hour));
  // The clock now shows 11:00, which less the hour ahead would be 10:00. Time stays at 13:00, the
  // latest moment stored, and half an hour later it is 13:30.
  clock -= 3 * hour;
  near((await begin()).now() - (start + hour));
  clock += hour / 2;
  near((await begin()).now() - (start + 1.5 * hour));
});

test("what has run out leaves the device when that is first seen, and no clock brings it back", async () => {
  // With nothing but Date faked, timers go on running while the date stands still.
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const store = open();
  let answer: unknown;
  // Without an answer this fails as fetch does without a network, though isOnline still says true.
  const fetcher = async () => (answer ? Response.json(answer) : Promise.reject(new TypeError("Failed to fetch")));
  const { api } = createOfflineHandlers({ store, fetcher, isOnline: () => true });
  async function read(path: string): Promise<string> {
    const request = new Request(new URL(path, location.origin));
    return (await api(request, new URL(request.url))).text();
  }

  const chat = "/api/thread?scope=chat&target=c1";
  const expires = start + hour;
  answer = {
    messages: [
      { id: "m1", body: "Останется" },
      { id: "m2", body: "Секрет", expires },
    ],
  };
  for (const page of [chat, `${chat}&window=1`, `${chat}&window=1&around=m1`]) await read(page);
  answer = [{ id: "c1", preview: "Секрет", preview_expires: expires }];
  await read("/api/inbox");
  answer = undefined;
  expect(await read(chat)).toContain("Секрет");

  // Exactly at the end the text already counts as run out.
  vi.setSystemTime(expires);
  for (const path of [chat, "/api/inbox"]) expect(await read(path)).not.toContain("Секрет");
  // The replies may be clean before the stored copies are, so these are polled.
  await vi.waitFor(async () => {
    const paths = await store.listSnapshots("anna", "/api/");
    const copies = (await store.loadSnapshots("anna", paths)).records;
    expect(JSON.stringify(copies)).not.toContain("Секрет");
    // the copies are no younger than before
    expect(copies?.map((copy) => copy?.saved)).toEqual(paths.map(() => start));
  });

  vi.setSystemTime(start);
  // The message without an end shows that the copy itself was kept.
  expect(await read(chat)).toContain("Останется");
  expect(await read(chat)).not.toContain("Секрет");
});
