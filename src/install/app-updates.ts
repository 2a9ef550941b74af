import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { menuPart } from "../kit/header-menu";
import { elementOf, html } from "../kit/html";
import { askDevice, isInsideApp } from "../kit/native-device";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { readFailed } from "../kit/request-json";
import { isInstalledWebApp, isNativeApp } from "./native-app";

async function followPhone(): Promise<void> {
  const parts = [import("./phone-settings"), import("./update-banner")] as const;
  const [{ installPhoneNotificationSettings }, { installUpdateBanner }] = await Promise.all(parts);
  installPhoneNotificationSettings();
  installUpdateBanner();
}

/** Adds the menu entry that leads from a browser's tab to the download page. */
function offerInstallation(menu: Element | null): void {
  if (isNativeApp() || isInstalledWebApp()) return;
  const entry = elementOf(
    html`<button id="installApp" type="button" data-icon="android" aria-label="На телефон: установить Квилба на главный экран">На телефон</button>`,
  );
  entry.onclick = () => location.assign("/download.html");
  menu?.append(entry);
  // the browser's own offer would cover the chats; the download page makes it when somebody asks for it
  window.addEventListener("beforeinstallprompt", (event) => event.preventDefault());
  window.addEventListener("appinstalled", () => entry.remove());
}

/** Updates on the app page: an entry in the menu and, inside the Android app, what the phone reports by itself. */
export function openSection({ notice }: App): void {
  const menu = menuPart("app");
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
  menu?.append(entry);
  offerInstallation(menu);

  if (isInsideApp()) followPhone().catch(unheard);
}
