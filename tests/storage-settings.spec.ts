/*
 * Checks which received files a device keeps for offline use when not all of them are to be
 * stored. Two other accounts send files of known sizes through the service's own requests, one
 * file is marked as a favourite, and the storage dialog then saves, clears and saves again. After
 * the later runs the page is cut off from the network to see which files really open. Each run
 * builds on what the one before has left, so the steps cannot be reordered.
 */
import type { Page } from "@playwright/test";
import { expect, openApp, test, untilInstalled } from "./service";

/** What lies on the device is told truly, can be freed, and what was freed stays away until it is wanted again. */

const mebibyte = 1_048_576;

/** A conversation with `peer`, to which he sends files of these sizes; their messages are named after him. */
async function receiveFiles(from: Page, peer: string, name: string, sizes: readonly number[]): Promise<string> {
  // This function runs in the browser page and sees nothing of the test's scope, so the account,
  // the name and the sizes are handed over as arguments.
  return from.evaluate(
    async ([account, sender, lengths]) => {
      const send = async (path: string, body: object) => {
        const headers = { "content-type": "application/json" };
        const response = await fetch(`/api/${path}`, { method: "POST", headers, body: JSON.stringify(body) });
        if (!response.ok) throw new Error(await response.text());
        return response.json();
      };
      const target: string = (await send("chats", { peer: account })).id;
      for (const [index, length] of lengths.entries()) {
        // getRandomValues refuses more than 65,536 bytes at once, so the array is filled in
        // slices. The end of a slice is cut to the array: 9 MiB take 144 full slices, 1000 bytes a
        // single short one.
        const bytes = new Uint8Array(length);
        // what can be compressed would take no room
        for (let at = 0; at < length; at += 65_536) crypto.getRandomValues(bytes.subarray(at, at + 65_536));
        const upload = await fetch("/api/upload", { method: "POST", body: new Blob([bytes]) });
        const { id: media } = await upload.json();
        // The ids come out as anna-0, anna-1 and vera-0, and the later steps find the messages by
        // them.
        await send("thread", { scope: "chat", target, id: `${sender}-${index}`, body: "", media });
      }
      return target;
    },
    [peer, name, sizes] as const,
  );
}

test("space that was freed goes to what had waited for it; a favourite stays", async ({
  browser,
  context,
  page,
  service,
}) => {
  const boris = await service.signIn(context, "Борис");
  await openApp(page, service);
  await untilInstalled(page);
  // the run that begins with the page must not meet the files half way
  await expect(page.locator("html")).toHaveAttribute("data-offline-preparation", "ready");
  await page.getByLabel("Меню приложения").click();
  await page.getByRole("button", { name: "Память и офлайн" }).click();
  const dialog = page.getByRole("dialog", { name: "Память и офлайн" });
  const status = dialog.locator("[data-status]");
  const prepare = () => dialog.getByRole("button", { name: "Подготовить сейчас" }).click();
  const choose = async (mode: string) => {
    await dialog.getByLabel("Автоматическое сохранение вложений").selectOption(mode);
    await dialog.getByRole("button", { name: "Сохранить настройку" }).click();
    await expect(status).toContainText("Настройка сохранена");
  };
  await expect(dialog.locator("[data-usage]")).toContainText(/примерно \d+,\d МБ/);
  // The mode must be saved before any file arrives, so that the first run already works under it.
  await choose("small");

  const other = await browser.newContext();
  const writer = await other.newPage();
  const chats: Record<string, string> = {};
  for (const [name, sizes] of [
    ["anna", [9 * mebibyte, 9 * mebibyte]],
    ["vera", [1000]],
  ] as const) {
    // Both senders use one context, so the requests of the page go out as whoever signed in last.
    // The page is opened on the service because the relative addresses in receiveFiles need its
    // origin.
    await service.signIn(other, name);
    await writer.goto(`${service.address}/terms.html`);
    chats[name] = await receiveFiles(writer, boris, name, sizes);
  }
  await other.close();
  // Vera wrote last, but her message is made a minute older, so that her file is the one put off
  // in the first run.
  service.change(({ run }) => run("update messages set created = created - 60000 where id like 'vera%'"));
  await page.evaluate(async (target) => {
    const headers = { "content-type": "application/json" };
    const action = { scope: "chat", target, message: "anna-0", action: "favorite", active: true };
    await fetch("/api/message-action", { method: "POST", headers, body: JSON.stringify(action) });
  }, chats.anna);
  // With the context offline, a good answer can only come from the device. The wait at the end
  // lets the page notice the network again before the next step relies on it.
  const opensOffline = async (name: string, index: number) => {
    await context.setOffline(true);
    const address = new URLSearchParams({ scope: "chat", target: chats[name] ?? "", message: `${name}-${index}` });
    const isOpen = await page.evaluate(async (url) => (await fetch(url)).ok, `/api/chat-file?${address}`);
    await context.setOffline(false);
    await expect(page.locator("html")).not.toHaveClass(/quilba-offline/);
    return isOpen;
  };

  // Both of Anna's files are stored now and Vera's 1000 bytes are left over, which is the one file
  // put off.
  await prepare();
  await expect(status).toContainText("Не все вложения сохранены: 1 отложено", { timeout: 30_000 });
  await expect(page.locator("html")).toHaveAttribute("data-offline-preparation", "retry");

  await dialog.getByRole("button", { name: "Выбрать чаты" }).click();
  await dialog.getByRole("checkbox", { name: "anna" }).check();
  // Of Anna's two copies anna-0 is the favourite and stays, so only the 9 MiB of anna-1 can be
  // freed.
  await dialog.getByRole("button", { name: "Рассчитать объём" }).click();
  await expect(dialog).toContainText("Можно убрать копий: 1 · примерно 9,00 МБ. Избранных защищено: 1.");
  await dialog.getByRole("button", { name: "Очистить выбранный кэш" }).click();
  await expect(dialog).toContainText("Убрано копий из выбранных чатов: 1. Освобождено примерно 9,00 МБ.");

  // The freed room goes to vera-0 and not back to anna-1: the two files are anna-0 and vera-0.
  await prepare();
  await expect(status).toContainText("Сохранено вложений: 2.", { timeout: 30_000 });
  await expect(page.locator("html")).toHaveAttribute("data-offline-preparation", "ready");
  expect(await opensOffline("anna", 0)).toBe(true);
  expect(await opensOffline("anna", 1)).toBe(false);
  expect(await opensOffline("vera", 0)).toBe(true);

  // Asking for everything is what brings the cleared file back, so the count rises from 2 to 3.
  await choose("all");
  await prepare();
  await expect(status).toContainText("Сохранено вложений: 3.", { timeout: 30_000 });
  expect(await opensOffline("anna", 1)).toBe(true);
});
