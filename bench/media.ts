// Measures the inspection and the cutting of a 15 MiB video, compared with ffprobe and the browser's recorder alone.

import { execFile, spawnSync } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { serveModule } from "../tests/module-page";
import type { MediaBench } from "./_media-page";
import { median } from "./_median";
import { openUnwatchedPage } from "./_unwatched-page";

/**
 * Exists only in the page. The functions and texts given to evaluate run there, not in this
 * process.
 */
declare const bench: MediaBench;

const goals = { inspectionMs: 10, pressMs: 100 };
/**
 * The part is 2.5 seconds long; the heading of the table is calculated from these two numbers.
 */
const fragment = { start: 0.5, end: 3 };

const execute = promisify(execFile);
const folder = await mkdtemp(join(tmpdir(), "quilba-media-"));
const site = await serveModule(fileURLToPath(new URL("_media-page.ts", import.meta.url)));
const browser = await chromium.launch({ executablePath: chromiumPath() });

/**
 * Besides making the text for the table, it sets the exit code, so it's called only for values
 * that may fail the run. NaN counts as missed.
 */
function judge(value: number, goal: number): string {
  if (!(value <= goal)) process.exitCode = 1;
  return `${goal} ms ${value <= goal ? "reached" : "MISSED"}`;
}

/** Records a film with the browser's own recorder. */
async function film(): Promise<string> {
  const file = join(folder, "film.webm");
  const page = await openPage();
  await page.evaluate(() => bench.film());
  // The wait starts before the saving, since the download could begin before a later wait listens.
  const saved = page.waitForEvent("download");
  await page.evaluate(() => bench.save());
  await (await saved).saveAs(file);
  await page.close();
  return file;
}

async function openPage(): Promise<Page> {
  // A page made directly from the browser gets a context of its own, so it shares no cache with
  // earlier pages.
  const page = await browser.newPage();
  await page.goto(site.address);
  // The module may run after the page has loaded, and the calls to bench would fail before that.
  await page.waitForFunction(() => "bench" in globalThis);
  return page;
}

/** Inspects the file in a fresh page, like that of a user who attaches a first video. */
async function inspect(file: string): Promise<number> {
  const page = await openPage();
  await page.setInputFiles("input", file);
  const ms = await page.evaluate(() => bench.inspect());
  await page.close();
  return ms;
}

/**
 * Makes a video of five minutes in 15 MiB, the most data that a small video can contain, by repeating ten seconds
 * thirty times.
 */
async function makeLongFilm(name: string, encoder: string[]): Promise<string> {
  const [part, whole] = [join(folder, `part-${name}`), join(folder, name)];
  // A moving test picture and a tone. The ten seconds stand after both inputs, so they limit the
  // output.
  const source = ["-f", "lavfi", "-i", "testsrc2=size=320x240:rate=30", "-f", "lavfi", "-i", "sine", "-t", "10"];
  // Both rates together are 388 kbit/s, which over 300 seconds makes about 14.5 million bytes
  // before the container's own data.
  await execute("ffmpeg", ["-v", "error", ...source, ...encoder, "-b:v", "340k", "-b:a", "48k", part]);
  // The loop option counts the repetitions after the first run, so 29 gives 30 times ten seconds.
  // It has to stand before its input. The streams are copied, not encoded again.
  await execute("ffmpeg", ["-v", "error", "-stream_loop", "29", "-i", part, "-c", "copy", whole]);
  return whole;
}

/**
 * Both films are made at the same time; their names differ, so the parts don't overwrite each
 * other. The ending of the name selects the container.
 */
const makeLongFilms = () =>
  Promise.all([
    makeLongFilm("long.mp4", ["-c:v", "libx264", "-preset", "ultrafast", "-c:a", "aac"]),
    makeLongFilm("long.webm", ["-c:v", "libvpx", "-deadline", "realtime", "-cpu-used", "16", "-c:a", "libopus"]),
  ]);

/**
 * The time includes the start of the ffprobe process.
 */
async function probe(file: string): Promise<number> {
  const started = performance.now();
  await execute("ffprobe", ["-v", "error", "-show_entries", "format=duration", file]);
  return performance.now() - started;
}

/**
 * Measures seven times, one after another, so that the runs don't compete for the processor.
 */
async function repeat(measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let round = 0; round < 7; round += 1) values.push(await measure());
  return median(values);
}

/** Cuts a part out of the video while a button is pressed again and again. */
async function cut(who: "ours" | "plain"): Promise<{ ms: number; press: number }> {
  const page = await openUnwatchedPage(browser, site.address);
  while (!(await page.evaluate("'bench' in globalThis"))) await pause(50);
  await page.evaluate("bench.film()");
  await page.press();
  await page.evaluate("bench.slowestPress()");
  let isDone = false;
  // Not awaited here, so that the presses below happen during the cutting. The flag is set after a
  // failure too, which ends the loop; the error then appears where the work is awaited. For our
  // own cutting the text is "bench.cut.ours(0.5, 3)".
  const work = page.evaluate<number>(`bench.cut.${who}(${fragment.start}, ${fragment.end})`).finally(() => {
    isDone = true;
  });
  while (!isDone) await page.press();
  const result = { ms: await work, press: await page.evaluate<number>("bench.slowestPress()") };
  await page.close();
  return result;
}

try {
  // A missing program doesn't throw here: the status is null then, which isn't 0.
  const hasProbe = spawnSync("ffprobe", ["-version"]).status === 0;
  if (!hasProbe)
    console.log(
      "ffprobe is missing (Debian: apt-get install ffmpeg): nothing to compare with, and no film of 5 minutes.",
    );
  const short = await film();
  const inspections: Record<string, Record<string, string>> = {};
  // Without ffprobe the long films are left out and only the recorded one is inspected.
  for (const file of [short, ...(hasProbe ? await makeLongFilms() : [])]) {
    const ms = await repeat(() => inspect(file));
    inspections[basename(file)] = {
      "inspected in": `${ms.toFixed(1)} ms`,
      goal: judge(ms, goals.inspectionMs),
      ffprobe: hasProbe ? `${(await repeat(() => probe(file))).toFixed(0)} ms` : "missing",
    };
  }
  console.table(inspections);

  const cuts: Record<string, Record<string, string>> = {};
  // The recorder alone is shown for comparison: its goal stays empty, so it can't fail the run.
  for (const who of ["plain", "ours"] as const) {
    const { ms, press } = await cut(who);
    cuts[who === "ours" ? "our preparation" : "the recorder alone"] = {
      [`${fragment.end - fragment.start} s cut in`]: `${(ms / 1000).toFixed(1)} s`,
      "slowest press": `${press} ms`,
      goal: who === "ours" ? judge(press, goals.pressMs) : "",
    };
  }
  console.table(cuts);
} finally {
  await browser.close();
  await site.close();
  await rm(folder, { recursive: true });
}
