import { isRecord } from "./records";

/**
 * The bridge of the Android shell: all that a page may ask it, and how. It is a program of its own, and older than the
 * page or newer.
 */

declare global {
  interface Window {
    /** Absent in a browser. */
    QuilbaDevice?: QuilbaDevice;
  }

  /** Any operation may be missing in an older shell, and may throw: that counts as no answer. */
  interface QuilbaDevice {
    /** True while the phone has no network. */
    isOffline?(): unknown;
    /** Tells the shell that the server answers again. */
    networkRestored?(): unknown;
    /** The event "quilba-network-check" follows, with this id and a result. */
    requestNetworkCheck?(requestId: string): unknown;
    /** Where the notification leads that was pressed last: a fragment of the app's address, or an empty text. */
    peekMessageNotification?(): unknown;
    /** Takes it, if it is still this one, and answers it; else an empty text. */
    consumeMessageNotification?(expected: string): unknown;
    /** Drops the stored right to renew the push subscription. */
    revokePushRefresh?(): unknown;
    /** Exactly true when the shell can read the code out of an SMS. */
    smsCodeAvailable?(): unknown;
    /** Exactly true when it listens; the event "quilba-sms-code" follows. */
    startSmsCode?(attempt: string): unknown;
    cancelSmsCode?(attempt: string): unknown;
    /** The version of the shell. */
    version?(): unknown;
    /** JSON: `microphone` and `camera`, true when the app may use them, and `webView` in words. */
    mediaAccessState?(): unknown;
    /** Asks Android for the microphone and the camera; one or more events "quilba-media-result" follow. */
    requestMediaPermissions?(): unknown;
    /** Opens what Android lets the app do. */
    openSettings?(): unknown;
    /** The event "quilba-push-token" follows, with this id and a `token` or an `errorCode`. */
    requestPushToken?(requestId: string): unknown;
    /** True when Android lets the app show notifications. */
    notificationsAllowed?(): unknown;
    /** Asks Android to let the app show them; the event "quilba-notifications-result" follows. */
    requestNotifications?(): unknown;
    /** 1: the device is registered in two steps, or not at all. */
    deliveryBindingProtocol?(): unknown;
    /** 1: it shows reminders of a group. */
    groupReminderProtocol?(): unknown;
    /** 1: it keeps a receipt of each test notification. */
    diagnosticProbeProtocol?(): unknown;
    /** JSON: the receipt of that test, or of the "latest"; an empty text when there is none. */
    diagnosticProbeReceipt?(probeId: string, owner: string): unknown;
    /** Exactly true when the shell has stored the right to renew the push subscription by itself. */
    bindPushRefresh?(owner: string, grant: string, expiresAt: number, token: string): unknown;
    /** JSON: what an incoming call of this section needs on a closed screen, and whether it has it. */
    incomingCallDisplayStatus?(section: string): unknown;
    /** Opens Android's setting for calls over the whole screen. */
    openIncomingCallSettings?(): unknown;
    /** Opens Android's settings for the notifications of a section. */
    openSectionNotificationSettings?(section: string, kind: "calls" | "messages"): unknown;
    /** JSON: the installed build, and the package that waits for its installation. See `AppUpdateStatus`. */
    appUpdateStatus?(): unknown;
    /** The build code of the shell: a number, or its digits. */
    versionCode?(): unknown;
    /** Exactly true: the package is being fetched and checked. The event "quilba-update-result" tells how it goes on. */
    prepareAppUpdate?(path: string, sha256: string): unknown;
    /** Exactly true: Android installs the package that was checked. */
    installPreparedAppUpdate?(path: string, sha256: string): unknown;
    /** Fetches the package, checks it and hands it to Android. */
    installAppUpdate?(path: string, sha256: string): unknown;
    /** The same in an older shell, which finds the digest by itself. */
    openAppUpdate?(path: string): unknown;
    /** The page has seen that this build is installed. */
    acknowledgeAppUpdate?(code: number): unknown;
    /** Exactly true when the shell looks for an update and tells the person itself. */
    checkAppUpdate?(): unknown;
    /** Exactly true when it updates by itself. */
    automaticUpdatesEnabled?(): unknown;
    /** The event "quilba-automatic-updates-result" follows, with `saved`. */
    setAutomaticUpdatesEnabled?(isOn: boolean): unknown;
    /** Opens Android's settings for the app's notifications. */
    openNotificationSettings?(): unknown;
    /** Holds a call behind other apps; the event "quilba-active-call-service" follows, with this id and a `phase`. */
    beginActiveCall?(lease: string, isVideo: boolean): unknown;
    endActiveCall?(lease: string): unknown;
    /** 1: the phone itself can stand for a call. */
    callPresenceVersion?(): unknown;
    /** The event "quilba-call-presence" follows with the `nonce` as its id, and again when something changes. */
    bindCallPresence?(lease: string, call: string, owner: string, nonce: string): unknown;
    /** 1: it lets a call use the camera behind other apps. */
    callVideoModeVersion?(): unknown;
    /** The event "quilba-call-video-mode" follows. */
    setCallVideoMode?(lease: string, requestId: string, upgrade: string, phase: string): unknown;
    /** Sends the sound to the loudspeaker or to the ear; the event "quilba-call-route" follows. */
    setCallSpeaker?(lease: string, requestId: string, isLoud: boolean): unknown;
    /** JSON: what was pressed on the notification of a call, or an empty text. */
    pendingIncomingCallAction?(): unknown;
    /** Exactly true when this press was waiting, and is gone now. */
    ackIncomingCallAction?(nonce: string): unknown;
    /** Ends the phone's own ring. */
    silenceIncomingCall?(call: string): unknown;
  }
}

type Details<Name extends keyof QuilbaDevice> = Parameters<NonNullable<QuilbaDevice[Name]>>;

/** What the shell answers. One that lacks the operation, or fails in it, has answered nothing. */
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

/** The same for an answer in JSON; an unreadable one tells nothing. */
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

/** Our own shell, also one whose bridge doesn't answer, or another app that shows the page in a web view. */
export const isInsideApp = (events: Window = window, device = events.QuilbaDevice): boolean =>
  device !== undefined ||
  events.QuilbaPlugins !== undefined ||
  shellVersion(events.navigator.userAgent) !== undefined ||
  events.navigator.userAgent.includes("; wv)");
