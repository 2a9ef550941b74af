import { mountLongList } from "../forms/long-list";
import { elementOf, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { type CallContact, filterCallContacts } from "./call-contacts";

export interface CallContactListOptions {
  root: HTMLElement;
  /** The element that scrolls; the list itself has no scrollbar. */
  scroller: HTMLElement;
  row: (contact: CallContact) => Markup;
  /** The end of the whole list is near. */
  onEnd?: () => void;
  /** Who searches wants to hear how many there are; on a page the count is there to be read. */
  isHeard?: boolean;
  life: Lifetime;
}

const nobody = "Контактов не найдено. Добавьте контакт или пригласите собеседника.";

/** The list of people to call. It may be very long, so only the rows near the visible part are in the page. */
export function mountCallContactList({ root, scroller, row, onEnd, isHeard, life }: CallContactListOptions) {
  const status = elementOf(html`<p role="status"${!isHeard && html` aria-live="off"`}></p>`);
  const list = elementOf(html`<div role="list" aria-label="Контакты для звонка" tabindex="0"></div>`);
  root.replaceChildren(status, list);
  let query = "";
  const rows = mountLongList<CallContact>({
    list,
    scroller,
    life,
    rowHeight: 80,
    attribute: "data-call-contact-id",
    key: ({ id }) => id,
    draw: row,
    onEnd: () => query === "" && onEnd?.(),
  });

  return {
    /** `isPart`: the server has more people than these. */
    set(
      contacts: readonly CallContact[],
      { search = "", loading = false, isPart = false, emptyText = nobody } = {},
    ): void {
      if (life.ended) return;
      const isOther = search !== query;
      query = search;
      const results = filterCallContacts(contacts, search);
      const count = `Контактов${isPart ? " больше" : ":"} ${contacts.length} · найдено: ${results.length}`;
      const isWaiting = loading && contacts.length === 0;
      const text = isWaiting ? "Загружаем контакты…" : results.length || loading ? count : `${count} · ${emptyText}`;
      if (status.textContent !== text) status.textContent = text;
      list.hidden = results.length === 0;
      rows.set(results, { isOther });
    },
  };
}

export type CallContactList = ReturnType<typeof mountCallContactList>;
