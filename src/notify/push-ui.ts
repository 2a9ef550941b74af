import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { mountNetworkCheck } from "../offline/network-check";
import { mountCallScreenSettings } from "./call-screen-settings";
import { currentOwner } from "./current-owner";
import { createNativeNotifications, nativePushProbeRequest, readTransport } from "./native-notifications";
import { mountNativeProbe } from "./native-probe-ui";
import { readNativePushToken } from "./native-push-registration";
import { clearOldNews } from "./old-news";
import { reportPushResult } from "./push-result";
import { createWebNotifications } from "./web-notifications";

/** How this device is told: by web push, or by the notifications of the Android shell. */
export interface Notifications {
  /** The press on "Уведомления": it begins right inside the press. */
  connect(): Promise<string | undefined>;
  /** The press on "Отключить уведомления". Both answer how it ended, or nothing when a dialog tells that. */
  disconnect(): Promise<string | undefined>;
}

/** What the parts of the menu share. */
export interface NotificationMenu {
  /** Where the entries stand. */
  target: Element | null;
  /** One thing at a time, whoever began it: meanwhile both buttons rest. */
  isBusy: () => boolean;
  setBusy: (isBusy: boolean) => void;
}

const entry = (icon: string, text: string) =>
  elementOf(html`<button type="button" data-icon="${icon}">${text}</button>`) as HTMLButtonElement;

const help = html`<small>После обновления нажмите «Уведомления», чтобы повторно подключить этот браузер к текущему аккаунту.</small>`;

/** The notification entries of the header menu, in their order. */
export function openSection(app: App): object {
  const target = document.querySelector(".header-menu") ?? document.querySelector("header");
  const connect = entry("bell", "Уведомления");
  const disconnect = entry("mute", "Отключить уведомления");
  let busy = false;
  const menu: NotificationMenu = {
    target,
    isBusy: () => busy,
    setBusy(isBusy) {
      busy = isBusy;
      connect.disabled = isBusy;
      disconnect.disabled = isBusy;
    },
  };

  async function run(work: () => Promise<string | undefined>): Promise<void> {
    if (busy) return;
    menu.setBusy(true);
    try {
      const result = await work();
      if (result) reportPushResult(result, app);
    } catch (error) {
      reportPushResult(messageOf(error, ""), app);
    } finally {
      menu.setBusy(false);
    }
  }

  const device = window.QuilbaDevice;
  const native = device && createNativeNotifications(device, menu);
  const notifications: Notifications = native ?? createWebNotifications();
  connect.onclick = () => run(notifications.connect);
  disconnect.onclick = () => run(notifications.disconnect);
  target?.append(connect, ...(native ? [] : [elementOf(help)]), disconnect);
  mountCallScreenSettings({ target, readTransport });
  native?.start();
  const clear = () => void clearOldNews(app.getOwner()).catch(unheard);
  clear();
  window.addEventListener("quilba-online", clear);
  window.addEventListener("quilba-inbox-changed", ({ detail: { after } }) => {
    if (after.some(({ unread }) => !unread)) clear();
  });
  mountNetworkCheck({ target });
  const readToken = () => readNativePushToken();
  mountNativeProbe({ target, device, readOwner: currentOwner, readToken, request: nativePushProbeRequest });
  return {};
}
