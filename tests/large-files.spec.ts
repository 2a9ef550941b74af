import { readFileSync } from "node:fs";
import type { Page } from "@playwright/test";
import "./large-file-page";
import { bundleModule } from "./module-page";
import { expect, openApp, test } from "./service";

/** A large file that was sent stays on the device in the parts that it was sent from. */

const filler = 9 * 1024 * 1024;

/** A film that plays, with so many bytes after it that it takes three parts. */
function largeFilm(): Buffer {
  const film = readFileSync("tests/media/film.mp4");
  const rest = Buffer.alloc(filler, 7);
  rest.writeUInt32BE(filler);
  rest.write("free", 4);
  return Buffer.concat([film, rest]);
}

const address = (target: string, message: string) =>
  `/api/chat-file?${new URLSearchParams({ scope: "chat", target, message })}`;

/** Anna has just sent the film to Boris, under each of these ids. */
async function sendFilms(page: Page, peer: string, ids: readonly string[]): Promise<string> {
  await page.addScriptTag({ content: await bundleModule("tests/large-file-page.ts"), type: "module" });
  await page.waitForFunction(() => "sendLargeFile" in window);
  return page.evaluate(
    async ([account, messages, film]) => {
      const headers = { "content-type": "application/json" };
      const body = JSON.stringify({ peer: account });
      const { id: target } = await (await fetch("/api/chats", { method: "POST", headers, body })).json();
      const bytes = await (await fetch(film)).blob();
      for (const id of messages)
        await window.sendLargeFile(target, id, new File([bytes], "Юбилей бабушки.mp4", { type: "video/mp4" }));
      return target;
    },
    [peer, ids, `data:video/mp4;base64,${largeFilm().toString("base64")}`] as const,
  );
}

test("a film that was sent plays and can be saved without a network, until it is cleared or taken back", async ({
  context,
  page,
  service,
}) => {
  const boris = await service.signIn(context, "Борис");
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");
  const target = await sendFilms(page, boris, ["cleared", "taken-back"]);
  const { length } = largeFilm();
  const taken = () => page.evaluate(() => window.largeFileBytes());
  expect(await taken()).toBe(2 * length);

  await context.setOffline(true);
  const played = await page.evaluate(
    async (url) => {
      const part = await fetch(url, { headers: { range: "bytes=4194300-4194309" } });
      const player = document.createElement("video");
      player.muted = true;
      player.src = url;
      const ended = new Promise((resolve, reject) => {
        player.onended = resolve;
        player.onerror = () => reject(new Error(player.error?.message));
      });
      await player.play();
      await ended;
      return [part.status, part.headers.get("content-range"), (await part.blob()).size, player.currentTime > 0];
    },
    address(target, "cleared"),
  );
  expect(played).toEqual([206, `bytes 4194300-4194309/${length}`, 10, true]);

  const viewer = await context.newPage();
  await viewer.goto(`${service.address}/file-viewer.html?source=${encodeURIComponent(address(target, "cleared"))}`);
  const status = viewer.locator("#status");
  await expect(status).toHaveText("Юбилей бабушки.mp4 · Сохранён на этом устройстве. Доступен без сети.");
  const [download] = await Promise.all([
    viewer.waitForEvent("download"),
    viewer.getByRole("button", { name: "Скачать через браузер" }).click(),
  ]);
  expect(readFileSync(await download.path()).equals(largeFilm())).toBe(true);
  await viewer.close();
  await context.setOffline(false);
  await expect(page.locator("html")).not.toHaveClass(/quilba-offline/);

  await page.locator(".chat-row", { hasText: "Борис" }).click();
  await page
    .locator(".bubble", { hasText: "taken-back" })
    .getByRole("button", { name: "Действия с сообщением" })
    .click();
  await page.getByRole("button", { name: "Удалить у всех" }).click();
  await page.getByRole("button", { name: "Удалить", exact: true }).click();
  await expect.poll(taken).toBe(length);

  await page.getByLabel("Меню приложения").click();
  await page.getByRole("button", { name: "Память и офлайн" }).click();
  const dialog = page.getByRole("dialog", { name: "Память и офлайн" });
  await dialog.getByRole("button", { name: "Выбрать чаты" }).click();
  await dialog.getByRole("checkbox", { name: "Борис" }).check();
  await dialog.getByRole("button", { name: "Рассчитать объём" }).click();
  await expect(dialog).toContainText("Можно убрать копий: 1 · примерно 9.01 МБ.");
  await dialog.getByRole("button", { name: "Очистить выбранный кэш" }).click();
  await expect(dialog).toContainText("Убрано копий из выбранных чатов: 1. Освобождено примерно 9.01 МБ.");
  expect(await taken()).toBe(0);
});
