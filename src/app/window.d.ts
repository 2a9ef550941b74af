/** Functions and states that separately loaded modules and the Android shell share through `window`. */
interface Window {
  /** Settles after the first start of the app. The start-up script waits for it. */
  __quilbaBootReady?: Promise<void>;
  /** The Back button of the page calls this. */
  quilbaBack?: () => Promise<void>;
  /** Closes the topmost dialog, or asks the user first. Returns false when none is open. */
  quilbaDismissDialog?: () => boolean;
  /** Hides the app's own keyboard. Returns false when it isn't shown. */
  quilbaDismissKeyboard?: () => boolean;
  /** True while the page can open conversations from notifications. */
  quilbaMessageNotificationReady?: boolean;
  /** Returns whether a call is in progress. */
  quilbaCallInProgress?: () => boolean;
  /** The dial tones of outgoing calls. */
  quilbaSounds?: import("../sounds/notification-sounds").SoundEngine;
  /** The notification melodies of the signed-in account. */
  quilbaSectionSounds?: import("../sounds/section-sounds").SectionSoundManager;
  /** Opens the sound settings of the signed-in account. */
  openQuilbaSectionSounds?: () => void;
  /** False while the page counts as offline. */
  __quilbaServerReachable?: boolean;
  /** True when the native shell has said that it has no network. */
  __quilbaNativeOffline?: boolean;
  /** Saves documents on the phone, in a folder that the user chooses. */
  QuilbaDocumentSave?: QuilbaDocumentSave;
  /** More operations of the Android shell, which return promises. */
  QuilbaPlugins?: QuilbaPlugins;
}

/** The app's own events on `window`. Each comment names the sender and the occasion. */
interface WindowEventMap {
  /** The start and the profile form: the account or its profile was loaded or saved. */
  "quilba-account-context-changed": Event;
  /** The profile form: it has saved, and the screen stands again. What had to wait for a profile goes on. */
  "quilba-profile-ready": Event;
  /** The connectivity of the page: the server can be reached again. */
  "quilba-online": Event;
  /** Modules that have tried the network: the result, for the connectivity of the page. */
  "quilba-local-network": CustomEvent<import("../worker/offline-policy").NetworkStateDetail>;
  /** The storage settings, and the block of a person: the data for offline use must be prepared now. */
  "quilba-offline-prepare": CustomEvent<{ owner: string | null }>;
  /** The preparation for offline use: its progress. */
  "quilba-offline-progress": CustomEvent<import("../offline/offline-preparation").PreparationProgress>;
  /** The review build: its worker has been registered. */
  "quilba-demo-shell-registration": Event;
  /** The chat list: its first rows for this account are there. They are no news to anybody, so no change is told. */
  "quilba-inbox-loaded": Event;
  /** The chat list: some rows have changed on the server. Carries these rows as they were and as they are now. */
  "quilba-inbox-changed": CustomEvent<Record<"before" | "after", readonly import("../model/chat-records").InboxRow[]>>;
  /** The account's forms: a new photo, information line or birth date is saved. */
  "quilba-own-profile-updated": CustomEvent<import("../account/profile-identity-controller").ProfileSaved>;
  /** The camera of a conversation: a recorded video was attached, or its copy was kept on the device. */
  "quilba-video-recovery-updated": CustomEvent<{ owner: string; scope: string; target: string }>;
  /** The calendar, the event cards of chats and the rentals: an event or a reminder of this account has changed. */
  "quilba-calendar-changed": Event;
  /** The publisher of a channel: a publication has stopped halfway, or has come to its end. */
  "quilba-publication-changed": Event;
  /** The queue of the notes: a note was added or sent. Lists then read the queue and the server again. */
  "quilba-notes-changed": Event;
  /** The calls: one begins, and all other sounds and recordings must stop. */
  "quilba-call-starting": Event;
  /** The calls: one has ended, and the history contains it. */
  "quilba-call-over": Event;
  /** The calls: an answer that wasn't sent is in the draft of its conversation now. */
  "quilba-draft-kept": Event;
  /** The missed calls: their list has changed. */
  "quilba-missed-calls": Event;
  /** The page of the calls: the history is shown, so missed calls count as seen. */
  "quilba-call-history": Event;

  // Events of the Android shell. It may be older than the page, so each listener checks the data.
  /** The user has pressed the notification of a message. */
  "quilba-message-notification": Event;
  /** The contacts of the phone have changed. */
  "quilba-phonebook-changed": Event;
  /** The answer to `requestNetworkCheck`. */
  "quilba-network-check": CustomEvent<unknown>;
  /** After `startSmsCode`: an SMS with a code has arrived. */
  "quilba-sms-code": CustomEvent<unknown>;
  /** The answer to `requestMediaPermissions`; it may come more than once. */
  "quilba-media-result": CustomEvent<unknown>;
  /** The answer to the link that opens the app's settings. */
  "quilba-settings-result": CustomEvent<unknown>;
  /** The answer to `requestPushToken`. */
  "quilba-push-token": CustomEvent<unknown>;
  /** The answer to `requestNotifications`. */
  "quilba-notifications-result": CustomEvent<unknown>;
  /** After `prepareAppUpdate`: the progress of the download. */
  "quilba-update-result": CustomEvent<unknown>;
  /** The answer to `setAutomaticUpdatesEnabled`. */
  "quilba-automatic-updates-result": CustomEvent<unknown>;
  /** After `QuilbaDocumentSave.begin`: whether the document was saved. */
  "quilba-document-save": CustomEvent<unknown>;
  /** The answer to `beginActiveCall`; sent again when the phone stops keeping the call alive. */
  "quilba-active-call-service": CustomEvent<unknown>;
  /** The answer to `bindCallPresence`; sent again after each change. */
  "quilba-call-presence": CustomEvent<unknown>;
  /** The answer to `setCallVideoMode`. */
  "quilba-call-video-mode": CustomEvent<unknown>;
  /** The answer to `setCallSpeaker`. */
  "quilba-call-route": CustomEvent<unknown>;
}

/** The attachment menu sends these events: the user has chosen an attachment with a form of its own. */
interface DocumentEventMap {
  "quilba-create-poll": Event;
  "quilba-create-event": Event;
  "quilba-share-live-location": Event;
}

interface HTMLElementEventMap {
  /** The shared dialog: its content was replaced. */
  replaced: Event;
  /** A form: its draft was restored into the fields. */
  restored: CustomEvent<Record<string, unknown>>;
  /** A form: its draft has restored a place, which the map must show. */
  "territory-restored": Event;
  /** A search: the user has chosen this point. */
  "territory-point": CustomEvent<{ lat: number; lng: number }>;
  /** A form or its fields: the chosen point was removed. */
  "territory-clear-point": Event;
}

/** The file field `chatUpload` of a conversation has this function. */
interface HTMLInputElement {
  /**
   * Attaches a file to the message. Returns whether it was stored on the device. `recording` is the id of a film that
   * was recorded for it.
   */
  quilbaAttachFile?: (file: File, recording?: string) => Promise<boolean>;
}

/** Saves one document at a time. The event "quilba-document-save" tells the result, with the id from `begin`. */
interface QuilbaDocumentSave {
  /** Returns an id; anything but a text when another document is being saved or no space is left. */
  begin?(name: string, type: string, size: number): unknown;
  /** Adds the next piece, in Base64. Returns true on success. */
  append?(id: string, piece: string): unknown;
  /** Returns true when Android's window for choosing the folder has opened. */
  finish?(id: string): unknown;
  cancel?(id: string): unknown;
  /** Opens the saved document in another app. Returns true on success. */
  openSaved?(id: string): unknown;
  /** Forgets the last saved document. */
  clearSaved?(): unknown;
}

interface QuilbaPlugins {
  filesystem?: QuilbaFilesystem;
  share?: QuilbaShare;
  PhoneContacts?: QuilbaPhoneContacts;
}

/** The contacts of the phone. An older shell lacks some of the operations. */
interface QuilbaPhoneContacts {
  /** Opens Android's page with the permissions of the app. */
  openSettings(): Promise<unknown>;
  /** Returns the entries, or a record with them. Asks the user for access if necessary. */
  read?(): Promise<unknown>;
  /** Does the same, but fails instead of asking for access. */
  readGranted?(): Promise<unknown>;
  /** `contacts` is "granted", "limited" (to the entries that the user has chosen), or another text for no access. */
  checkPermissions?(): Promise<{ contacts?: unknown }>;
  addListener?(event: "contactsChanged", listener: () => void): Promise<{ remove(): Promise<unknown> }>;
  /** Opens the phone's dictation. Returns the dictated `text`, or `cancelled` when the user has closed it. */
  dictate?(options: object): Promise<unknown>;
}

/** Files in the app's cache folder. Paths are relative to it, and `data` is Base64. */
interface QuilbaFilesystem {
  /** Creates missing parent folders, too. */
  mkdir(folder: { path: string }): Promise<unknown>;
  readdir(folder: { path: string }): Promise<{ files: { name: string; type: string; size?: number }[] }>;
  stat(file: { path: string }): Promise<{ size: number }>;
  deleteFile(file: { path: string }): Promise<unknown>;
  writeFile(file: { path: string; data: string }): Promise<unknown>;
  appendFile(file: { path: string; data: string }): Promise<unknown>;
  /** Returns an address from which other apps can read the file. */
  getUri(file: { path: string }): Promise<{ uri: string }>;
}

interface QuilbaShare {
  /** Opens Android's list of apps to share with. Fails with an AbortError when the user chooses none. */
  share(message: { title: string; text?: string; files?: string[] }): Promise<unknown>;
}
