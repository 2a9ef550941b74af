/*
 * Plays several devices of one account against each other in the dating section, where a draft
 * exists both on the device and on the server. openDevice gives each device a browser context of
 * its own, hence separate storage, and closes them all after the test. The helpers below do one
 * step of a user each, and the tests combine them to decide which copy of the text wins after
 * changes elsewhere, lost answers or work without a network.
 */
import type { BrowserContext, Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { test as base, expect, openApp, type TestService, untilInstalled } from "./service";

/**
 * Only the address is needed to open a device, so the service and the faulty network both fit.
 */
type Line = Pick<TestService, "address">;

const test = base.extend<{ network: FaultyNetwork; openDevice: (line?: Line) => Promise<Page> }>({
  network: async ({ service }, use) => {
    const network = await openFaultyNetwork(service);
    await use(network);
    await network.close();
  },
  /** Another device of Anna's, who is old enough. */
  openDevice: async ({ browser, service }, use) => {
    // Remembers the contexts because a test may open several, and they can be closed only when it
    // has finished.
    const contexts: BrowserContext[] = [];
    await use(async (line = service) => {
      const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
      contexts.push(context);
      const anna = await service.signIn(context, "Анна");
      // The birth date is set before the app opens, so the section already finds an adult account.
      service.change(({ run }) => run("update accounts set birth = '1990-05-01' where id = ?", anna));
      const page = await context.newPage();
      await openApp(page, line, "#dating");
      return page;
    });
    for (const context of contexts) await context.close();
  },
});

const about = (page: Page) => page.getByLabel("О себе");
const status = (page: Page) => page.locator("#datingLocalStatus");
const enabling = (page: Page) => page.getByText("Хочу создать отдельную пустую анкету");

async function begin(page: Page, pin?: string): Promise<void> {
  await enabling(page).click();
  await page.getByRole("button", { name: "Создать черновик" }).click();
  // The PIN decides which of two forms follows; only the first one has the two PIN fields.
  const form = page.locator(pin ? "#datingSetup" : "#datingWithoutPin");
  await form.getByText("Мне исполнилось 18 лет").click();
  if (pin) for (const name of ["pin", "repeat"]) await form.locator(`[name=${name}]`).fill(pin);
  await form.locator("[type=submit]").click();
  await expect(about(page)).toHaveValue("");
}

/** Leaves the section, which waits for the text, and comes back to it. */
async function reopen(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Чаты" }).click();
  await expect(page.locator(".inbox")).toBeVisible();
  await page.goBack();
}

async function save(page: Page, text: string): Promise<void> {
  await about(page).fill(text);
  // The wait starts before the click and accepts a successful answer only, so a save that the
  // server rejects runs into the time limit.
  const answer = page.waitForResponse((response) => response.url().endsWith("/api/dating") && response.ok());
  await page.getByRole("button", { name: "Сохранить закрытый черновик" }).click();
  await answer;
  // An earlier save may have left the same message on the page, hence the last one.
  await expect(page.getByText("Черновик сохранён. Он не опубликован.").last()).toBeVisible();
}

/**
 * Doesn't wait for an outcome, so it serves for wrong PINs as well; the caller checks what
 * follows.
 */
async function unlock(page: Page, pin: string): Promise<void> {
  await page.locator("#datingUnlock [name=pin]").fill(pin);
  await page.getByRole("button", { name: "Открыть", exact: true }).click();
}

async function remove(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Удалить анкету знакомств" }).click();
  await page.getByRole("button", { name: "Удалить", exact: true }).click();
}

test("two devices: a newer text from the server is shown, an unsent one stays, a deleted profile doesn't come back", async ({
  openDevice,
}) => {
  const phone = await openDevice();
  await begin(phone);
  await save(phone, "С телефона");
  const desk = await openDevice();
  await expect(about(desk)).toHaveValue("С телефона");
  await save(desk, "Со стола");
  await reopen(phone);
  // The phone has nothing unsent, so the newer text of the other device replaces its own.
  await expect(about(phone)).toHaveValue("Со стола");

  await about(phone).fill("Не отправлено");
  await save(desk, "Со стола ещё раз");
  await reopen(phone);
  // Now the phone has unsent text, which outweighs the newer one from the server; the difference
  // is only reported.
  await expect(about(phone)).toHaveValue("Не отправлено");
  await expect(status(phone)).toContainText("Серверная версия отличается");

  await remove(desk);
  await begin(desk);
  // The profile was deleted and begun anew meanwhile. The phone's unsent text belonged to the old
  // one, so it must not reappear in the new.
  await reopen(phone);
  await expect(about(phone)).toHaveValue("");
});

test("after a lost answer the PIN that holds opens the text, and a deleted profile is gone", async ({
  openDevice,
  network,
}) => {
  const page = await openDevice(network);
  await begin(page);
  // This text isn't saved by the button, so later steps show whether it survives the changes of
  // the PIN.
  await about(page).fill("Только здесь");
  const call = "POST /api/dating";

  await page.getByRole("button", { name: "Включить PIN" }).click();
  const setup = page.locator("#datingSetup");
  await setup.getByText("Мне исполнилось 18 лет").click();
  for (const name of ["pin", "repeat"]) await setup.locator(`[name=${name}]`).fill("1234");
  network.next(call, "broken answer");
  await setup.locator("[type=submit]").click();
  // Waits for the error before reloading, or the reload could cut off the request itself.
  await expect(setup.locator(".form-error")).not.toBeEmpty();
  await page.reload();
  // The server has taken the PIN although the page reported an error, and the same PIN must open
  // the text on the device too.
  await unlock(page, "1234");
  await expect(about(page)).toHaveValue("Только здесь");

  await page.getByRole("button", { name: "Отключить PIN" }).click();
  // the text is read and saved before
  for (const fault of ["none", "none", "broken answer"] as const) network.next(call, fault);
  await page.getByRole("dialog").getByRole("button", { name: "Отключить PIN" }).click();
  await expect(about(page)).toHaveValue("Только здесь");
  await expect(page.getByRole("button", { name: "Включить PIN" })).toBeVisible();

  network.next(call, "broken answer");
  await remove(page);
  // A new draft can be started only if the profile is gone, so this proves the deletion whose
  // answer was lost.
  await begin(page);
});

test("without a network the PIN opens the text of the device, and what was written there goes on with the line", async ({
  openDevice,
}) => {
  const page = await openDevice();
  await begin(page, "1234");
  await save(page, "С сетью");
  // The reload below works without a network only once the app is stored on the device.
  await untilInstalled(page);
  await page.context().setOffline(true);
  await page.reload();
  await unlock(page, "0000");
  await expect(page.locator("#datingUnlock .form-error")).toHaveText(
    "Не удалось открыть локальный черновик с этим PIN",
  );
  await unlock(page, "1234");
  await expect(about(page)).toHaveValue("С сетью");
  await about(page).fill("Без сети");
  await page.context().setOffline(false);
  await page.getByRole("button", { name: "Проверить соединение" }).click();
  // The check of the connection locks the section again, so the PIN is needed once more.
  await unlock(page, "1234");
  await expect(about(page)).toHaveValue("Без сети");
  await expect(status(page)).toContainText("Серверная версия отличается");
  // Ends the conflict in favour of the device: the save has to be accepted although the server
  // held a different text.
  await save(page, "Без сети и с сетью");
});
