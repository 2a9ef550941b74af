/*
 * These tests open the real dialog from its menu entry and read the texts that it shows, with a
 * phone whose reported state each test can change. The last ones call the functions behind those
 * texts directly, since their cases are easier to list as plain values. Tests share the page and
 * `window`, so the device is set up anew before each one and the body is emptied after it.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { notifications, type PhoneNotifications } from "../../tests/native-shell/notifications";
import { type CallScreenOptions, mountCallScreenSettings } from "./call-screen-settings";
import type { NativePushConfig } from "./native-push-registration";
import { pushTokenDiagnosticLines, pushTransportLabel } from "./push-token-diagnostics";
import { webviewCapabilities } from "./webview-capabilities";

let phone: PhoneNotifications;

beforeEach(() => {
  // The device left by the previous test goes first, and `phone` is read only after
  // `notifications()` has run, so that it belongs to the current test.
  Reflect.deleteProperty(window, "QuilbaDevice");
  notifications();
  phone = window.phone.notifications;
});
afterEach(() => document.body.replaceChildren());

const part = (selector: string) => document.querySelector(`.call-conditions ${selector}`) as HTMLButtonElement;
const lines = () => [...document.querySelectorAll(".call-conditions [role=status] p")].map((line) => line.textContent);

function open(options: Partial<CallScreenOptions> = {}) {
  // The click stands for the user's press on the entry; mounting alone opens no dialog.
  mountCallScreenSettings({ target: document.body, ...options })?.click();
}

test("a browser tells that the phone knows more", () => {
  Reflect.deleteProperty(window, "QuilbaDevice");
  open();
  expect(part("p").textContent).toMatch(
    /^Это компьютерное демо\..+ Генератор идентификаторов: стандартный\. Шифрование/,
  );
  expect(part("select")).toBeNull();
});

test("every condition has its line, and what is unknown is called so", () => {
  // The values are near misses: "yes" is no boolean, "0" is a string, and 1.5 is no whole number,
  // so none may pass as known. "toString" would find an inherited method if the outcomes were a
  // plain object.
  Object.assign(phone.display, {
    fullScreenAllowed: false,
    cameraGranted: "yes",
    googlePlayServicesStatus: "0",
    lastPushResult: "toString",
    lastPushReceivedAt: 1.5,
  });
  open();
  expect(lines()).toEqual(
    expect.arrayContaining([
      "Уведомления: разрешено",
      "Полноэкранный вызов: не разрешено",
      "Камера для видеозвонка: не удалось проверить",
      "Сервисы Google для фоновых уведомлений: не удалось проверить",
      "Время получения push пока не подтверждено",
    ]),
  );
  const count = lines().length;
  // One line goes and one comes: without its field the Google line is left out, while
  // "channel-disabled" is a known outcome and adds a line. So the count stays the same.
  delete phone.display.googlePlayServicesStatus;
  phone.display.lastPushResult = "channel-disabled";
  part(".primary").click();
  expect(lines()).toHaveLength(count);
  expect(lines()).toContain("Канал уведомлений отключён");
});

test("a slow server's answer doesn't cover that of a newer question", async () => {
  const answers: ((config: NativePushConfig) => void)[] = [];
  // Each question leaves its resolver in the list, so the test chooses the order of the answers:
  // index 0 is the question asked on opening, index 1 the one after the change of section.
  open({ readTransport: () => new Promise((answer) => answers.push(answer)) });
  part("select").value = "market";
  part("select").dispatchEvent(new Event("change"));
  answers[1]?.({ enabled: true, subscribed: true });
  await expect.poll(() => part("[data-server]").textContent).toMatch(/^Это устройство зарегистрировано/);
  answers[0]?.({ enabled: false });
  // A turn of the timer lets the late answer run through its promise callbacks. Without the wait,
  // the next check would pass before the old answer could have replaced anything.
  await new Promise((done) => setTimeout(done));
  expect(part("[data-server]").textContent).toMatch(/^Это устройство зарегистрировано/);
  part("[data-open=section]").click();
  expect(phone.opened).toEqual(["market calls"]);
});

test("settings that don't open, and a server that doesn't answer, are named", async () => {
  const openIncomingCallSettings = () => {
    throw new Error("no");
  };
  const device = { ...window.QuilbaDevice, openIncomingCallSettings };
  open({ device, readTransport: () => Promise.reject(new Error("no")) });
  // The failed question must have written its text before the click; only then does the next check
  // show that the error of the button replaces it.
  await expect.poll(() => part("[data-server]").textContent).toMatch(/^Не удалось проверить подключение входящих/);
  part("[data-open=screen]").click();
  expect(part("[data-server]").textContent).toBe("Не удалось открыть настройки. Откройте настройки QUILBA в Android.");
});

test("the time of the phone's address is named when it can be true, and called old after 15 minutes", () => {
  const now = Date.now();
  const count = (pushTokenStageAt: unknown) => pushTokenDiagnosticLines({ pushTokenStageAt }, now).length;
  // A time in the future or in a string adds nothing to the single line. The present moment and
  // exactly 900 000 ms ago add a second line, and one millisecond more adds a third.
  expect([now + 1, "1", now, now - 900_000, now - 900_001].map(count)).toEqual([1, 1, 2, 2, 3]);
});

// The columns are the server's answer, the phone's status, the number of Google's services and the
// expected text. The last two rows differ in `subscribed`: `false` is named as not registered,
// while a missing value is only unconfirmed.
for (const [server, status, google, text] of [
  [{ enabled: true }, {}, 9, /Другой канал фоновых уведомлений/],
  [{ enabled: true }, {}, 2, /Проверьте состояние сервисов Google/],
  [{ enabled: false }, {}, 0, /^Сервис входящих на сервере отключён/],
  [undefined, {}, null, /^Не удалось подтвердить состояние/],
  [{ enabled: true }, {}, 0, /^В этой сборке не подтверждено/],
  [{ enabled: true, subscribed: false }, { devicePushConfigured: true }, 0, /^Это устройство ещё не зарегистрировано/],
  [{ enabled: true }, { devicePushConfigured: true }, 0, /Регистрация именно этого устройства ещё не подтверждена/],
] as const) {
  test(`the server's side: ${text.source}`, () => {
    expect(pushTransportLabel(server, status, google)).toMatch(text);
  });
}

test("an old browser on a phone is named for what it lacks", () => {
  // Random bytes alone are enough for a compatible generator of ids; with an empty `crypto` both
  // the generator and the encryption are named as unavailable.
  expect(webviewCapabilities({ crypto: { getRandomValues: (bytes) => bytes } })[0]).toMatch(/совместимый/);
  expect(webviewCapabilities({ crypto: {} }).slice(0, 2)).toEqual([
    "Генератор идентификаторов недоступен: требуется обновление WebView",
    "Шифрование черновиков: недоступно",
  ]);
});
