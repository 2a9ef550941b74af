import { readFormData } from "../forms/form-data";
import type { PageAccount } from "../frame/page-account";
import { readFresh } from "../kit/fresh-read";
import { isInsideApp } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { type AddressBookContact, readContact, readContacts } from "./address-book";
import { demoContactBook } from "./demo-contact-book";
import { formatPhoneInput } from "./phone-format";

/** What the form holds. `id` is empty for a new entry, `phone` as it was typed. */
export interface ContactFields extends AddressBookContact {
  phone_country: string;
}

export interface ReadBook {
  contacts: AddressBookContact[];
  /** False: the server didn't answer, and this is an old copy. It can be read, and must not be written back. */
  isFresh: boolean;
}

/** Where the entries are kept. */
export interface ContactBook {
  read(): Promise<ReadBook>;
  /** Answers the entry as it was stored. */
  save(fields: ContactFields): Promise<AddressBookContact>;
  remove(id: string): Promise<void>;
}

/** The number as it identifies a person, or an error that tells what is wrong with it. */
const phoneOf = ({ phone, phone_country }: ContactFields): string => phone && formatPhoneInput(phone, phone_country);

/** On this very machine the page is only being tried out: nothing that is written in it reaches the server. */
export const isTriedOut = (): boolean => ["localhost", "127.0.0.1"].includes(location.hostname) && !isInsideApp();

function createDeviceBook({ owner, follow }: PageAccount): ContactBook {
  const handle = async (body?: Record<string, unknown>) => {
    try {
      return await demoContactBook.handle(body, () => readFresh("address-book", owner));
    } catch (error) {
      follow(error);
      throw error;
    }
  };
  return {
    // the device has the newest word on whatever was changed here
    read: async () => ({ contacts: readContacts(await handle()), isFresh: true }),
    save: async (fields) =>
      handle({ ...fields, action: "save", phone: phoneOf(fields) }) as Promise<AddressBookContact>,
    async remove(id) {
      await handle({ action: "delete", id });
    },
  };
}

/** The address book that the server keeps for the account. */
function createServerBook({ owner, api, follow }: PageAccount): ContactBook {
  return {
    async read() {
      try {
        const { replies, isFresh } = await readFormData({ api }, owner, ["address-book"]);
        return { contacts: readContacts(replies[0]), isFresh };
      } catch (error) {
        follow(error);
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
