/*
 * Sends 20 MiB from a browser that can be killed, over a line that breaks again and again, to
 * Boris in a browser of his own. The network's callback counts the pieces and compares where they
 * begin with what the service has stored. The test uses that count to choose when the service and
 * then the browser are killed. Boris's download must match by its hash, and no piece may begin
 * before the stored offset.
 */
import { createHash, randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { openFaultyNetwork } from "./faulty-network";
import { chooseLarge } from "./random-person";
import { card, openChat } from "./recordings";
import { expect, openApp, test } from "./service";

/** What Anna sends to Boris is so large that much can happen until it has arrived. */

const mebibyte = 1024 * 1024;
const digest = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");

test("a file arrives once over a line that breaks all the time, although the service and her browser are killed, and nothing that has arrived is sent again", async ({
  context,
  page: boris,
  killable,
  service,
}, testInfo) => {
  const bytes = randomBytes(20 * mebibyte);
  const path = testInfo.outputPath("Фото с дачи.zip");
  writeFileSync(path, bytes);
  await service.signIn(context, "Борис");

  const network = await openFaultyNetwork(service);
  network.delayMs = 100;
  // Before the upload has a row in the database, nothing has arrived, which counts as 0.
  const readOffset = () =>
    service.change(({ one }) => one<{ offset: number }>("select offset from stages")?.offset ?? 0);
  let pieces = 0;
  let sinceBreak = 0;
  const sentAgain: number[] = [];
  network.onCall = ({ headers }) => {
    const start = headers["x-quilba-upload-offset"];
    if (start === undefined) return;
    // With 4 MiB stored, a piece from 3 MiB on is noted as a repetition, while one from exactly 4
    // MiB is the right continuation.
    if (Number(start) < readOffset()) sentAgain.push(Number(start));
    pieces += 1;
    sinceBreak += Number(headers["content-length"]);
    if (sinceBreak < 2.5 * mebibyte) return;
    // while it is on its way
    sinceBreak = 0;
    void network.breakOff(300);
  };

  const anna = await openChat(await killable.start(), service, network);
  await chooseLarge(anna, path);
  await expect(card(anna)).toContainText("Фото с дачи.zip");
  await anna.locator("#messageInput").fill("Всё лето");
  await expect(anna.locator('[data-part="storing"]')).toHaveCount(0, { timeout: 30_000 });
  await anna.locator("#sendForm [type=submit]").click();

  const reachPiece = (count: number) => expect.poll(() => pieces, { timeout: 30_000 }).toBeGreaterThanOrEqual(count);
  await reachPiece(2);
  await service.kill();
  await service.start();
  // The count is read at this moment, so two more pieces must leave after the restart of the
  // service.
  await reachPiece(pieces + 2);
  await killable.kill();
  // Had the file arrived completely by now, the restart of the browser would have nothing left to
  // show.
  expect(readOffset()).toBeLessThan(bytes.length);
  const restarted = await killable.start();
  // the browser had no time to store its cookie
  await service.signIn(restarted, "Анна");
  // Anna presses nothing here: opening the app has to be enough for the rest to be sent.
  await openApp(await restarted.newPage(), network);

  await openApp(boris, service);
  await boris.locator(".chat-row", { hasText: "Всё лето" }).click({ timeout: 60_000 });
  const download = boris.waitForEvent("download");
  await boris.locator(".bubble .media-download").click();
  expect(digest(readFileSync(await (await download).path()))).toBe(digest(bytes));
  await expect(boris.locator(".bubble")).toHaveCount(1);
  expect(sentAgain).toEqual([]);
  await network.close();
});
