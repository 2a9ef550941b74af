/** How Android treats the app's notifications, and what has happened to them. */
export interface PhoneNotifications {
  isAllowed: boolean;
  /** What the shell reports about calls on a locked screen, for every section. */
  display: Record<string, unknown>;
  /** What the user does in the opened settings. Null: the user stays there. */
  answer: "allow" | "refuse" | null;
  /** The settings that were opened, in their order. */
  opened: string[];
  /** The target of the notification that was pressed last. */
  pressed: string;
  /** The phone's push token. Null: Google's service doesn't answer. */
  token: string | null;
  /** The reason why there is no token. */
  tokenError: string | null;
  /** The right to renew the registration while the app is closed. */
  grant: { owner: string; grant: string; expiresAt: number; token: string } | null;
  receipts: { probeId: string; owner: string; protocol: number; receivedAt: number; presentation: string }[];
}

declare global {
  interface Phone {
    notifications: PhoneNotifications;
  }
  interface Window {
    phone: Phone;
  }
}

export function notifications(): void {
  const display: Record<string, unknown> = {
    fullScreenAllowed: true,
    callChannelConfigured: true,
    callChannelAllowed: true,
    callChannelHighPriority: true,
    microphoneGranted: true,
    cameraGranted: true,
    devicePushConfigured: true,
    googlePlayServicesStatus: 0,
    backgroundRestricted: false,
    batteryOptimizationExempt: true,
    appStandbyBucket: 10,
    pushTokenStage: "token-obtained",
    pushTokenStageAt: Date.now() - 60_000,
    lastPushResult: "not-observed",
  };
  const phone: PhoneNotifications = {
    isAllowed: true,
    display,
    answer: "allow",
    opened: [],
    pressed: "",
    token: `pretended:${"p".repeat(80)}`,
    tokenError: null,
    grant: null,
    receipts: [],
  };
  window.phone = Object.assign(window.phone ?? {}, { notifications: phone });
  const tell = (type: string, detail: object) => window.dispatchEvent(new CustomEvent(type, { detail }));

  /** Hides the app behind Android's settings. The permission takes effect when the user returns. */
  function open(setting: string, allow: () => void): void {
    phone.opened.push(setting);
    setTimeout(() => {
      if (phone.answer === null) return;
      if (phone.answer === "allow") allow();
      tell("quilba-notifications-result", {});
      window.dispatchEvent(new Event("focus"));
    }, 50);
  }

  const openApp = window.QuilbaDevice?.openSettings;
  window.QuilbaDevice = Object.assign(window.QuilbaDevice ?? {}, {
    requestPushToken(requestId) {
      const { token, tokenError: errorCode } = phone;
      if (errorCode) setTimeout(tell, 50, "quilba-push-token", { requestId, errorCode });
      else if (token) setTimeout(tell, 50, "quilba-push-token", { requestId, token });
    },
    peekMessageNotification: () => phone.pressed,
    consumeMessageNotification(expected) {
      if (phone.pressed !== expected) return "";
      phone.pressed = "";
      return expected;
    },
    notificationsAllowed: () => phone.isAllowed,
    incomingCallDisplayStatus: () => JSON.stringify({ notificationsAllowed: phone.isAllowed, ...display }),
    requestNotifications() {
      open("notifications", () => {
        phone.isAllowed = true;
      });
    },
    openNotificationSettings: () => open("notifications", () => {}),
    openIncomingCallSettings: () => open("screen", () => Object.assign(display, { fullScreenAllowed: true })),
    openSectionNotificationSettings: (section, kind) =>
      open(`${section} ${kind}`, () =>
        Object.assign(display, { callChannelAllowed: true, callChannelHighPriority: true }),
      ),
    openSettings() {
      openApp?.();
      open("app", () => Object.assign(display, { backgroundRestricted: false }));
    },
    deliveryBindingProtocol: () => 1,
    groupReminderProtocol: () => 1,
    diagnosticProbeProtocol: () => 1,
    bindPushRefresh(owner, grant, expiresAt, token) {
      phone.grant = { owner, grant, expiresAt, token };
      return true;
    },
    revokePushRefresh() {
      phone.grant = null;
    },
    diagnosticProbeReceipt(probeId, owner) {
      const own = phone.receipts.filter((receipt) => receipt.owner === owner);
      const receipt = probeId === "latest" ? own.at(-1) : own.find((one) => one.probeId === probeId);
      return receipt ? JSON.stringify(receipt) : "";
    },
  } satisfies QuilbaDevice);
}
