/*
 * Checks which screen is opened again after one has been saved, for a given fragment and account.
 * `setUp` keeps the storage in a map, and the account and screen in variables that the getters
 * read anew at each call. `save` sets both before it stores, and its account stays signed in until
 * `signIn` or another `save` changes it.
 */
import { expect, test } from "vitest";
import { createScreenResume, type SavedScreen } from "./screen-resume";

/**
 * One character more than the 200 that a conversation may have.
 */
const long = "x".repeat(201);

function setUp() {
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
  let owner: string | null = "u1";
  let screen: SavedScreen = { route: "chats", chat: null };
  const resume = createScreenResume({
    storage,
    getOwner: () => owner,
    getScreen: () => screen,
    routes: new Set(["chats", "stories"]),
  });
  const save = (route: string, chat: string | null, account: string | null = "u1") => {
    owner = account;
    screen = { route, chat };
    return resume.save();
  };
  return { save, read: resume.read, storage, signIn: (account: string | null) => (owner = account) };
}

for (const [saved, explicit, expected] of [
  [["stories", null], "", { route: "stories", chat: null }],
  [["dating", null], "", { route: "chats", chat: null }],
  [["chats", "c1"], "", { route: "chats", chat: "c1" }],
  [["chats", "c1"], "chats", { route: "chats", chat: "c1" }],
  [["chats", "c1"], "stories", { route: "stories", chat: null }],
  [["stories", null], "dating", { route: "stories", chat: null }],
  [["chats", long], "", { route: "chats", chat: null }],
] as const) {
  test(`${saved[0]}/${saved[1]?.slice(0, 3)} and the fragment "${explicit}"`, () => {
    const { save, read } = setUp();
    save(saved[0], saved[1]);
    // With `resumeSameRoute`, the fragment "chats" keeps the saved c1, while "stories" drops it.
    // "dating" is not among the routes, so as a fragment it is ignored and as a saved route it
    // becomes "chats".
    expect(read(explicit, { resumeSameRoute: true })).toEqual(expected);
  });
}

test("accounts keep separate screens; broken text and no account fall back to the chats", () => {
  const { save, read, storage, signIn } = setUp();
  save("chats", "c1");
  save("stories", null, "u2");
  signIn("u1");
  expect(read()).toEqual({ route: "chats", chat: "c1" });
  storage.setItem("quilba-screen-u1", "{");
  expect(read()).toEqual({ route: "chats", chat: null });
  signIn(null);
  expect(read()).toEqual({ route: "chats", chat: null });
  expect(save("stories", null, null)).toBe(false);
});
