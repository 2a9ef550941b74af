/*
 * Keeps an address book on the device as two layers in one stored record: `remote`, the last copy
 * of the server's entries, and `local`, the changes made here. Reading refreshes the first layer
 * if the server answers, then merges both and leaves out hidden rows. Saving, deleting and
 * importing touch only the device. Each operation first takes the owner and epoch from the store
 * and hands them to `changeBook`, which fails if the record can't be changed for that identity.
 * The vCard writer stands apart from this and needs no store.
 */
import { isRecord, statusOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { changeRecord } from "../store/device-record";
import type { OfflineIdentity, RecordStore } from "../store/offline-store";
import * as offlineStore from "../store/offline-store";
import type { AddressBookContact } from "./address-book";
import type { ImportRow } from "./contact-vcard-import";
import { type ImportCounts, importInto, newContactId } from "./demo-contact-import";
import {
  cutFields,
  type DemoContactBookSnapshot,
  emptySnapshot,
  type LocalContact,
  mergeRows,
  readRows,
  readSnapshot,
} from "./demo-contact-snapshot";

/**
 * Backslashes go first, or those added for line breaks and commas would be doubled. "a;b" becomes
 * "a\;b", and a CRLF ends up as one "\n" because the carriage return is dropped.
 */
const escaped = (text: string): string =>
  text.replace(/\\/g, "\\\\").replace(/\r/g, "").replace(/\n/g, "\\n").replace(/[;,]/g, "\\$&");

/** The entry as a vCard that a phone can import. */
export function contactVcard({
  name = "",
  phone = "",
  email = "",
  comment = "",
  info = "",
}: Partial<Omit<AddressBookContact, "id">>): string {
  const isAddress = /^https?:\/\//i.test(info);
  // Text in `info` that isn't a web address has no property of its own in the card, so it joins
  // the note.
  const note = [comment, isAddress ? "" : info].filter(Boolean).join("\n");
  const lines = [
    "BEGIN:VCARD",
    "VERSION:3.0",
    `FN:${escaped(name)}`,
    `TEL:${escaped(phone)}`,
    `EMAIL:${escaped(email)}`,
    `NOTE:${escaped(note)}`,
    ...(isAddress ? [`URL:${escaped(info)}`] : []),
    "END:VCARD",
  ];
  return lines.map((line) => `${line}\r\n`).join("");
}

const path = "demo-contact-book/v1";

function savedRow(body: Record<string, unknown>, id: string): LocalContact {
  const text = (field: string) => String(body[field] ?? "").trim();
  const [name, phone, email] = [text("name"), text("phone"), text("email")];
  // A name alone isn't enough: there must be a phone number or an email address too. Values are
  // trimmed before this, so spaces count as empty.
  if (!name || !(phone || email)) throw new Error("Укажите имя и телефон либо почту");
  return cutFields({ id, name, phone, email, comment: text("comment"), info: text("info"), hidden: false });
}

/** An address book for the trial at localhost. Changes stay on the device, on top of a copy of the server's entries. */
export function createDemoContactBook({ store = offlineStore }: { store?: RecordStore } = {}) {
  async function identity(): Promise<OfflineIdentity> {
    const { owner, epoch } = await store.offlineIdentity();
    if (!owner) throw new Error("Войдите в демо");
    return { owner, epoch };
  }

  /** If `step` returns nothing, nothing is written. */
  async function changeBook(
    who: OfflineIdentity,
    step: (old: DemoContactBookSnapshot) => DemoContactBookSnapshot | undefined,
  ): Promise<void> {
    const done = await changeRecord(store, who, path, readSnapshot, (old) => step(old ?? emptySnapshot));
    if (!done) throw new Error("Аккаунт изменился");
  }

  async function readContacts(readRemote: () => Promise<unknown>): Promise<AddressBookContact[]> {
    // Taken before the request, so the reply is filed under the account that asked for it, however
    // long the server takes.
    const who = await identity();
    try {
      const reply = await readRemote();
      if (!Array.isArray(reply)) throw new Error("Некорректная адресная книга");
      const remote = readRows(reply);
      // An unchanged reply causes no write. A changed one replaces `remote` alone, so the local
      // changes survive.
      await changeBook(who, (old) => (sameData(old.remote, remote) ? undefined : { ...old, remote }));
    } catch (error) {
      // after any other failure the copy on the device is used
      if ([401, 403, 409].includes(statusOf(error))) throw error;
    }
    // The result comes from the device even after a successful request, since only the merge
    // contains the local changes.
    const rows = mergeRows(readSnapshot((await store.loadSnapshot(who.owner, path))?.value));
    // Hidden rows have to take part in the merge, where they cover deleted server entries, and are
    // dropped only afterwards.
    return [...rows.values()].filter(({ hidden }) => !hidden);
  }

  async function writeContact(body: Record<string, unknown>): Promise<LocalContact> {
    const { action } = body;
    if (action !== "save" && action !== "delete") throw new Error("Действие недоступно в демо");
    const who = await identity();
    // An empty id counts as none and gets a new one.
    const id = String(body.id || newContactId());
    let row: LocalContact = { id, name: "", phone: "", email: "", comment: "", info: "", hidden: true };
    if (action === "save") row = savedRow(body, id);
    await changeBook(who, (old) => {
      // The order of the spreads matters: blanks first, then the entry as it stands, then
      // `hidden`. An unknown id leaves the blanks in place.
      if (action === "delete") row = { ...row, ...mergeRows(old).get(id), hidden: true };
      // Drops the earlier local row with this id, so repeated edits don't pile up.
      return { ...old, local: [...old.local.filter((other) => other.id !== id), row] };
    });
    return row;
  }

  return {
    /** Without a body, returns the entries. With a body, saves or deletes an entry and returns it. */
    handle: async (body: unknown, readRemote: () => Promise<unknown>): Promise<AddressBookContact[] | LocalContact> =>
      isRecord(body) ? writeContact(body) : readContacts(readRemote),

    /** Imports either all rows or, when one fails, none. `countryCode` is for numbers without one. */
    async importBatch(rows: readonly ImportRow[], countryCode?: string): Promise<ImportCounts> {
      if (!Array.isArray(rows)) throw new Error("Некорректная телефонная книга");
      const who = await identity();
      let counts: ImportCounts = { added: 0, updated: 0, skipped: 0 };
      // All rows are worked through in one step. If a row throws, the step ends before anything is
      // written, so earlier rows aren't kept either.
      await changeBook(who, (old) => {
        const done = importInto(old, rows, countryCode);
        counts = done.counts;
        // When all rows are skipped, nothing is written, yet the counts are still returned.
        return counts.added + counts.updated > 0 ? done.next : undefined;
      });
      return counts;
    },
  };
}

export const demoContactBook = createDemoContactBook();
