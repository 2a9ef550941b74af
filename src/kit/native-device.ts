import { isRecord } from "./records";

/**
 * The operations of the Android shell that a page can call. The shell is installed separately, and may be older than
 * the page or newer.
 */

declare global {
  interface Window {
    /** Absent in a browser. */
    QuilbaDevice?: QuilbaDevice;
  }

  /** An older shell may lack any operation, and any may throw. `askDevice` treats both as no answer. */
  interface QuilbaDevice {
    /** True while the phone has no network. */
    isOffline?(): unknown;
    /** Tells the shell that the server answers again. */
    networkRestored?(): unknown;
    /** The event "quilba-network-check" follows, with this id and a result. */
    requestNetworkCheck?(requestId: string): unknown;
    /** The target of the last pressed notification, as a fragment of the app's address; empty when there is none. */
    peekMessageNotification?(): unknown;
    /** Removes that target and returns it, if it is still `expected`; else returns an empty text. */
    consumeMessageNotification?(expected: string): unknown;
    /** Drops the stored right to renew the push subscription. */
    revokePushRefresh?(): unknown;
    /** Exactly true when the shell can read the code out of an SMS. */
    smsCodeAvailable?(): unknown;
    /** Exactly true when the shell waits for an SMS; the event "quilba-sms-code" follows. */
    startSmsCode?(attempt: string): unknown;
    cancelSmsCode?(attempt: string): unknown;
    /** The version of the shell. */
    version?(): unknown;
    /** JSON: `microphone` and `camera`, true when the app may use them, and `webView` in words. */
    mediaAccessState?(): unknown;
    /** Asks Android for the microphone and the camera; one or more events "quilba-media-result" follow. */
    requestMediaPermissions?(): unknown;
    /** Opens Android's page with the permissions of the app. */
    openSettings?(): unknown;
    /** The event "quilba-push-token" follows, with this id and a `token` or an `errorCode`. */
    requestPushToken?(requestId: string): unknown;
    /** True when Android lets the app show notifications. */
    notificationsAllowed?(): unknown;
    /** Asks the user to allow notifications; the event "quilba-notifications-result" follows. */
    requestNotifications?(): unknown;
    /** 1 if the shell supports the registration of the device in two steps. */
    deliveryBindingProtocol?(): unknown;
    /** 1 if the shell can show group reminders. */
    groupReminderProtocol?(): unknown;
    /** 1 if the shell stores a receipt for each test notification. */
    diagnosticProbeProtocol?(): unknown;
    /** The receipt of a test notification as JSON, or an empty text. The id "latest" stands for the last one. */
    diagnosticProbeReceipt?(probeId: string, owner: string): unknown;
    /** Exactly true when the shell has stored the right to renew the push subscription by itself. */
    bindPushRefresh?(owner: string, grant: string, expiresAt: number, token: string): unknown;
    /** The permissions for showing an incoming call on a locked screen, and whether they are given, as JSON. */
    incomingCallDisplayStatus?(section: string): unknown;
    /** Opens Android's setting for calls over the whole screen. */
    openIncomingCallSettings?(): unknown;
    /** Opens Android's settings for the notifications of a section. */
    openSectionNotificationSettings?(section: string, kind: "calls" | "messages"): unknown;
    /** JSON: the installed build, and the package that waits for its installation. See `AppUpdateStatus`. */
    appUpdateStatus?(): unknown;
    /** The build code of the shell: a number, or its digits. */
    versionCode?(): unknown;
    /** Exactly true when the download has begun. The event "quilba-update-result" tells the progress. */
    prepareAppUpdate?(path: string, sha256: string): unknown;
    /** Exactly true: Android installs the package that was checked. */
    installPreparedAppUpdate?(path: string, sha256: string): unknown;
    /** Fetches the package, checks it and hands it to Android. */
    installAppUpdate?(path: string, sha256: string): unknown;
    /** Does the same in older shells, which look up the digest themselves. */
    openAppUpdate?(path: string): unknown;
    /** The page has seen that this build is installed. */
    acknowledgeAppUpdate?(code: number): unknown;
    /** Exactly true when the shell looks for an update and tells the person itself. */
    checkAppUpdate?(): unknown;
    /** Exactly true when the shell installs updates automatically. */
    automaticUpdatesEnabled?(): unknown;
    /** The event "quilba-automatic-updates-result" follows, with `saved`. */
    setAutomaticUpdatesEnabled?(isOn: boolean): unknown;
    /** Opens Android's settings for the app's notifications. */
    openNotificationSettings?(): unknown;
    /** Keeps a call running behind other apps. "quilba-active-call-service" follows, with this id and a `phase`. */
    beginActiveCall?(lease: string, isVideo: boolean): unknown;
    endActiveCall?(lease: string): unknown;
    /** 1 if the shell can tell the server that the phone is still in a call. */
    callPresenceVersion?(): unknown;
    /** The event "quilba-call-presence" follows with the `nonce` as its id, and again when something changes. */
    bindCallPresence?(lease: string, call: string, owner: string, nonce: string): unknown;
    /** 1 if the shell lets a call use the camera while other apps are in front. */
    callVideoModeVersion?(): unknown;
    /** The event "quilba-call-video-mode" follows. */
    setCallVideoMode?(lease: string, requestId: string, upgrade: string, phase: string): unknown;
    /** Switches between the loudspeaker and the earpiece; the event "quilba-call-route" follows. */
    setCallSpeaker?(lease: string, requestId: string, isLoud: boolean): unknown;
    /** The button that was pressed on a call notification as JSON, or an empty text. */
    pendingIncomingCallAction?(): unknown;
    /** Removes that press. Exactly true when it was still waiting. */
    ackIncomingCallAction?(nonce: string): unknown;
    /** Stops the ringing of the phone. */
    silenceIncomingCall?(call: string): unknown;
  }
}

type Details<Name extends keyof QuilbaDevice> = Parameters<NonNullable<QuilbaDevice[Name]>>;

/** Calls an operation of the shell. Returns undefined when the shell lacks it or fails. */
export function askDevice<Name extends keyof QuilbaDevice>(
  device: QuilbaDevice | undefined,
  name: Name,
  ...details: Details<Name>
): unknown {
  try {
    return (device as Record<string, (...all: unknown[]) => unknown> | undefined)?.[name]?.(...details);
  } catch {
    return undefined;
  }
}

/** Calls an operation that answers in JSON. An unreadable answer counts as none. */
export function askDeviceRecord<Name extends keyof QuilbaDevice>(
  device: QuilbaDevice | undefined,
  name: Name,
  ...details: Details<Name>
): Record<string, unknown> | null {
  try {
    const answer: unknown = JSON.parse(String(askDevice(device, name, ...details)));
    return isRecord(answer) ? answer : null;
  } catch {
    return null;
  }
}

/** The version of the shell in the user agent; undefined in a browser. */
export const shellVersion = (userAgent = navigator.userAgent): string | undefined =>
  /QUILBANative\/([\d.]*)/.exec(userAgent)?.[1];

/** Whether the page runs inside an app: our shell, or another app's web view. */
export const isInsideApp = (events: Window = window, device = events.QuilbaDevice): boolean =>
  device !== undefined ||
  events.QuilbaPlugins !== undefined ||
  shellVersion(events.navigator.userAgent) !== undefined ||
  events.navigator.userAgent.includes("; wv)");
