/*
 * Mounts the version card on a small piece of markup and compares the words it shows for different
 * devices, releases and failures. A table covers what stands on the card once mounting has
 * finished; the tests after it follow a card over time: a screen that was left and came back, an
 * installed web app, a lost connection. All of them go through `show`, which fakes the browser's
 * user agent, builds the card and returns a reader for its two lines and its link.
 */
import { afterEach, expect, test, vi } from "vitest";
import { noPackageYet } from "./android-release-read";
import { mountAppVersionCard, type VersionCardOptions } from "./app-version-card";

/**
 * Passes as a complete offer: a path, 64 hex characters, a version and a build code. Code 305 is
 * what the installed codes in the table are measured against.
 */
const release = { url: "/quilba-3.0.apk", sha256: "a".repeat(64), version: "3.0", versionCode: 305 };
const iPhone = "Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)";

// The spies sit on the shared `navigator` and `window`, so one left in place would decide which
// device the next test sees.
afterEach(() => {
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

/**
 * The default agent is a desktop browser's, which leads to no special device. `options` is spread
 * last, so a test can replace the reader. Mounting is awaited, so the first reading of the release
 * is over when this returns.
 */
async function show(options: VersionCardOptions = {}, userAgent = "Mozilla/5.0 (X11; Linux x86_64)") {
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue(userAgent);
  document.body.innerHTML = `<section><p data-installed-version></p><p data-available-version></p>
    <button data-version-check></button><a data-version-action href="/">Скачать Android</a></section>`;
  const card = document.querySelector("section") as HTMLElement;
  await mountAppVersionCard(card, { readRelease: async () => release, ...options });
  const read = () => {
    const [installed, available] = card.querySelectorAll("p");
    const link = card.querySelector("a");
    // A hidden link reads as null, so null in an expectation means that the card offers no action.
    return [installed?.textContent, available?.textContent, link?.hidden ? null : link?.textContent];
  };
  return { card, read };
}

/**
 * The name is 2.9 for either code. With 300 the card offers 3.0 and with 305 it calls the app
 * current, so the code decides and not the name.
 */
const withCode = (installedCode: number): QuilbaDevice => ({
  appUpdateStatus: () => JSON.stringify({ installedCode }),
  version: () => "2.9",
});

const inBrowser = "Открыта веб-версия QUILBA. Номер установленного APK здесь недоступен.";
const notChecked =
  "Не удалось проверить обновление. Установленный номер указан выше; проверку можно повторить на странице версий.";

// The expected words stand in the order installed, available, link. The reader in the iPhone row
// rejects, yet the failure words don't appear, because that card returns before it asks for a
// release. The three versions at the end break one rule each: five groups, letters, and a number
// above `maxVersionCode`.
test.each<[string, VersionCardOptions, string | undefined, unknown[]]>([
  ["a browser", {}, undefined, [inBrowser, "Доступная версия Android: 3.0", "Установить приложение Android 3.0"]],
  [
    "an older app",
    { device: withCode(300) },
    undefined,
    ["Установленная версия Android: 2.9", "Доступная версия Android: 3.0", "Обновить Android до 3.0"],
  ],
  [
    "the newest app",
    { device: withCode(305) },
    undefined,
    ["Установленная версия Android: 2.9. Версия актуальна.", "Доступная версия Android: 3.0", null],
  ],
  [
    "an app that knows its code alone",
    { device: { versionCode: () => 300 } },
    undefined,
    ["Установленная версия Android: сборка 300", "Доступная версия Android: 3.0", "Обновить Android до 3.0"],
  ],
  [
    "an app without its bridge",
    {},
    "Android QUILBANative/3.0",
    [
      expect.stringContaining("системный интерфейс не подключён"),
      expect.stringContaining("Полностью закройте QUILBA"),
      null,
    ],
  ],
  [
    "an iPhone, which has no package",
    { readRelease: () => Promise.reject(new Error("asked")) },
    iPhone,
    [
      "Открыта веб-версия QUILBA для iPhone / iPad.",
      expect.stringContaining("iOS ещё не опубликована"),
      "Как установить на iPhone",
    ],
  ],
  [
    "a browser, where there is no package",
    { readRelease: async () => null },
    undefined,
    [inBrowser, noPackageYet, null],
  ],
  ["no answer", { readRelease: () => Promise.reject(new Error("offline")) }, undefined, [inBrowser, notChecked, null]],
  ...["3.0.0.0.1", "3.0 beta", "2147483648"].map((version): [string, VersionCardOptions, undefined, unknown[]] => [
    `the version ${version}`,
    { readRelease: async () => ({ ...release, version }) },
    undefined,
    [inBrowser, notChecked, null],
  ]),
])("the card in %s", async (_, options, userAgent, words) => {
  expect((await show(options, userAgent)).read()).toEqual(words);
});

// The first answer ends the screen while it is being read, so the card keeps the words it had
// before the answer. A press is ignored as long as `isCurrent` is false, which the count of one
// call proves. Once it is true again, a press takes the second answer.
test("a late answer changes nothing on a screen that was left; a press asks again", async () => {
  let isCurrent = true;
  const answers = [
    async () => {
      isCurrent = false;
      return release;
    },
    async () => release,
  ];
  const readRelease = vi.fn(async () => (await answers.shift()?.()) ?? null);
  const { card, read } = await show({ isCurrent: () => isCurrent, readRelease });
  expect(read()).toEqual([inBrowser, "Проверяем доступную версию…", null]);
  card.querySelector("button")?.click();
  expect(readRelease).toHaveBeenCalledTimes(1);
  isCurrent = true;
  card.querySelector("button")?.click();
  await expect.poll(() => read()[1]).toBe("Доступная версия Android: 3.0");
});

// Without a device object, a matching display mode is enough for the card to take the web app
// branch. The registration already has a waiting worker, so one update check ends in the advice to
// close and reopen.
test("an installed web app is told to close and open itself, and is never reloaded", async () => {
  vi.spyOn(window, "matchMedia").mockReturnValue({ matches: true } as MediaQueryList);
  const update = vi.fn(async () => undefined);
  const registration = { waiting: {}, update } as unknown as ServiceWorkerRegistration;
  vi.spyOn(navigator.serviceWorker, "getRegistration").mockResolvedValue(registration);
  const { card, read } = await show();
  expect(read()[2]).toBe("Проверить обновление веб-приложения");
  card.querySelector("a")?.click();
  await expect.poll(() => read()[1]).toContain("закройте и снова откройте QUILBA");
  expect(update).toHaveBeenCalledOnce();
});

// The failed reading leaves a listener for `quilba-online` on the window. The event mounts the
// card again, and by then the same reader succeeds.
test("what the card couldn't learn without a network it says when the connection is back", async () => {
  let isOffline = true;
  const readRelease = async () => {
    if (isOffline) throw new Error("Нет связи");
    return release;
  };
  const { read } = await show({ readRelease });
  expect(read()[1]).toBe(notChecked);
  isOffline = false;
  window.dispatchEvent(new Event("quilba-online"));
  await expect.poll(() => read()[1]).toBe("Доступная версия Android: 3.0");
});
