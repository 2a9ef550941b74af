/*
 * Drives agreement cards through the service's HTTP routes as four signed-in people and checks
 * both the status codes and what each of them can read afterwards. A fresh service fills the
 * shared variables before each test, so no test sees another's cards. Most tests start from the
 * card that open() builds, change it with post and read the effect with cards. The last one writes
 * its rows straight into the database and measures how long a read takes.
 */
import { beforeEach, expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

let run: ReturnType<typeof openTestService>["service"]["run"];
let anna: TestBrowser;
let boris: TestBrowser;
let vera: TestBrowser;
let eva: TestBrowser;

beforeEach(() => {
  const { person, service } = openTestService();
  run = service.run;
  // person doesn't use this, so it can be passed to map on its own. The cast is needed because
  // map's type doesn't keep the number of names.
  [anna, boris, vera, eva] = ["Анна", "Борис", "Вера", "Ева"].map(person) as [
    TestBrowser,
    TestBrowser,
    TestBrowser,
    TestBrowser,
  ];
});

const post = async (who: TestBrowser, action: string, more: object = {}) =>
  (await who.post("/api/agreements", { action, ...more })).status;
const cards = async (who: TestBrowser) => (await who.get("/api/agreements")).body;
const form = { title: "Юбилей", scenario: "family", due: 1_800_000_000_000 };

/** Anna's card with Boris as a member. Vera is only invited, and Eva has no access. */
async function open(): Promise<string> {
  await post(anna, "create", form);
  const [{ id: agreement }] = await cards(anna);
  await post(anna, "invite", { agreement, peer: boris.account });
  // Boris has to accept before the task below, because a task for somebody who is only invited is
  // refused with 422.
  await post(boris, "accept", { agreement });
  await post(anna, "invite", { agreement, peer: vera.account });
  await post(anna, "message", { agreement, body: "Торт в субботу" });
  await post(anna, "task", { agreement, title: "Забрать торт", assignee: boris.account });
  return agreement;
}

test("who is only invited, or has refused, sees the title and nothing of what happens inside", async () => {
  const agreement = await open();
  // There is no messages key here: toEqual would fail if an outsider's card carried any, whereas
  // members and tasks come as empty lists.
  const outside = { id: agreement, owner: anna.account, archived: false, ...form, members: [], tasks: [] };
  expect(await cards(vera)).toEqual([{ ...outside, membership: "invited" }]);
  expect(await cards(eva)).toEqual([]);
  const [{ members, messages, tasks }] = await cards(boris);
  expect(members).toEqual([
    { user: anna.account, name: "Анна", status: "accepted" },
    { user: boris.account, name: "Борис", status: "accepted" },
    { user: vera.account, name: "Вера", status: "invited" },
  ]);
  expect(messages).toMatchObject([{ name: "Анна", body: "Торт в субботу" }]);
  expect(tasks).toMatchObject([{ title: "Забрать торт", name: "Борис", assignee: boris.account, status: "proposed" }]);

  // The second refusal finds the wanted status in place and succeeds without a change.
  for (const _ of [1, 2]) expect(await post(vera, "decline", { agreement })).toBe(200);
  expect(await cards(vera)).toEqual([{ ...outside, membership: "declined" }]);
  expect((await cards(anna))[0].members).toHaveLength(2);
  expect(await post(vera, "accept", { agreement })).toBe(422);
  await post(anna, "invite", { agreement, peer: vera.account });
  expect(await cards(vera)).toEqual([{ ...outside, membership: "invited" }]);
});

test("requests that don't belong to somebody's part change nothing", async () => {
  const agreement = await open();
  const [{ tasks }] = await cards(anna);
  const task = tasks[0].id;
  const other = { title: "Чужое", scenario: "work", due: null };
  await post(eva, "create", other);
  const foreign = (await cards(eva))[0].id;
  // Compared again at the end, to prove that none of the refused requests below wrote anything.
  const before = [await cards(anna), await cards(eva)];

  const all = ["accept", "decline", "archive", "leave", "take", "refuse", "done", "message", "invite", "task"];
  // Holds the fields that the actions below read, so that a refusal comes from missing access and
  // not from missing input.
  const more = { agreement, task, body: "Я тут", title: "Моё", peer: eva.account, assignee: boris.account };
  for (const action of all) expect([action, await post(eva, action, more)]).toEqual([action, 404]);
  // The first two, accept and decline, are open to Vera as an invited person and would change her
  // status.
  for (const action of all.slice(2)) expect([action, await post(vera, action, more)]).toEqual([action, 404]);
  // members can't act as the owner, owners can't act as the assignee, and a task belongs to one card
  for (const action of ["archive", "invite", "task"]) expect(await post(boris, action, more)).toBe(403);
  for (const action of ["take", "refuse", "done"]) expect(await post(anna, action, more)).toBe(403);
  // Eva owns this card and gets past its access check, but the task is looked up together with the
  // card's id and isn't found there.
  expect(await post(eva, "take", { agreement: foreign, task })).toBe(404);
  expect(await post(anna, "leave", { agreement })).toBe(422);
  for (const assignee of [vera.account, eva.account, undefined])
    expect(await post(anna, "task", { agreement, title: "Свечи", assignee })).toBe(422);
  expect(await post(anna, "invite", { agreement })).toBe(422);
  expect([await cards(anna), await cards(eva)]).toEqual(before);
});

test("a task is taken and finished, or refused; what stands already is a success", async () => {
  const agreement = await open();
  await post(anna, "task", { agreement, title: "Свечи", assignee: boris.account });
  await post(anna, "task", { agreement, title: "Музыка", assignee: boris.account });
  const statuses = async () => (await cards(anna))[0].tasks.map(({ status }: { status: string }) => status);
  const [cake, candles] = (await cards(anna))[0].tasks;
  expect(await post(boris, "done", { agreement, task: cake.id })).toBe(422);
  for (const action of ["take", "take", "done", "done"])
    expect(await post(boris, action, { agreement, task: cake.id })).toBe(200);
  expect(await post(boris, "refuse", { agreement, task: cake.id })).toBe(422);
  for (const _ of [1, 2]) expect(await post(boris, "refuse", { agreement, task: candles.id })).toBe(200);
  expect(await statuses()).toEqual(["done", "refused", "proposed"]);

  // leaving a card refuses the member's open tasks, and only a new invitation brings the member back
  for (const _ of [1, 2]) expect(await post(boris, "leave", { agreement })).toBe(200);
  // The cake was done and the candles refused already, so leaving changes only the music.
  expect(await statuses()).toEqual(["done", "refused", "refused"]);
  expect(await cards(boris)).toEqual([]);
  expect(await post(boris, "message", { agreement, body: "Я ещё тут" })).toBe(404);
  await post(anna, "invite", { agreement, peer: boris.account });
  expect((await cards(boris))[0]).toMatchObject({ membership: "invited", tasks: [] });
});

test("after a lost answer the second press makes no second card, task or message", async () => {
  const agreement = await open();
  // One request id serves three actions, because the action's name is part of what a repeat is
  // recognised by.
  const made = { requestId: "r1", agreement };
  // In the second round the card is already archived, yet the repeated message gets 200, since a
  // known request isn't applied again.
  for (const _ of [1, 2]) {
    expect(await post(anna, "create", { ...form, requestId: "r1" })).toBe(200);
    expect(await post(anna, "task", { ...made, title: "Свечи", assignee: boris.account })).toBe(200);
    expect(await post(boris, "message", { ...made, body: "Заберу" })).toBe(200);
    expect(await post(anna, "archive", { agreement })).toBe(200);
  }
  const [, card] = await cards(anna);
  expect(await cards(anna)).toHaveLength(2);
  expect([card.archived, card.tasks.length, card.messages.length]).toEqual([true, 2, 2]);
  expect(await post(boris, "message", { agreement, body: "И ещё" })).toBe(422);
  expect(
    (await anna.post("/api/agreements", { ...form, action: "create", title: "Другое", requestId: "r1" })).body.code,
  ).toBe("request-taken");
});

test("a block between owner and member closes the card, one between members only their words", async () => {
  const agreement = await open();
  await post(vera, "accept", { agreement });
  await post(vera, "message", { agreement, body: "Привет" });
  const block = (who: TestBrowser, peer: TestBrowser, active: boolean) =>
    who.post("/api/privacy", { kind: "blocks", peer: peer.account, active });

  await block(boris, vera, true);
  // Vera still reads Anna's message and her own; the block hides only what Vera and Boris wrote
  // from each other.
  expect((await cards(vera))[0].messages).toHaveLength(2);
  expect((await cards(boris))[0].messages).toMatchObject([{ name: "Анна" }]);

  await block(boris, anna, true);
  expect(await cards(boris)).toEqual([]);
  expect((await cards(anna))[0].members).toHaveLength(2);
  expect(await post(boris, "message", { agreement, body: "Слышно?" })).toBe(404);
  // Boris's row still says accepted, so it is the block that refuses the task.
  expect(await post(anna, "task", { agreement, title: "Свечи", assignee: boris.account })).toBe(422);
  await block(eva, anna, true);
  expect(await post(anna, "invite", { agreement, peer: eva.account })).toBe(404);
  // The block never touched the stored membership, so lifting it is enough to bring the card back.
  await block(boris, anna, false);
  expect((await cards(boris))[0].tasks).toHaveLength(1);
});

test("a thousand cards take hardly longer than one with all their messages", async () => {
  const numbers = "with recursive numbers (n) as (select 0 union all select n + 1 from numbers where n < 9999)";
  async function timeWith(count: number): Promise<number> {
    // Clears the cards of the round before, whose ids start at 0 too and would collide.
    run("delete from agreements");
    run(
      `${numbers} insert into agreements (id, owner, title, scenario) select n, ?, '', 'work' from numbers limit ${count}`,
      anna.account,
    );
    run("insert into agreement_members (agreement, account, status) select id, owner, 'accepted' from agreements");
    // The total stays at 10,000 messages: with 1000 cards n % 1000 gives each card ten, with one
    // card n % 1 is 0 and puts them all into card 0.
    run(
      `${numbers} insert into agreement_messages (agreement, author, body, created) select n % ${count}, ?, '', 0 from numbers`,
      anna.account,
    );
    const times: number[] = [];
    for (let turn = 0; turn < 5; turn += 1) {
      const start = performance.now();
      await cards(anna);
      times.push(performance.now() - start);
    }
    return Math.min(...times);
  }
  // Both sides carry the same number of messages, so the ratio shows the cost of the cards
  // themselves, such as a query for each of them.
  expect(await timeWith(1000)).toBeLessThan(8 * (await timeWith(1)));
});
