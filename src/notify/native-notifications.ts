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

/** Switched off by hand: this phone registers that account no more by itself. */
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

/** How the server notifies phones, and this one. */
export async function readTransport(): Promise<NativePushConfig> {
  const text = "Нет подтверждения сервера";
  return askServer("/api/native-push", { account: await currentOwner(), offline: text, refused: text });
}

/** The server's settings, or with a body a test notification. */
export const nativePushProbeRequest = (body: object | undefined, account: string) =>
  askServer("/api/native-push", {
    account,
    body,
    offline: "Для отправки теста нужен интернет",
    refused: "Не удалось проверить уведомление",
  });

/** Setup and registration ask again at each of their steps: on a slow line questions of the same moment share an answer. */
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

/** The notifications of the Android shell: registered by themselves, set up in a dialog, with their state in the menu. */
export function createNativeNotifications(device: QuilbaDevice, { target, isBusy, setBusy }: NotificationMenu) {
  const status = elementOf(html`<small role="status">Состояние уведомлений: не проверено</small>`);
  const show = (text: string) => status.replaceChildren(text);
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
      show(describe(result));
      return result;
    },
    isBusy,
    setBusy,
  });

  const autoConnect = createNativePushAutoConnect({
    readOwner,
    readOptOut(owner) {
      // a run that doesn't begin has no result to show
      if (isOptedOut(owner)) show(optedOutText);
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
    onResult: (result) => show(describe(result)),
  });

  function resume(): void {
    show(nativePushReadiness(device).text);
    void autoConnect.resume();
  }

  return {
    /** Begins to register the phone by itself, whenever the page is in front. */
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
      show(optedOutText);
      // it must work while Android allows nothing, too
      await disconnectNativePush({ device, readToken: () => readNativePushToken({ device, checkPermission: false }) });
      return "Подписка этого аккаунта на устройстве отключена";
    },
  } satisfies Notifications & { start(): void };
}
