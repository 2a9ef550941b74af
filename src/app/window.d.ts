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
  /** It writes documents where the person wants them. */
  QuilbaDocumentSave?: QuilbaDocumentSave;
  /** What the shell has of the phone besides; every call is answered later. */
  QuilbaPlugins?: QuilbaPlugins;
}

/** The app's own events on the window: who sends each of them, and when. */
interface WindowEventMap {
  /** The start and the profile form: it is known anew who is signed in, and with which profile. */
  "quilba-account-context-changed": Event;
  /** The connectivity of the page: the server can be reached again. */
  "quilba-online": Event;
  /** Whoever has tried the network itself, for the connectivity: what it found. */
  "quilba-local-network": CustomEvent<import("../worker/offline-policy").NetworkStateDetail>;
  /** Whoever has closed a chat of the account to others: the copies on the device are to be renewed now. */
  "quilba-offline-prepare": CustomEvent<{ owner: string | null }>;
  /** The preparation for times without a network: how far it is. */
  "quilba-offline-progress": CustomEvent<import("../offline/offline-preparation").PreparationProgress>;
  /** The review build: its worker has been registered. */
  "quilba-demo-shell-registration": Event;
  /** The chat list: the server has another one than before. The conversations in which something has happened, as it sent them then, and now. */
  "quilba-inbox-changed": CustomEvent<Record<"before" | "after", readonly import("../model/chat-records").InboxRow[]>>;
  /** The account's forms: a new photo, information line or birth date is saved. */
  "quilba-own-profile-updated": CustomEvent<import("../account/profile-identity-controller").ProfileSaved>;
  /** The camera of a conversation: a film has found its place, or its copy is left on the device. */
  "quilba-video-recovery-updated": CustomEvent<{ owner: string; scope: string; target: string }>;
  /** The calendar, bookings and rentals: an event of this account has changed, or what it wants to be reminded of. */
  "quilba-calendar-changed": Event;
  /** The queue of the notes: a note waits, or has left. Lists read the queue and the server anew. */
  "quilba-notes-changed": Event;
  /** The calls: one begins, so that nothing else may sound or record. */
  "quilba-call-starting": Event;
  /** The calls: one has ended and is in the history. */
  "quilba-call-over": Event;
  /** The missed calls: there are others than before. */
  "quilba-missed-calls": Event;
  /** The page of the calls: its history is drawn, so that what was missed may count as seen. */
  "quilba-call-history": Event;

  // The Android shell sends these. It may be older than the page: what they carry is checked where it is heard.
  /** Somebody has pressed a notification of a message. */
  "quilba-message-notification": Event;
  /** The phone's own book has changed. */
  "quilba-phonebook-changed": Event;
  /** The answer to `requestNetworkCheck`. */
  "quilba-network-check": CustomEvent<unknown>;
  /** After `startSmsCode`: a code has come. */
  "quilba-sms-code": CustomEvent<unknown>;
  /** The answer to `requestMediaPermissions`; it may come more than once. */
  "quilba-media-result": CustomEvent<unknown>;
  /** The answer to the link that opens the app's settings. */
  "quilba-settings-result": CustomEvent<unknown>;
  /** The answer to `requestPushToken`. */
  "quilba-push-token": CustomEvent<unknown>;
  /** The answer to `requestNotifications`. */
  "quilba-notifications-result": CustomEvent<unknown>;
  /** After `prepareAppUpdate`: how far the package is. */
  "quilba-update-result": CustomEvent<unknown>;
  /** The answer to `setAutomaticUpdatesEnabled`. */
  "quilba-automatic-updates-result": CustomEvent<unknown>;
  /** After `QuilbaDocumentSave.begin`: how the saving has ended. */
  "quilba-document-save": CustomEvent<unknown>;
  /** The answer to `beginActiveCall`, and when the phone holds the call no longer. */
  "quilba-active-call-service": CustomEvent<unknown>;
  /** The answer to `bindCallPresence`, and whenever something changes. */
  "quilba-call-presence": CustomEvent<unknown>;
  /** The answer to `setCallVideoMode`. */
  "quilba-call-video-mode": CustomEvent<unknown>;
  /** The answer to `setCallSpeaker`. */
  "quilba-call-route": CustomEvent<unknown>;
}

/** The attachment menu sends them on the document: the person has chosen what has a form of its own. */
interface DocumentEventMap {
  "quilba-create-poll": Event;
  "quilba-create-event": Event;
  "quilba-share-live-location": Event;
}

interface HTMLElementEventMap {
  /** The app's dialog: something else is shown in it now. */
  replaced: Event;
  /** A form whose kept draft is back in its fields. */
  restored: CustomEvent<Record<string, unknown>>;
  /** A form whose place came back with its draft: the map follows the fields. */
  "territory-restored": Event;
  /** A search: this point was chosen. */
  "territory-point": CustomEvent<{ lat: number; lng: number }>;
  /** A form or its fields: there is no point any more. */
  "territory-clear-point": Event;
}

/** On the conversation's file field `chatUpload`. */
interface HTMLInputElement {
  /** Puts a file into the composer; answers whether it is safe there. */
  quilbaAttachFile?: (file: File) => Promise<boolean>;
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
  PhoneContacts?: QuilbaPhoneContacts;
}

/** The phone's own book. An older shell lacks some of it. */
interface QuilbaPhoneContacts {
  /** Opens what Android lets the app do. */
  openSettings(): Promise<unknown>;
  /** The entries, or a record with them. It asks the person for access when it has to. */
  read?(): Promise<unknown>;
  /** The same without a question: it fails when the app has no access. */
  readGranted?(): Promise<unknown>;
  /** `contacts` is "granted", "limited" (to those that the person has chosen), or anything else for no access. */
  checkPermissions?(): Promise<{ contacts?: unknown }>;
  addListener?(event: "contactsChanged", listener: () => void): Promise<{ remove(): Promise<unknown> }>;
  /** Opens the phone's own dictation: `text` is what it heard, `cancelled` true when the person closed it. */
  dictate?(options: object): Promise<unknown>;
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
