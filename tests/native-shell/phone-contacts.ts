/** The phone's own address book, and the app's access to it. */
export interface PhoneBook {
  /** "prompt": Android asks the user at the first read. */
  access: "granted" | "limited" | "denied" | "prompt";
  /** The user's answer to that question. */
  answer: "granted" | "limited" | "denied";
  entries: { deviceId?: string; name?: string; phones?: string[]; emails?: string[] }[];
  /** How many entries the phone can read. A large address book may be read only in part. */
  readable: number;
  /** How long a read takes. */
  readMs: number;
  /** How often the whole address book was read. */
  reads: number;
  /** Changes an entry, as the user does in the phone's own app. */
  change: (place: number, entry: PhoneBook["entries"][number]) => void;
}

declare global {
  interface Phone {
    book: PhoneBook;
  }
  interface Window {
    phone: Phone;
  }
}

export function phoneContacts(): void {
  const listeners = new Set<() => void>();
  const book: PhoneBook = {
    access: "granted",
    answer: "granted",
    entries: [],
    readable: Number.POSITIVE_INFINITY,
    readMs: 50,
    reads: 0,
    change(place, entry) {
      book.entries[place] = entry;
      window.dispatchEvent(new Event("quilba-phonebook-changed"));
      for (const listener of listeners) listener();
    },
  };
  window.phone = Object.assign(window.phone ?? {}, { book });

  async function readGranted() {
    if (book.access !== "granted" && book.access !== "limited") throw new Error("Нет доступа к контактам телефона");
    book.reads += 1;
    await new Promise((done) => setTimeout(done, book.readMs));
    // the bridge passes everything as JSON
    const all = JSON.parse(JSON.stringify(book.entries)) as PhoneBook["entries"];
    // with limited access, the app sees every second entry
    if (book.access === "limited")
      return { contacts: all.filter((_, place) => place % 2 === 0), complete: false, permission: "limited" };
    return { contacts: all.slice(0, book.readable), complete: all.length <= book.readable };
  }

  const PhoneContacts: QuilbaPhoneContacts = {
    openSettings: async () => window.QuilbaDevice?.openSettings?.(),
    async read() {
      if (book.access === "prompt") book.access = book.answer;
      return readGranted();
    },
    readGranted,
    checkPermissions: async () => ({ contacts: book.access }),
    async addListener(_, listener) {
      listeners.add(listener);
      return { remove: async () => listeners.delete(listener) };
    },
  };
  window.QuilbaPlugins = Object.assign(window.QuilbaPlugins ?? {}, { PhoneContacts });
}
