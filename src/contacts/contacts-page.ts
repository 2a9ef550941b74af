import type { PageAccount } from "../frame/page-account";
import type { AddressBookContact } from "./address-book";
import type { ContactBook } from "./contact-book";

/** What the parts of the contacts page share. */
export interface ContactsPage extends PageAccount {
  book: ContactBook;
  /** The one line that says how an action went, or how far it is. */
  tell: (text: string) => void;
  /** Reads the book anew and shows it. */
  load: () => Promise<void>;
  /** As they were last shown. */
  getContacts: () => readonly AddressBookContact[];
}
