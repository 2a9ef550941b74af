/** What the shell can say at once about notifications on this phone. */
export function nativePushReadiness(device: QuilbaDevice): { allowed: boolean; text: string } {
  if (typeof device.requestPushToken !== "function")
    return { allowed: false, text: "Для входящих уведомлений нужна Android-версия с поддержкой push." };
  try {
    // Only `true` passes. A shell without this method yields undefined and ends at the last
    // answer, like a refusal.
    if (device.notificationsAllowed?.() === true)
      return { allowed: true, text: "Разрешение Android есть. Проверяем подключение устройства к серверу…" };
  } catch {
    // A call that throws leaves the permission unknown, so the text says so instead of calling it
    // denied.
    return { allowed: false, text: "Не удалось проверить разрешение Android. Откройте настройки уведомлений." };
  }
  return {
    allowed: false,
    text: "Уведомления Android не разрешены. Разрешите их в настройках телефона и вернитесь в QUILBA.",
  };
}
