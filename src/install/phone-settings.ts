/*
 * Puts a checkbox for automatic updates and a button for notifications into the header menu of a
 * page inside an Android shell. Neither control trusts its own state: a press disables it and
 * calls the shell, and then a result event, a timer, an error or a return to the page reads the
 * phone again and redraws it. `installPhoneNotificationSettings` is the outer entry and calls
 * `installAutomaticUpdateSetting` before it adds the button. Each of the two leaves the menu alone
 * when its entry is already there.
 */
import { reportFault } from "../kit/faults";
import { menuPart } from "../kit/header-menu";
import { elementOf, html } from "../kit/html";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { isDemoUpdateContext } from "./android-settings";

/** What the Android app adds to the header menu: whether it updates by itself, and its notifications. The phone keeps both. */

export interface PhoneSettingsOptions {
  document?: Document;
  events?: Window;
  device?: QuilbaDevice;
}

const notSaved = "Не удалось сохранить настройку";

/**
 * The event also fires when the page gets hidden, which is skipped. On return the phone is read
 * again, since the setting may have been changed outside the page.
 */
const onReturn = (page: Document, refresh: () => void) =>
  page.addEventListener("visibilitychange", () => {
    if (!page.hidden) refresh();
  });

export function installAutomaticUpdateSetting({
  document: page = document,
  events = window,
  device = events.QuilbaDevice,
}: PhoneSettingsOptions = {}): { checkbox: HTMLInputElement; status: HTMLElement } | undefined {
  const menu = menuPart("app", page);
  if (isDemoUpdateContext(events) || !device?.automaticUpdatesEnabled || !device.setAutomaticUpdatesEnabled)
    return undefined;
  if (!menu || menu.querySelector("[data-automatic-updates]")) return undefined;

  const entry = elementOf(
    html`<label data-automatic-updates="1"><input type="checkbox"><span>Автообновление: Wi-Fi и мобильный интернет</span><span role="status"></span></label>`,
  );
  const checkbox = entry.querySelector("input") as HTMLInputElement;
  const status = entry.querySelector("[role=status]") as HTMLElement;
  let late: ReturnType<typeof setTimeout> | undefined;

  /** The box shows what the phone has, whatever was pressed. */
  function showSetting(text?: string): void {
    // Undefined is kept apart from false: false leaves an empty box that can be pressed, undefined
    // disables it and, unless `text` is given, says that reading failed.
    const isOn = askDevice(device, "automaticUpdatesEnabled");
    checkbox.checked = isOn === true;
    checkbox.disabled = isOn === undefined;
    status.textContent = text ?? (isOn === undefined ? "Не удалось прочитать настройку" : "");
  }

  function endSaving(text: string): void {
    // Without this the timer of the same save would replace the result with its warning five
    // seconds after the press.
    clearTimeout(late);
    showSetting(text);
  }

  checkbox.onchange = () => {
    const isOn = checkbox.checked;
    checkbox.disabled = true;
    status.textContent = "Сохраняем…";
    clearTimeout(late);
    // The third argument reaches `showSetting` as its text. If the shell stays silent, the box is
    // usable again after five seconds and shows the stored value.
    late = setTimeout(showSetting, 5000, "Проверьте сохранение настройки");
    try {
      device.setAutomaticUpdatesEnabled?.(isOn);
    } catch {
      endSaving(notSaved);
    }
  };
  events.addEventListener("quilba-automatic-updates-result", ({ detail }) =>
    endSaving(isRecord(detail) && detail.saved === true ? "Сохранено" : notSaved),
  );
  onReturn(page, showSetting);

  showSetting();
  menu.append(entry);
  return { checkbox, status };
}

/** Adds the settings in shells that can ask Android for the permission. */
export function installPhoneNotificationSettings(options: PhoneSettingsOptions = {}): void {
  const { document: page = document, events = window } = options;
  const { device = events.QuilbaDevice } = options;
  // Both notification methods are required before anything is added, so a shell that lacks one
  // doesn't get the update checkbox from here either.
  if (!device?.requestNotifications || !device.notificationsAllowed) return;
  installAutomaticUpdateSetting(options);
  const menu = menuPart("notifications", page);
  if (!menu || menu.querySelector("[data-phone-notifications]")) return;

  const button = elementOf(
    html`<button type="button" data-phone-notifications="1" data-icon="bell"></button>`,
  ) as HTMLButtonElement;
  let late: ReturnType<typeof setTimeout> | undefined;
  const isAllowed = () => askDevice(device, "notificationsAllowed") === true;

  // The button is enabled again only here, and the timer is cleared at the same time, so no two
  // timers run at once.
  function showPermission(): void {
    clearTimeout(late);
    button.textContent = isAllowed() ? "Настройки уведомлений Android" : "Разрешить уведомления Android";
    button.disabled = false;
  }

  button.onclick = () => {
    button.disabled = true;
    late = setTimeout(showPermission, 20_000);
    try {
      // Once permission is given, the press opens the settings if the shell can do that; otherwise
      // it asks for the permission.
      if (isAllowed() && device.openNotificationSettings) device.openNotificationSettings();
      else device.requestNotifications?.();
    } catch (error) {
      reportFault(error);
      showPermission();
    }
  };
  events.addEventListener("quilba-notifications-result", showPermission);
  onReturn(page, showPermission);

  showPermission();
  menu.append(button);
}
