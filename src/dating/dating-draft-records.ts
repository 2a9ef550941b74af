import { isRecord, textOf } from "../kit/records";
import type { DatingFields } from "../model/dating-fields";

/** The separate profile for dating: its four texts, and what the device tells about the draft that it keeps of them. */

export function readDatingFields(value: unknown): DatingFields {
  const { name, about, country, city }: Record<string, unknown> = isRecord(value) ? value : {};
  return { name: textOf(name), about: textOf(about), country: textOf(country), city: textOf(city) };
}

/** What the server had when somebody began to change it. A text that has been sent since is missing: it may be there or not. */
export type ShownFields = Partial<DatingFields>;

export function readShownFields(value: unknown): ShownFields {
  const known = Object.entries(readDatingFields(value)).filter(([name]) => isRecord(value) && name in value);
  return Object.fromEntries(known);
}

/** What can be known of a draft without its PIN. */
export interface DatingDraftInfo {
  epoch: number;
  exists: boolean;
  /** New with every write, also with a deletion. Null when there was never a draft. */
  token: string | null;
  protected: boolean;
  lockedUntil: number;
  /** The protection is being changed on the server. */
  protectionPending: boolean;
  /** The server has this very text: nothing is lost with it, and it gives way to a newer one from there. */
  confirmed: boolean;
  /** Earlier drafts, closed by an earlier PIN; the oldest first. */
  retained: readonly RetainedEntry[];
}

export interface RetainedEntry {
  id: string;
  saved: number;
}

export interface DatingDraftRead {
  epoch: number;
  token: string | null;
  /** Null when there is no draft. */
  value: DatingFields | null;
  /** Null where nothing of it is known. */
  shown: ShownFields | null;
  confirmed: boolean;
}

/** A request to the server: only an answer whose `ok` is true counts. */
export type Confirmation = () => Promise<unknown>;

export interface DatingReadOptions {
  allowPending?: boolean;
  /** The server has accepted this PIN: a lock that a stranger has caused on the device doesn't count. */
  ignoresLock?: boolean;
}

export interface DatingSaveOptions {
  completePending?: boolean;
  archivePrevious?: boolean;
  /** The text comes from the server. */
  confirmed?: boolean;
  shown?: ShownFields | null;
}

/** What the server says of the profile; `profile` is another one after a deletion. */
export interface DatingProfileState {
  enabled: boolean;
  profile?: string;
}

/** A `pin` is four digits; null stands for a draft that no PIN closes. */
export interface DatingDraftStore {
  inspect(owner: string): Promise<DatingDraftInfo>;
  /**
   * Deletes the drafts of a profile that the server no longer has, copies included, and answers whether it did. `seen` was
   * read before the server was asked: what another window has written since stays. Later drafts belong to this profile.
   */
  followProfile(owner: string, seen: DatingDraftInfo | null, state: DatingProfileState): Promise<boolean>;
  read(owner: string, pin: string | null, options?: DatingReadOptions): Promise<DatingDraftRead>;
  save(
    owner: string,
    value: DatingFields,
    pin: string | null,
    expectedToken: string | null,
    epoch: number,
    options?: DatingSaveOptions,
  ): Promise<DatingDraftRead>;
  /** Notes that the server has the text of this token. A draft that was changed since stays unconfirmed. */
  confirm(owner: string, token: string, epoch: number): Promise<void>;
  archiveAndReplace(
    owner: string,
    value: DatingFields,
    pin: string | null,
    verify: Confirmation,
    options?: Pick<DatingSaveOptions, "confirmed">,
  ): Promise<DatingDraftRead>;
  readRetained(owner: string, id: string, pin: string): Promise<DatingDraftRead>;
  commitProtectionWithoutRead(owner: string, commit: Confirmation): Promise<unknown>;
  deleteWithServer(owner: string, commit: Confirmation): Promise<true>;
  clear(owner: string, token: string | null, epoch: number): Promise<true>;
  reprotect(owner: string, oldPin: string | null, newPin: string | null): Promise<DatingDraftRead>;
  changeProtection(
    owner: string,
    oldPin: string | null,
    newPin: string | null,
    commit: Confirmation,
  ): Promise<DatingDraftRead>;
  finishProtectionChange(
    owner: string,
    oldPin: string | null,
    newPin: string | null,
    verify: Confirmation,
    options?: Pick<DatingSaveOptions, "confirmed" | "shown">,
  ): Promise<DatingDraftRead>;
}
