import { withDeadline } from "../kit/deadline";
import { orElse, unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { sameData } from "../kit/same-data";
import { createTickets } from "../kit/ticket";
import * as offlineStore from "../store/offline-store";
import { loadPhonebookWithMembers, openPhonebookDevice, type PhonebookStore, savePhonebook } from "./phonebook-device";
import { readPhonebookEntries } from "./phonebook-index";
import { phonebookMemberSignature } from "./phonebook-members";

/** A member under the name that the phone's address book has for them. */
export interface DeviceContactAlias {
  /** The id of the account. */
  id: string;
  name: string;
  /** The numbers as the phone has them. */
  phones: string[];
}

export interface DeviceNamesOptions {
  owner: string;
  isCurrent?: () => boolean;
  /** Reads the phone's address book again, if that needs no permission dialog. */
  refresh?: boolean;
  plugin?: QuilbaPhoneContacts;
  loadStore?: () => Promise<PhonebookStore>;
  timeoutMs?: number;
  clock?: () => number;
}

const isMemberId = (id: string): boolean => /^[A-Za-z0-9_-]{1,200}$/.test(id);

/** The first entry with a name provides it, and all entries together provide the numbers. */
function joinNames(contacts: readonly unknown[], members: ReadonlyMap<string, string>): DeviceContactAlias[] {
  const found = new Map<string, DeviceContactAlias>();
  for (const entry of readPhonebookEntries(contacts)) {
    const id = members.get(phonebookMemberSignature(entry));
    if (id === undefined || !entry.name) continue;
    const known = found.get(id);
    const phones = new Set([...(known?.phones ?? []), ...entry.phones]);
    found.set(id, { id, name: known?.name ?? entry.name, phones: [...phones] });
  }
  return [...found.values()];
}

async function readNames({
  owner,
  isCurrent = () => true,
  refresh = false,
  plugin = window.QuilbaPlugins?.PhoneContacts,
  loadStore = async () => offlineStore,
  timeoutMs = 15_000,
  clock = Date.now,
}: DeviceNamesOptions): Promise<DeviceContactAlias[]> {
  const mayRead = async () =>
    isCurrent() && (await plugin?.checkPermissions?.())?.contacts === "granted" && isCurrent();
  if (!owner || !(await mayRead())) return [];
  const device = await openPhonebookDevice(loadStore, owner);
  if (!device || !isCurrent()) return [];

  /** Null when the phone gives nothing better than the copy on the device. */
  async function readAnew(): Promise<readonly unknown[] | null> {
    const started = clock();
    const late = () => new Error("too late");
    const book = await withDeadline(timeoutMs, async () => plugin?.readGranted?.(), late);
    const { contacts, complete } = isRecord(book) ? book : { contacts: book };
    if (!Array.isArray(contacts) || complete === false || !device || !(await mayRead())) return null;
    return (await savePhonebook(device, started, contacts))?.contacts ?? contacts;
  }

  const fresh = refresh ? await readAnew().catch(orElse(null)) : null;
  const { book, members } = await loadPhonebookWithMembers(device);
  const ids = members?.items.flatMap(({ phones, member }) =>
    member && isMemberId(member.id) ? [[phones, member.id] as const] : [],
  );
  const names = joinNames(fresh ?? book?.contacts ?? [], new Map(ids));
  return (await mayRead()) && (await device.isCurrent()) ? names : [];
}

/**
 * The members that the last comparison with the phone's address book has found, under their names there. Nothing
 * leaves the device. It never fails: without an answer, people appear under the names they chose themselves.
 */
export async function readDeviceContactNames(options: DeviceNamesOptions): Promise<DeviceContactAlias[]> {
  return readNames(options).catch(orElse([]));
}

type ReadNames = (options: Pick<DeviceNamesOptions, "owner" | "isCurrent">) => Promise<DeviceContactAlias[]>;

export interface DeviceContactNameStoreOptions {
  getOwner: () => string | null;
  /** Called when the names have changed or are gone. */
  onChange: () => void;
  read?: ReadNames;
  /** Like `read`, but from the phone itself, which takes longer. */
  readFresh?: ReadNames;
  plugin?: QuilbaPhoneContacts;
  document?: Document;
  events?: EventTarget;
  clock?: () => number;
  minRefreshMs?: number;
}

/** Keeps the names while the page is visible, and forgets them when the app goes to the background. */
export function createDeviceContactNameStore({
  getOwner,
  onChange,
  read = readDeviceContactNames,
  readFresh = read === readDeviceContactNames
    ? (options) => readDeviceContactNames({ ...options, refresh: true })
    : undefined,
  plugin = window.QuilbaPlugins?.PhoneContacts,
  document = window.document,
  events = window,
  clock = Date.now,
  minRefreshMs = 60_000,
}: DeviceContactNameStoreOptions) {
  const life = createLifetime();
  const runs = createTickets(getOwner);
  const freshAt = new Map<string, number>();
  let known: { owner: string | null; names: ReadonlyMap<string, string> } = { owner: null, names: new Map() };

  function useNames(owner: string | null, aliases: readonly DeviceContactAlias[] = []): void {
    const names = new Map(aliases.map(({ id, name }) => [id, name]));
    const isSame = sameData([...names], [...known.names]);
    known = { owner, names };
    if (!isSame) onChange();
  }

  async function refresh(): Promise<void> {
    if (life.ended) return;
    const run = runs.take();
    const owner = getOwner();
    if (!owner || document.hidden) return useNames(null);
    if (owner !== known.owner) useNames(owner);
    const isCurrent = () => !life.ended && run.isCurrent() && !document.hidden;
    const names = await read({ owner, isCurrent }).catch(orElse([]));
    if (!isCurrent()) return;
    useNames(owner, names);
    if (!readFresh || clock() - (freshAt.get(owner) ?? -Infinity) < minRefreshMs) return;
    freshAt.set(owner, clock());
    const fresh = await readFresh({ owner, isCurrent }).catch(orElse(null));
    if (fresh && isCurrent()) useNames(owner, fresh);
  }

  /** Reads the names at once, because the phone's address book has changed. */
  async function readChangedBook(): Promise<void> {
    freshAt.delete(getOwner() ?? "");
    await refresh();
  }

  async function listenToPhone(): Promise<void> {
    const listener = await plugin?.addListener?.("contactsChanged", readChangedBook);
    life.own(() => void listener?.remove().catch(unheard));
  }

  life.listen(events, ["focus", "pageshow", "quilba-online"], refresh);
  life.listen(document, "visibilitychange", refresh);
  life.listen(events, "quilba-phonebook-changed", readChangedBook);
  life.listen(events, "pagehide", () => {
    runs.expire();
    useNames(null);
  });
  // if the plugin can't tell about changes, the shell's event does
  listenToPhone().catch(unheard);

  return {
    refresh,
    /** The name in the phone's address book, or else the fallback. */
    name: (peer: string, fallback: string): string => (known.owner === getOwner() && known.names.get(peer)) || fallback,
    stop(): void {
      life.end();
      runs.expire();
      useNames(null);
    },
  };
}

export type DeviceContactNameStore = ReturnType<typeof createDeviceContactNameStore>;
