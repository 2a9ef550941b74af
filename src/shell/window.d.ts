/** What crosses the borders of modules that load separately. */
interface Window {
  /** The first boot of the UI root; the start-up waits for it. */
  __quilbaBootReady?: Promise<void>;
  /** Back of the page that is open. */
  quilbaBack?: () => Promise<void>;
  /** True when it closed, or asked to close, a dialog. */
  quilbaDismissDialog?: () => boolean;
  /** True when it closed the on-screen keyboard. */
  quilbaDismissKeyboard?: () => boolean;
  /** True while the page takes the conversations that notifications lead to. */
  quilbaMessageNotificationReady?: boolean;
  /** True while there is a call. */
  quilbaCallInProgress?: () => boolean;
  /** The tones of the device: those of outgoing calls. */
  quilbaSounds?: import("../sounds/notification-sounds").SoundEngine;
  /** The melodies of the signed-in account. */
  quilbaSectionSounds?: import("../sounds/section-sounds").SectionSoundManager;
  /** Opens the sounds of the signed-in account. */
  openQuilbaSectionSounds?: () => void;
  /** False while the page counts as offline. */
  __quilbaServerReachable?: boolean;
  /** True when the native shell has said that it has no network. */
  __quilbaNativeOffline?: boolean;
  /** The bridge of the Android shell; absent in a browser. */
  QuilbaDevice?: QuilbaDevice;
  /** It writes documents where the person wants them. */
  QuilbaDocumentSave?: QuilbaDocumentSave;
  /** What the shell has of the phone besides; every call is answered later. */
  QuilbaPlugins?: QuilbaPlugins;
}

interface WindowEventMap {
  /** The server has another chat list for this account than before: what it sent then, and now. */
  "quilba-inbox-changed": CustomEvent<Record<"before" | "after", readonly import("../chats/chat-records").InboxRow[]>>;
}

/** On the conversation's file field `chatUpload`. */
interface HTMLInputElement {
  /** Puts a file into the composer; answers whether it is safe there. */
  quilbaAttachFile?: (file: File) => Promise<boolean>;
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
}

/** One document at a time. How it ended comes with the event "quilba-document-save" and the id that `begin` gave. */
interface QuilbaDocumentSave {
  /** An id, or no text: another document is on its way, or there is no room. */
  begin?(name: string, type: string, size: number): unknown;
  /** The next piece, in Base64. True when it was taken. */
  append?(id: string, piece: string): unknown;
  /** True when the system's own window has opened, where the person chooses the place. */
  finish?(id: string): unknown;
  cancel?(id: string): unknown;
  /** True when the phone has opened the saved document. */
  openSaved?(id: string): unknown;
  /** Forgets the last saved document. */
  clearSaved?(): unknown;
}

interface QuilbaPlugins {
  filesystem?: QuilbaFilesystem;
  share?: QuilbaShare;
  /** Its `openSettings` opens what Android lets the app do. */
  PhoneContacts?: { openSettings(): Promise<unknown> };
}

/** The app's cache folder: every path begins there. Bytes travel in Base64. */
interface QuilbaFilesystem {
  /** Makes the missing folders above, too. */
  mkdir(folder: { path: string }): Promise<unknown>;
  readdir(folder: { path: string }): Promise<{ files: { name: string; type: string; size?: number }[] }>;
  stat(file: { path: string }): Promise<{ size: number }>;
  deleteFile(file: { path: string }): Promise<unknown>;
  writeFile(file: { path: string; data: string }): Promise<unknown>;
  appendFile(file: { path: string; data: string }): Promise<unknown>;
  /** An address that other apps can read. */
  getUri(file: { path: string }): Promise<{ uri: string }>;
}

interface QuilbaShare {
  /** Ends when the chooser is closed; fails with an AbortError when the person chose nobody. */
  share(message: { title: string; text?: string; files?: string[] }): Promise<unknown>;
}
