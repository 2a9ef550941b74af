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

interface WindowEventMap {
  /** Something in the calendar of this account has changed, or what it wants to be reminded of. */
  "quilba-calendar-changed": Event;
  /** The account has a new photo, information line or birth date. */
  "quilba-own-profile-updated": CustomEvent<import("../account/profile-identity-controller").ProfileSaved>;
  /** The server has another chat list for this account than before: the conversations in which something has happened, as it sent them then, and now. */
  "quilba-inbox-changed": CustomEvent<Record<"before" | "after", readonly import("../model/chat-records").InboxRow[]>>;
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
