import { readFormData } from "../forms/form-data";
import { isRecord } from "../kit/records";
import { type AddressBookContact, readContact, readContacts } from "./address-book";
import type { PageAccount } from "./contact-account";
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

/** The address book that the server keeps for the account. */
export function createContactBook({ owner, api, follow }: PageAccount): ContactBook {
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
      const phone = fields.phone && formatPhoneInput(fields.phone, fields.phone_country);
      const reply = await api("address-book", { ...fields, action: "save", phone });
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
