/*
 * Checks the usage report against a clock that moves only when a test moves it, and the mapping
 * from addresses to sections. `openPage` supplies a page whose state the tests change directly and
 * records each request with its second.
 */
import { expect, test } from "vitest";
import { sectionOf } from "./section-names";
import { createUsageReport } from "./usage-report";

function openPage() {
  const page = { seconds: 0, section: "account", isVisible: true };
  const sent: string[] = [];
  const report = createUsageReport({
    async request(path, body) {
      // The entry is noted before the request fails, so the tests also show that failing requests
      // don't stop later reports.
      sent.push(`${page.seconds}: ${[path, ...Object.values(body ?? {})].join(" ")}`);
      throw new Error("nobody listens");
    },
    getSection: () => page.section,
    isVisible: () => page.isVisible,
    now: () => 1_000_000 + page.seconds * 1000,
  });
  /** A tick every 2 s up to this second. */
  function run(until: number): string[] {
    // The clock stays where the loop left it: after `run(30)` it stands at 32, and the next run
    // goes on from there.
    for (; page.seconds <= until; page.seconds += 2) report.tick();
    // Empties the list as well, so each run returns just its own reports.
    return sent.splice(0);
  }
  return { page, report, run, sent };
}

test("a visit is told at once, its time while somebody is there", () => {
  const { page, report, run } = openPage();
  // A report is due after 15 s, and 16 is the first even second past that.
  expect(run(30)).toEqual(["0: usage visit account", "16: usage active account 16"]);
  expect(run(64)).toEqual(["32: usage active account 16", "48: usage active account 16"]);
  // nobody has touched it for a minute; then somebody comes back, and the minute doesn't count
  expect(run(90)).toEqual([]);
  // The clock stands at 92. The idle check at 80 had already restarted the count, so 96 reports 16
  // s and not the whole break.
  report.touch();
  expect(run(96)).toEqual(["96: usage active account 16"]);
  page.section = "feedback";
  expect(run(98)).toEqual(["98: usage visit feedback"]);
});

test("a page that was hidden begins a new visit, and its hidden time counts for nobody", () => {
  const { page, run } = openPage();
  run(14);
  page.isVisible = false;
  expect(run(40)).toEqual([]);
  page.isVisible = true;
  // Counting restarts at 42, when the page is seen again; 58 is the first tick at least 15 s
  // later.
  expect(run(60)).toEqual(["42: usage visit account", "58: usage active account 16"]);
});

test("a script that fails on and on is told once in a while", () => {
  const { page, report, sent } = openPage();
  for (const second of [0, 10, 31]) {
    page.seconds = second;
    report.fail("script");
  }
  // The failure at 10 falls within the pause of 30 s after the first; the one at 31 is past it.
  expect(sent).toEqual(["0: client-error script account", "31: client-error script account"]);
});

// An unknown fragment on the start page falls back to "chats", while an unknown page becomes
// "other". On pages beside the app the fragment plays no part, as "#ios" shows.
test.each([
  ["/", "#market", "market"],
  ["/index.html", "#message=12", "chats"],
  ["/", "", "chats"],
  ["/account", "", "account"],
  ["/statistics", "", "statistics"],
  ["/beauty-stock.html", "", "beauty_crm"],
  ["/download.html", "#ios", "download"],
  ["/constructor", "", "other"],
  ["/terms.html", "", "other"],
])("%s%s is the section %s", (pathname, hash, section) => {
  expect(sectionOf({ pathname, hash })).toBe(section);
});
