// Measures what a message costs the open app, with few conversations and with many: others write every three seconds,
// each into his own conversation while the list is open, and then all of them into the open one. What the same screen
// costs while nobody writes is taken off. `npx tsx bench/lively.ts [seconds]`: how long each is watched. With PATHS=1 it
// also says which requests a message causes.
import { addMessage } from "./_conversations";
import { kilobytes, type Traffic, watch } from "./_costs";
import { closeAll, openInstalled } from "./_installed-app";

type InstalledApp = Awaited<ReturnType<typeof openInstalled>>;

const seconds = Number(process.argv[2] ?? 120);
const sizes = [200, 2000];
const messagesPerMinute = 20;
/** The limits in KB for each message. */
const goals = { network: 3, written: 30 };

const results: Record<string, Record<string, string | number>> = {};

interface Person {
  account: string;
  /** His conversation with the owner of the app. */
  chat: string;
}

type LivelyApp = InstalledApp & { people: Person[] };

/** Lets people write in turn until the returned function is called, which tells how many messages there were. */
function letPeopleWrite({ site, people, group }: LivelyApp, isInGroup: boolean): () => number {
  let written = 0;
  const timer = setInterval(() => {
    const { chat, account } = people[written % people.length] as Person;
    written += 1;
    const text = `Буду через ${written} минут`;
    site.change((service) => addMessage(service, isInGroup ? group : chat, account, Date.now(), text));
  }, 60_000 / messagesPerMinute);
  return () => {
    clearInterval(timer);
    return written;
  };
}

/** Chooses those who will write, more than can in three minutes, and lets them into the group. */
function addWriters(app: InstalledApp): LivelyApp {
  const people = app.site.change((service) => {
    const found = service.all<Person>(
      "select account, chat from members where account <> ? order by chat limit 60",
      app.owner,
    );
    for (const { account } of found)
      service.run("insert into members (chat, account, read_at) values (?, ?, ?)", app.group, account, Date.now());
    return found;
  });
  return { ...app, people };
}

/** Prints which requests a message causes, and their bytes in both directions. */
function showTraffic(name: string, quiet: Map<string, Traffic>, lively: Map<string, Traffic>, messages: number): void {
  const rows = [...lively].flatMap(([path, { requests, bytes }]) => {
    const before = quiet.get(path) ?? { requests: 0, bytes: 0 };
    const row = {
      path,
      requests: Number(((requests - before.requests) / messages).toFixed(2)),
      KB: Number(((bytes - before.bytes) / messages / 1000).toFixed(2)),
    };
    return row.KB > 0 ? [row] : [];
  });
  console.log(`${name}, for each message:`);
  console.table(rows.sort((a, b) => b.KB - a.KB));
}

async function measure(screen: string, apps: readonly LivelyApp[], isInGroup: boolean): Promise<void> {
  const takeTraffic = () => apps.map(({ counter }) => counter.takeTraffic());
  takeTraffic();
  const quiet = await watch(apps, seconds);
  const quietTraffic = takeTraffic();
  const ends = apps.map((app) => letPeopleWrite(app, isInGroup));
  const lively = await watch(apps, seconds);
  const messages = ends.map((end) => end());
  const traffic = takeTraffic();
  for (const [index, size] of sizes.entries()) {
    const name = `${size} conversations, ${screen}`;
    const more = (kind: "network" | "written" | "cpu") =>
      ((lively[index]?.[kind] ?? Number.NaN) - (quiet[index]?.[kind] ?? Number.NaN)) / messagesPerMinute;
    const [network, written] = [kilobytes(more("network")), kilobytes(more("written"))];
    const isReached = network <= goals.network && written <= goals.written;
    results[name] = {
      "network, KB": network,
      "written, KB": written,
      "CPU, s": Number(more("cpu").toFixed(2)),
      goal: `${goals.network} KB, ${goals.written} KB: ${isReached ? "reached" : "MISSED"}`,
    };
    if (!isReached) process.exitCode = 1;
    if (process.env.PATHS)
      showTraffic(name, quietTraffic[index] ?? new Map(), traffic[index] ?? new Map(), messages[index] ?? 0);
  }
}

try {
  const apps = (await Promise.all(sizes.map(openInstalled))).map(addWriters);
  await measure("list", apps, false);
  for (const { openGroup } of apps) await openGroup();
  await measure("one open", apps, true);
  console.log("Each message costs, above a minute in which nobody writes:");
  console.table(results);
} finally {
  await closeAll();
}
