import { withDeadline } from "../kit/deadline";

const unanswered =
  "Браузер не ответил на запрос уведомлений. Проверьте разрешение для этого сайта в настройках браузера.";

/**
 * Asks for the permission to notify. The browser wants the question right in the press: call it before any wait. Whoever
 * presses again while the browser's question is still open waits for that one.
 */
export function createPushPermissionRequest(
  notification: Pick<typeof Notification, "permission" | "requestPermission">,
  { timeoutMs = 15_000 }: { timeoutMs?: number } = {},
): () => Promise<NotificationPermission> {
  let pending: Promise<NotificationPermission> | null = null;

  async function ask(): Promise<NotificationPermission> {
    try {
      return await notification.requestPermission();
    } finally {
      pending = null;
    }
  }

  return async () => {
    if (notification.permission !== "default") return notification.permission;
    pending ??= ask();
    const asked = pending;
    return withDeadline(
      timeoutMs,
      () => asked,
      () => new Error(unanswered),
    );
  };
}
