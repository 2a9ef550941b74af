import { orElse, reportFault } from "../kit/faults";
import { type CallSetupState, nativeCallSetupState } from "./native-call-setup-state";
import type { CanSubscribe, NativePushResult } from "./native-push-registration";

/** Where Android lets the person mend a step. */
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

/** Whether a permission is missing that the person can give. */
export const isPermissionStep = ({ step }: CallSetupState): boolean => step in settings;

export const optedOutText = "Вы отключили уведомления этого аккаунта. Автоматически включать их не будем.";

export interface CallSetupOptions {
  device: QuilbaDevice;
  readOwner: () => Promise<string>;
  /** Whether this account was switched off on this phone. */
  isOptedOut?: (owner: string) => boolean;
  /** Takes that back. */
  enable?: (owner: string) => void;
  connect: (account: { owner: string; canSubscribe: CanSubscribe }) => Promise<NativePushResult>;
  /** Something else about notifications is under way. */
  isBusy: () => boolean;
  setBusy: (isBusy: boolean) => void;
}

/**
 * Leads one step at a time from the first missing permission to a phone that is registered for the signed-in account. What
 * was asked before a newer question, or before it was called off, ends quietly.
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
  /** Whose state is shown. */
  let shown: string | null = null;
  /** Whose registration the server has confirmed since the page was opened. */
  let registered: string | null = null;
  let newest = 0;
  let isClosed = false;
  let isAdvancing = false;

  const isCurrent = (ticket: number) => !isClosed && ticket === newest;

  function tell(state: CallSetupState): CallSetupState {
    onState(state);
    return state;
  }

  function tellCurrent(): CallSetupState {
    const state = nativeCallSetupState(device, { registered: shown !== null && shown === registered });
    // a permission that was taken away meanwhile asks for a new registration
    if (state.step !== "configured" && state.step !== "registration") registered = null;
    return tell(state);
  }

  async function refresh(): Promise<CallSetupState | undefined> {
    const ticket = ++newest;
    const owner = await readOwner().catch(orElse(null));
    if (!isCurrent(ticket)) return undefined;
    if (!owner)
      return tell({
        step: "connection",
        text: "Не удалось проверить аккаунт. Восстанавливаем подключение; повторите проверку.",
      });
    if (owner !== shown) registered = null;
    shown = owner;
    if (!isOptedOut(owner)) return tellCurrent();
    registered = null;
    return tell({ step: "optout", text: optedOutText });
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
      return tell({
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
    // the press was meant for the account that stood there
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
        return tell({
          step: "unknown",
          text: "В этой сборке нельзя открыть нужную настройку. Обновите приложение.",
        });
      setting.open(device);
      return tell({ step: state.step, waiting: true, text: "Подтвердите настройку в Android и вернитесь в QUILBA." });
    } catch (error) {
      reportFault(error);
      if (!isCurrent(ticket)) return undefined;
      return tell({ step: "connection", text: "Подключение входящих не завершено. Повторите проверку." });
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

    /** The phone was registered by itself. */
    markRegistered(owner: string): void {
      if (isClosed || owner !== shown || isOptedOut(owner)) return;
      registered = owner;
      tellCurrent();
    },
  };
}
