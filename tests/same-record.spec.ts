import type { BrowserContext, Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { read, records } from "./saved-records";
import { expect, openApp, type TestService, test } from "./service";
import { post } from "./two-people";

/** Two devices of Anna's change one record, each a field of its own: the later save doesn't undo the earlier one. */

for (const [name, { begin, open, elsewhere, change, save, result, undo }] of Object.entries(records)) {
  /** The form with the record in it. Answers with the button that saves it. */
  async function openForm(
    page: Page,
    context: BrowserContext,
    service: TestService,
    line = { address: service.address },
  ) {
    const anna = await service.signIn(context, "Анна");
    await openApp(page, line);
    await begin?.(page, service, anna);
    await page.reload();
    await open(page);
    const button = page.getByRole("button", { name: save, exact: true }).last();
    await expect(button).toBeEnabled();
    return button;
  }

  test(`two devices change ${name}: both changes stay`, async ({ page, context, service }) => {
    const button = await openForm(page, context, service);
    await post(page, ...elsewhere);
    await change(page);
    await button.click();
    const [path, record] = result;
    await expect.poll(() => read(page, path)).toMatchObject(record);
  });

  if (!undo) continue;
  test(`${name} was saved without an answer, and is changed back`, async ({ page, context, service }) => {
    const network = await openFaultyNetwork(service);
    const button = await openForm(page, context, service, network);
    const call = `POST /api/${elsewhere[0]}`;
    const count = () => network.calls.filter((one) => one === call).length;
    const before = count();
    network.next(call, "broken answer");
    await change(page);
    await button.click();
    await expect.poll(count).toBe(before + 1);
    await expect(button).toBeEnabled();
    const [takeBack, record] = undo;
    await takeBack(page);
    await button.click();
    await expect.poll(() => read(page, result[0])).toMatchObject(record);
    await network.close();
  });
}
