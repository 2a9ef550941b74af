import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { menuPart } from "../kit/header-menu";
import { elementOf, html } from "../kit/html";
import { messageOf, recordsOf } from "../kit/records";
import { mountNetworkCheck } from "../offline/network-check";
import { shownNotifications } from "../push/forget-notifications";
import type { MessageNotificationTarget } from "../push/message-notification-route";
import { mountCallScreenSettings } from "./call-screen-settings";
import { currentOwner } from "./current-owner";
import { createNativeNotifications, nativePushProbeRequest, readTransport } from "./native-notifications";
import { mountNativeProbe } from "./native-probe-ui";
import { readNativePushToken } from "./native-push-registration";
import { reportPushResult } from "./push-result";
import { createWebNotifications } from "./web-notifications";

/**
 * Closes notifications whose conversation has nothing unread any more. They would otherwise keep showing a message
 * that was read elsewhere, withdrawn by its sender, or blocked.
 */
async function clearOldNews(owner: string | null): Promise<void> {
  const isHis = ({ target }: { target: MessageNotificationTarget | null }) =>
    // notifications of groups contain no message, and may be reminders
    owner !== null && target?.owner === owner && target.scope !== "group";
  const shown = (await shownNotifications()).filter(isHis);
  if (shown.length === 0) return;
  // a copy on the device may be older than the message
  const rows = recordsOf(await readFresh("inbox", owner));
  const unread = new Set(rows.filter((row) => Number(row.unread) > 0).map(({ id }) => id));
  for (const { target, close } of shown) if (!unread.has(target?.chat)) close();
}

/** The two ways to notify this device, web push and the notifications of the Android shell, behind one interface. */
export interface Notifications {
  /** Runs after a press on "Уведомления". It has to be called directly in the press. */
  connect(): Promise<string | undefined>;
  /**
   * Runs after a press on "Отключить уведомления". Both functions return the result as text, or nothing when a
   * dialog shows it.
   */
  disconnect(): Promise<string | undefined>;
}

/** Shared by the notification entries of the menu. */
export interface NotificationMenu {
  /** The menu to which the entries are added. */
  target: Element | null;
  /** While one action runs, both buttons are disabled. */
  isBusy: () => boolean;
  setBusy: (isBusy: boolean) => void;
}

const entry = (icon: string, text: string) =>
  elementOf(html`<button type="button" data-icon="${icon}">${text}</button>`) as HTMLButtonElement;

const help = html`<small>После обновления нажмите «Уведомления», чтобы повторно подключить этот браузер к текущему аккаунту.</small>`;

/** Adds the notification entries to the header menu. */
export function openSection(app: App): object {
  const target = menuPart("notifications") ?? document.querySelector("header");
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

  async function runAction(work: () => Promise<string | undefined>): Promise<void> {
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
  connect.onclick = () => runAction(notifications.connect);
  disconnect.onclick = () => runAction(notifications.disconnect);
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
