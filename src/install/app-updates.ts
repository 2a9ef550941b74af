import { elementOf, html } from "../kit/html";
import { askDevice, isInsideApp } from "../kit/native-device";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { readFailed } from "../kit/request-json";
import type { App } from "../shell/app";

async function followPhone(): Promise<void> {
  const parts = [import("./phone-settings"), import("./update-banner")] as const;
  const [{ installPhoneNotificationSettings }, { installUpdateBanner }] = await Promise.all(parts);
  installPhoneNotificationSettings();
  installUpdateBanner();
}

/** Updates on the app page: the menu's way to them, and what the Android app tells by itself. */
export function openSection({ notice }: App): void {
  const entry = elementOf(
    html`<button type="button" data-icon="refresh"><span class="glyph">↻ </span>Проверить обновление</button>`,
  ) as HTMLButtonElement;
  entry.onclick = async () => {
    entry.disabled = true;
    try {
      if (askDevice(window.QuilbaDevice, "checkAppUpdate") === true) return;
      const { openAppUpdateDialog } = await onDemand(import("./app-update-dialog"));
      await openAppUpdateDialog();
    } catch (error) {
      notice(messageOf(error, readFailed));
    } finally {
      entry.disabled = false;
    }
  };
  document.querySelector(".header-menu")?.append(entry);

  if (isInsideApp()) void followPhone();
}
