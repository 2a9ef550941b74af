/*
 * Puts every entry of `records` through one journey: the form opens, `post` saves another field
 * behind it, then the form saves its own change, and the service must hold both. Entries with an
 * `undo` go through a second one, where the first save gets a broken answer and the earlier value
 * is then put back and saved.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { openForm, read, records } from "./saved-records";
import { expect, test } from "./service";
import { post } from "./two-people";

/** Two devices of Anna's change one record, each a field of its own: the later save doesn't undo the earlier one. */

for (const [name, record] of Object.entries(records)) {
  const { elsewhere, change, save, result, undo } = record;
  const buttonOf = (page: Page) => page.getByRole("button", { name: save, exact: true }).last();

  test(`two devices change ${name}: both changes stay`, async ({ page, context, service }) => {
    const button = buttonOf(page);
    await openForm(record, { page, context, service });
    await expect(button).toBeEnabled();
    // Has to come after the form has loaded, so that the form still holds the values from before
    // this save.
    await post(page, ...elsewhere);
    await change(page);
    await button.click();
    const [path, changed] = result;
    await expect.poll(() => read(page, path)).toMatchObject(changed);
  });

  if (!undo) continue;
  test(`${name} was saved without an answer, and is changed back`, async ({ page, context, service }) => {
    const network = await openFaultyNetwork(service);
    const button = buttonOf(page);
    await openForm(record, { page, context, service, line: network });
    await expect(button).toBeEnabled();
    const call = `POST /api/${elsewhere[0]}`;
    const count = () => network.calls.filter((one) => one === call).length;
    // Counted once the form is open, as `begin` may write to the same path, which the clinic's
    // licence does.
    const before = count();
    network.next(call, "broken answer");
    await change(page);
    await button.click();
    await expect.poll(count).toBe(before + 1);
    await expect(button).toBeEnabled();
    const [takeBack, earlier] = undo;
    await takeBack(page);
    await button.click();
    await expect.poll(() => read(page, result[0])).toMatchObject(earlier);
    await network.close();
  });
}
