import { afterEach, expect, test, vi } from "vitest";
import markup from "../pages/android-update.html?raw";
import type { MobileRelease } from "./android-release-read";
import { compareVersionNames, prepareAndroidUpdate } from "./android-update";

const sha256 = "a".repeat(64);
const release: MobileRelease = { url: "/quilba-3.1.apk", version: "3.1", versionCode: 305, size: 9, sha256 };
const iphone = { userAgent: "Mozilla/5.0 (iPhone; CPU iPhone OS 17_5 like Mac OS X)", onLine: true };

const installs: unknown[][] = [];
/** A shell that fetches and installs by itself. */
const shell = (version: string, versionCode?: number): QuilbaDevice => ({
  version: () => version,
  versionCode: () => versionCode,
  installAppUpdate: (...details) => installs.push(details),
});

afterEach(() => {
  vi.useRealTimers();
  installs.length = 0;
});

interface Visit {
  device?: QuilbaDevice;
  browser?: Partial<Navigator>;
  search?: string;
  storage?: Map<string, string>;
  readRelease?: () => Promise<MobileRelease>;
}

/** The page as the server gives it, apart from this one: its frame would really fetch. */
async function openPage({ device, browser, search = "", storage = new Map(), readRelease }: Visit = {}) {
  const page = new DOMParser().parseFromString(markup, "text/html");
  await prepareAndroidUpdate({
    document: page,
    device,
    navigator: { userAgent: "Chrome", onLine: true, ...browser } as Navigator,
    location: { origin: location.origin, search },
    storage: { getItem: (key) => storage.get(key) ?? null, setItem: (key, value) => void storage.set(key, value) },
    readRelease: readRelease ?? (async () => release),
  });
  const part = <Kind extends HTMLElement = HTMLElement>(id: string) => page.getElementById(id) as Kind;
  return {
    part,
    text: (id: string) => part(id).textContent,
    /** What the link offers; null when it isn't there. */
    offer: () => (part("download").hidden ? null : part("download").textContent),
    /** The package that came without a press. */
    fetched: () => part("transfer").getAttribute("src"),
    /** True when the browser follows the link. */
    press: (id = "download") => part(id).dispatchEvent(new MouseEvent("click", { cancelable: true })),
  };
}

test.each<[string, Visit, string | null, string]>([
  ["a browser", {}, "Загрузить Android 3.1", "Доступна Android 3.1."],
  ["an older build", { device: shell("3.0", 304) }, "Обновить QUILBA 3.1", "Доступна Android 3.1."],
  [
    "the same build",
    { device: shell("3.1", 305) },
    null,
    "Установлена доступная версия Android. Обновление не требуется.",
  ],
  [
    "a newer build",
    { device: shell("3.1", 306) },
    null,
    "Установленная сборка Android новее доступной. Обновление не требуется.",
  ],
  [
    "the same name without a code",
    { device: shell("3.1 (бета)") },
    "Скачать APK повторно",
    "Номер установленной версии совпадает с доступной. Автоматическая загрузка не требуется.",
  ],
  [
    "a shell that fetches first",
    { device: { ...shell("3.0", 304), prepareAppUpdate: () => true, installPreparedAppUpdate: () => true } },
    "Проверить обновление",
    "Доступно обновление QUILBA 3.1.",
  ],
  [
    "an iPhone",
    { browser: iphone },
    null,
    "Для проверки нажмите «Проверить обновление веб-версии» выше. Нужен интернет.",
  ],
  [
    "an iPad that calls itself a Mac",
    { browser: { platform: "MacIntel", maxTouchPoints: 5 } },
    null,
    "Для проверки нажмите «Проверить обновление веб-версии» выше. Нужен интернет.",
  ],
  [
    "the demo app",
    { browser: { userAgent: "Android QUILBADemo/3.0" } },
    null,
    "Демо обновляется отдельной тестовой сборкой. Рабочий APK 2.0 здесь не устанавливается.",
  ],
])("%s", async (_, visit, offer, status) => {
  const page = await openPage(visit);
  expect([page.offer(), page.text("status")]).toEqual([offer, status]);
});

test.each([
  ["3.0", "3.1", -1],
  ["3.0", "3.0 (beta)", 0],
  ["3.1", "3.0.9", 1],
  ["3.1", "3.1.0", 0],
  ["3", "3.1", null],
  ["3.1 от мая", "3.1", null],
])("%s against %s: %s", (installed, offered, order) => {
  expect(compareVersionNames(installed, offered)).toBe(order);
});

test("whoever comes from the app gets the package at once, and each package once", async () => {
  const storage = new Map<string, string>();
  const visit = { search: "?start=1", storage };
  expect((await openPage(visit)).fetched()).toBe("/quilba-3.1.apk");

  vi.useFakeTimers();
  const again = await openPage(visit);
  expect(again.fetched()).toBeNull();
  expect(again.text("status")).toMatch(/^Обновление уже запрашивали\./);
  expect(again.press()).toBe(false);
  const links: string[] = [];
  again.part("download").addEventListener("click", (event) => {
    links.push(event.defaultPrevented ? "held" : "followed");
    event.preventDefault();
  });
  again.part("repeatAndroidDownload").click();
  again.part("repeatAndroidDownload").click();
  expect(links).toEqual(["followed"]);
  vi.advanceTimersByTime(2000);
  again.part("repeatAndroidDownload").click();
  expect(links).toEqual(["followed", "followed"]);

  const next = { ...release, url: "/quilba-3.2.apk", sha256: "b".repeat(64) };
  expect((await openPage({ ...visit, readRelease: async () => next })).fetched()).toBe("/quilba-3.2.apk");
});

test("the shell gets the path with the digest, and the browser fetches nothing", async () => {
  const page = await openPage({ device: shell("3.0", 304) });
  expect(page.press()).toBe(false);
  expect(installs).toEqual([["/quilba-3.1.apk", sha256]]);
  expect(page.text("status")).toBe("Обновление передано Android. Дождитесь системного окна установки.");
});

test.each<[string, unknown, boolean, string]>([
  ["a refused package", new Error("Не удалось подтвердить файл APK"), true, "Не удалось подтвердить файл APK"],
  ["silence", new DOMException("Нет ответа от сервера", "TimeoutError"), true, "Нет ответа от сервера"],
  ["no network", new TypeError("Failed to fetch"), false, "Нет интернета"],
])("after %s the check can be repeated", async (_, error, onLine, reason) => {
  const readRelease = vi.fn(async () => release).mockRejectedValueOnce(error);
  const page = await openPage({ readRelease, browser: { onLine } });
  expect([page.offer(), page.text("status")]).toEqual([null, `${reason}. Приложение пока не обновлено.`]);
  const retry = page.part("retryAndroidUpdate");
  retry.click();
  retry.click();
  await expect.poll(page.offer).toBe("Загрузить Android 3.1");
  expect([readRelease.mock.calls.length, page.part("retryAndroidUpdate")]).toEqual([2, null]);
});
