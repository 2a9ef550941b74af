export interface WebPushConditions {
  /** The page runs in a secure context. */
  secure: boolean;
  /** An iPhone, iPad or iPod: these support push only for an installed web app. */
  ios: boolean;
  /** The page runs as an installed web app. */
  standalone: boolean;
  serviceWorker: boolean;
  pushManager: boolean;
  notification: boolean;
  permission: NotificationPermission;
}

export const siteHost = location.host;

const homeScreen =
  "На iPhone/iPad откройте QUILBA в Safari → «Поделиться» → «На экран Домой». Затем откройте приложение с этого значка и нажмите «Уведомления».";
const oldIos =
  "Web Push недоступен. Требуется iOS/iPadOS 16.4 или новее и поддержка уведомлений в установленном веб-приложении.";
const deniedOnIos =
  "Уведомления не подключены. Откройте настройки iPhone/iPad → Уведомления → QUILBA и разрешите уведомления. Затем вернитесь в QUILBA и повторите подключение.";
const denied = `Уведомления не подключены. В браузере откройте настройки сайта ${siteHost} → Уведомления → Разрешить. Если уведомления выключены для самого браузера, разрешите их в настройках Android. Затем вернитесь в QUILBA и повторите подключение.`;

function obstacle({ secure, ios, standalone, permission, ...offered }: WebPushConditions): string {
  if (!secure) return "Для уведомлений нужен защищённый HTTPS-сайт.";
  if (ios && !standalone) return homeScreen;
  const canPush = offered.serviceWorker && offered.pushManager && offered.notification;
  if (!canPush) return ios ? oldIos : "Этот браузер не поддерживает Web Push.";
  if (permission === "denied") return ios ? deniedOnIos : denied;
  return "";
}

/** Explains what prevents web push in this browser. */
export function webPushReadiness(conditions: WebPushConditions): { ready: boolean; reason: string } {
  const reason = obstacle(conditions);
  return { ready: !reason, reason };
}
