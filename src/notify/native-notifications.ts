import { elementOf, html } from "../kit/html";
import { currentOwner } from "./current-owner";
import { type AutoConnectResult, createNativePushAutoConnect } from "./native-auto-push";
import { mountNativeCallSetup } from "./native-call-setup";
import { optedOutText } from "./native-call-setup-flow";
import { nativePushReadiness } from "./native-push-readiness";
import {
  type CanSubscribe,
  connectNativePush,
  disconnectNativePush,
  type NativePushConfig,
  type NativePushResult,
  readNativePushToken,
} from "./native-push-registration";
import { nativePushTokenError } from "./native-push-token-error";
import type { NotificationMenu, Notifications } from "./push-ui";
import { askServer } from "./server-word";

/** Set when the user has switched notifications off: then this phone no longer registers the account by itself. */
const optOutKey = (owner: string) => `quilba-native-push-optout:${owner}`;
const isOptedOut = (owner: string) => localStorage.getItem(optOutKey(owner)) === "1";

function describe(result: AutoConnectResult): string {
  if (result.registered) return "Подключение устройства сохранено. Доставку проверяем на телефоне.";
  switch ("reason" in result && result.reason) {
    case "device-token":
      return nativePushTokenError("detail" in result && result.detail).message;
    case "signin":
      return "Уведомления не подключены: войдите в аккаунт.";
    case "denied":
      return "Уведомления не подключены: проверьте разрешения и доступ аккаунта.";
    default:
      return "Уведомления не подключены. Нажмите «Уведомления», чтобы проверить причину.";
  }
}

/** Reads how the server notifies phones, and whether this phone is registered. */
export async function readTransport(): Promise<NativePushConfig> {
  const text = "Нет подтверждения сервера";
  return askServer("/api/native-push", { account: await currentOwner(), offline: text, refused: text });
}

/** Reads the server's settings, or sends a test notification when there is a body. */
export const nativePushProbeRequest = (body: object | undefined, account: string) =>
  askServer("/api/native-push", {
    account,
    body,
    offline: "Для отправки теста нужен интернет",
    refused: "Не удалось проверить уведомление",
  });

/**
 * Shares one answer between requests at the same moment. Setup and registration ask for the account at every step,
 * which would take long on a slow line.
 */
function sharedOwner(): () => Promise<string> {
  let reading: Promise<string> | null = null;
  const forget = () => {
    reading = null;
  };
  return () => {
    reading ??= currentOwner().finally(() => setTimeout(forget, 100));
    return reading;
  };
}

/**
 * The notifications of the Android shell: automatic registration, a dialog for the setup, and their state in the
 * menu.
 */
export function createNativeNotifications(device: QuilbaDevice, { target, isBusy, setBusy }: NotificationMenu) {
  const status = elementOf(html`<small role="status">Состояние уведомлений: не проверено</small>`);
  const showStatus = (text: string) => status.replaceChildren(text);
  const readOwner = sharedOwner();

  const register = ({ owner, canSubscribe }: { owner: string; canSubscribe: CanSubscribe }) =>
    connectNativePush({ expectedOwner: owner, canSubscribe, device, readToken: () => readNativePushToken({ device }) });

  const setup = mountNativeCallSetup({
    device,
    readOwner,
    isOptedOut,
    enable: (owner) => localStorage.removeItem(optOutKey(owner)),
    async connect(account) {
      const result = await register(account);
      showStatus(describe(result));
      return result;
    },
    isBusy,
    setBusy,
  });

  const autoConnect = createNativePushAutoConnect({
    readOwner,
    readOptOut(owner) {
      // shown here, because a run that doesn't begin reports no result
      if (isOptedOut(owner)) showStatus(optedOutText);
      return isOptedOut(owner);
    },
    async connect(account): Promise<NativePushResult> {
      const result = await register(account);
      if (result.registered && (await account.canSubscribe(account))) setup.markRegistered(account.owner);
      return result;
    },
    isAllowed: () => nativePushReadiness(device).allowed,
    isVisible: () => !document.hidden,
    isBusy,
    setBusy,
    onResult: (result) => showStatus(describe(result)),
  });

  function resume(): void {
    showStatus(nativePushReadiness(device).text);
    void autoConnect.resume();
  }

  return {
    /** Registers the phone by itself whenever the page becomes visible. */
    start(): void {
      target?.append(status);
      for (const event of ["online", "quilba-online", "quilba-notifications-result", "focus", "pageshow"])
        window.addEventListener(event, resume);
      document.addEventListener("visibilitychange", () => (document.hidden ? autoConnect.stop() : resume()));
      window.addEventListener("pagehide", autoConnect.stop);
      resume();
    },

    async connect() {
      await setup.show();
      return undefined;
    },

    async disconnect() {
      const owner = await currentOwner();
      localStorage.setItem(optOutKey(owner), "1");
      showStatus(optedOutText);
      // without `checkPermission` this also works while Android blocks notifications
      await disconnectNativePush({ device, readToken: () => readNativePushToken({ device, checkPermission: false }) });
      return "Подписка этого аккаунта на устройстве отключена";
    },
  } satisfies Notifications & { start(): void };
}
