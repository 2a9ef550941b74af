import { askDevice } from "../kit/native-device";
import { textOf } from "../kit/records";
import { parseMessageNotificationRoute } from "../push/message-notification-route";

/**
 * Where the notification leads that somebody has pressed, until it is open. The page was opened with it, its worker has
 * handed it over, or the Android shell keeps it.
 */
export function createPendingNotification(fragment = location.hash) {
  let held = "";
  const peekDevice = () => textOf(askDevice(window.QuilbaDevice, "peekMessageNotification"));

  const pending = {
    hold(target: string): void {
      if (parseMessageNotificationRoute(target)) held = target;
    },

    /** The newest comes from the shell: an older one is dropped for it. */
    peek(): string {
      const shown = peekDevice();
      if (shown) held = "";
      return shown || held;
    },

    /** Answers an empty text when another one waits by now, or another window has taken it. */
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
