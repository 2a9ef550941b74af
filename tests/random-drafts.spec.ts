/*
 * Plays random steps on two devices of one account and then accounts for every word that was
 * written. A fixture opens the service and both devices once for each worker, and each seed
 * becomes a test that draws its steps with `act`. Afterwards the connections are restored, and the
 * words in messages, fields and stored drafts are compared with the sets `written` and `deleted`.
 * The seeds of a worker share one conversation, so a test has to leave its fields empty for the
 * next.
 */
import { setTimeout } from "node:timers/promises";
import type { Page } from "@playwright/test";
import { createDice, type Dice } from "./dice";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { test as base, expect, openApp, TestService, untilInstalled } from "./service";

/**
 * Anna writes one message after another on two devices, while their lines and pages break by chance. In the end no word
 * is lost, and none that was sent stands in a draft. Runs only when asked, as `random.spec.ts` does: `RUNS=200`, `SEED=17`.
 */

const { SEED, RUNS } = process.env;
// Written back so that worker processes, which load this file again, inherit the same seed instead
// of reading the clock anew.
process.env.SEED = SEED ?? String(Date.now() % 1e9);
// A seed alone runs once; with neither variable there are 0 runs, and no test is declared.
process.env.RUNS = RUNS ?? (SEED ? "1" : "0");
/**
 * `SEED=17` with `RUNS=3` gives 17, 18 and 19.
 */
const seeds = Array.from({ length: Number(process.env.RUNS) }, (_, index) => Number(process.env.SEED) + index);

/**
 * A device can lose its connection in two ways: its browser context goes offline, or `network`
 * spoils a call.
 */
interface Device {
  name: string;
  page: Page;
  network: FaultyNetwork;
}

interface World {
  service: TestService;
  devices: Device[];
}

const test = base.extend<object, { world: World }>({
  world: [
    async ({ browser }, use) => {
      const service = await TestService.open();
      const devices: Device[] = [];
      const target = "personal";
      for (const name of ["phone", "desk"]) {
        // A context of its own gives each device separate storage, as two real devices would have.
        const context = await browser.newContext();
        const boris = await service.signIn(context, "Борис");
        const anna = await service.signIn(context, "Анна");
        service.change(({ run }) => {
          const names = "id, scope, first, second, created";
          // This runs once for each device, so the second pass has to bear rows that already
          // exist. Sorting puts the two accounts in the same order each time.
          run(`insert or ignore into chats (${names}) values (?, 'chat', ?, ?, 1)`, target, ...[anna, boris].sort());
          run("insert or ignore into members (chat, account) values (?, ?)", target, anna);
        });
        const network = await openFaultyNetwork(service);
        const page = await context.newPage();
        await openApp(page, network);
        await untilInstalled(page);
        await page.locator(`[data-chat="${target}"]`).click();
        await expect(fieldOf(page)).toBeVisible();
        devices.push({ name, page, network });
      }
      await use({ service, devices });
      // Runs after the worker's last test. The pages close before their networks, and the service,
      // on which both networks were opened, closes last.
      for (const { page, network } of devices) {
        await page.context().close();
        await network.close();
      }
      await service.close();
    },
    { scope: "worker", timeout: 120_000 },
  ],
});

const fieldOf = (page: Page) => page.locator("#messageInput");
/**
 * Without the filter an empty text would give one empty word instead of none.
 */
const wordsOf = (text: string) => text.split(" ").filter(Boolean);

async function reopen(page: Page): Promise<void> {
  await page.evaluate(() => window.quilbaBack?.());
  // Waits until the old field is gone, or the last check could pass on it before the conversation
  // has opened again.
  await expect(fieldOf(page)).toHaveCount(0);
  await page.locator("[data-chat]").click();
  await expect(fieldOf(page)).toBeVisible();
}

async function reload(page: Page): Promise<void> {
  await page.reload();
  await expect(fieldOf(page)).toBeVisible();
}

/**
 * The repeats are weights: of 14 entries 4 write, 3 send, 3 switch the line, and the other kinds
 * have one each.
 */
const kinds = [
  ..."write write write write send send send line line line".split(" "),
  ..."delete reopen reload fault".split(" "),
];

/**
 * Answers whether `word` went into the field, so that the caller counts only such words as
 * written.
 */
async function act(
  { name, page, network }: Device,
  dice: Dice,
  log: (text: string) => void,
  deleted: Set<string>,
  word: string,
) {
  const kind = dice.pick(kinds);
  const field = fieldOf(page);
  // whoever takes up the other device looks at the conversation anew
  if (!(await field.inputValue()) && dice.chance(0.7)) await reopen(page);
  // Read after a possible reopening, which may have brought in a draft from the other device.
  const text = await field.inputValue();
  log(`${name} ${kind} "${text}"`);
  if (kind === "write") {
    await field.fill(`${text} ${word}`.trim());
    // the device has it
    await setTimeout(200);
    return true;
  }
  if (kind === "send" && text) {
    // the other device may have just sent it, and then there is nothing to press
    const button = page.locator("#sendForm [type=submit]");
    await button.click({ timeout: 3000 }).catch(() => undefined);
    // Holds whichever device has sent the text, as the field has to end up empty in both cases.
    await expect(field).toHaveValue("");
  }
  if (kind === "delete") {
    // Only words that stand in this field count as deleted, so one that vanishes from it unasked
    // still shows up as lost.
    for (const one of wordsOf(text)) deleted.add(one);
    await field.fill("");
    await setTimeout(200);
  }
  if (kind === "reopen") await reopen(page);
  if (kind === "reload") await reload(page);
  if (kind === "line") await page.context().setOffline(dice.chance(0.5));
  if (kind === "fault")
    network.next(
      `POST /api/${dice.pick(["chat-options", "chat-options", "thread"])}`,
      dice.pick(["lost answer", "broken answer", "no connection", "outage"] as const),
    );
  return false;
}

for (const seed of seeds)
  test(`seed ${seed}`, async ({ world: { service, devices } }) => {
    const dice = createDice(seed);
    const lines: string[] = [];
    const log = (text: string) => void lines.push(text);
    const [written, deleted] = [new Set<string>(), new Set<string>()];
    try {
      for (let step = 0; step < 24; step += 1) {
        // For example "17.5" in step 5 of seed 17. It has no space, so `wordsOf` keeps it whole,
        // and the seed tells it from the words of other tests.
        const word = `${seed}.${step}`;
        if (await act(dice.pick(devices), dice, log, deleted, word)) written.add(word);
        if (dice.chance(0.6)) await setTimeout(dice.upTo(2000));
      }
      for (const { page, network } of devices) {
        network.heal();
        await page.context().setOffline(false);
      }
      const read = <Row>(query: string) => service.change(({ all }) => all<Row>(query));
      // With "17.0" sent and "17.1" deleted, a draft "17.0 17.1" is left over, but "17.0 17.2" is
      // not, as it still holds an open word. A written word is lost when it is neither sent,
      // deleted nor in any draft.
      const readAll = async () => {
        const fields = await Promise.all(devices.map(({ page }) => fieldOf(page).inputValue()));
        const copies = read<{ draft: string }>("select draft from members where draft <> ''").map(({ draft }) => draft);
        const messages = read<{ body: string }>("select body from messages order by created").map(({ body }) => body);
        const sent = new Set(messages.flatMap(wordsOf));
        const drafts = [...fields, ...copies];
        const known = new Set([...sent, ...deleted, ...drafts.flatMap(wordsOf)]);
        return {
          lost: [...written].filter((word) => !known.has(word)),
          left: drafts.filter((draft) => draft && wordsOf(draft).every((word) => sent.has(word) || deleted.has(word))),
        };
      };
      // A message that can still be cancelled is waiting in the queue, so the comparison starts
      // only when none is left.
      for (const { page } of devices)
        await expect(page.locator("[data-queue-cancel]")).toHaveCount(0, { timeout: 60_000 });
      for (const { page } of devices) await reopen(page);
      await expect.poll(readAll, { timeout: 45_000 }).toEqual({ lost: [], left: [] });
      for (const { page } of devices) await fieldOf(page).fill("");
      // Gives the emptied drafts time to be stored before the reload, so that they don't come back
      // in the next test.
      await setTimeout(1500);
      for (const { page } of devices) await reload(page);
    } catch (error) {
      // The steps are printed only on a failure; the error is thrown again so that the test still
      // fails.
      console.log(`seed ${seed}\n${lines.join("\n")}`);
      throw error;
    }
  });
