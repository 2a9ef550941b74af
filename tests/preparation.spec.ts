/*
 * Checks how little a preparation for offline use reads, and that it also removes what has ended
 * in the meantime. The first test counts requests in the call list of the faulty network and
 * empties that list between rounds. The second looks at two screens offline, changes the data
 * while the device can't notice, goes online for one preparation and then looks at the same
 * screens offline again.
 */
import { openFaultyNetwork } from "./faulty-network";
import { prepare } from "./preparation";
import { expect, openApp, test, untilInstalled } from "./service";

test("the preparation for offline use reads only what has changed since the last one", async ({ context, service }) => {
  const anna = await service.signIn(context, "Анна");
  const boris = await service.signIn(context, "Борис");
  // Adds the messages from `from` to `from + count - 1` in one atomic step: write(921, 1) adds
  // m921 alone. The number is also the creation time, so a later call adds newer messages.
  const write = (from: number, count: number) =>
    service.change(({ run, atomic }) =>
      atomic(() => {
        for (let number = from; number < from + count; number++)
          run(
            "insert into messages (id, chat, sender, body, created) values (?, 'c1', ?, 'Привет', ?)",
            `m${number}`,
            anna,
            number,
          );
      }),
    );
  service.change(({ run }) => {
    run("insert into chats (id, scope, first, second, created) values ('c1', 'chat', ?, ?, 1)", anna, boris);
    run("insert into members (chat, account) values ('c1', ?)", boris);
  });
  write(1, 920);
  const network = await openFaultyNetwork(service);
  const page = await context.newPage();
  await openApp(page, network);
  await untilInstalled(page);
  const read = (path: string) => network.calls.filter((call) => call === `GET /api/${path}`).length;
  // Empties the whole list, not only the thread calls, so read("address-book") has to come before
  // it in each round.
  const pagesRead = () => {
    const count = read("thread");
    network.calls.length = 0;
    return count;
  };

  await prepare(page);
  expect(pagesRead()).toBe(4);
  await prepare(page);
  expect(pagesRead()).toBe(0);
  write(921, 1);
  await prepare(page);
  expect(read("address-book")).toBe(1);
  expect(pagesRead()).toBe(1);

  // a start a moment later
  write(922, 1);
  await openApp(page, network);
  await expect(page.locator("html")).toHaveAttribute("data-offline-preparation", "ready");
  expect(read("address-book")).toBe(0);
  expect(pagesRead()).toBe(1);
  await network.close();
});

test("what has ended while a device had no network is gone from it after a moment online", async ({
  context,
  service,
}) => {
  const vera = await service.signIn(context, "Вера");
  const boris = await service.signIn(context, "Борис");
  service.change(({ run }) => {
    run("insert into beauty_orgs values ('salon', 'Студия', ?, 1)", vera);
    run("insert into beauty_members values ('salon', ?, 'master', 'accepted')", boris);
    run("insert into stock_items values ('dye', 'salon', 'Хна', 'г', 'consumable', 0)");
    run(
      "insert into posts (id, author, kind, body, audience, created) values ('p1', ?, 'post', 'Едем в Кавголово', 'all', 1)",
      vera,
    );
  });
  const page = await context.newPage();
  await openApp(page, service);
  await untilInstalled(page);
  const look = async (address: string, text: string) => {
    await page.goto(`${service.address}/${address}`);
    return page.locator("main").getByText(text).first();
  };
  // The address, the text that is going to end, and the text that must be there afterwards.
  const screens = [
    ["beauty-stock.html?business=salon", "Хна", "Нет связи"],
    ["app?feed#feed", "Едем в Кавголово", "Ладога, шесть утра"],
  ] as const;
  for (const [address, text] of screens) await expect(await look(address, text)).toBeVisible();
  await context.setOffline(true);
  for (const [address, text] of screens) await expect(await look(address, text)).toBeVisible();

  // The data is changed directly in the service, so the offline page hears nothing of it yet.
  service.change(({ run }) => {
    run("update beauty_members set status = 'revoked'");
    run("delete from posts where id = 'p1'");
  });
  await context.setOffline(false);
  await openApp(page, service, "#chats");
  await prepare(page);
  await context.setOffline(true);
  for (const [address, text, rest] of screens) {
    // This waits until the screen is drawn. Without it the next check would pass on a `main` that
    // is still empty.
    await expect(await look(address, rest)).toBeVisible();
    await expect(page.locator("main")).not.toContainText(text);
  }
});
