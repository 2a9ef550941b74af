import { openFaultyNetwork } from "./faulty-network";
import { prepare } from "./preparation";
import { expect, openApp, test } from "./service";

test("the preparation for offline use reads only what has changed since the last one", async ({ context, service }) => {
  const anna = await service.signIn(context, "Анна");
  const boris = await service.signIn(context, "Борис");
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
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");
  const pagesRead = () => network.calls.splice(0).filter((call) => call === "GET /api/thread").length;

  await prepare(page);
  expect(pagesRead()).toBe(4);
  await prepare(page);
  expect(pagesRead()).toBe(0);
  write(921, 1);
  await prepare(page);
  expect(pagesRead()).toBe(1);
  await network.close();
});
