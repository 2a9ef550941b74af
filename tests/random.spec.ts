/*
 * Each test founds conversations, a flat and a salon for its seed, lets the people act in two
 * parts with a power cut between them, heals the networks and then compares. One side of the
 * comparison is what each `Person` holds in `sent` and `answers`, the other is read straight from
 * the service's database and picked out by the seed in the text. One `House` serves all seeds of a
 * worker, so rows of earlier seeds are still there when a later one is checked. `fill` has to run
 * before anything else uses the house, because the context and the people come from it.
 */
import { setTimeout } from "node:timers/promises";
import type { BrowserContext } from "@playwright/test";
import { addListing } from "../bench/_listings";
import { cookieName } from "../service/session";
import { signIn } from "../service/testing";
import { rowsOf } from "../src/kit/answer-difference";
import { createDice, type Dice } from "./dice";
import { openFaultyNetwork } from "./faulty-network";
import { KillableBrowser } from "./killable-browser";
import { deeds } from "./random-deeds";
import { newest, Person, type Place } from "./random-person";
import { test as base, expect, TestService } from "./service";

/**
 * Three people write, sell, book, note down and move stock, while lines, pages, their browser and the service break by
 * chance. In the end everything has arrived once, in its order, and nothing is left on a device. They do so only when
 * asked: `RUNS=200 npx playwright test tests/random.spec.ts --workers 1` takes new seeds, `SEED=17` begins with a known
 * one.
 */

const { SEED, RUNS } = process.env;
// the processes of the runner must count from the same one
process.env.SEED = SEED ?? String(Date.now() % 1e9);
// With neither variable set this is "0" and no test is declared. `SEED=17` alone gives one run,
// and `SEED=17 RUNS=3` gives the seeds 17, 18 and 19.
process.env.RUNS = RUNS ?? (SEED ? "1" : "0");
const seeds = Array.from({ length: Number(process.env.RUNS) }, (_, index) => Number(process.env.SEED) + index);

/** Three people on one machine, each at an address of his own: one power cut hits them all. */
class House {
  /**
   * Kept in the order in which `fill` gets the names. `found` and `foundBusiness` take the first
   * as Anna, and the test takes the second as Boris.
   */
  people: Person[] = [];
  private context!: BrowserContext;
  /**
   * The end of the queue of service restarts. Each new one is hung behind it, so two never
   * overlap.
   */
  private restarting = Promise.resolve();
  private lines: string[] = [];
  private began = Date.now();

  private constructor(
    readonly service: TestService,
    private readonly browser: KillableBrowser,
  ) {}

  /**
   * A constructor can't wait, so the service and the browser are made here first. The house has no
   * context and no people until `fill`.
   */
  static async open(): Promise<House> {
    return new House(await TestService.open(), await KillableBrowser.create());
  }

  /**
   * All share one browser context, so each gets an address with his own host in place of `app.`:
   * cookies and storage stay apart by origin. The pages open only after the loop, when every
   * cookie is known.
   */
  async fill(names: Record<string, string>): Promise<void> {
    this.context = await this.browser.start();
    for (const [host, name] of Object.entries(names)) {
      const network = await openFaultyNetwork(this.service);
      const address = network.address.replace("app.", `${host}.`);
      const { account, token } = this.service.change((service) => signIn(service, name));
      // The `url` ties the token to one host. `readWhole` finds the person's cookie by this same
      // address, so both must be written alike.
      this.cookies.push({ name: cookieName, value: token, url: address, httpOnly: true, sameSite: "Lax" });
      this.people.push(new Person(name, account, address, network, this.log));
    }
    await this.enter();
  }
  /**
   * Filled once and used again after each power cut. The element type is taken from the parameter
   * of `addCookies`.
   */
  private readonly cookies: Parameters<BrowserContext["addCookies"]>[0][number][] = [];

  /**
   * Runs at the first start and after each kill. Cookies, permissions and position belong to the
   * context, so a new one needs them all again, and before the pages open, or the first requests
   * would go out without a session.
   */
  private async enter(): Promise<void> {
    const { context, people } = this;
    // the killed browser had no time to store them
    await context.addCookies(this.cookies);
    for (const { address } of people) await context.grantPermissions(["geolocation"], { origin: address });
    await context.setGeolocation({ latitude: 55.79, longitude: 49.12, accuracy: 15 });
    await Promise.all(people.map((person) => person.open(context)));
  }

  /**
   * The old context is gone with its browser, so the field must hold the new one before `enter`
   * reads it. The `Person` objects stay, and with them what they expect to have arrived.
   */
  async cutPower(): Promise<void> {
    this.log("the browser is killed");
    await this.browser.kill();
    this.context = await this.browser.start();
    await this.enter();
  }

  /** Something goes wrong with the line of this person, or with everybody's. */
  async trouble({ network }: Person, dice: Dice): Promise<void> {
    const { service, context } = this;
    // All four values are drawn whatever the kind turns out to be, so the kind doesn't change how
    // many draws a trouble takes from the person's dice. Three of the seven entries are "answer",
    // which makes it the most frequent.
    const kind = dice.pick(["answer", "answer", "answer", "slow", "cut", "offline", "service"]);
    const call = `POST /api/${dice.pick(writes)}`;
    const fault = dice.pick(["lost answer", "broken answer", "no connection", "outage"] as const);
    const ms = dice.upTo(1500);
    this.log(`  ${kind} ${kind === "answer" ? `${call}: ${fault}` : ms}`);
    if (kind === "answer") return network.next(call, fault);
    // Each kind that gets this far also ends an earlier slowness, since anything but "slow" sets
    // the delay to 0.
    network.delayMs = kind === "slow" ? ms : 0;
    if (kind === "cut") return network.breakOff(ms);
    // The context is shared, so this takes everybody offline and not just the person who drew it.
    if (kind === "offline") {
      // a page that has just crashed doesn't hear of it
      await context.setOffline(true).catch(() => undefined);
      await setTimeout(ms);
      await this.goOnline();
    }
    if (kind !== "service") return;
    const restart = async () => {
      await service.kill();
      await setTimeout(ms);
      await service.start();
    };
    // If two people draw "service" at once, the second kill waits until the first start is
    // through. Each caller then waits for his own turn to end.
    this.restarting = this.restarting.then(restart);
    await this.restarting;
  }

  /** A page that ends just then keeps the others from hearing of it: they are told again. */
  private async goOnline(): Promise<void> {
    // A refusal becomes `false` instead of an error, so that the loop below can count it and try
    // again.
    const tell = () =>
      this.context.setOffline(false).then(
        () => true,
        () => false,
      );
    // Stops at the first success, or after 20 tries with 100 ms after each failed one, about two
    // seconds of waiting.
    for (let tries = 0; tries < 20 && !(await tell()); tries += 1) await setTimeout(100);
  }

  /** The server's whole answer, without the help of the device. */
  async readWhole({ address }: Person, path: string): Promise<unknown> {
    // The request goes to the service's own port, past the faulty network and the page, so the
    // session cookie has to be put in by hand.
    const own = this.cookies.find(({ url }) => url === address);
    const headers = { cookie: `${own?.name}=${own?.value}` };
    return (await fetch(`http://127.0.0.1:${this.service.port}${path}`, { headers })).json();
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed to `Person` or taken out of
   * the house by destructuring. The times are seconds since the last `takeLog`.
   */
  log = (text: string): void => {
    this.lines.push(`${((Date.now() - this.began) / 1000).toFixed(1)} ${text}`);
  };
  /**
   * Reading empties the log and sets its clock back to zero, so a second call right after gives an
   * empty text.
   */
  takeLog(): string {
    const text = this.lines.join("\n");
    this.lines = [];
    this.began = Date.now();
    return text;
  }

  async close(): Promise<void> {
    // The browser goes first, then the networks its pages talk through, and last the service
    // behind them.
    await this.browser.close();
    for (const { network } of this.people) await network.close();
    await this.service.close();
  }
}

/**
 * The calls whose answers `trouble` can spoil. "thread" stands here twice and so is drawn in 2 of
 * 15 cases on average.
 */
const writes = [
  "thread",
  "thread",
  "upload",
  "upload-staging",
  "upload-staging/chunk",
  "upload-staging/publish",
  "message-action",
  "chat-polls",
  "chat-events",
  "group-topics/post",
  "channel-posts/comments",
  "listings",
  "rental-bookings",
  "note-operations",
  "beauty-business/stock-move",
];

/** The same people go on with the next seed. After a failure the runner begins with new ones. */
const test = base.extend<object, { house: House }>({
  house: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
    async ({}, use) => {
      // `fill` runs inside the `try`, so the house is closed even when one of the people can't be
      // set up.
      const house = await House.open();
      try {
        await house.fill({ anna: "Анна", boris: "Борис", vera: "Вера" });
        await use(house);
      } finally {
        await house.close();
      }
    },
    { scope: "worker", timeout: 120_000 },
  ],
});

/**
 * The space before the seed and the dot after it are what `readArrived` looks for: ` 1.` is not
 * found in `Студия 17.`, nor is ` 7.`.
 */
const flatOf = (seed: number) => `Студия ${seed}.`;
const salonOf = (seed: number) => `salon-${seed}`;

/** A flat of somebody else, a salon of Anna's with all others as its office, and a topic for everybody's notes. */
function foundBusiness({ service, people }: House, seed: number): void {
  const [anna, ...others] = people.map(({ account }) => account);
  const [salon, item] = [salonOf(seed), `paint-${seed}`];
  service.change((all) => {
    const { run, one } = all;
    // The flat belongs to a sample account. `readArrived` matches rows by sender, so this listing
    // isn't counted as something the three have sent.
    const host = one<{ id: string }>("select id from accounts where id like 'sample-%' limit 1")?.id ?? "";
    const rental = { kind: "Аренда", category: "Недвижимость", rental_period: "daily" };
    addListing(all, host, { ...rental, title: flatOf(seed) });
    run("insert into beauty_orgs values (?, 'Верба', ?, 1)", salon, anna);
    for (const account of others)
      run("insert into beauty_members values (?, ?, 'manager', 'accepted')", salon, account);
    run("insert into stock_items values (?, ?, 'Краска', 'мл', 'consumable', 0)", item, salon);
    // The balance begins at 0, so in the end it must equal the sum of the moves of this seed.
    run("insert into stock_balances values (?, '', 0)", item);
    // The notebooks are named after the account and not the seed, so from the second seed on they
    // exist already and are passed over.
    for (const { account } of people)
      run("insert or ignore into notebooks values (?, ?, 'Дом', 1)", `home-${account}`, account);
  });
}

/** New conversations for this seed, and the one that Anna and Boris have. */
function found({ service, people }: House, seed: number): { group: Place; channel: Place } {
  const accounts = people.map(({ account }) => account);
  const [anna = "", boris = ""] = accounts;
  const group = { id: `group-${seed}`, title: `Поход ${seed}` };
  const channel = { id: `channel-${seed}`, title: `Ладога ${seed}` };
  const [now, post] = [Date.now(), `post-${seed}`];
  service.change(({ run }) => {
    const join = (chat: string, members: string[]) => {
      for (const account of members) run("insert or ignore into members (chat, account) values (?, ?)", chat, account);
    };
    // This conversation is the same one for all seeds, hence "or ignore"; group and channel carry
    // the seed in their ids. The pair is sorted, so it doesn't matter who is named first.
    run(
      "insert or ignore into chats (id, scope, first, second, created) values ('personal', 'chat', ?, ?, ?)",
      ...[anna, boris].sort(),
      now,
    );
    join("personal", [anna, boris]);
    for (const [{ id, title }, format] of [
      [group, "Чат"],
      [channel, "Канал"],
    ] as const) {
      const names = "id, scope, owner, title, format, created";
      run(`insert into chats (${names}) values (?, 'group', ?, ?, ?, ?)`, id, anna, title, format, now);
      join(id, accounts);
    }
    run(
      "insert into topics (id, chat, title, kind, created) values (?, ?, 'Снаряжение', 'discussion', 1)",
      `topic-${seed}`,
      group.id,
    );
    const names = "id, chat, sender, body, created";
    run(`insert into messages (${names}) values (?, ?, ?, 'Стоянка открыта', ?)`, post, channel.id, anna, now);
    run("insert into channel_posts (post, comments) values (?, 1)", post);
  });
  return { group, channel };
}

/**
 * All queries give the same three columns, so their rows can go into one list. Polls, events and
 * live places also have a row in `messages`, and are left out of the first query so as not to
 * count twice. A message `Анна 17.11` with a file `a.png` that answers another becomes `Анна 17.11
 * + a.png + ответ`. A stock move names no account here: its sender is found by the first word of
 * the reason.
 */
const arrivals = [
  `select case when chat like 'channel-%' then 'posts' else chat end as place, sender,
     body || coalesce(' + ' || (select name from files where id = media), '') || iif(reply_to is null, '', ' + ответ') as text
   from messages where deleted = 0 and id not in
     (select id from chat_polls union select id from chat_events union select id from live_places) order by created`,
  "select 'polls' as place, sender, question as text from chat_polls join messages using (id) order by created",
  "select 'events' as place, sender, title as text from chat_events join messages using (id) order by created",
  "select 'topic' as place, sender, body as text from topic_messages order by created",
  "select 'comments' as place, author as sender, body as text from channel_comments order by number",
  "select 'listings' as place, owner as sender, title as text from listings order by created",
  `select 'stays' as place, guest as sender, title || ' ' || arrival as text
   from rental_bookings join listings on listings.id = listing order by rental_bookings.created`,
  "select 'notes' as place, owner as sender, body as text from notes order by created",
  `select 'stock' as place, accounts.id as sender, reason || ' + ' || (quantity / 1000) as text
   from stock_moves join accounts on name = substr(reason, 1, instr(reason, ' ') - 1) order by stock_moves.id`,
];

/** What everybody has sent, as the service keeps it. */
function readArrived({ service, people }: House, seed: number): Person["sent"][] {
  const rows = service.change(({ all }) =>
    arrivals.flatMap((query) => all<{ place: string; sender: string; text: string }>(query)),
  );
  return people.map(({ account }) => {
    const sent: Person["sent"] = {};
    // Rows keep the order of their query, so a doubled or misplaced text shows as a difference. A
    // place where nothing arrived gets no key at all, which `toEqual` tells apart from an empty
    // list.
    for (const { place, sender, text } of rows)
      if (sender === account && text.includes(` ${seed}.`)) sent[place] = [...(sent[place] ?? []), text];
    return sent;
  });
}

/** The answers that the service counts. */
const readAnswers = ({ service, people }: House, seed: number): string[] =>
  service
    .change(({ all }) => [
      ...all<{ title: string; account: string; answer: string }>(
        "select question as title, account, options ->> choice as answer from poll_answers join chat_polls on id = poll",
      ),
      ...all<{ title: string; account: string; answer: string }>(
        "select title, account, status as answer from event_answers join chat_events on id = event",
      ),
    ])
    .filter(({ title }) => title.includes(` ${seed}.`))
    .map(({ title, account, answer }) => `${people.find((one) => one.account === account)?.name}, ${title}: ${answer}`)
    .sort();

/**
 * The most frequent reaction comes first, equal counts are ordered by the reaction itself, and
 * nothing stands between them: two 👍 and one ❤ give `👍 2❤ 1`. It refers to `messages.id`, so it
 * works only inside a query over `messages`.
 */
const reactions = `(select group_concat(shown, '') from (select reaction || ' ' || count(*) as shown from marks
  where message = messages.id and reaction is not null group by reaction order by count(*) desc, reaction))`;

/** The messages of a conversation as this person sees them. */
const readShown = ({ service }: House, { account }: Person, { id }: Place): string[] =>
  service
    .change(({ all }) =>
      all<Record<string, string | null>>(
        `select id, iif(deleted, 'Сообщение удалено', nullif(body, '')) as body, iif(deleted, null, ${reactions}) as reactions,
           (select iif(favorite, 'Избранное', null) from marks where message = id and account = ?) as favorite,
           iif(pinned, 'Закреплено', null) as pinned
         from messages where chat = ? order by created`,
        account,
        id,
      ),
    )
    .map((row) => Object.values(row).filter(Boolean).join(" "));

/**
 * The chat lists and conversations came as many small news. On the screen and on the device they are what the server
 * gives whole.
 */
async function expectWholeLists(house: House, chatsOf: (person: Person) => Place[]): Promise<void> {
  const soon = { timeout: 60_000 };
  await Promise.all(
    house.people.map(async (person) => {
      // The first conversation is the group for each of the three, so the cast holds.
      const [place] = chatsOf(person) as [Place];
      const fields = { scope: "group", target: place.id, window: "1" };
      await person.openPlace(place);
      // whoever has scrolled up has unread messages below, and sees them after a new start
      await person.page.locator("#messages").evaluate((list) => list.scrollTo(0, list.scrollHeight));
      await expect(person.page.locator(`[data-chat="${place.id}"] .unread`)).toHaveCount(0, soon);
      for (const path of ["/api/inbox", `/api/thread?${new URLSearchParams(fields)}`]) {
        const compare = async () => {
          // Both sides are read anew at each poll. Rows are compared as JSON, index by index, and
          // those that differ are returned, so a failure shows them. When the device has no rows
          // yet the result is undefined, which isn't `[]`, and the poll goes on.
          const [saved, whole] = [await person.readSaved(path), await house.readWhole(person, path)];
          const rowsIn = (answer: unknown) => rowsOf(answer)?.map((row) => JSON.stringify(row));
          return rowsIn(saved)?.filter((row, index) => row !== rowsIn(whole)?.[index]);
        };
        await expect.poll(compare, { ...soon, message: `${person.name}: ${path}` }).toEqual([]);
      }
      const list = await person.readList();
      await person.enter();
      await expect.poll(() => person.readList(), soon).toEqual(list);
    }),
  );
}

/** Everything works again: nothing is lost, doubled, out of order or stuck, and nothing of it stands in a draft. */
async function expectAllThere(house: House, seed: number, chatsOf: (person: Person) => Place[]): Promise<void> {
  const { service, people, log } = house;
  // The row type knows only `id`, so the queries below rename the column they need to `id`.
  const read = (query: string, ...values: string[]) =>
    service.change(({ all }) => all<{ id: string }>(query, ...values));
  const soon = { timeout: 60_000 };
  const each = (work: (person: Person) => Promise<void>) => Promise.all(people.map(work));
  // whoever finds his words in the field sends them
  await each(async (person) => {
    for (const place of chatsOf(person)) await person.openPlace(place);
  });
  await expect.poll(() => readArrived(house, seed), soon).toEqual(people.map(({ sent }) => sent));
  // An empty answer stands for none and gives no line, just as the service has no row to show for
  // it.
  const answers = people.flatMap(({ name, answers }) =>
    Object.entries(answers).flatMap(([title, answer]) => (answer ? `${name}, ${title}: ${answer}` : [])),
  );
  // One look is enough here, because the poll above has already waited for the arrivals. Both
  // sides are sorted, as the order of answers isn't checked.
  expect(readAnswers(house, seed)).toEqual(answers.sort());
  const stocked = read("select balance as id from stock_balances where item = ?", `paint-${seed}`);
  // The texts carry the quantity in thousands, the balance doesn't: moves of 2, 3 and -1 must
  // leave 4000. With no moves the sum is 0, the balance the item began with.
  const moved = people.flatMap(({ sent }) => sent.stock ?? []).map((text) => Number(text.split(" + ")[1]));
  expect(stocked).toEqual([{ id: 1000 * moved.reduce((sum, quantity) => sum + quantity, 0) }]);
  log("all has arrived");

  // Each poll stops the sharing once more before it looks, until no row is running or still holds
  // a latitude.
  const sharing = async () => {
    // a card comes after its message
    await each((person) => person.stopSharing(chatsOf(person)[0] as Place));
    return read("select id from live_places where stopped = 0 or lat is not null");
  };
  await expect.poll(sharing, soon).toEqual([]);
  log("nobody shares his place");
  await expectWholeLists(house, chatsOf);
  log("the lists are whole");

  // The first round looks at the pages as they are, the second after a new start, when they must
  // show the same.
  for (const isAnew of [false, true])
    await each(async (person) => {
      if (isAnew) await person.enter();
      for (const place of chatsOf(person)) {
        // Read once and not polled, since nobody writes any more. A conversation shorter than
        // `newest` is taken whole.
        const shown = readShown(house, person, place).slice(-newest);
        const message = `${person.name} in ${place.title}`;
        const expected = { newest: shown, waiting: 0, draft: "", file: 0, versions: false };
        await expect.poll(() => person.look(place), { ...soon, message }).toEqual(expected);
      }
    });
  await expect.poll(() => read("select chat as id, draft from members where draft <> ''"), soon).toEqual([]);
  log("everybody sees it");

  await each(async (person) => {
    const question = await person.askForExit();
    await expect(question, person.name).toContainText("Всё отправлено.", soon);
    await person.enter();
  });
  log("nothing is left on the device");
}

for (const seed of seeds)
  test(`what was sent arrives once and in its order, whatever breaks: seed ${seed}`, async ({ house }) => {
    // Fifteen minutes, because many of the checks at the end may each wait up to a minute.
    test.setTimeout(900_000);
    house.takeLog();
    const { people, log } = house;
    const places = { ...found(house, seed), flat: flatOf(seed), salon: salonOf(seed) };
    foundBusiness(house, seed);
    const [anna, boris] = people;
    const chatsOf = (person: Person): Place[] => {
      // Anna and Boris each see their conversation under the other's name. Vera has no partner and
      // gets only the group.
      const partner = person === anna ? boris : person === boris ? anna : null;
      return partner ? [places.group, { id: "personal", title: partner.name }] : [places.group];
    };
    // Collects the faults while the deeds go on beside them, so that a part can wait for all of
    // them at its end.
    let troubles: Promise<unknown> = Promise.resolve();

    async function live(person: Person, part: number): Promise<void> {
      const { dice, name } = person;
      // Gives 0, 40 and 80, so each person counts from a day of his own.
      const firstDay = 40 * people.indexOf(person);
      const own = { ...places, chats: chatsOf(person), isOwner: person === anna, firstDay };
      // The words of a deed name person, seed, part and step: `Анна 17.23` is her third deed in
      // the second part of seed 17. No two deeds of a seed share them.
      for (const step of [1, 2, 3]) {
        const deed = dice.pick(Object.keys(deeds));
        person.log(`does ${deed}`);
        if (dice.chance(0.6)) troubles = Promise.all([troubles, house.trouble(person, dice)]);
        await deeds[deed]?.(person, own, `${name} ${seed}.${part}${step}`);
      }
    }

    try {
      // Seed 17 gives the dice 170, 171 and 172. With fewer than ten people, neighbouring seeds
      // have none in common.
      for (const [index, person] of people.entries()) person.begin(createDice(seed * 10 + index));
      for (const part of [1, 2]) {
        if (part === 2) await house.cutPower();
        await Promise.all(people.map((person) => live(person, part)));
        // Without this wait a restart or an offline spell from the first part could reach into the
        // power cut, or one from the second into the final checks.
        await troubles;
      }
      for (const { network } of people) network.heal();
      log("everything works again");
      await expectAllThere(house, seed, chatsOf);
    } catch (error) {
      // Comes before `takeLog`, so that whatever the people log about themselves is printed too.
      await Promise.all(people.map((person) => person.describe()));
      console.log(house.takeLog());
      throw error;
    }
  });
