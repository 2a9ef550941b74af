/*
 * Connects this browser to web push for the signed-in account, and disconnects it. Connecting goes
 * from the browser's abilities through the permission, the account and the server's settings to a
 * browser subscription, which is saved on the server and then tried with a test message. A step
 * that fails throws, which ends the action before the later steps. Disconnecting has the server
 * forget the endpoint before the browser does.
 */
import { fromBase64 } from "../kit/base64";
import { withDeadline } from "../kit/deadline";
import { orElse } from "../kit/faults";
import { shellVersion } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { activeDemoPushRegistration, existingDemoPushRegistration } from "../push/demo-push-registration";
import { currentOwner, needsInternet } from "./current-owner";
import { createPushPermissionRequest } from "./push-permission";
import type { Notifications } from "./push-ui";
import { askServer } from "./server-word";
import { siteHost, webPushReadiness } from "./web-push-readiness";
import { readWebPushConfig, subscribeWebPushWithReminderProtocol } from "./web-reminder-subscription";

const bridgeMissing =
  "Не подключён системный интерфейс Android-приложения. Браузерное разрешение это не исправит. Полностью закройте QUILBA и откройте снова; если повторится, сообщите об ошибке. Данные не очищайте.";
/**
 * Used both when the server has web push switched off and when the browser delivers no
 * subscription.
 */
const unavailable = "Сервер уведомлений пока недоступен";
const unconfirmed = `Подписка не создана: браузер не подтвердил разрешение. Откройте настройки уведомлений для сайта ${siteHost} в браузере, затем вернитесь и повторите подключение. Нажатие «ОК» только закрывает это сообщение.`;

/** Reads the web push settings of this account, or changes them when there is a body. */
const webPushRequest = (body: object | undefined, account: string) =>
  askServer("/api/push", { account, body, offline: needsInternet, refused: "Ошибка подключения" });

/**
 * Only a literal true counts, so an empty or malformed reply is treated as unconfirmed.
 */
const isDone = (reply: unknown) => isRecord(reply) && reply.ok === true;

function readiness() {
  const { userAgent, platform, maxTouchPoints } = navigator;
  return webPushReadiness({
    secure: isSecureContext,
    // an iPad pretends to be a Mac, but no Mac has a touch screen
    ios: /iPhone|iPad|iPod/.test(userAgent) || (platform === "MacIntel" && maxTouchPoints > 1),
    standalone:
      ("standalone" in navigator && navigator.standalone === true) || matchMedia("(display-mode: standalone)").matches,
    serviceWorker: "serviceWorker" in navigator,
    pushManager: "PushManager" in window,
    notification: "Notification" in window,
    permission: "Notification" in window ? Notification.permission : "default",
  });
}

/**
 * The server's key is in the URL alphabet of Base64, so "a-b_" has to become "a+b/" before
 * decoding.
 */
const keyBytes = (publicKey: string) => fromBase64(publicKey.replaceAll("-", "+").replaceAll("_", "/"));

function isMadeWith(key: Uint8Array, { options }: PushSubscription): boolean {
  // older browsers don't reveal the key
  if (!options?.applicationServerKey) return true;
  const used = new Uint8Array(options.applicationServerKey);
  // Without the comparison of lengths, a used key 4, 7 would pass for a key 4, 7, 9, because
  // `every` looks only at the used bytes.
  return used.length === key.length && used.every((byte, index) => byte === key[index]);
}

/**
 * Returns the browser's subscription. One that was made with another server key is replaced, because it would
 * receive nothing.
 */
async function subscribe({ pushManager }: ServiceWorkerRegistration, publicKey: string): Promise<PushSubscription> {
  const key = keyBytes(publicKey);
  const existing = await pushManager.getSubscription();
  if (existing && isMadeWith(key, existing)) return existing;
  // This has to finish first: a browser rejects a subscription with a new key while one with
  // another key exists.
  await existing?.unsubscribe();
  return pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: key });
}

/** A browser that can't reach its push service may never answer, or fail with an English text. */
const subscribeMs = 15_000;

/** Web push: notifications for the signed-in account in this browser. */
export function createWebNotifications(): Notifications {
  // Created once for all presses, so that they share an open question.
  const askPermission = "Notification" in window ? createPushPermissionRequest(Notification) : null;

  return {
    async connect() {
      // Inside the Android app, allowing notifications in the browser wouldn't help, so this comes
      // before the browser is examined.
      if (shellVersion() !== undefined) throw new Error(bridgeMissing);
      const { ready, reason } = readiness();
      if (!ready) throw new Error(reason);
      // Nothing may be awaited before this call, because the browser wants the question within the
      // press. A dismissed question gives "default" and fails here like a refusal.
      if ((await askPermission?.()) !== "granted") throw new Error(unconfirmed);
      // Read once, so that the settings, the subscription and the test all go to the same account.
      const owner = await currentOwner();
      const config = readWebPushConfig(await webPushRequest(undefined, owner));
      if (!config.enabled) throw new Error(unavailable);
      const registration = await activeDemoPushRegistration(navigator.serviceWorker);
      const makeSubscription = () => subscribe(registration, config.publicKey);
      // The deadline covers the whole of `subscribe`, including the removal of an old
      // subscription. Its English text is not meant for the user, who gets `unavailable` when null
      // comes out.
      const subscription = await withDeadline(subscribeMs, makeSubscription, () => new Error("too late")).catch(
        orElse(null),
      );
      if (!subscription) throw new Error(unavailable);
      const save = (body: object) => webPushRequest(body, owner);
      const saved = await subscribeWebPushWithReminderProtocol({ registration, subscription, config, save });
      if (!isDone(saved)) throw new Error("Сервер не подтвердил подключение уведомлений");
      const test = await webPushRequest({ action: "test" }, owner);
      // A test that isn't accepted doesn't undo the connection: the subscription stays saved and
      // only the text differs.
      return isRecord(test) && test.accepted
        ? "Push подключён. Проверьте тестовое уведомление на устройстве."
        : "Подписка сохранена, но тестовая доставка не подтверждена. Повторите позже.";
    },

    async disconnect() {
      // Without service workers there is no subscription to remove, and the menu shows no result
      // for undefined.
      if (!("serviceWorker" in navigator)) return undefined;
      const owner = await currentOwner();
      const registration = await existingDemoPushRegistration(navigator.serviceWorker, location.origin);
      const subscription = await registration?.pushManager.getSubscription();
      if (subscription) {
        const removed = await webPushRequest({ action: "remove", endpoint: subscription.endpoint }, owner);
        // Throwing here keeps the browser's subscription, so another press can still find its
        // endpoint and repeat the removal.
        if (!isDone(removed)) throw new Error("Сервер не подтвердил отключение уведомлений");
        await subscription.unsubscribe();
      }
      return "Уведомления на этом устройстве отключены";
    },
  };
}
