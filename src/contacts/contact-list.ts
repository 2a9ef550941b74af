import { initials } from "../kit/formats";
import { elementOf, fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import type { AddressBookContact, AddressBookMatch } from "./address-book";
import { type ContactAction, type ContactActions, type ContactRow, contactMenu, type Membership } from "./contact-menu";
import { mountLongList } from "./long-list";

export interface ContactListOptions {
  root: HTMLElement;
  /** What scrolls the list. */
  scroller: HTMLElement;
  search: HTMLInputElement;
  /** Shows an entry with all that is written down. */
  open: (row: ContactRow) => void;
  actions: ContactActions;
  life: Lifetime;
}

const details = ({ phone, email, comment, info }: AddressBookContact) =>
  [phone, email, comment, info].filter(Boolean).join(" · ");

const lower = (text: string): string => text.toLocaleLowerCase("ru");

const row = ({ contact, match }: ContactRow): Markup => {
  const { id, name } = contact;
  return html`<div class="contact${match && html` member`}" role="listitem" data-entry="${id}">
    <span class="avatar" data-peer-avatar="${match?.member ?? id}" aria-hidden="true">${initials(name)}</span>
    <button type="button" data-open aria-label="Открыть контакт ${name}"><b dir="auto">${name}</b><small>${details(contact)}</small></button>
    <details class="more"><summary class="icon-only" data-icon="menu" aria-label="Действия с контактом ${name}">⋮</summary><div role="group" aria-label="${name}"></div></details></div>`;
};

/** The entries that fit the search. However many there are, only those near the view are in the page. */
export function mountContactList({ root, scroller, search, open, actions, life }: ContactListOptions) {
  const list = elementOf(html`<div role="list" aria-label="Контакты" tabindex="-1"></div>`);
  const nobody = elementOf(html`<p class="nobody" hidden>В вашей телефонной книге совпадений нет.</p>`);
  root.replaceChildren(list, nobody);
  let entries: { contact: AddressBookContact; text: string }[] = [];
  let matches = new Map<string, AddressBookMatch>();
  let membership: Membership = "checking";
  let isLoaded = false;

  const rowOf = (contact: AddressBookContact): ContactRow => ({ contact, match: matches.get(contact.id) });
  const rows = mountLongList<ContactRow>({
    ...{ list, scroller, life, rowHeight: 70, attribute: "data-entry" },
    key: ({ contact }) => contact.id,
    draw: row,
  });

  function draw(isOther = false): void {
    const query = lower(search.value.trim());
    const found = query ? entries.filter(({ text }) => text.includes(query)) : entries;
    rows.set(
      found.map(({ contact }) => rowOf(contact)),
      { isOther },
    );
    nobody.hidden = found.length > 0 || !isLoaded;
    for (const menu of list.querySelectorAll<HTMLDetailsElement>("details[open]")) fillMenu(menu);
  }

  function rowAt(element: Element): ContactRow | null {
    const id = element.closest<HTMLElement>("[data-entry]")?.dataset.entry;
    const entry = entries.find(({ contact }) => contact.id === id);
    return entry ? rowOf(entry.contact) : null;
  }

  function fillMenu(menu: HTMLDetailsElement): void {
    const of = rowAt(menu);
    const place = menu.querySelector("div");
    if (of && place) fill(place, contactMenu(of, membership, actions));
  }

  /** Answers whether one was open. */
  function closeMenus(except?: Element | null): boolean {
    const opened = [...list.querySelectorAll<HTMLDetailsElement>("details[open]")].filter((menu) => menu !== except);
    for (const menu of opened) menu.open = false;
    return opened.length > 0;
  }

  life.listen(list, "click", ({ target }: MouseEvent) => {
    if (!(target instanceof Element)) return;
    const menu = target.closest<HTMLDetailsElement>("details.more");
    closeMenus(menu);
    // its rows are made when somebody wants to see them
    if (menu && !menu.open) return fillMenu(menu);
    const pressed = target.closest<HTMLElement>("button, a");
    const of = pressed && rowAt(pressed);
    if (!of) return;
    if (menu) {
      menu.open = false;
      menu.querySelector("summary")?.focus({ preventScroll: true });
    }
    if (pressed.matches("[data-open]")) open(of);
    else actions[pressed.dataset.do as ContactAction]?.(of.contact, of.match);
  });
  life.listen(document, "keydown", ({ key }: KeyboardEvent) => {
    if (key === "Escape") closeMenus();
  });
  life.listen(search, "input", () => draw(true));

  return {
    showContacts(contacts: readonly AddressBookContact[]): void {
      entries = contacts.map((contact) => ({
        contact,
        text: lower([contact.name, contact.phone, contact.email, contact.comment, contact.info].join(" ")),
      }));
      isLoaded = true;
      draw();
    },
    showMembers(found: Map<string, AddressBookMatch>, state: Membership): void {
      matches = found;
      membership = state;
      draw();
    },
    closeMenus,
  };
}
