import { readFormData } from "../forms/form-data";
import type { PageAccount } from "../frame/page-account";
import { readFresh } from "../kit/fresh-read";
import { isInsideApp } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { type AddressBookContact, readContact, readContacts } from "./address-book";
import { demoContactBook } from "./demo-contact-book";
import { formatPhoneInput } from "./phone-format";

/** The values of the form. `id` is empty for a new entry, and `phone` is as the user typed it. */
export interface ContactFields extends AddressBookContact {
  phone_country: string;
}

export interface ReadBook {
  contacts: AddressBookContact[];
  /** False for an old copy, shown because the server didn't answer. It must not be written back. */
  isFresh: boolean;
}

/** Reads and changes the entries, on the server or on the device. */
export interface ContactBook {
  read(): Promise<ReadBook>;
  /** Returns the entry as it was stored. */
  save(fields: ContactFields): Promise<AddressBookContact>;
  remove(id: string): Promise<void>;
}

/** The normalised number; fails with a text that says what is wrong with it. */
const phoneOf = ({ phone, phone_country }: ContactFields): string => phone && formatPhoneInput(phone, phone_country);

/** At the address localhost the page is only a trial: no change reaches the server. */
export const isTriedOut = (): boolean => ["localhost", "127.0.0.1"].includes(location.hostname) && !isInsideApp();

function createDeviceBook({ owner, leaveIfSignedOut }: PageAccount): ContactBook {
  const handle = async (body?: Record<string, unknown>) => {
    try {
      return await demoContactBook.handle(body, () => readFresh("address-book", owner));
    } catch (error) {
      leaveIfSignedOut(error);
      throw error;
    }
  };
  return {
    // changes made here are stored on the device, so this list is always current
    read: async () => ({ contacts: readContacts(await handle()), isFresh: true }),
    save: async (fields) =>
      handle({ ...fields, action: "save", phone: phoneOf(fields) }) as Promise<AddressBookContact>,
    async remove(id) {
      await handle({ action: "delete", id });
    },
  };
}

/** The address book on the server. */
function createServerBook({ owner, api, leaveIfSignedOut }: PageAccount): ContactBook {
  return {
    async read() {
      try {
        const { replies, isFresh } = await readFormData({ api }, owner, ["address-book"]);
        return { contacts: readContacts(replies[0]), isFresh };
      } catch (error) {
        leaveIfSignedOut(error);
        throw error;
      }
    },
    async save(fields) {
      const reply = await api("address-book", { ...fields, action: "save", phone: phoneOf(fields) });
      const saved = readContact(reply);
      if (!saved) throw new Error("Нет подтверждения от сервера. Проверьте контакт перед повторным сохранением.");
      return saved;
    },
    async remove(id) {
      const reply = await api("address-book", { action: "delete", id });
      if (!isRecord(reply)) throw new Error("Нет подтверждения от сервера. Обновите список контактов.");
    },
  };
}

export const createContactBook = (account: PageAccount): ContactBook =>
  isTriedOut() ? createDeviceBook(account) : createServerBook(account);
