import { withDeadline } from "../kit/deadline";

const unanswered =
  "Браузер не ответил на запрос уведомлений. Проверьте разрешение для этого сайта в настройках браузера.";

/**
 * Asks for the permission to show notifications. Call it directly in the press, before any wait, or the browser
 * refuses. Further presses share the open question.
 */
export function createPushPermissionRequest(
  notification: Pick<typeof Notification, "permission" | "requestPermission">,
  { timeoutMs = 15_000 }: { timeoutMs?: number } = {},
): () => Promise<NotificationPermission> {
  let pending: Promise<NotificationPermission> | null = null;

  async function askBrowser(): Promise<NotificationPermission> {
    try {
      return await notification.requestPermission();
    } finally {
      pending = null;
    }
  }

  return async () => {
    if (notification.permission !== "default") return notification.permission;
    pending ??= askBrowser();
    const asked = pending;
    return withDeadline(
      timeoutMs,
      () => asked,
      () => new Error(unanswered),
    );
  };
}
