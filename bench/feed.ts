// Measures the feed on a phone with a processor four times slower: 300 publications, most of them with a picture or
// a film.

import { chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { addFile } from "../service/media/files";
import type { Service } from "../service/service";
import { openApp, TestService } from "../tests/service";
import { median } from "./_median";
import { watchFromReply } from "./_shown";

/**
 * It fills the database and also ends the scrolling: readToTheEnd returns only when exactly this
 * many cards are in the page.
 */
const publications = 300;
const goalMs = 200;
const rounds = 9;

const text = "Собираемся в субботу у старого причала: чай, пироги и две лодки на всех. ";
/** A picture of a single grey pixel. */
const picture = Buffer.from("R0lGODlhAQABAIAAAMLCwgAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==", "base64");

function addPublications(service: Service, owner: string): void {
  const image = addFile(service, owner, picture, { name: "photo.gif", mime: "image/gif" });
  // Only the name and the type make this a film; its bytes are those of the grey pixel.
  const film = addFile(service, owner, picture, { name: "film.mp4", mime: "video/mp4" });
  const add = service.db.prepare(
    "insert into posts (id, author, kind, body, topic, audience, media, city, created) values (?, ?, 'post', ?, 'Дом', 'all', ?, 'Казань', ?)",
  );
  service.db.transaction(() => {
    // The media repeat in threes: post-0 has the picture, post-1 the film, post-2 nothing. The
    // text repeats in fours, so post-3 has it four times. Each post is a minute older than the one
    // before it, which makes post-0 the newest.
    for (let n = 0; n < publications; n += 1)
      add.run(`post-${n}`, owner, text.repeat(1 + (n % 4)), [image, film, null][n % 3], Date.now() - n * 60_000);
  })();
}

async function measure(page: Page, address: string): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    // The wait starts before the navigation and is awaited only at the end of the round, so a
    // message that comes early isn't missed.
    const shown = page.waitForEvent("console", (message) => message.text().startsWith("shown "));
    // Leaves the app first, because a change of only the hash would keep the loaded document from
    // the round before.
    await page.goto("about:blank");
    await openApp(page, { address }, "#more");
    // waits for what is loaded after the first screen
    await page.waitForLoadState("networkidle");
    // The app was opened at another screen, so the feed is entered only now, after the first
    // loading has become quiet.
    await page.evaluate(() => {
      location.hash = "feed";
    });
    // The text "shown 153.2" becomes 153.2.
    times.push(Number((await shown).text().slice("shown ".length)));
  }
  return median(times);
}

/** Scrolls to the end. Every card has to be there before it comes into view. */
async function readToTheEnd(page: Page): Promise<void> {
  for (let before = 0; ; ) {
    const count = await page.locator(".post").count();
    if (count === publications) return;
    // An empty list ends here at the first look, since both numbers are 0.
    if (count === before) throw new Error(`the list ends after ${count} publications`);
    before = count;
    await page.locator(".post").last().scrollIntoViewIfNeeded();
    // This function runs in the page and can't see the variables here, so the old count is handed
    // over as an argument.
    await page.waitForFunction((old) => document.querySelectorAll(".post").length > old, before);
  }
}

const site = await TestService.open();
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, serviceWorkers: "block" });
  const owner = await site.signIn(context, "Анна");
  site.change((service) => addPublications(service, owner));
  const page = await context.newPage();
  await watchFromReply(page, "/api/posts?", ".post");
  const devtools = await context.newCDPSession(page);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  const ms = await measure(page, site.address);
  // It runs after the timing, so scrolling doesn't count, but a list that is fast and incomplete
  // still fails.
  await readToTheEnd(page);
  const isReached = ms <= goalMs;
  // Setting the exit code instead of exiting lets the table be printed and the finally block close
  // everything.
  if (!isReached) process.exitCode = 1;
  const goal = `${goalMs} ms ${isReached ? "reached" : "MISSED"}`;
  console.table({ [`${publications} publications, after the reply`]: { measured: `${ms.toFixed(0)} ms`, goal } });
} finally {
  await browser.close();
  await site.close();
}
