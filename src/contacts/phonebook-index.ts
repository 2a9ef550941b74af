import { isRecord } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import { numberDigits, numberSearch } from "./number-search";

/** One entry of the phone's address book. */
export interface PhonebookEntry {
  /** Its position in the phone's list. */
  key: string;
  /** The phone's id for the entry, or "". */
  deviceId: string;
  name: string;
  phones: string[];
  emails: string[];
}

export interface PhonebookIndex {
  size: number;
  /** All matching entries, in the phone's order. */
  search(query?: string): readonly PhonebookEntry[];
}

const textOf = (value: unknown): string => (typeof value === "string" ? value.trim() : "");
const textsOf = (list: unknown, one: unknown): string[] => [
  ...new Set([...(Array.isArray(list) ? list : []), one].map(textOf).filter(Boolean)),
];

function readEntry(value: unknown, place: number): PhonebookEntry {
  const { deviceId, name, phones, phone, emails, email } = isRecord(value) ? value : {};
  return {
    key: String(place),
    deviceId: typeof deviceId === "string" ? deviceId : "",
    name: textOf(name),
    phones: textsOf(phones, phone),
    emails: textsOf(emails, email),
  };
}

/** Keeps every entry, even without a name or a number. */
export const readPhonebookEntries = (contacts: readonly unknown[]): PhonebookEntry[] => contacts.map(readEntry);

/** Prepares the searchable text of every entry once. */
export function createPhonebookIndex(contacts: unknown): PhonebookIndex {
  if (!Array.isArray(contacts)) throw new Error("Не удалось прочитать телефонную книгу");
  const entries = readPhonebookEntries(contacts);
  const texts = entries.map(({ name, phones, emails }) => foldText([name, ...phones, ...emails].join(" ")));
  const numbers = entries.map(({ phones }) => phones.map(numberDigits));

  return {
    size: entries.length,
    search(query = "") {
      if (!query.trim()) return entries;
      const isFound = createTextSearch(query);
      const isSearched = numberSearch(query);
      return entries.filter(
        (_, place) => isFound(texts[place] ?? "") || (isSearched && numbers[place]?.some(isSearched)),
      );
    },
  };
}
