/*
 * Checks which topic requests are sent, which are refused on the device, and when the loss of
 * access is told. A fake server answers from `ends`, and the transport works on a real store with
 * a clock that the tests set through `now`. Its watchers don't run on a timer: they are collected
 * in `watches`, and `tick` runs their checks by hand. A place has to be read before anything can
 * be posted to it, which is why the tests begin with reads.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../kit/request-json";
import type { OfflineStore } from "../store/offline-store";
import { useDevice } from "../store/store-testing";
import { createTopicAccessTransport, type TopicCall } from "./topic-access-transport";
import type { AccessWatchOptions } from "./watch-access";

const openDevice = useDevice();
let store: OfflineStore;
/**
 * The device's clock in milliseconds; the server's runs 50,000 ahead.
 */
let now: number;
let isCurrent: boolean;
/** The end of access for each place ("" is the group); null is without an end, undefined a refusal. */
let ends: Record<string, number | null | undefined>;
/**
 * Each watcher that a transport has started, with a mark that says whether it still runs.
 */
let watches: (AccessWatchOptions & { isOpen: boolean })[];
const api = vi.fn<TopicCall>();
const onRevoked = vi.fn();
const onTopicRevoked = vi.fn();

beforeEach(() => {
  // Also removes the implementations that a test has given to the mocks, so the one below is set
  // again each time.
  vi.resetAllMocks();
  store = openDevice();
  [now, isCurrent, ends, watches] = [1000, true, { "": null, t1: null, t2: null }, []];
  // With `now` at 1000 and an end of 2000 the reply says checked at 51,000 and expiring at 52,000.
  // The 1000 ms between them are what counts, so access ends at 2000 on the device.
  api.mockImplementation(async (path, body) => {
    const topic = new URLSearchParams(path.split("?")[1]).get("topic") ?? "";
    // Writes succeed whatever `ends` says, and their reply tells nothing about access. A refusal
    // of one thus comes from the transport.
    if (body) return { ok: true };
    if (ends[topic] === undefined) throw new ApiError("Доступ закрыт", 403);
    // the server's clock differs from the device's
    return { access: { checkedAt: now + 50_000, expiresAt: ends[topic] && ends[topic] + 50_000 } };
  });
});

const open = () =>
  createTopicAccessTransport({
    owner: "anna",
    group: "g1",
    api,
    onRevoked,
    onTopicRevoked,
    store,
    // Read at each call, so a test can end the screen or move the clock after the transport was
    // made.
    isCurrent: () => isCurrent,
    clock: () => now,
    watch(options) {
      const watch = { ...options, isOpen: true };
      watches.push(watch);
      return {
        close() {
          watch.isOpen = false;
        },
      };
    },
  });
/** Runs the checks that come every second. */
async function tick(): Promise<void> {
  // The list is taken first, so a watcher that is started during this round waits for the next.
  for (const watch of watches.filter(({ isOpen }) => isOpen)) {
    // A watcher whose screen is gone is passed over. A check that fails counts as lost access.
    if (!watch.isCurrent?.() || (await watch.check().catch(() => false))) continue;
    // Marked as ended before it reports, so it isn't run again in the next round.
    watch.isOpen = false;
    watch.revoke();
  }
}
const topics = "/topics?group=g1";
const messages = (topic: string) => `/topics/messages?group=g1&topic=${topic}`;
/**
 * A fixed pair of path and body, to be spread into `request`.
 */
const post = (topic: string) => ["/topics/post", { group: "g1", topic, id: "m1", body: "Привет" }] as const;
const refused = (status: number, text: string) => expect.objectContaining({ status, message: text });

// In order: another group, a write without a body, an unknown path, another host, a read with a
// body, and a write whose body names another group than its query. For a write the body decides.
test.each([
  ["/topics?group=g2", undefined],
  ["/topics/create?group=g1", undefined],
  ["/topics/access?group=g1", undefined],
  ["//elsewhere/topics?group=g1", undefined],
  ["/topics", { group: "g1" }],
  ["/topics/post?group=g1", { group: "g2" }],
])("%s with %j is not sent", async (path, body) => {
  await expect(open().request(path, body)).rejects.toEqual(refused(400, "Неверный адрес темы"));
  expect(api).not.toHaveBeenCalled();
});

test("when the time of the group runs out, the screen is told once and nothing is sent", async () => {
  ends[""] = 2000;
  const transport = open();
  await transport.request(topics);
  // Gives the device the access to "t1", without which the posts below would be refused for the
  // topic.
  await transport.request(messages("t1"));
  await transport.request(...post("t1"));
  await tick();
  expect(onRevoked).not.toHaveBeenCalled();
  // Exactly the end: access is over at that moment, not one millisecond later.
  now = 2000;
  await tick();
  api.mockClear();
  const text = "Срок доступа закончился. Подтвердите продление на сервере";
  // Both attempts find the group closed, but the screen was told by the tick already and isn't
  // told again.
  for (const _ of [1, 2]) await expect(transport.request(...post("t1"))).rejects.toEqual(refused(403, text));
  expect(api).not.toHaveBeenCalled();
  expect(onRevoked).toHaveBeenCalledTimes(1);

  // the server has renewed the access
  ends[""] = 5000;
  // A read is let through although access has ended, since its answer is the way to learn of a
  // renewal. It also makes the next loss count as new.
  await transport.request(topics);
  await transport.request(...post("t1"));
  now = 5000;
  await tick();
  expect(onRevoked).toHaveBeenCalledTimes(2);
});

test("a topic on the screen that ends is told, and nothing is sent from that screen", async () => {
  ends.t2 = 2000;
  const transport = open();
  for (const path of [topics, messages("t1"), messages("t2")]) await transport.request(path);
  // The repeated "t1" is watched once.
  transport.watchTopics(["t1", "t2", "t1"]);
  // Nine topics are one too many. The call throws before it replaces the view, so "t1" and "t2"
  // stay watched.
  expect(() => transport.watchTopics(Array.from("123456789"))).toThrow("Неверные темы");
  now = 2000;
  api.mockClear();
  // "t1" itself is still open; the post is refused because "t2", on the same screen, has ended.
  await expect(transport.request(...post("t1"))).rejects.toEqual(refused(403, "Срок доступа к теме закончился"));
  expect(api).not.toHaveBeenCalled();
  expect(onTopicRevoked.mock.calls).toEqual([["t2"]]);
  // The loss has emptied the view, so "t2" no longer stands in the way of "t1".
  await transport.request(...post("t1"));

  transport.watchTopics(["t1"]);
  // From here on the server refuses "t1" with a 403, which ends the access and still reaches the
  // caller as the server worded it.
  ends.t1 = undefined;
  await expect(transport.request(messages("t1"))).rejects.toEqual(refused(403, "Доступ закрыт"));
  expect(onTopicRevoked.mock.calls).toEqual([["t2"], ["t1"]]);
  expect(await transport.checkTopic("t1")).toBe(false);
  // Losing topics leaves the access to the group as it was.
  expect(onRevoked).not.toHaveBeenCalled();
});

test("a clock that went back closes nothing while the server answers", async () => {
  const transport = open();
  for (const path of [topics, messages("t1")]) await transport.request(path);
  transport.watchTopics(["t1"]);
  await tick();
  api.mockClear();
  // One step back is enough to make the device doubt its own count and ask the server.
  now -= 1;
  await tick();
  await tick();
  // One request for the group and one for the topic over two ticks: the answers settle the matter,
  // and the second tick asks nothing.
  expect(api.mock.calls.map(([path]) => path)).toEqual([topics, messages("t1")]);
  expect([onRevoked, onTopicRevoked].map((told) => told.mock.calls.length)).toEqual([0, 0]);
  now -= 1;
  // Now the doubt can't be settled, because no answer comes, and the group counts as lost.
  api.mockRejectedValue(new Error("Нет связи"));
  await tick();
  expect(onRevoked).toHaveBeenCalledTimes(1);
});

test("two reads at once both arrive", async () => {
  const transport = open();
  const other = open();
  // The reads share one store, so an answer may fail to be saved because another came first; that
  // read then asks again instead of failing.
  await Promise.all([transport.request(topics), transport.request(topics), other.request(topics)]);
  expect(await transport.check()).toBe(true);
});

test("a refusal of other calls ends no access", async () => {
  const transport = open();
  await transport.request(topics);
  // The same status that ends access on a read of the topics. Here it means that the member isn't
  // the owner.
  api.mockRejectedValue(new ApiError("Настраивает владелец канала", 403));
  const access = "/topics/topic-access?group=g1&topic=t1";
  await expect(transport.request(access)).rejects.toBeInstanceOf(ApiError);
  await expect(transport.request("/topics/create", { group: "g1" })).rejects.toBeInstanceOf(ApiError);
  // The server would refuse everything now, so the stored access alone gives this answer.
  expect(await transport.check()).toBe(true);
});

test.each(["the screen", "the transport"])(
  "a change that reads first is written after the end of %s, too",
  async (end) => {
    const transport = open();
    await transport.change(async () => {
      // Not awaited yet, so that the end comes while the read is under way.
      const reading = transport.request(topics);
      if (end === "the screen") isCurrent = false;
      else transport.close();
      await reading;
      await transport.request("/topics/configure", { group: "g1", topic: "t1", closed: true });
    });
    expect(api).toHaveBeenLastCalledWith("/topics/configure", { group: "g1", topic: "t1", closed: true });
    // With the change finished, the ended screen gets no more reads.
    await expect(transport.request(topics)).rejects.toEqual(refused(409, "Аккаунт или переписка изменились"));
  },
);

test.each(["the screen", "the transport", "the account"])("an answer after the end of %s is nobody's", async (end) => {
  const transport = open();
  // The end comes while the server is answering, after the request was let through.
  api.mockImplementationOnce(async () => {
    if (end === "the screen") isCurrent = false;
    else if (end === "the transport") transport.close();
    else await store.activateOfflineOwner("boris", undefined, true);
    return { access: { checkedAt: 0, expiresAt: null } };
  });
  const text = "Аккаунт или переписка изменились";
  await expect(transport.request(topics)).rejects.toEqual(refused(409, text));
  await expect(transport.request(topics)).rejects.toEqual(refused(409, text));
  // The second request was refused before it was sent.
  expect(api).toHaveBeenCalledTimes(1);
  // The access wasn't lost; there is just no screen left to be told.
  expect(onRevoked).not.toHaveBeenCalled();
});
