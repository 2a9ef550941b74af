import { afterEach, expect, test, vi } from "vitest";
import { openAppUpdateDialog, showAppUpdateDialog } from "./app-update-dialog";

const sha256 = "a".repeat(64);
const release = { url: "/quilba-3.1.apk", sha256, version: "3.1", versionCode: 342 };
const desktop = "Mozilla/5.0 (X11; Linux x86_64) Chrome/156.0.0.0";
const phone = "Mozilla/5.0 (Linux; Android 14; Pixel 7) Chrome/156.0.0.0 Mobile";
const webView = "Mozilla/5.0 (Linux; Android 14; Pixel 7; wv) Chrome/156.0.0.0 Mobile";

afterEach(() => {
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

function open(userAgent: string, device?: QuilbaDevice, offered: object = release) {
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue(userAgent);
  const dialog = showAppUpdateDialog(offered, { device });
  const action = dialog.querySelector<HTMLAnchorElement>(".primary");
  if (!action) throw new Error("no action");
  // nothing may leave the page of the tests
  const followed: boolean[] = [];
  dialog.addEventListener("click", (event) => {
    if (event.target === action) followed.push(!event.defaultPrevented);
    event.preventDefault();
  });
  const text = () => dialog.querySelector("[role=status]:not([data-release-state])")?.textContent;
  return { dialog, action, text, followed };
}

const installed = { appUpdateStatus: () => '{"installedCode":300,"installedVersion":"3.0"}' };
const staged = (more: object = {}): QuilbaDevice => ({
  ...installed,
  installAppUpdate: () => undefined,
  prepareAppUpdate: () => true,
  installPreparedAppUpdate: () => true,
  ...more,
});

const own = `${location.origin}/quilba-3.1.apk`;
const elsewhere = `${__OPERATOR__.otherSite}/android-update.html?start=1`;

test.each<[string, string, QuilbaDevice | undefined, string, string, RegExp]>([
  ["a shell without an installer", phone, installed, "Обновить приложение", elsewhere, /откроется браузер/],
  ["the web view of another app", webView, undefined, "Обновить приложение", elsewhere, /откроется браузер/],
  [
    "a shell with an installer",
    phone,
    { ...installed, openAppUpdate: () => 0 },
    "Обновить приложение",
    own,
    /передаст его Android/,
  ],
  ["a staged shell", phone, staged(), "Скачать и проверить", own, /^Сначала QUILBA скачает пакет/],
  [
    "a phone's browser",
    phone,
    undefined,
    "Скачать приложение Android",
    `${location.origin}/android-update.html?start=1`,
    /откройте APK на телефоне/,
  ],
  ["a desktop", desktop, undefined, "Скачать приложение Android", own, /откройте APK на телефоне/],
])("%s is offered what it can do", (_, userAgent, device, action, href, explanation) => {
  const shown = open(userAgent, device);
  expect([shown.action.textContent, shown.action.href, shown.action.hidden]).toEqual([action, href, false]);
  expect(shown.text()).toMatch(explanation);
});

test("who has this build has nothing to do but to close", () => {
  const { dialog, action, text } = open(phone, staged({ appUpdateStatus: () => '{"installedCode":342}' }));
  expect([action.hidden, text()]).toEqual([true, "Установлена актуальная сборка QUILBA 3.0. Обновление не требуется."]);
  expect(showAppUpdateDialog({ ...release, version: "3.2" })).toBe(dialog);
});

test("a staged update goes from the download to the installation", () => {
  const status: Record<string, unknown> = { installedCode: 300 };
  const asked: unknown[] = [];
  const { action, text, followed } = open(
    phone,
    staged({
      appUpdateStatus: () => JSON.stringify(status),
      prepareAppUpdate: (...details: unknown[]) => asked.push("prepare", ...details) > 0,
      installPreparedAppUpdate: (...details: unknown[]) => asked.push("install", ...details) > 0,
    }),
  );
  const tell = (phase: string) => window.dispatchEvent(new CustomEvent("quilba-update-result", { detail: { phase } }));

  action.click();
  tell("downloading");
  action.click();
  expect([action.ariaDisabled, text()]).toEqual(["true", "Скачиваем и проверяем пакет…"]);
  tell("failed");
  expect([action.ariaDisabled, text()]).toEqual([null, "Не удалось проверить пакет. Повторите попытку."]);
  Object.assign(status, { ready: true, path: release.url, sha256 });
  tell("verified");
  expect(action.textContent).toBe("Установить обновление");
  action.click();
  tell("installer");
  expect(text()).toContain("Продолжите в системном окне Android.");
  expect(asked).toEqual(["prepare", release.url, sha256, "install", release.url, sha256]);
  expect(followed).toEqual([false, false, false]);
});

const broken = () => {
  throw new Error("Java exception was raised during method invocation");
};

test.each<[string, QuilbaDevice, string]>([
  ["says no", staged({ prepareAppUpdate: () => false }), "Действие не началось. Повторите проверку обновления."],
  ["fails", { ...installed, installAppUpdate: broken }, "Не удалось начать обновление. Повторите."],
])("a shell that %s leaves the dialog open with a sentence", (_, device, sentence) => {
  const { dialog, action, text, followed } = open(phone, device);
  action.click();
  expect([text(), dialog.open, followed]).toEqual([sentence, true, [false]]);
});

test.each([
  ["the shell", staged()],
  ["a browser that goes to another page", undefined],
])("a recording is not ended by %s", (_, device) => {
  const { dialog, action, text, followed } = open(phone, device);
  document.body.insertAdjacentHTML("beforeend", '<i data-recording="1"></i>');
  action.click();
  expect([text(), dialog.open, followed]).toEqual([
    "Завершите звонок или запись перед обновлением приложения",
    true,
    [false],
  ]);
});

test.each([null, {}, { ...release, url: "/photo.jpg" }, { ...release, sha256: "A".repeat(64) }])(
  "%o is no offer",
  (offered) => {
    expect(() => showAppUpdateDialog(offered)).toThrow("Не удалось проверить пакет обновления");
  },
);

test("an iPhone updates from the site, whether there is a package or not", async () => {
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)");
  const fetched = vi.spyOn(window, "fetch");
  const dialog = await openAppUpdateDialog();
  dialog.querySelector<HTMLElement>(".primary")?.click();
  await expect
    .poll(() => dialog.querySelector("[role=status]")?.textContent)
    .toContain("Откройте сайт QUILBA с интернетом");
  expect(fetched).not.toHaveBeenCalled();
});
