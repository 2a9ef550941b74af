// Which modules share a file. The first start of the app loads what it needs and nothing else, however many sections come.

/** What `startup` fetches to draw the first screen. */
export const firstScreen = ["offline-client", "live"];

/** What somebody is likely to wait for right behind it: a conversation, and a newcomer for the form of his profile. */
const soonNeeded = ["thread-parts", "profile-editor"];

/** The pages that a newcomer sees first. */
const firstPages = ["index.html", "login.html", "account.html"];

/**
 * Big, and seldom needed: the library for phone numbers, and what no installation waits for. And a line that the home
 * page waits for before it is drawn.
 */
const standsAlone = /libphonenumber-js|phone-format|contact-countries|\/heavy\/|\/install\/native-app/;

const roomOf = (id) => /\/src\/([^/]+)\//.exec(id)?.[1];

/** These and everything that `next` leads to. */
export function reach(starts, next) {
  const found = new Set(starts);
  for (const id of found) for (const other of next(id)) found.add(other);
  return found;
}

/** The bundler's rules, and the plugin that reads the finished graph for them. `pages` has the scripts of each page. */
export function planChunks(pages, modules) {
  const fileOf = (name) => modules.get(name);
  const scriptsOf = (isWanted) => [...pages].flatMap(([page, names]) => (isWanted(page) ? [...names] : [])).map(fileOf);
  const screen = firstScreen.map(fileOf);
  const starts = new Set([...screen, ...scriptsOf(() => true)]);
  let first = new Set();
  let neededEarly = new Set();
  let neededElsewhere = new Set();
  let neededForSignIn = new Set();
  let neededSoon = new Set();

  function buildEnd() {
    const atOnce = (id) => this.getModuleInfo(id)?.importedIds ?? [];
    const onDemand = (id) => this.getModuleInfo(id)?.dynamicallyImportedIds ?? [];
    const exceptLive = (id) => [...atOnce(id), ...onDemand(id)].filter((other) => other !== fileOf("live"));
    const isEarly = (page) => firstPages.includes(page);
    first = reach([...scriptsOf((page) => page === "index.html"), ...screen], atOnce);
    neededEarly = reach(scriptsOf(isEarly), exceptLive);
    const signInPages = scriptsOf((page) => isEarly(page) && page !== "index.html");
    neededForSignIn = reach(signInPages, atOnce);
    neededSoon = reach(soonNeeded.map(fileOf).filter(Boolean), atOnce);
    neededElsewhere = reach(
      scriptsOf((page) => !isEarly(page)),
      exceptLive,
    );
  }

  const isOfFirstStart = (id) => first.has(id) && !starts.has(id);
  const isShared = (id) => !first.has(id) && roomOf(id) !== undefined && !standsAlone.test(id);
  return {
    plugin: { name: "chunks", buildEnd },
    groups: [
      { name: "shared", test: (id) => isOfFirstStart(id) && neededEarly.has(id), priority: 3 },
      { name: "shared-pages", test: (id) => isOfFirstStart(id) && neededElsewhere.has(id), priority: 2 },
      { name: "shared-app", test: isOfFirstStart, priority: 1 },
      // what a newcomer waits for doesn't bring him whole rooms
      {
        name: "shared-entry",
        test: (id) => neededForSignIn.has(id) && roomOf(id) !== "sign-in" && isShared(id),
        minShareCount: 2,
        priority: 1,
      },
      { name: "shared-soon", test: (id) => neededSoon.has(id) && isShared(id), minShareCount: 2, priority: 1 },
      // sections share by room
      {
        name: (id) => `shared-${roomOf(id)}`,
        debugName: "rooms",
        test: isShared,
        minShareCount: 2,
      },
    ],
  };
}
