import { createTickets } from "../kit/ticket";

/** First the entries, then who of them is a member: that takes longer. A newer load makes every older one void. */
export interface ContactLoaderOptions<Contacts, Members> {
  readContacts: () => Promise<Contacts>;
  readMembers: () => Promise<Members>;
  showContacts: (contacts: Contacts) => void;
  /** Gets an empty list when nobody could tell. */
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
