/*
 * Runs the phone settings against a fake shell, in a page that has a header menu with one link.
 * `setUp` installs them with a device that answers from the mutable `phone` object, so a test
 * changes the phone, sends a result event with `tell` and reads the controls again. Fake timers
 * let the wait for a missing answer pass at once.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { installPhoneNotificationSettings } from "./phone-settings";

const broken = () => {
  throw new Error("Java exception was raised during method invocation");
};

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<nav class="header-menu"><a href="/account">Вход</a></nav>';
  // Vitest calls a function returned from `beforeEach` after the test, so the real timers come
  // back even when it fails.
  return () => vi.useRealTimers();
});

/**
 * `more` replaces single methods of the fake shell; a key set to undefined takes the method away.
 */
function setUp(more: QuilbaDevice = {}) {
  const phone = { isOn: true, isAllowed: false };
  const device: QuilbaDevice = {
    notificationsAllowed: () => phone.isAllowed,
    requestNotifications: () => undefined,
    automaticUpdatesEnabled: () => phone.isOn,
    setAutomaticUpdatesEnabled: () => undefined,
    ...more,
  };
  installPhoneNotificationSettings({ device });
  return { phone, device };
}

const box = () => document.querySelector("input") as HTMLInputElement;
const setting = () => [box().checked, box().disabled, document.querySelector("[role=status]")?.textContent];
const button = () => document.querySelector("button");
const tell = (type: string, detail?: object) => window.dispatchEvent(new CustomEvent(type, { detail }));

test("the box shows what the phone has stored, not what was pressed", () => {
  const { phone } = setUp();
  box().click();
  expect(setting()).toEqual([false, true, "Сохраняем…"]);
  vi.advanceTimersByTime(5000);
  expect(setting()).toEqual([true, false, "Проверьте сохранение настройки"]);
  box().click();
  phone.isOn = false;
  tell("quilba-automatic-updates-result", { saved: true });
  // The wait passes a second time to show that the result event cancelled the timer, whose warning
  // would otherwise replace «Сохранено».
  vi.advanceTimersByTime(5000);
  expect(setting()).toEqual([false, false, "Сохранено"]);
  tell("quilba-automatic-updates-result", { saved: "true" });
  expect(setting()).toEqual([false, false, "Не удалось сохранить настройку"]);
});

test.each<[string, QuilbaDevice, unknown[]]>([
  ["read", { automaticUpdatesEnabled: broken }, [false, true, "Не удалось прочитать настройку"]],
  ["write", { setAutomaticUpdatesEnabled: broken }, [true, false, "Не удалось сохранить настройку"]],
])("a phone that can't %s the setting says so", (_, more, state) => {
  setUp(more);
  // In the read case the box is disabled from the start, so this click changes nothing; in the
  // write case it reaches the throwing method.
  box().click();
  expect(setting()).toEqual(state);
});

test("the permission is asked for once at a time, and what the phone has decided stands on the button", () => {
  const { phone } = setUp();
  expect(button()?.textContent).toBe("Разрешить уведомления Android");
  button()?.click();
  expect(button()?.disabled).toBe(true);
  phone.isAllowed = true;
  tell("quilba-notifications-result");
  expect([button()?.textContent, button()?.disabled]).toEqual(["Настройки уведомлений Android", false]);
});

test.each<[string, QuilbaDevice, string[]]>([
  ["without the setting gets the button alone", { setAutomaticUpdatesEnabled: undefined }, ["A", "BUTTON"]],
  ["that can't ask for the permission gets neither", { requestNotifications: undefined }, ["A"]],
  ["with both gets each once", {}, ["A", "LABEL", "BUTTON"]],
])("a shell %s", (_, more, entries) => {
  const { device } = setUp(more);
  // The second call must find the entries by their data attributes and add nothing.
  installPhoneNotificationSettings({ device });
  expect([...(document.querySelector("nav")?.children ?? [])].map(({ tagName }) => tagName)).toEqual(entries);
});
