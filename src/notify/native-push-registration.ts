import { withDeadline } from "../kit/deadline";
import { reportFault } from "../kit/faults";
import { uuid } from "../kit/ids";
import { createLifetime } from "../kit/lifetime";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { serverNow } from "../kit/server-time";
import { googleIsMissing, googleIsUpdating, readDisplayStatus } from "./call-display-status";
import { nativePushTokenError } from "./native-push-token-error";
import { askServer } from "./server-word";

/**
 * Registers a phone for the notifications of one account. The shell provides the phone's push token. The server
 * stores it with the account, and gives the shell the right to renew it while the app is closed. The page keeps
 * neither.
 */

/** The server's answer about how it notifies phones. */
export interface NativePushConfig {
  /** Only `true` counts as enabled. */
  enabled?: unknown;
  /** 1: registration takes two steps, so that nothing is sent before the shell is ready. */
  bindingProtocol?: unknown;
  /** 1: the server sends reminders of groups to phones. */
  groupReminderProtocol?: unknown;
  /** 1: the server can send a test. */
  diagnosticProtocol?: unknown;
  /** Whether this phone is registered for the account. */
  subscribed?: unknown;
}

/** `diagnosticReady` is set only when shell and server both support the delivery test. */
export type NativePushResult =
  { enabled: false; registered?: false } | { enabled: true; registered: true; diagnosticReady?: boolean };

/** Whether the registration for this account may continue. */
export type CanSubscribe = (asked: { owner: string }) => boolean | Promise<boolean>;

export interface TokenOptions {
  device?: QuilbaDevice;
  events?: EventTarget;
  timeoutMs?: number;
  /** Set to false for removing a registration, which has to work without Android's permission. */
  checkPermission?: boolean;
}

export interface DisconnectOptions {
  fetcher?: Fetcher;
  readToken: () => Promise<string>;
  device?: QuilbaDevice;
}

export interface ConnectOptions extends Partial<DisconnectOptions> {
  expectedOwner?: string;
  canSubscribe?: CanSubscribe;
}

function insist(condition: unknown, text: string): asserts condition {
  if (!condition) throw new Error(text);
}

function googleStatus(device: QuilbaDevice): unknown {
  try {
    return readDisplayStatus(device).googlePlayServicesStatus;
  } catch (error) {
    reportFault(error);
    return undefined;
  }
}

/** Reads the phone's push token from the shell. */
export async function readNativePushToken({
  device = window.QuilbaDevice,
  events = window,
  timeoutMs = 15_000,
  checkPermission = true,
}: TokenOptions = {}): Promise<string> {
  insist(
    typeof device?.requestPushToken === "function",
    "Эта версия Android-приложения не поддерживает входящие уведомления. Обновите приложение.",
  );
  if (checkPermission) {
    const google = googleStatus(device);
    insist(
      !googleIsUpdating.has(google),
      "Сервисы Google требуют обновления или ещё обновляются. Повторите подключение уведомлений после их восстановления.",
    );
    insist(
      !googleIsMissing.has(google),
      "Фоновые уведомления через Google сейчас недоступны: сервисы отсутствуют, отключены или не прошли проверку. Другой канал в этой сборке ещё не подключён.",
    );
    insist(
      !device.notificationsAllowed || device.notificationsAllowed(),
      "Разрешите уведомления QUILBA в настройках телефона",
    );
  }

  const requestId = uuid();
  const life = createLifetime();
  const askShell = () =>
    new Promise<string>((resolve, reject) => {
      life.listen(events, "quilba-push-token", ({ detail }) => {
        if (!isRecord(detail) || detail.requestId !== requestId) return;
        if (detail.token) resolve(String(detail.token));
        else reject(nativePushTokenError(detail.errorCode));
      });
      device.requestPushToken?.(requestId);
    });
  try {
    return await withDeadline(timeoutMs, askShell, () => new Error("Не удалось связаться с сервисом уведомлений"));
  } finally {
    life.end();
  }
}

const isToken = (token: string): boolean => /^[A-Za-z0-9_:-]{50,4096}$/.test(token);

/** Bypasses the page's own `fetch` wrapper: a registration needs the answer of the network. */
const network: Fetcher = (url, options) => fetch(url, options);

/** Registers this phone for the signed-in account. */
export async function connectNativePush({
  fetcher = network,
  readToken,
  expectedOwner,
  canSubscribe = () => true,
  device = window.QuilbaDevice,
}: ConnectOptions): Promise<NativePushResult> {
  const words = {
    fetcher,
    offline: "Для подключения уведомлений нужна связь с сервером",
    refused: "Не удалось подключить уведомления",
  };
  const { id: owner } = await askServer("/api/me", words);
  insist(typeof owner === "string" && owner, "Войдите в аккаунт");
  insist(!expectedOwner || owner === expectedOwner, "Аккаунт изменился. Подключение уведомлений отменено");
  const askForPush = (body?: object) => askServer("/api/native-push", { ...words, account: owner, body });
  const insistOnOwner = async (text: string) => insist((await canSubscribe({ owner })) === true, text);

  const server: NativePushConfig = await askForPush();
  if (server.enabled !== true) return { enabled: false };
  insist(readToken, "Обновите приложение для подключения уведомлений устройства");

  const isBound = server.bindingProtocol === 1;
  insist(
    isBound || device?.deliveryBindingProtocol?.() !== 1,
    "Сервер ещё не поддерживает защищённые входящие этой демо-сборки",
  );
  insist(!isBound || device?.bindPushRefresh, "Обновите приложение для защищённой регистрации входящих");
  const reminds = isBound && server.groupReminderProtocol === 1 && askDevice(device, "groupReminderProtocol") === 1;
  const isTestable = server.diagnosticProtocol === 1 && askDevice(device, "diagnosticProbeProtocol") === 1;

  const token = await readToken();
  insist(isToken(token), "Не удалось получить адрес уведомлений устройства");
  await insistOnOwner("Подключение уведомлений отменено");
  const subscription = await askForPush({
    action: "subscribe",
    token,
    ...(isBound && { bindingProtocol: 1 }),
    ...(isTestable && { diagnosticProtocol: 1 }),
    ...(reminds && { groupReminderProtocol: 1 }),
  });
  insist(subscription.ok === true, "Сервер не подтвердил сохранение подписки устройства");
  insist(!reminds || subscription.groupReminderProtocol === 1, "Сервер не подтвердил протокол напоминаний");
  await insistOnOwner("Аккаунт изменился после сохранения подписки");

  if (device?.bindPushRefresh) {
    const { refreshGrant: grant, refreshExpires: expires } = subscription;
    const isGrant = typeof grant === "string" && /^[0-9a-f]{64}$/.test(grant);
    const isAhead = typeof expires === "number" && Number.isSafeInteger(expires) && expires > serverNow();
    insist(isGrant && isAhead, "Сервер не выдал право фонового обновления");
    insist(
      device.bindPushRefresh(owner, grant, expires, token) === true,
      "Не удалось сохранить фоновую регистрацию устройства",
    );
  }

  if (isBound) {
    const { bindingProtocol, ready, registrationId } = subscription;
    insist(
      bindingProtocol === 1 && ready === false && typeof registrationId === "string",
      "Сервер не подтвердил этап настройки входящих",
    );
    await insistOnOwner("Аккаунт изменился перед включением входящих");
    const reply = await askForPush({ action: "ready", token, bindingProtocol: 1, registrationId });
    insist(
      reply.ok === true &&
        reply.ready === true &&
        reply.bindingProtocol === 1 &&
        reply.registrationId === registrationId,
      "Подключение входящих ещё не подтверждено сервером",
    );
    insist(!reminds || reply.groupReminderProtocol === 1, "Напоминания устройства ещё не подтверждены");
    await insistOnOwner("Аккаунт изменился после включения входящих");
  }
  return {
    enabled: true,
    registered: true,
    ...(isTestable && { diagnosticReady: subscription.diagnosticProtocol === 1 }),
  };
}

/** Removes the registration of this phone. Without a connection it remains on the server, but is no longer renewed. */
export async function disconnectNativePush({
  fetcher = network,
  readToken,
  device = window.QuilbaDevice,
}: DisconnectOptions): Promise<{ removed: true }> {
  askDevice(device, "revokePushRefresh");
  const words = {
    fetcher,
    offline: "Для отключения уведомлений нужна связь с сервером",
    refused: "Не удалось отключить уведомления",
  };
  const { id: owner } = await askServer("/api/me", words);
  insist(typeof owner === "string" && owner, "Войдите в аккаунт");
  const token = await readToken();
  insist(isToken(token), "Не удалось определить подписку устройства");
  const reply = await askServer("/api/native-push", { ...words, account: owner, body: { action: "remove", token } });
  insist(reply.ok === true, "Сервер не подтвердил отключение уведомлений");
  return { removed: true };
}
