import { askDevice } from "../kit/native-device";
import { textOf } from "../kit/records";
import { parseMessageNotificationRoute } from "../push/message-notification-route";

/**
 * Keeps the target of a pressed notification until it has been opened. It comes from the page's address, from the
 * service worker, or from the Android shell.
 */
export function createPendingNotification(fragment = location.hash) {
  let held = "";
  const peekDevice = () => textOf(askDevice(window.QuilbaDevice, "peekMessageNotification"));

  const pending = {
    hold(target: string): void {
      if (parseMessageNotificationRoute(target)) held = target;
    },

    /** Returns the newest target. One from the shell replaces an older one. */
    peek(): string {
      const shown = peekDevice();
      if (shown) held = "";
      return shown || held;
    },

    /** Returns an empty text when another target is waiting by now, or another window has taken this one. */
    take(expected: string): string {
      if (peekDevice() === expected)
        return textOf(askDevice(window.QuilbaDevice, "consumeMessageNotification", expected));
      if (held !== expected) return "";
      held = "";
      return expected;
    },
  };
  pending.hold(fragment);
  return pending;
}

export type PendingNotification = ReturnType<typeof createPendingNotification>;
