import type { PageAccount } from "../frame/page-account";
import type { AddressBookContact } from "./address-book";
import type { ContactBook } from "./contact-book";

/** Shared by the parts of the contacts page. */
export interface ContactsPage extends PageAccount {
  book: ContactBook;
  /** Writes the status line. */
  tell: (text: string) => void;
  /** Reads the address book again and shows it. */
  load: () => Promise<void>;
  /** The entries as they were last shown. */
  getContacts: () => readonly AddressBookContact[];
}
