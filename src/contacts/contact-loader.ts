import { createTickets } from "../kit/ticket";

/**
 * Loads the entries first, and then which of them are members, because that takes longer. A new load cancels every
 * older one.
 */
export interface ContactLoaderOptions<Contacts, Members> {
  readContacts: () => Promise<Contacts>;
  readMembers: () => Promise<Members>;
  showContacts: (contacts: Contacts) => void;
  /** Gets an empty list when the members couldn't be read. */
  showMembers: (members: Members | []) => void;
}

export function createContactLoader<Contacts, Members>({
  readContacts,
  readMembers,
  showContacts,
  showMembers,
}: ContactLoaderOptions<Contacts, Members>): () => Promise<void> {
  const loads = createTickets();
  return async () => {
    const { isCurrent } = loads.take();
    const reading = readMembers().catch((): [] => []);
    const contacts = await readContacts();
    if (!isCurrent()) return;
    showContacts(contacts);
    const members = await reading;
    if (isCurrent()) showMembers(members);
  };
}
