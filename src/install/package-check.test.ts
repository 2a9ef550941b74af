/*
 * Runs the package check against the markup of the real download page and looks at what a visitor
 * would see: the status, the link and the retry button. `openPage` puts the page's main part into
 * the document and wraps the check together with readers for those elements. The release reader is
 * replaced in each test, so answers, failures and late arrivals can be set exactly.
 */
import { afterEach, expect, test, vi } from "vitest";
import markup from "../pages/download.html?raw";
import type { MobileRelease, ReleaseReadOptions } from "./android-release-read";
import { createPackageCheck } from "./package-check";

/**
 * The size is exactly 1024 × 1024 bytes, the edge at which the rounding to megabytes is tested.
 */
const release: MobileRelease = {
  url: "/quilba-3.1.apk",
  version: "3.1",
  versionCode: 305,
  size: 1_048_576,
  sha256: "a".repeat(64),
};

// Elements are found by id, so a page left behind would be found in place of the next one.
afterEach(() => document.querySelector("main")?.remove());

function openPage(
  readRelease: (options: ReleaseReadOptions) => Promise<MobileRelease | null>,
  place: { isNative?: boolean; isDemo?: boolean } = {},
) {
  // Parsed apart from the test's document; only `main` is taken over, without the rest of the
  // page.
  const main = new DOMParser().parseFromString(markup, "text/html").querySelector("main");
  if (!main) throw new Error("no page");
  document.body.append(main);
  const check = createPackageCheck({ isNative: false, isDemo: false, ...place, readRelease });
  const part = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
  return {
    ...check,
    retry: part<HTMLButtonElement>("apkCheckRetry"),
    status: () => part("androidStatus").textContent,
    /** Where the link leads; null while there is none. */
    offer: () => (part("apk").hidden ? null : part("apk").getAttribute("href")),
  };
}

// Sizes are rounded up: a single byte counts as 1 MB, exactly 1,048,576 bytes still as 1, and one
// byte more as 2.
test.each([
  [1, 1],
  [1_048_576, 1],
  [1_048_577, 2],
])("a package of %i bytes has %i MB", async (size, megabytes) => {
  const page = openPage(async () => ({ ...release, size }));
  await page.check();
  expect(page.status()).toBe(`Android 7 и новее · версия 3.1 · ${megabytes} МБ`);
  expect(page.offer()).toBe("/quilba-3.1.apk");
});

// The reader would deliver a release, so it is `isNative` alone that keeps the link hidden.
test("inside the app there is no package to fetch", async () => {
  const page = openPage(async () => release, { isNative: true });
  await page.check();
  expect([page.offer(), page.status()]).toEqual([
    null,
    "QUILBA уже установлен. Обновление доступно через настройки приложения.",
  ]);
});

// Null is an answer, so the retry button stays hidden, unlike after a rejection.
test("a server without a package is no failure", async () => {
  const page = openPage(async () => null);
  await page.check();
  expect([page.offer(), page.status(), page.retry.hidden]).toEqual([
    null,
    "Приложение для Android пока не опубликовано. QUILBA работает и в браузере.",
    true,
  ]);
});

// Each rejection is good for one call, after which the reader delivers the release again. The
// first failure withdraws a link that was already shown; the second is a timeout and gets words of
// its own; the last press succeeds.
test("after a failure the check can be repeated, and takes back what it had offered", async () => {
  const read = vi.fn(async () => release);
  const page = openPage(read);
  await page.check();
  read.mockRejectedValueOnce(new Error("Не удалось подтвердить файл APK"));
  await page.check();
  expect([page.offer(), page.status(), page.retry.hidden]).toEqual([
    null,
    "Не удалось проверить сборку. Проверьте интернет и повторите.",
    false,
  ]);
  read.mockRejectedValueOnce(new DOMException("Нет ответа от сервера", "TimeoutError"));
  page.retry.click();
  await expect.poll(page.status).toBe("Проверка заняла слишком много времени. Проверьте интернет и повторите.");
  page.retry.click();
  await expect.poll(page.offer).toBe("/quilba-3.1.apk");
});

// The answers are kept open and given by hand. Stopping aborts the first signal, but its answer
// still arrives, with version 2.9, while the second check is running. It must neither show a link
// nor disturb the waiting text; the second answer then brings 3.1.
test("a check of a page that was left changes nothing any more", async () => {
  const answers: ((release: MobileRelease) => void)[] = [];
  const signals: (AbortSignal | undefined)[] = [];
  const page = openPage(({ signal }) => {
    signals.push(signal);
    return new Promise((resolve) => answers.push(resolve));
  });
  const left = page.check();
  page.stop();
  expect(signals[0]?.aborted).toBe(true);
  const next = page.check();
  answers[0]?.({ ...release, version: "2.9" });
  await left;
  expect([page.offer(), page.status()]).toEqual([null, "Проверяем доступность сборки…"]);
  answers[1]?.(release);
  await next;
  expect(page.status()).toContain("версия 3.1");
});
