/*
 * Plays the update card against a fake phone and a fake server in a page with a chat list. `setUp`
 * installs the banner and lets its first check finish, so a test begins with the offer of 3.1 on
 * the card. From there a test changes `status` or `server`, reports phases through `tell` as the
 * shell would, and reads the card's text and button. The banner must be destroyed after each test,
 * because the tests share one document and a document takes one banner at a time.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installUpdateBanner, type UpdateBanner } from "./update-banner";

/**
 * Build 342 is newer than the installed 300 of `setUp`, which is why the card appears.
 */
const release = { url: "/quilba-3.1.apk", sha256: "a".repeat(64), version: "3.1", versionCode: 342 };
const ready = { ready: true, path: release.url, sha256: release.sha256 };
const unconfirmed = "Установка ещё не подтверждена Android. Проверьте системное окно или повторите обновление.";

let banner: UpdateBanner | undefined;

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<div class="inbox"><p>Чаты</p></div>';
});

afterEach(() => {
  // This gives the document free; otherwise the next `setUp` would get undefined instead of a
  // banner.
  banner?.destroy();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A phone with build 300, and a server with the release above. */
async function setUp() {
  // The status is turned into JSON at each call, so a field changed by a test is seen at the next
  // reading.
  const status: Record<string, unknown> = { installedCode: 300 };
  const acknowledged: number[] = [];
  const server: { release: typeof release | null } = { release };
  const device: QuilbaDevice = {
    appUpdateStatus: () => JSON.stringify(status),
    acknowledgeAppUpdate: (code) => acknowledged.push(code),
    prepareAppUpdate: () => true,
    installPreparedAppUpdate: () => true,
    installAppUpdate: () => true,
  };
  const readRelease = async () => {
    if (!server.release) throw new Error("no network");
    return server.release;
  };
  banner = installUpdateBanner({ device, readRelease });
  // Advancing by zero runs no long timer but lets the promises of the first check settle.
  await vi.advanceTimersByTimeAsync(0);
  return { status, acknowledged, server, device };
}

/**
 * The selector also tests the place: the card must be a direct child of the list and its last one.
 */
const card = () => document.querySelector<HTMLElement>(".inbox > [data-native-update-banner]:last-child");
const label = () => card()?.querySelector("small")?.textContent;
const button = () => card()?.querySelector("button");
const tell = (phase: string) => window.dispatchEvent(new CustomEvent("quilba-update-result", { detail: { phase } }));

// The last column tells whether the button is disabled. The unknown phase in the last row must
// leave the offer of the first check as it was.
test.each([
  ["downloading", "Загружаем и проверяем обновление Android…", true],
  ["installing", "Android устанавливает обновление…", true],
  ["update-busy", "Обновление уже подготавливается.", true],
  ["verified", "Пакет QUILBA скачан и проверен. Можно установить обновление.", false],
  ["installer", "Подтвердите обновление в установщике Android.", false],
  ["confirmation-required", "Android ожидает подтверждения. Нажмите «Обновить», чтобы продолжить.", false],
  ["media-busy", "Завершите звонок или запись, затем нажмите «Обновить».", false],
  ["install-permission", "Разрешите Android установку обновления QUILBA и вернитесь.", false],
  ["install-permission-denied", "Android не разрешил установку. Нажмите «Обновить», чтобы повторить.", false],
  ["cancelled", "Установка отменена. Обновление ещё не установлено.", false],
  ["deferred", "Установка отложена. Обновление ещё не установлено.", false],
  ["failed", "Не удалось скачать или проверить обновление. Повторите попытку.", false],
  ["something-new", "Доступно обновление QUILBA 3.1", false],
])("%s is told on the card", async (phase, text, isResting) => {
  await setUp();
  tell(phase);
  expect([label(), button()?.disabled]).toEqual([text, isResting]);
});

test("what Android does stays on the card until it is over, then the checked package is offered", async () => {
  const { status } = await setUp();
  expect(label()).toBe("Доступно обновление QUILBA 3.1");
  tell("downloading");
  // `downloading` keeps its text through a check, while `verified` below gives way to the offer,
  // which by then finds the package ready.
  await banner?.check();
  expect(label()).toBe("Загружаем и проверяем обновление Android…");
  tell("verified");
  Object.assign(status, ready);
  await banner?.check();
  expect(label()).toBe("Исправление QUILBA 3.1 скачано и проверено.");
  button()?.click();
  expect(document.querySelector("[data-app-update-dialog] .primary")?.textContent).toBe("Установить обновление");
});

test("an installed update takes the card away, and the phone hears once that it was seen", async () => {
  const { status, acknowledged } = await setUp();
  tell("installing");
  tell("updated");
  // The phone still reports build 300 and no completed update, so the word of the event alone
  // doesn't remove the card.
  expect(label()).toBe("Установка ещё не подтверждена Android.");
  Object.assign(status, { installedCode: 342, completedCode: 342 });
  tell("updated");
  // A minute brings at least one more check with the same `completedCode`, which must not be
  // acknowledged again.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(card()).toBeNull();
  expect(acknowledged).toEqual([342]);
});

test("an installation without an end can be repeated after three minutes, as soon as somebody looks", async () => {
  const { server } = await setUp();
  server.release = null;
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  tell("installing");
  // The timer fires after 180 seconds, but the page is hidden and the text stays. On return 200
  // seconds have passed, so the work is given up at once.
  await vi.advanceTimersByTimeAsync(200_000);
  expect(label()).toBe("Android устанавливает обновление…");
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event("visibilitychange"));
  expect([label(), button()?.disabled]).toEqual([unconfirmed, false]);
});

test("the card comes and goes with the chat list", async () => {
  await setUp();
  tell("installer");
  document.body.innerHTML = "<p>Звонки</p>";
  await vi.waitFor(() => expect(document.querySelector("[data-native-update-banner]")).toBeNull());
  document.body.innerHTML = '<div class="inbox"></div>';
  // The same card element comes back with its text, although the list around it is a new one.
  await vi.waitFor(() => expect(label()).toBe("Подтвердите обновление в установщике Android."));
});

test("there is one banner, and none in a browser", async () => {
  expect(installUpdateBanner()).toBeUndefined();
  const { device } = await setUp();
  document.body.innerHTML = "<p>Звонки</p>";
  await vi.waitFor(() => expect(document.querySelector("[data-native-update-banner]")).toBeNull());
  // The card is out of the page here, so the refusal can't come from finding it there.
  expect(installUpdateBanner({ device })).toBeUndefined();
});
