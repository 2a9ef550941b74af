import { expect, test } from "vitest";
import { createMissedCallState, type MissedCall, type MissedCallSnapshot } from "./missed-call-state";

const call = (id: string, more: Partial<MissedCall> = {}): MissedCall => ({
  id,
  peer: "boris",
  name: "Борис",
  mode: "audio",
  finished: 1,
  read_at: null,
  ...more,
});

/** A server with a list of missed calls; with `isStale` it answers from an old copy. */
function setUp() {
  const server = { calls: [call("one"), call("two", { peer: "vera" })], isStale: false, posts: [] as string[][] };
  const published: MissedCallSnapshot[] = [];
  const clock = { now: 1_000_000 };
  let hold: Promise<unknown> | undefined;
  const state = createMissedCallState({
    async load(_owner, peer) {
      const items = server.calls.filter((item) => !peer || item.peer === peer).map((item) => ({ ...item }));
      await hold;
      return { items, unread: server.calls.filter((item) => !item.read_at).length };
    },
    async acknowledge(_owner, { ids }) {
      server.posts.push(ids);
      if (!server.isStale) for (const item of server.calls) if (ids.includes(item.id)) item.read_at = 5;
    },
    onChange: (snapshot) => published.push(snapshot),
    now: () => clock.now,
  });
  state.setOwner("anna");
  return {
    state,
    server,
    published,
    clock,
    holdReplies(until: Promise<unknown>): void {
      hold = until;
    },
  };
}

test("a call counts as unread until the server says that it was seen", async () => {
  const { state, server, published } = setUp();
  state.setPeer("boris");
  await state.refresh();
  expect(state.get()).toMatchObject({ owner: "anna", unread: 2, items: [{ id: "one" }, { id: "two" }] });
  // another person's call, an unknown one, and the same one twice
  expect(await state.markVisibleRead("boris", ["two", "one", "one", "none"])).toBe(true);
  expect(server.posts).toEqual([["one"]]);
  expect(state.get().unread).toBe(1);
  const drawn = published.length;
  await state.refresh();
  expect(published).toHaveLength(drawn);
});

test("an old copy of the list leads to no second acknowledgement until the next refresh is due", async () => {
  const { state, server, clock } = setUp();
  server.isStale = true;
  await state.refresh();
  await state.markVisibleRead("boris", ["one"]);
  expect(await state.markVisibleRead("boris", ["one"])).toBe(false);
  expect(server.posts).toHaveLength(1);
  clock.now += 15_000;
  await state.markVisibleRead("boris", ["one"]);
  expect(server.posts).toHaveLength(2);
});

test.each([
  ["another account", (state: ReturnType<typeof setUp>["state"]) => state.setOwner("vera"), "refresh" as const],
  ["another conversation", (state: ReturnType<typeof setUp>["state"]) => state.setPeer("vera"), "refreshPeer" as const],
])("a reply that comes after %s was opened is dropped", async (_, change, read) => {
  const { state, holdReplies } = setUp();
  state.setPeer("boris");
  let answer = (): void => undefined;
  holdReplies(
    new Promise<void>((resolve) => {
      answer = resolve;
    }),
  );
  const reading = state[read]();
  change(state);
  answer();
  expect(await reading).toBe(false);
  expect(state.get()).toMatchObject({ items: [], unread: 0 });
});

test("a damaged list changes nothing", async () => {
  const { state, server } = setUp();
  await state.refresh();
  const before = state.get();
  server.calls = [null as unknown as MissedCall, call("three")];
  await expect(state.refresh()).rejects.toThrow();
  expect(state.get()).toBe(before);
});
