import { orElse, reportFault } from "../kit/faults";
import { type CallSetupState, nativeCallSetupState } from "./native-call-setup-state";
import type { CanSubscribe, NativePushResult } from "./native-push-registration";

/** The Android settings in which the user can fix each step. */
const settings: Partial<
  Record<CallSetupState["step"], { member: keyof QuilbaDevice; open: (device: QuilbaDevice) => void }>
> = {
  notifications: { member: "requestNotifications", open: (device) => device.requestNotifications?.() },
  fullscreen: { member: "openIncomingCallSettings", open: (device) => device.openIncomingCallSettings?.() },
  channel: {
    member: "openSectionNotificationSettings",
    open: (device) => device.openSectionNotificationSettings?.("chats", "calls"),
  },
  background: { member: "openSettings", open: (device) => device.openSettings?.() },
};

/** Whether the step is a permission that the user can grant. */
export const isPermissionStep = ({ step }: CallSetupState): boolean => step in settings;

export const optedOutText = "Вы отключили уведомления этого аккаунта. Автоматически включать их не будем.";

export interface CallSetupOptions {
  device: QuilbaDevice;
  readOwner: () => Promise<string>;
  /** Whether the user has switched off notifications for this account on this phone. */
  isOptedOut?: (owner: string) => boolean;
  /** Switches them on again. */
  enable?: (owner: string) => void;
  connect: (account: { owner: string; canSubscribe: CanSubscribe }) => Promise<NativePushResult>;
  /** Whether another action with notifications is running. */
  isBusy: () => boolean;
  setBusy: (isBusy: boolean) => void;
}

/**
 * Leads the user step by step from the first missing permission to a phone that is registered for the signed-in
 * account. A newer check or `cancel` ends an older one quietly.
 */
export function createNativeCallSetupFlow({
  device,
  readOwner,
  isOptedOut = () => false,
  enable,
  connect,
  isBusy,
  setBusy,
  onState,
}: CallSetupOptions & { onState: (state: CallSetupState) => void }) {
  /** The account whose state is shown. */
  let shown: string | null = null;
  /** The account for which the server has confirmed the registration since the page was opened. */
  let registered: string | null = null;
  let newest = 0;
  let isClosed = false;
  let isAdvancing = false;

  const isCurrent = (ticket: number) => !isClosed && ticket === newest;

  function showState(state: CallSetupState): CallSetupState {
    onState(state);
    return state;
  }

  function tellCurrent(): CallSetupState {
    const state = nativeCallSetupState(device, { registered: shown !== null && shown === registered });
    // after a permission was taken away, the phone has to be registered again
    if (state.step !== "configured" && state.step !== "registration") registered = null;
    return showState(state);
  }

  async function refresh(): Promise<CallSetupState | undefined> {
    const ticket = ++newest;
    const owner = await readOwner().catch(orElse(null));
    if (!isCurrent(ticket)) return undefined;
    if (!owner)
      return showState({
        step: "connection",
        text: "Не удалось проверить аккаунт. Восстанавливаем подключение; повторите проверку.",
      });
    if (owner !== shown) registered = null;
    shown = owner;
    if (!isOptedOut(owner)) return tellCurrent();
    registered = null;
    return showState({ step: "optout", text: optedOutText });
  }

  async function register(owner: string, ticket: number): Promise<CallSetupState | undefined> {
    const canSubscribe: CanSubscribe = async (asked) =>
      asked.owner === owner &&
      isCurrent(ticket) &&
      (await readOwner()) === owner &&
      isCurrent(ticket) &&
      !isOptedOut(owner);
    const result = await connect({ owner, canSubscribe });
    if (!(await canSubscribe({ owner }))) return undefined;
    if (!result.registered)
      return showState({
        step: "connection",
        text: "Сервер ещё не подтвердил регистрацию устройства. Повторите после восстановления связи.",
      });
    registered = owner;
    return tellCurrent();
  }

  async function takeStep(): Promise<CallSetupState | undefined> {
    const before = shown;
    const state = await refresh();
    const [owner, ticket] = [shown, newest];
    // the press was meant for the account that was shown
    if (!state || !owner || (before && before !== owner)) return state;
    try {
      if (state.step === "optout" && enable) {
        const isSame = (await readOwner()) === owner;
        if (!isSame || !isCurrent(ticket)) return undefined;
        enable(owner);
        return await refresh();
      }
      if (state.step === "registration") return await register(owner, ticket);
      const setting = settings[state.step];
      if (!setting) return state;
      if (!device[setting.member])
        return showState({
          step: "unknown",
          text: "В этой сборке нельзя открыть нужную настройку. Обновите приложение.",
        });
      setting.open(device);
      return showState({
        step: state.step,
        waiting: true,
        text: "Подтвердите настройку в Android и вернитесь в QUILBA.",
      });
    } catch (error) {
      reportFault(error);
      if (!isCurrent(ticket)) return undefined;
      return showState({ step: "connection", text: "Подключение входящих не завершено. Повторите проверку." });
    }
  }

  return {
    refresh,

    /** Does what the shown state asks for. */
    async advance(): Promise<CallSetupState | undefined> {
      if (isClosed || isAdvancing || isBusy()) return undefined;
      isAdvancing = true;
      setBusy(true);
      try {
        return await takeStep();
      } finally {
        isAdvancing = false;
        setBusy(false);
      }
    },

    cancel(): void {
      newest += 1;
    },

    close(): void {
      isClosed = true;
      newest += 1;
    },

    /** Called when the phone has been registered without this dialog. */
    markRegistered(owner: string): void {
      if (isClosed || owner !== shown || isOptedOut(owner)) return;
      registered = owner;
      tellCurrent();
    },
  };
}
