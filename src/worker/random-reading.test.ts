/*
 * Plays random events against the real page api, the real handlers and the real device store; the
 * service and the network are imitated here. A read goes from a window through its worker to
 * `fetcher` and the service, and comes back whole, as a difference or as a 304. `run` first mixes
 * reads, messages and restarts while the network is unreliable, then calms it and compares both
 * windows and the device with the service. The seed feeds the dice, while real timers still affect
 * the order of events.
 */
import { expect, test } from "vitest";
import { createDice } from "../../tests/dice";
import { differenceStatus, rowsOf, takesDifference } from "../kit/answer-difference";
import { orElse } from "../kit/faults";
import { uuid } from "../kit/ids";
import { pause } from "../kit/pause";
import { type Fetcher, requestJson } from "../kit/request-json";
import { createApi } from "../shell/api";
import { createOfflineStore, type OfflineStoreOptions } from "../store/offline-store";
import { createOfflineHandlers, type OfflineHandlerOptions } from "./offline-sw-handlers";

/**
 * Two windows of one device read the chat list and a conversation, often at the same moment, while messages come, the
 * line breaks and is slow by chance, and windows, the worker and the service begin anew. In the end the windows show
 * and the device has what the service gives whole. `seeds` can be hundreds.
 */
const seeds = Array.from({ length: 5 }, (_, index) => index + 1);

const paths = ["inbox", "thread?scope=chat&target=1&window=1"] as const;

/** A service that remembers the answers it has given, until it begins anew. */
function createService() {
  const chats = Array.from({ length: 6 }, (_, id) => ({ id, last: 0 }));
  const messages = [{ id: 0 }];
  // The rows of earlier answers by their tag, each row as JSON text. After `forget` a known tag no
  // longer gets a difference, but an unchanged answer still gets its 304, since that needs just
  // the tag.
  const given = new Map<string, string[]>();
  const rowsAt = (path: string) => (path.includes("inbox") ? chats : messages);

  return {
    rowsAt,
    forget: () => given.clear(),

    say(id: number): void {
      // Moves the chat to the top and leaves the others in their order, because the sort is
      // stable.
      chats.sort((one, other) => Number(other.id === id) - Number(one.id === id));
      if (chats[0]) chats[0].last += 1;
      messages.push({ id: Number(messages.at(-1)?.id) + 1 });
      // The conversation is a window of eight messages: the ninth pushes out the oldest, so
      // differences also have to drop rows.
      if (messages.length > 8) messages.shift();
    },

    answer({ url, headers }: Request): Response {
      const rows = rowsAt(url).map((row) => JSON.stringify(row));
      const tag = `"${rows.join("")}"`;
      const base = headers.get("if-none-match") ?? "";
      if (base === tag) return new Response(null, { status: 304, headers: { etag: tag } });
      const before = takesDifference(headers) ? given.get(base) : undefined;
      if (takesDifference(headers)) given.set(tag, rows);
      // A row that the base has too is sent as its place there, a new or changed one in full. If
      // chat 1 speaks in a fresh list, the answer begins with {"id":1,"last":1}, [0,1], [2,1],
      // since chats 0 and 2 were at places 0 and 2 of the base.
      const parts = rows.map((row) => (before?.includes(row) ? [before.indexOf(row), 1] : JSON.parse(row)));
      const isList = url.includes("inbox");
      const data = before ? { rows: parts, rest: isList ? undefined : {} } : isList ? parts : { messages: parts };
      return Response.json(data, { status: before ? differenceStatus : 200, headers: { etag: tag } });
    },
  };
}

/** Answers the reads of the pages, as the worker does, until it ends in the middle of anything. */
function createWorker(device: OfflineStoreOptions, options: OfflineHandlerOptions) {
  const life = new AbortController();
  // Rejects when the worker ends, with the same kind of error as a lost connection, so a page
  // can't tell the two apart.
  const end = new Promise<never>((_, reject) => {
    life.signal.addEventListener("abort", () => reject(new TypeError("Failed to fetch")));
  });
  // Without a handler of its own, ending a worker while nobody reads would count as an unhandled
  // rejection.
  end.catch(() => {});
  const mortal = Object.entries(createOfflineStore(device)).map(([name, call]) => [
    name,
    async (...question: unknown[]) => {
      // After the end no call reaches the store any more. A call that was under way may still have
      // changed the store, but its answer is lost: this is how a worker dies halfway through its
      // work.
      const answer = life.signal.aborted ? end : await (call as (...all: unknown[]) => Promise<unknown>)(...question);
      return life.signal.aborted ? end : answer;
    },
  ]);
  const { api } = createOfflineHandlers({ ...options, store: Object.fromEntries(mortal) });
  return {
    read: (request: Request) => Promise.race([api(request, new URL(request.url)), end]),
    end: () => life.abort(),
  };
}

const openPage = (fetcher: Fetcher) =>
  createApi({
    getOwner: () => "anna",
    access: { capture: async () => null, confirm: async () => {}, reject: async () => {} },
    offlineEpoch: async () => 0,
    rememberAction: async () => true,
    clearCopies: async () => {},
    notice: () => {},
    watchGroup: () => {},
    onInbox: () => {},
    onSignedOut: () => {},
    onOtherAccount: () => {},
    request: (url, options) => requestJson(url, options, { fetcher }),
  });

async function run(seed: number, hasWorker: boolean): Promise<void> {
  const dice = createDice(seed);
  const device = { name: uuid(), ownerStorageKey: uuid() };
  const service = createService();
  let isBreaking = true;
  // The handlers read this clock, which moves by hand between the steps; the pauses run in real
  // time.
  let now = Date.now();
  await createOfflineStore(device).activateOfflineOwner("anna");

  async function fetcher(request: Request): Promise<Response> {
    if (!isBreaking) return service.answer(request);
    await pause(dice.upTo(8));
    // The answer is made between two pauses, so the service may change while the reply travels. A
    // loss comes after that, when the service has already remembered what it gave.
    const reply = service.answer(request);
    // A reply held for 50 ms misses the 40 ms that a read with a saved copy waits, so the copy may
    // be shown first. Once the line counts as slow, the wait is 40 / 8 = 5 ms, and ordinary
    // replies can be overtaken, too.
    await pause(dice.chance(0.03) ? 50 : dice.upTo(8));
    if (dice.chance(0.03)) throw new TypeError("Failed to fetch");
    return reply;
  }
  const begin = () =>
    createWorker(device, { fetcher, clock: () => now, isOnline: () => true, cachedReadTimeoutMs: 40 });
  // without a worker each window answers its own reads
  const workers = [begin(), begin()];
  const placeOf = (index: number) => (hasWorker ? 0 : index);
  function restart(index: number): void {
    workers[placeOf(index)]?.end();
    workers[placeOf(index)] = begin();
  }
  const open = (index: number) =>
    openPage((address, options) => {
      // The worker is looked up at each read, so an open window goes on with the new one after a
      // restart.
      const { read } = workers[placeOf(index)] ?? begin();
      return read(new Request(new URL(address, location.origin), options));
    });
  const windows = [open(0), open(1)];

  const both = (path: string) => Promise.all(windows.map((read) => read(path).catch(orElse(null))));
  // A deed that returns its promise is awaited by the step. The ones with `void` leave their reads
  // running into the next steps, which makes reads overlap with messages and restarts.
  const deeds = {
    message: () => service.say(dice.upTo(6)),
    "both windows": (path: string) => void both(path),
    "both windows in peace": both,
    "one window": (path: string) => void windows[dice.upTo(2)]?.(path).catch(orElse(null)),
    "something begins anew"(): void {
      const index = dice.upTo(2);
      const what = dice.pick(["nothing", "window", "worker", "service"]);
      if (what === "service") service.forget();
      // Without a worker the window holds the handlers itself, so "window" and "worker" both renew
      // the two together. With one, each can begin anew while the other keeps its state.
      if (what === "worker" || (what === "window" && !hasWorker)) restart(index);
      if (what === "window" || (what === "worker" && !hasWorker)) windows[index] = open(index);
    },
  };
  for (let step = 0; step < 60; step += 1) {
    await dice.pick(Object.values(deeds))(dice.pick(paths));
    if (dice.chance(0.5)) await pause(dice.upTo(20));
    now += dice.upTo(3000);
  }

  isBreaking = false;
  // Requests that began earlier can still be late or fail; 60 ms outlast the longest delay of 50
  // ms.
  await pause(60);
  // Puts ten minutes of the handlers' clock between the earlier failures and the last reads.
  now += 600_000;
  // One more change after the trouble: no copy or earlier answer equals the final state, so the
  // windows must really fetch it.
  service.say(1);
  for (const path of paths) {
    // The first reply may still be the saved copy, so each window reads again until the rows
    // agree.
    for (const read of windows) await expect.poll(async () => rowsOf(await read(path))).toEqual(service.rowsAt(path));
    // A store opened anew under the same names shows what is kept on the device, not what a worker
    // holds in memory.
    const saved = await createOfflineStore(device).loadSnapshot("anna", `/api/${path}`);
    expect(rowsOf(saved?.value)).toEqual(service.rowsAt(path));
  }
}

test.each(seeds)("both windows and the device have what the service gives, whatever breaks: seed %i", async (seed) => {
  await run(seed, true);
});
test.each(seeds)("so it is without a worker: seed %i", async (seed) => run(seed, false));
