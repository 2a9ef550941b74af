/*
 * Sends files between two signed-in people over a line that can be slowed or cut, and checks them
 * on both sides. A file is chosen into a card, sent into a bubble, and held on the device until
 * the line allows it through; the receiver then downloads or displays it. Helpers find the cards
 * and bubbles, while digests and natural widths show that the bytes arrived whole. Delays are set
 * in the middle of a test, so the order of steps decides which requests are slow.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import type { Locator, Page } from "@playwright/test";
import { expect } from "./service";
import { overBadLine as test } from "./two-people";

/** Anna, on a phone with a slow connection, and Boris, at his desk, send each other files. */

const photo = { name: "Ладога.png", mimeType: "image/png", buffer: readFileSync("src/pages/quilba-icon-512.png") };
const report = { name: "Смета.pdf", mimeType: "application/pdf", buffer: Buffer.from("%PDF-1.4 две доски") };

const film = { name: "Волны.mp4", mimeType: "video/mp4", buffer: readFileSync("tests/media/film.mp4") };

/**
 * Returns once the card names the file, so a following `send` doesn't run ahead of the page taking
 * it in.
 */
const choose = async (page: Page, file: typeof photo) => {
  await page.locator("#chatUpload").setInputFiles(file);
  await expect(card(page)).toContainText(file.name);
};
const card = (page: Page): Locator => page.locator('[data-part="file"]');
const send = (page: Page) => page.locator("#sendForm [type=submit]").click();
const bubble = (page: Page, text: string): Locator => page.locator(".bubble", { hasText: text });
/**
 * The natural width is 0 until the picture has loaded, so polling for 512 or 300 shows that real
 * image data arrived, which visibility alone would not.
 */
const width = (image: Locator) => image.evaluate((element: HTMLImageElement) => element.naturalWidth);
const digest = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");

/** Saves the file of a message, and returns its name and digest. */
async function saved(page: Page, message: Locator): Promise<{ name: string; digest: string }> {
  // The wait is set up before the click and awaited after it, so a quick download isn't missed.
  const download = page.waitForEvent("download");
  await message.locator(".media-download").click();
  const file = await download;
  return { name: file.suggestedFilename(), digest: digest(readFileSync(await file.path())) };
}

test("a photo, a film and a document outlive reloads without a network, and arrive as they were", async ({
  anna,
  boris,
  network,
}) => {
  const context = anna.context();
  await choose(anna, photo);
  await anna.locator("#messageInput").fill("Вот такой рассвет");
  await expect.poll(() => network.calls).toContain("POST /api/chat-options");
  await anna.reload();
  await expect(anna.locator("#messageInput")).toHaveValue("Вот такой рассвет");
  await expect(card(anna)).toContainText("Ладога.png0,0 МБ · ещё не отправлено");

  // From here on the page, the draft and its file can come only from the device.
  await context.setOffline(true);
  await anna.reload();
  await expect(card(anna)).toContainText("Ладога.png");
  await send(anna);
  for (const file of [report, film]) {
    await choose(anna, file);
    await send(anna);
  }
  await expect(card(anna)).toHaveCount(0);
  // waits until the device has stored them all
  await expect(anna.locator("[data-queue-cancel]")).toHaveCount(3);
  // The queue has to survive this reload too: the photo is drawn again with no network, and the
  // files already sent must not return as drafts.
  await anna.reload();
  await expect.poll(() => width(anna.locator(".bubble img"))).toBe(512);
  await expect(card(anna)).toHaveCount(0);

  await context.setOffline(false);
  await boris.locator(".chat-row").click();
  const sunrise = bubble(boris, "Вот такой рассвет");
  await expect.poll(() => width(sunrise.locator("img")), { timeout: 30_000 }).toBe(512);
  expect(await saved(boris, sunrise)).toEqual({ name: photo.name, digest: digest(photo.buffer) });
  // several documents are told apart by their names
  expect(await saved(boris, bubble(boris, "Открыть документ").filter({ hasText: report.name }))).toEqual({
    name: report.name,
    digest: digest(report.buffer),
  });
  // Playing to the end needs the whole film, not just a beginning that the player accepts.
  const player = boris.locator(".bubble video");
  await player.evaluate(async (video: HTMLVideoElement) => video.play());
  await expect.poll(() => player.evaluate((video: HTMLVideoElement) => video.ended)).toBe(true);
  await expect(boris.locator(".bubble")).toHaveCount(3);
  await expect(anna.locator("[data-message-waiting]")).toHaveCount(0);
  // Still three: the delivered messages have taken the place of the waiting ones and don't stand
  // beside them.
  await expect(anna.locator(".bubble")).toHaveCount(3);

  await choose(boris, photo);
  await send(boris);
  await expect.poll(() => width(anna.locator(".bubble:not(.mine) img")), { timeout: 15_000 }).toBe(512);
});

test("on a slow line a sent photo is seen at once, and never fetched back, also after a restart", async ({
  anna,
  network,
  boris,
}) => {
  await choose(anna, photo);
  const fetched: string[] = [];
  // Attached after the photo was chosen, so only pictures requested from the sending onwards are
  // collected.
  anna.on("request", (request) => request.resourceType() === "image" && fetched.push(request.url()));
  network.delayMs = 1500;
  // One second is shorter than the 1.5 second delay, so whatever appears within it can't have
  // waited for an answer.
  const atOnce = { timeout: 1000 };
  await send(anna);
  await expect(card(anna)).toHaveCount(0, atOnce);
  await expect(anna.locator(".bubble.mine img")).toBeVisible(atOnce);
  const address = await anna.locator(".bubble img").getAttribute("src");
  await boris.locator(".chat-row").click();
  await expect(anna.locator(".message-receipt")).toHaveAccessibleName("Прочитано", { timeout: 40_000 });
  await expect(anna.locator(".media-download")).toBeVisible();
  // The same address before and after delivery means that the shown picture wasn't exchanged for
  // the server's copy, which would have to be fetched.
  expect(await anna.locator(".bubble img").getAttribute("src")).toBe(address);
  expect(fetched.filter((url) => url.includes("chat-file"))).toEqual([]);
  await expect(anna.locator("[data-message-waiting]")).toHaveCount(0);
  await anna.reload();
  await expect.poll(() => width(anna.locator(".bubble img")), { timeout: 15_000 }).toBe(512);
  // Looks at the calls the network saw, those after the reload included, so the restored picture
  // must have come from the device.
  expect(network.calls).not.toContain("GET /api/chat-file");
});

test("an upright photo is seen whole, in the place that was kept for it", async ({ anna, boris, network }) => {
  // Makes a JPEG of 300 by 400 in the browser. The bytes leave it as a plain array of numbers,
  // which `evaluate` can hand over, and become a buffer again below.
  const bytes = await boris.evaluate(async () => {
    const canvas = new OffscreenCanvas(300, 400);
    canvas.getContext("2d");
    return [...new Uint8Array(await (await canvas.convertToBlob({ type: "image/jpeg" })).arrayBuffer())];
  });
  const placeOf = async (image: Locator) => {
    const { width = 0, height = 0 } = (await image.boundingBox()) ?? {};
    return { width, height };
  };
  await anna.locator("#messageInput").fill("Как стрижка?");
  await send(anna);
  await boris.locator(".chat-row").click();
  // Slows the line only now, so that the bubble with its reserved place can be measured before the
  // picture arrives.
  network.delayMs = 1500;
  await choose(boris, { name: "Стрижка.jpg", mimeType: "image/jpeg", buffer: Buffer.from(bytes) });
  await send(boris);
  const image = anna.locator(".bubble:not(.mine) img");
  await expect(image).toBeVisible({ timeout: 30_000 });
  // Measured while the picture is expected to be still on its way. The equal size after loading
  // shows that the conversation doesn't jump.
  const kept = await placeOf(image);
  await expect.poll(() => width(image), { timeout: 15_000 }).toBe(300);
  expect(await placeOf(image)).toEqual(kept);
  // 400 / 300 is about 1.33, and one digit of precision lets the ratio differ by less than 0.05,
  // which leaves room for rounded pixels. Both sides are checked.
  for (const place of [kept, await placeOf(boris.locator(".bubble.mine img"))])
    expect(place.height / place.width).toBeCloseTo(4 / 3, 1);
});

test("on a slow line what has just arrived is found, and stands among the documents", async ({
  anna,
  boris,
  network,
}) => {
  // Comes back only when the text is visible to Anna, so the search that follows tests finding it
  // and not its delivery.
  const write = async (text: string) => {
    await boris.locator("#messageInput").fill(text);
    await send(boris);
    await expect(bubble(anna, text)).toBeVisible({ timeout: 30_000 });
  };
  await anna.locator("#messageInput").fill("Что с домом?");
  await send(anna);
  await boris.locator(".chat-row").click();
  await write("Сегодня считаем");
  // the device's copy of the conversation is older than the new message
  const search = anna.locator("#threadSearch");
  // One of the two messages matches. Emptying the field must bring both back.
  await search.fill("Сегодня");
  await expect(anna.locator(".bubble")).toHaveCount(1);
  await search.fill("");
  await expect(anna.locator(".bubble")).toHaveCount(2);

  network.delayMs = 1500;
  // The document is chosen first and the text written after, so both travel as one message: it
  // counts among the documents and is found by its words.
  await choose(boris, report);
  await write("Две доски, как просили");
  await anna.locator("#chatSettings").click();
  await anna.locator('[data-chat-action="media"]').click();
  await expect(anna.locator("#modal")).toContainText("Документы · 1");
  await anna.keyboard.press("Escape");
  await search.fill("Две доски");
  await expect(anna.locator(".bubble")).toHaveCount(1);
  await expect(anna.locator(".bubble")).toContainText("как просили");
});

test("whoever saves a file that can't be had is told why, and stays in the conversation", async ({
  anna,
  boris,
  service,
}) => {
  await choose(anna, report);
  await send(anna);
  await boris.locator(".chat-row").click();
  const message = bubble(boris, "Открыть документ");
  expect(await saved(boris, message)).toEqual({ name: report.name, digest: digest(report.buffer) });
  // Removes the stored file after it was saved once, while the message remains. The samples' own
  // files are spared.
  service.change(({ run }) => run("delete from files where owner not like 'sample-%'"));
  await message.locator(".media-download").click();
  await expect(boris.locator("#notice")).toHaveText("Файл недоступен.");
  // A plain link to a missing file could have replaced the page with an error; the conversation
  // has to remain open.
  await expect(message).toBeVisible();
});
