/*
 * Shows the address book as a long list with a search field and a menu for each entry. Entries and
 * memberships arrive separately through the two returned functions, and each of them redraws the
 * list under the current search. A press is led back to its entry by the id in the row and opens
 * either the details or the menu. A menu that is open meanwhile is refilled when the memberships
 * change.
 */
import { mountLongList } from "../forms/long-list";
import { closeFromOutside, openDialog } from "../kit/dialogs";
import { initials } from "../kit/formats";
import { elementOf, fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { createTextSearch, foldText } from "../kit/search-text";
import type { AddressBookContact, AddressBookMatch } from "./address-book";
import { type ContactAction, type ContactActions, type ContactRow, contactMenu, type Membership } from "./contact-menu";
import { numberDigits, numberSearch } from "./number-search";

export interface ContactListOptions {
  root: HTMLElement;
  /** The element that scrolls the list. */
  scroller: HTMLElement;
  search: HTMLInputElement;
  /** Shows all details of an entry. */
  open: (row: ContactRow) => void;
  actions: ContactActions;
  life: Lifetime;
}

/**
 * Empty fields are dropped, so a phone and a comment without an e-mail address give "phone ·
 * comment" with no stray dot.
 */
const details = ({ phone, email, comment, info }: AddressBookContact) =>
  [phone, email, comment, info].filter(Boolean).join(" · ");

/**
 * The avatar goes by the member's id where there is a match, else by the entry's own. The details
 * are hidden from screen readers, which would otherwise read them out as part of the button's
 * name.
 */
const row = ({ contact, match }: ContactRow): Markup => {
  const { id, name } = contact;
  return html`<div class="contact${match && html` member`}" role="listitem" data-entry="${id}">
    <span class="avatar" data-peer-avatar="${match?.member ?? id}" aria-hidden="true">${initials(name)}</span>
    <button type="button" ><span class="unseen">Открыть контакт </span><b dir="auto">${name}</b><small aria-hidden="true">${details(contact)}</small></button>
    <button class="icon-only" type="button" data-icon="menu" data-menu aria-haspopup="dialog" aria-label="Действия с контактом ${name}">⋮</button></div>`;
};

/**
 * The entries that match the search. There may be very many, so only the rows near the visible part are in the page.
 */
export function mountContactList({ root, scroller, search, open, actions, life }: ContactListOptions) {
  const list = elementOf(html`<div role="list" aria-label="Контакты" tabindex="-1"></div>`);
  const nobody = elementOf(html`<p class="nobody" hidden>В вашей телефонной книге совпадений нет.</p>`);
  root.replaceChildren(list, nobody);
  let entries: readonly AddressBookContact[] = [];
  /** The searchable text of each entry, prepared once. */
  let texts: string[] = [];
  // `numbers` and `texts` have the order of `entries`, and the search finds them by position, so
  // all three must be replaced together.
  let numbers: string[] = [];
  // The keys are the ids of entries, not of members.
  let matches = new Map<string, AddressBookMatch>();
  let membership: Membership = "checking";
  // Keeps the remark about no matches hidden until the first entries have arrived.
  let isLoaded = false;
  /** Updates the open menu, whose actions depend on whether the entry is a member. */
  let refillMenu: (() => void) | null = null;

  // The match is looked up at each use and not kept with the entry, so new memberships show
  // without new entries.
  const rowOf = (contact: AddressBookContact): ContactRow => ({ contact, match: matches.get(contact.id) });
  const rows = mountLongList<AddressBookContact>({
    list,
    scroller,
    life,
    rowHeight: 70,
    attribute: "data-entry",
    key: ({ id }) => id,
    draw: (contact) => row(rowOf(contact)),
  });

  // `isOther` is true only when the user has changed the search, and stays false when new data are
  // drawn under the same one.
  function drawFound(isOther = false): void {
    const hasWords = createTextSearch(search.value);
    const isSearched = numberSearch(search.value);
    // An entry is found by its words or by its number. When `numberSearch` returns nothing to
    // search with, the words alone decide.
    const isFound = (place: number) => hasWords(texts[place] ?? "") || isSearched?.(numbers[place] ?? "");
    const found = search.value.trim() ? entries.filter((_, place) => isFound(place)) : entries;
    rows.set(found, { isOther });
    nobody.hidden = found.length > 0 || !isLoaded;
  }

  // Gives null outside a row, and also when the entry has left the book since the row was drawn.
  function rowAt(element: Element): ContactRow | null {
    const id = element.closest<HTMLElement>("[data-entry]")?.dataset.entry;
    const entry = entries.find((contact) => contact.id === id);
    return entry ? rowOf(entry) : null;
  }

  function showMenu({ contact }: ContactRow): void {
    const dialog = openDialog(html`<dialog class="sheet contact-menu" aria-label="${contact.name}">
      <h2 dir="auto">${contact.name}</h2><div role="group" aria-label="${contact.name}"></div><button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
    closeFromOutside(dialog);
    const place = dialog.querySelector("div") as HTMLElement;
    let drawn = "";
    refillMenu = () => {
      const menu = contactMenu(rowOf(contact), membership, actions);
      // An unchanged menu is left alone, because filling it again would replace the buttons and
      // lose the focus.
      if (menu.text !== drawn) fill(place, menu);
      drawn = menu.text;
    };
    // The group is empty until this call, so it must come before the search for a button to focus.
    refillMenu();
    place.querySelector("button")?.focus();
    // Without this, later memberships would still be drawn into the closed dialog.
    dialog.addEventListener("close", () => {
      refillMenu = null;
    });
    // The handler sits on the group, which outlives its refilled buttons. The match is read at the
    // press, so the action gets the latest one, and a link without `data-do` starts no action
    // here.
    place.onclick = ({ target }) => {
      const pressed = target instanceof Element ? target.closest<HTMLElement>("button, a") : null;
      if (!pressed) return;
      dialog.close();
      actions[pressed.dataset.do as ContactAction]?.(contact, matches.get(contact.id));
    };
  }

  // One listener on the list serves all rows, since rows come and go with scrolling.
  life.listen(list, "click", ({ target }) => {
    const pressed = target instanceof Element ? target.closest("button") : null;
    const of = pressed && rowAt(pressed);
    if (of) (pressed.matches("[data-menu]") ? showMenu : open)(of);
  });
  life.listen(search, "input", () => drawFound(true));

  return {
    showContacts(contacts: readonly AddressBookContact[]): void {
      entries = contacts;
      texts = contacts.map(({ name, phone, email, comment, info }) =>
        foldText([name, phone, email, comment, info].join(" ")),
      );
      numbers = contacts.map(({ phone }) => numberDigits(phone));
      isLoaded = true;
      drawFound();
    },
    showMembers(found: Map<string, AddressBookMatch>, state: Membership): void {
      matches = found;
      membership = state;
      drawFound();
      // Comes after both assignments, because the menu reads the new matches and the new state.
      refillMenu?.();
    },
  };
}
