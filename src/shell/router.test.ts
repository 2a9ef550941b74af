/*
 * Drives the router through the real history and address of the window and checks the route, the
 * text of `main` and the current history entry. `setUp` builds a router whose plain screens write
 * the shared `state` into `main`, so a test can read there what was drawn last. The state, the
 * owner and the abort signal are renewed before each test, but the entries of the browser history
 * pile up from test to test. That is why the tests compare history lengths with an earlier reading
 * instead of a fixed number.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { State } from "../app/app";
import type { Lifetime } from "../kit/lifetime";
import { createRouter, type Screen } from "./router";

const main = document.createElement("main");
const bar = document.createElement("nav");
const address = location.href;
let owner: string | null = "u1";
let state: State;
let stops: AbortController;

/** Events of the real window, for this test's router only. */
function windowEvents(): EventTarget {
  // The router adds its history listeners without a way to remove them. They sit on this private
  // target, and the signal cuts the target off from the window after the test, so an earlier
  // router can't react to a later test's steps.
  const events = new EventTarget();
  for (const type of ["popstate", "hashchange"])
    window.addEventListener(type, () => events.dispatchEvent(new Event(type)), { signal: stops.signal });
  return events;
}

function setUp(more: Record<string, Screen> = {}, departures: (() => Promise<boolean>)[] = []) {
  const draw = () => {
    main.textContent = state.chat ? `${state.route} ${state.chat}` : state.route;
  };
  const screens = Object.fromEntries(["chats", "stories", "groups", "more"].map((name) => [name, { draw }]));
  const notices: string[] = [];
  const router = createRouter({
    state,
    main,
    bar,
    screens: { ...screens, ...more },
    fallback: "more",
    // Read afresh at each call, so a test can change the account midway by setting `owner`.
    getOwner: () => owner,
    departures,
    saveScreen: () => undefined,
    notice: (text) => notices.push(text),
  });
  router.bindHistory(windowEvents());
  return { ...router, notices };
}

/** The browser has gone so many steps through its history. */
async function steps(count: number): Promise<void> {
  // The first listener is attached as soon as `steps` is called, so call it before the history
  // step and await it afterwards. Otherwise the event could pass unseen.
  for (let step = 0; step < count; step++)
    await new Promise((resolve) => window.addEventListener("popstate", resolve, { once: true }));
}
const shows = (text: string) => vi.waitFor(() => expect(main.textContent).toBe(text));

beforeEach(() => {
  stops = new AbortController();
  owner = "u1";
  state = { me: null, route: "chats", chat: null, group: null, chats: [], messages: [], busy: false };
  history.replaceState(null, "", address);
});
afterEach(() => {
  stops.abort();
  history.replaceState(null, "", address);
});

test("Back walks the routes that the user came by, then stays on the chats", async () => {
  const { route, quilbaBack } = setUp();
  await route("chats");
  await route("stories");
  await route("groups");
  // The stack holds chats and stories. The third press finds it empty, and `pop` then answers
  // "chats".
  for (const expected of ["stories", "chats", "chats"]) {
    await quilbaBack();
    expect(state.route).toBe(expected);
  }
});

test("two quick presses of Back go two steps, and Back works on afterwards", async () => {
  const { route, quilbaBack } = setUp();
  await route("stories");
  await route("groups");
  // Both presses take their target before either has changed the screen: the first takes stories,
  // the second chats.
  await Promise.all([quilbaBack(), quilbaBack()]);
  expect(state.route).toBe("chats");
  await route("more");
  await route("groups");
  await quilbaBack();
  expect(state.route).toBe("more");
});

test("the app's Back after the browser's Back goes further back, not forward again", async () => {
  const { route, quilbaBack } = setUp();
  await route("chats");
  await route("stories");
  await route("groups");
  // Following the browser to stories cuts the stack from chats, stories to chats alone, so the
  // app's Back goes on from there.
  history.back();
  await shows("stories");
  await quilbaBack();
  expect(state.route).toBe("chats");
});

test("a forum lies one step behind the list of communities, for both kinds of Back", async () => {
  const draw = () => {
    main.textContent = `groups ${state.group}`;
  };
  const { route, quilbaBack } = setUp({ groups: { draw } });
  await route("chats");
  await route("groups");
  // The route name stays "groups", so nothing goes on the stack and the forum doesn't count as
  // opened from elsewhere. The app's Back therefore clears the group first, and the next press
  // takes chats from the stack.
  await route("groups", { chat: "forum" });
  expect(main.textContent).toBe("groups forum");
  history.back();
  await shows("groups null");
  history.forward();
  await shows("groups forum");
  await quilbaBack();
  expect(main.textContent).toBe("groups null");
  await quilbaBack();
  expect([state.route, state.group]).toEqual(["chats", null]);
});

test("a history step brings the conversation of its entry back", async () => {
  const { route, rememberNavigationHistory } = setUp();
  await route("chats");
  // Opens a conversation without `route`: the state is set directly, and the router is told to
  // record it as an entry of its own.
  state.chat = "c7";
  rememberNavigationHistory();
  await route("stories");
  expect(location.hash).toBe("#stories");
  history.back();
  await shows("chats c7");
  // The fragment is the same for the list and for a conversation, so "c7" can't come from the
  // address but must come from the history entry.
  expect(location.hash).toBe("#chats");
  history.back();
  await shows("chats");
});

test("closing a conversation adds no entry", async () => {
  const { route, rememberNavigationHistory } = setUp();
  await route("chats");
  state.chat = "c7";
  rememberNavigationHistory();
  const entries = history.length;
  await route("chats", { openList: true });
  expect(history.length).toBe(entries);
  expect(history.state).toMatchObject({ route: "chats", chat: null });
});

test("a tab pressed while a history step still loads gets its own entry", async () => {
  let finish = () => {};
  const slow = { draw: () => new Promise<void>((done) => (finish = done)) };
  const { route } = setUp({ slow });
  await route("chats");
  const opening = route("slow");
  await vi.waitFor(() => expect(state.route).toBe("slow"));
  finish();
  await opening;
  await route("stories");
  // This draws the slow screen a second time and `finish` now belongs to that draw, so the next
  // tab is pressed while the history step is still unfinished.
  history.back();
  await vi.waitFor(() => expect(state.route).toBe("slow"));
  await route("groups");
  expect(history.state).toMatchObject({ route: "groups" });
  expect(location.hash).toBe("#groups");
  finish();
  expect(main.textContent).toBe("groups");
});

// A well-formed name without a screen is kept as the route, and the fallback screen draws it. A
// capital letter, a digit or a length of 41 letters leads to the chats instead.
for (const [fragment, expected] of [
  ["#stories", "stories"],
  ["#unknown-name", "unknown-name"],
  ["#Stories", "chats"],
  ["#a1", "chats"],
  [`#${"a".repeat(41)}`, "chats"],
] as const) {
  test(`the fragment ${fragment.slice(0, 20)} opens ${expected}`, async () => {
    const { route } = setUp();
    // Starts away from the chats, or the cases that expect "chats" would pass before anything had
    // happened.
    await route("more");
    location.hash = fragment;
    await vi.waitFor(() => expect(state.route).toBe(expected));
  });
}

test("another account finds neither the way back nor the history entries", async () => {
  const { route, quilbaBack } = setUp();
  await route("stories");
  await route("groups");
  // The stack notices the new owner at its next use and drops chats and stories, so Back gives the
  // default "chats" and not "stories".
  owner = "u2";
  await quilbaBack();
  expect(state.route).toBe("chats");
  expect(history.state).toMatchObject({ owner: "u2" });
});

test("a screen that fails says so and can be tried again; a left one fails silently", async () => {
  let attempts = 0;
  let fail = (_: Error) => {};
  const { route } = setUp({
    broken: {
      draw: () => {
        attempts += 1;
        throw new Error("Нет связи <b>");
      },
    },
    slow: { draw: () => new Promise<void>((_, reject) => (fail = reject)) },
  });
  await route("broken");
  // The message reads back with its "<b>" intact, which shows that error texts are escaped and not
  // parsed as markup.
  expect(main.querySelector('[role="alert"]')?.textContent).toBe("Нет связи <b>");
  main.querySelector<HTMLButtonElement>("#retry")?.click();
  await vi.waitFor(() => expect(attempts).toBe(2));
  const left = route("slow");
  await vi.waitFor(() => expect(state.route).toBe("slow"));
  await route("groups");
  // The visit to the slow screen has ended, so its ticket is no longer current and the error must
  // not replace the groups. Awaiting `left` also proves that the call doesn't reject.
  fail(new Error("поздно"));
  await left;
  expect(main.textContent).toBe("groups");
});

test.each([
  ["of the bar", "<button data-route='slow'><small>Далёкий раздел</small></button>"],
  ["of the menu", "<nav class='header-menu'><button data-route='slow'>Далёкий раздел</button></nav>"],
])("a screen that takes long has the name of its button %s meanwhile, and is never drawn over", async (_, markup) => {
  let draw = () => {};
  let end = () => {};
  const drawn = new Promise<void>((done) => (draw = done));
  const ended = new Promise<void>((done) => (end = done));
  const { route } = setUp({
    slow: {
      async draw() {
        await drawn;
        main.textContent = "slow";
        await ended;
      },
    },
  });
  await route("groups");
  const button = Object.assign(document.createElement("div"), { innerHTML: markup });
  // The router looks for the button in the whole document, so it must be attached. It stays
  // outside `main`, whose text is compared.
  document.body.append(button);
  const going = route("slow");
  await shows("Далёкий разделЗагружаем…");
  button.remove();
  draw();
  await shows("slow");
  // Longer than the router's patience of 400 ms, with the draw still running: a second loading
  // sign would have appeared by now.
  await new Promise((done) => setTimeout(done, 500));
  expect(main.textContent).toBe("slow");
  end();
  await going;
});

test("a screen that wants to keep the user changes nothing, whichever way he wanted to go", async () => {
  let stay = false;
  const { route, quilbaBack } = setUp({}, [async () => !stay]);
  await route("chats");
  await route("groups");
  await route("stories");
  stay = true;
  await route("groups");
  await quilbaBack();
  const toMore = () => {
    location.hash = "#more";
  };
  // Each refused step fires popstate twice, once for the user's move and once for the router's
  // return to stories, hence the two steps awaited.
  for (const go of [() => history.back(), () => history.go(-2), toMore]) {
    const thereAndBack = steps(2);
    go();
    await thereAndBack;
    expect([location.hash, state.route]).toEqual(["#stories", "stories"]);
  }
  stay = false;
  // The refused Back had already taken groups from the stack and put it back, so this press still
  // finds it.
  await quilbaBack();
  expect(state.route).toBe("groups");
});

test("the browser's Back from a list passes over what closed conversations have left", async () => {
  const { route, rememberNavigationHistory } = setUp();
  await route("stories");
  await route("chats");
  for (const chat of ["c7", "c8"]) {
    state.chat = chat;
    rememberNavigationHistory();
    await route("chats", { openList: true });
  }
  // The closed conversations leave spare entries for the same list. A single Back has to pass over
  // them and reach stories.
  history.back();
  await shows("stories");
  history.forward();
  await shows("chats");
});

test("the app's Back after the browser's Back out of a conversation skips no screen", async () => {
  const { route, rememberNavigationHistory, quilbaBack } = setUp();
  await route("chats");
  await route("stories");
  await route("groups");
  await route("chats");
  state.chat = "c7";
  rememberNavigationHistory();
  // Nothing has drawn the conversation, so `main` still says "chats". Without this line the wait
  // below would succeed before the history step had arrived.
  main.textContent = "chats c7";
  // The route stays "chats", so the stack keeps chats, stories, groups. Cutting it at the earlier
  // chats would empty it, and the app's Back would skip groups and stories.
  history.back();
  await shows("chats");
  await quilbaBack();
  expect(state.route).toBe("groups");
});

test("the browser's Back closes only what lies over the screen, and can go back afterwards", async () => {
  const { route } = setUp();
  await route("chats");
  await route("stories");
  await route("groups");
  let dialogs = 1;
  // Answers true once, as if one dialog had been open, and false from then on.
  window.quilbaDismissDialog = () => dialogs-- > 0;
  try {
    const entries = history.length;
    const thereAndBack = steps(2);
    history.back();
    await thereAndBack;
    expect([location.hash, state.route, history.length]).toEqual(["#groups", "groups", entries]);
    history.back();
    await shows("stories");
  } finally {
    // The window outlives the test, so the handler must go even when an expectation fails.
    window.quilbaDismissDialog = undefined;
  }
});

test("what a screen opened ends when the user goes on, however badly it closes", async () => {
  const log: string[] = [];
  const open = (name: string) => ({
    draw(life: Lifetime) {
      life.own(() => {
        log.push(name);
        throw new Error("не закрылось");
      });
    },
  });
  // The real function raises an error on the window, which would count as a failure of the test
  // run.
  vi.spyOn(window, "reportError").mockImplementation(() => undefined);
  const { route } = setUp({ camera: open("camera"), map: open("map") });
  await route("camera");
  // Going to the same route again is a new visit too, so the first camera is closed here and the
  // second by the map. The map itself is still open at the end, hence two entries in the log.
  await route("camera");
  await route("map");
  expect([state.route, log]).toEqual(["map", ["camera", "camera"]]);
});

test("with the connection back, what had failed is drawn again, the same forum, and what stands is left alone", async () => {
  const drawn: (string | null)[] = [];
  let isOffline = true;
  const { route } = setUp({
    groups: {
      draw() {
        drawn.push(state.group);
        if (isOffline) throw new Error("Нет связи");
        main.textContent = "Форум";
      },
    },
  });
  await route("groups", { chat: "f" });
  main.querySelector<HTMLButtonElement>("#retry")?.click();
  await vi.waitFor(() => expect(drawn).toEqual(["f", "f"]));
  isOffline = false;
  // The first event draws the forum and ends the failed visit together with its listener. The
  // second event finds no listener, so no fourth draw is logged.
  for (const _ of [1, 2]) {
    window.dispatchEvent(new Event("quilba-online"));
    await shows("Форум");
  }
  expect(drawn).toEqual(["f", "f", "f"]);
});

test("only the 40 latest steps are kept", async () => {
  const { route, quilbaBack } = setUp();
  // The 42 steps push chats and then the names with 0 to 40 letters. Chats and "r-" fall off the
  // old end, so the fortieth Back reaches "r-a" and the next one gets the default.
  for (let step = 0; step < 42; step++) await route(`r-${"a".repeat(step)}`);
  for (let step = 0; step < 40; step++) await quilbaBack();
  expect(state.route).toBe("r-a");
  await quilbaBack();
  expect(state.route).toBe("chats");
});
