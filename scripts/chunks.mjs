// Decides which modules share a file. The first start of the app loads only what it needs, however many sections
// there are.

/** What `startup` loads to draw the first screen. */
export const firstScreen = ["offline-client", "live"];

/** What users probably need next: new ones the form of their profile, all others a conversation. */
const firstForm = "profile-editor";
export const firstConversation = "thread-parts";

/** Comes at the same time as the code of a conversation. */
const besideConversation = "missed-calls";

/** What the sections do from the start, right behind the first screen. */
const startOfSections = "early-sections";

/** The pages that a new user sees first. */
const firstPages = ["index.html", "login.html", "account.html"];

/**
 * Large modules that are rarely needed: the library for phone numbers, and everything that an installation doesn't
 * wait for. Also a short one for which the home page waits.
 */
const standsAlone = /libphonenumber-js|phone-format|contact-countries|\/heavy\/|\/install\/native-app/;

const roomOf = (id) => /\/src\/([^/]+)\//.exec(id)?.[1];

/** Returns these modules and everything that can be reached through `next`. */
export function reach(starts, next) {
  const found = new Set(starts);
  for (const id of found) for (const other of next(id)) found.add(other);
  return found;
}

/**
 * The rules for the bundler, and the plugin that reads the finished graph for them. `pages` contains the scripts of
 * each page.
 */
export function planChunks(pages, modules) {
  const fileOf = (name) => modules.get(name);
  const scriptsOf = (isWanted) => [...pages].flatMap(([page, names]) => (isWanted(page) ? [...names] : [])).map(fileOf);
  const screen = firstScreen.map(fileOf);
  const starts = new Set([...screen, ...scriptsOf(() => true)]);
  let first = new Set();
  let neededEarly = new Set();
  let neededElsewhere = new Set();
  let neededForSignIn = new Set();
  let neededForForm = new Set();
  let neededForConversation = new Set();
  let neededBehind = new Set();

  function buildEnd() {
    const atOnce = (id) => this.getModuleInfo(id)?.importedIds ?? [];
    const onDemand = (id) => this.getModuleInfo(id)?.dynamicallyImportedIds ?? [];
    const exceptLive = (id) => [...atOnce(id), ...onDemand(id)].filter((other) => other !== fileOf("live"));
    const isEarly = (page) => firstPages.includes(page);
    first = reach([...scriptsOf((page) => page === "index.html"), ...screen], atOnce);
    neededEarly = reach(scriptsOf(isEarly), exceptLive);
    const signInPages = scriptsOf((page) => isEarly(page) && page !== "index.html");
    neededForSignIn = reach(signInPages, atOnce);
    [neededForForm, neededForConversation, neededBehind] = [
      [firstForm],
      [firstConversation, besideConversation],
      [startOfSections],
    ].map((names) => reach(names.map(fileOf).filter(Boolean), atOnce));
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
      // the first pages of a new user don't load whole sections
      {
        name: "shared-entry",
        test: (id) => neededForSignIn.has(id) && roomOf(id) !== "sign-in" && isShared(id),
        minShareCount: 2,
        priority: 1,
      },
      { name: "shared-soon", test: (id) => neededForForm.has(id) && isShared(id), minShareCount: 2, priority: 1 },
      {
        name: "shared-conversation",
        test: (id) => neededForConversation.has(id) && isShared(id),
        minShareCount: 2,
        priority: 1,
      },
      // otherwise every start would load what the sections share among themselves
      { name: "shared-behind", test: (id) => neededBehind.has(id) && isShared(id), minShareCount: 2, priority: 1 },
      // every page needs it, and none before it is shown
      { name: "shared-by-ear", test: /\/by-ear\.ts/, priority: 1 },
      // modules of one section share a file
      {
        name: (id) => `shared-${roomOf(id)}`,
        debugName: "rooms",
        test: isShared,
        minShareCount: 2,
      },
    ],
  };
}
