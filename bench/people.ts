// Measures the service with 10,000 members: what each of its reads costs, how long one member's PINs, forms and files
// hold up the others, and how much memory he or somebody without a session can take.

import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { addSamples, welcome } from "../service/samples/samples";
import { createServer } from "../service/server";
import { openService, type Service } from "../service/service";
import { cookieName } from "../service/session";
import { signIn } from "../service/testing";
import { TestService } from "../tests/service";
import { median } from "./_median";
import { report, results } from "./_report";

const members = 10_000;
const rounds = 9;
/**
 * The lengths 7, 6 and 5 of these three lists share no factor, so name, city and role go through
 * all 210 combinations before one repeats.
 */
const names = ["Алексей", "Марина", "Тимур", "Ольга", "Соня", "Илья", "Дарья"];
const cities = ["Казань", "Москва", "Пермь", "Уфа", "Омск", "Томск"];
const roles = ["Клиент", "Мастер", "Компания", "Поставщик", "Курьер"];
/**
 * Repeated 0 to 7 times, so every eighth member has an empty text and the others have texts of
 * different lengths.
 */
const bio = "Договоры аренды и подряда простыми словами. Отвечаю вечером. ";

function addMembers({ run, atomic }: Service): void {
  atomic(() => {
    for (let n = 0; n < members; n += 1) {
      const id = randomUUID();
      const city = cities[n % cities.length];
      // All points lie within one degree, whatever the city says. Member 250 gets lat 55.50 and
      // lng 49.56, as 250 % 97 is 56. A pair repeats only after 9,700 members.
      const point = { lat: 55 + (n % 100) / 100, lng: 49 + (n % 97) / 100 };
      const profile = {
        name: `${names[n % names.length]} ${n}`,
        bio: bio.repeat(n % 8),
        country: "Россия",
        city,
        roles: JSON.stringify([roles[n % roles.length]]),
        territories: JSON.stringify([{ country: "Россия", city, districts: ["Советский"], active: true, ...point }]),
      };
      run(
        "insert into accounts (id, created, nickname, phone_visibility, profile) values (?, ?, ?, 'all', ?)",
        id,
        n,
        `member_${n}`,
        JSON.stringify(profile),
      );
      // Adding n to 1,000,000 keeps seven digits after the prefix: member 123 gets +79001000123,
      // which contains the digits of one of the searches below.
      run("insert into logins (contact, account, confirmed) values (?, ?, 0)", `+7900${1_000_000 + n}`, id);
    }
  });
}

/**
 * The plus is written as %2B, because a bare one in a query is read as a space.
 */
const searches = [
  "?q=марина",
  "?q=никого",
  "?q=%2B7900",
  "?q=1000123",
  "?role=Мастер&role=Курьер",
  "?city=Казань&role=Мастер",
  "?country=Россия&city=Пермь&district=Советский&q=аренд",
  "?lat=55.5&lng=49.5&radius=30",
  "?lat=55.5&lng=49.5&radius=4000&q=ольга",
].map((query) => `/api/people${query}`);

/** Measures the processor time of every read without an account of its own, and of searches for people. */
async function measureReads(): Promise<void> {
  const data = mkdtempSync(join(tmpdir(), "quilba-people-"));
  const service = openService({ data, port: 0, site: "", files: "dist/site" });
  try {
    // The requests are handed to the app within this process, without a socket. That is why the
    // process's own processor time can stand for the cost of a read.
    const app = createServer(service);
    addSamples(service);
    const { account, token } = signIn(service, "Анна");
    welcome(service, account);
    addMembers(service);
    // Leaves out paths with a parameter or a wildcard, which can't be requested as they are
    // written.
    const paths = app.routes.flatMap(({ method, path }) => (method === "GET" && !/[:*]/.test(path) ? [path] : []));
    const read = async (path: string): Promise<number> => {
      const before = process.cpuUsage();
      const reply = await app.request(path, { headers: { cookie: `${cookieName}=${token}` } });
      // The body is read before the clock stops, since a streamed answer may still be produced
      // while it is read.
      await reply.arrayBuffer();
      // With an argument, cpuUsage gives the difference in microseconds: 4,000 of user and 500 of
      // system time become 4.5 ms.
      const { user, system } = process.cpuUsage(before);
      // Only failures of the service stop the run; an answer such as 404 is measured like the
      // others.
      if (reply.status >= 500) throw new Error(`${path}: ${reply.status}`);
      return (user + system) / 1000;
    };
    const costs: [path: string, ms: number][] = [];
    for (const path of new Set([...paths, ...searches])) {
      const times: number[] = [];
      for (let round = 0; round < rounds; round += 1) times.push(await read(path));
      costs.push([path, median(times)]);
    }
    costs.sort(([, one], [, other]) => other - one);
    results["reads that were measured"] = { measured: String(costs.length) };
    for (const [path, ms] of costs.slice(0, 8)) report(path, ms, "ms", 30);
  } finally {
    service.db.close();
    rmSync(data, { recursive: true, force: true });
  }
}

/** The longest wait of somebody who reads again and again while `others` goes on. */
async function longestWait(read: () => Promise<unknown>, others: Promise<unknown>): Promise<number> {
  // Reads follow one another, so a service that is held up shows as one long read. The flag is
  // checked only between them: a read that began before the end still counts in full, and at least
  // one always takes place.
  let isOver = false;
  const end = others.finally(() => {
    isOver = true;
  });
  let longest = 0;
  while (!isOver) {
    const start = performance.now();
    await read();
    longest = Math.max(longest, performance.now() - start);
    await pause(5);
  }
  await end;
  return longest;
}

async function measurePins(site: TestService): Promise<void> {
  const address = `http://127.0.0.1:${site.port}`;
  const [anna, boris] = site.change((service) => [signIn(service, "Анна"), signIn(service, "Борис")] as const);
  const cookieOf = ({ token }: { token: string }) => ({ cookie: `${cookieName}=${token}` });
  const send = async (currentPin: string) => {
    const body = JSON.stringify({ account: anna.account, currentPin, newPin: "2468" });
    const { status } = await fetch(`${address}/auth/pin`, { method: "POST", headers: cookieOf(anna), body });
    if (status !== 200) throw new Error(`a right PIN was answered with ${status}`);
  };
  const read = async () => (await fetch(`${address}/api/me`, { headers: cookieOf(boris) })).arrayBuffer();
  // Sets the first PIN. Later requests change 2468 to 2468, so each of them carries the right PIN
  // in whatever order they are handled.
  await send("");
  await read();
  // The usual wait, taken over two seconds, which is also about how long the 120 requests below
  // take to send.
  const alone = await longestWait(read, pause(2000));
  results["the longest wait of another member, alone"] = { measured: `${alone.toFixed(1)} ms` };
  const sending: Promise<void>[] = [];
  async function sendMany(): Promise<void> {
    for (let count = 0; count < 120; count += 1) {
      // Not awaited, so that a slow answer doesn't lower the rate and requests can pile up; the
      // promises are kept to be checked at the end.
      sending.push(send("2468"));
      await pause(1000 / 60);
    }
  }
  report("longer during 60 right PINs a second", (await longestWait(read, sendMany())) - alone, "ms", 100);
  await Promise.all(sending);
}

/**
 * A socket whose error event has no listener would end the whole process, hence the empty one.
 */
function openConnection(port: number): Socket {
  const socket = connect(port, "127.0.0.1");
  // the service may close it at any time
  socket.on("error", () => {});
  return socket;
}

/**
 * The declared length is separate from the body: equal to it the request is complete, and one byte
 * more leaves the service waiting for the rest.
 */
function sendForm(port: number, path: string, body: Buffer, length: number, cookie = ""): Socket {
  const socket = openConnection(port);
  const headers = `host: app.localhost\r\ncookie: ${cookie}\r\ncontent-length: ${length}`;
  socket.write(`POST ${path} HTTP/1.1\r\n${headers}\r\n\r\n`);
  socket.write(body);
  return socket;
}

/** Opens a request whose body never ends. */
const sendEndless = (port: number, path: string, bytes: number, cookie?: string): Socket =>
  sendForm(port, path, Buffer.alloc(bytes, " "), bytes + 1, cookie);

/** Asks for a file, and never reads the answer. */
function leaveUnread(port: number, path: string): Socket {
  // Nothing listens for data, so the socket stays paused; once its buffers are full, the rest of
  // the answer has to wait at the sender.
  const socket = openConnection(port);
  socket.write(`GET ${path} HTTP/1.1\r\nhost: app.localhost\r\n\r\n`);
  return socket;
}

const several = (count: number, open: () => Socket): Socket[] => Array.from({ length: count }, open);

/**
 * Linux gives this value in kB, so 204,800 becomes 200. Without a match the result is NaN, and
 * Math.max would then keep NaN to the end.
 */
const memoryOf = (site: TestService) =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${site.pid}/status`, "utf8"))?.[1]) / 1024;

/**
 * Valid JSON of 990,012 bytes: the last 1 follows the trailing comma, and 330,000 empty arrays
 * come before it.
 */
const brackets = Buffer.from(`{"more":[${"[],".repeat(330_000)}1]}`);
/**
 * Gives 7,000 different numbers: key * 14 moves each contact past the numbers of the one before,
 * so contact 1 starts at +79161000014.
 */
const contacts = Array.from({ length: 500 }, (_, key) => ({
  key: `${key}`,
  phones: Array.from({ length: 14 }, (__, phone) => `+7916${1_000_000 + key * 14 + phone}`),
}));
const phoneBook = Buffer.from(JSON.stringify({ contacts }));
const audience = Buffer.from(
  JSON.stringify({ audience: "contacts_except", excluded: Array.from({ length: 10_000 }, () => randomUUID()) }),
);

/** One member sends as much as he can, and another one reads his chat list. */
async function measureFlood(): Promise<void> {
  const site = await TestService.open();
  try {
    const address = `http://127.0.0.1:${site.port}`;
    const [cookie, other] = site.change((service) =>
      ["Анна", "Борис"].map((name) => `${cookieName}=${signIn(service, name).token}`),
    );
    // Raised after every chat list that is read, so it holds the peak over all the floods
    // together, not one for each.
    let most = 0;
    const read = async () => {
      await (await fetch(`${address}/api/inbox`, { headers: { cookie: other ?? "" } })).arrayBuffer();
      most = Math.max(most, memoryOf(site));
    };
    // Returns a function, so that building the list of floods below starts none of them; each
    // begins when its turn comes.
    const send = (count: number, path: string, body: Buffer) => async () => {
      const sockets = several(count, () => sendForm(site.port, path, body, body.length, cookie));
      // The first bytes of an answer show that a form was dealt with; its status isn't looked at.
      await Promise.all(sockets.map(async (socket) => once(socket, "data")));
      for (const socket of sockets) socket.destroy();
    };
    async function sendFiles(): Promise<void> {
      // Each sends 16 MiB less two bytes and declares one byte more, nearly 1,600 MiB together. No
      // answer marks the end, so the sockets are held for five seconds instead.
      const sockets = several(100, () => sendEndless(site.port, "/api/upload", 16 * 1024 ** 2 - 2, cookie));
      await pause(5000);
      for (const socket of sockets) socket.destroy();
    }
    // a new service takes longer for its first requests of any kind
    await send(20, "/api/notebooks", brackets)();
    await read();
    for (const [what, flood] of [
      ["200 forms of brackets", send(200, "/api/notebooks", brackets)],
      ["30 address books", send(30, "/api/address-book/phone-members", phoneBook)],
      ["200 long lists of people", send(200, "/api/publication-privacy", audience)],
      ["100 endless files", sendFiles],
    ] as const)
      report(`the longest wait for a chat list during ${what}`, await longestWait(read, flood()), "ms", 1000);
    report("the memory of the service meanwhile", most, "MB", 500);
  } finally {
    await site.close();
  }
}

/**
 * Every kind of load gets a service of its own, so memory kept from one doesn't count for the
 * next.
 */
async function measureStrangers(what: string, open: (port: number) => Socket[]): Promise<void> {
  const site = await TestService.open();
  try {
    // a new service also takes memory for its first requests of any kind
    for (let count = 0; count < 500; count += 1)
      await (await fetch(`http://127.0.0.1:${site.port}/auth/verify`, { method: "POST", body: "{}" })).text();
    const before = memoryOf(site);
    const sockets = open(site.port);
    let most = 0;
    // Looks 30 times, 100 ms apart, and keeps the largest growth: from 120 MB before to a peak of
    // 155 counts as 35.
    for (let count = 0; count < 30; count += 1) {
      await pause(100);
      most = Math.max(most, memoryOf(site) - before);
    }
    for (const socket of sockets) socket.destroy();
    report(`what ${what} of strangers take`, most, "MB", 50);
  } finally {
    await site.close();
  }
}

await measureReads();
const site = await TestService.open();
try {
  await measurePins(site);
} finally {
  await site.close();
}
// The remaining measurements read the memory from /proc, which other platforms lack or fill
// differently.
if (process.platform === "linux") {
  await measureFlood();
  // No cookie is passed, so these requests come without a session. Together they send about 1,290
  // MiB: 80 bodies of almost 16 MiB and 200 of almost 64 KiB.
  await measureStrangers("280 endless requests", (port) => [
    ...several(40, () => sendEndless(port, "/api/upload", 16 * 1024 ** 2 - 2)),
    ...several(40, () => sendEndless(port, "/auth/verify", 16 * 1024 ** 2 - 2)),
    ...several(200, () => sendEndless(port, "/auth/verify", 64 * 1024 - 2)),
  ]);
  await measureStrangers("5,000 idle connections", (port) => several(5000, () => openConnection(port)));
  await measureStrangers("1,000 unread answers", (port) => several(1000, () => leaveUnread(port, "/shell.pack")));
}
console.table(results);
