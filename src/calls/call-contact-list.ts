import { phonebookWindow } from "../contacts/phonebook-window";
import { elementOf, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import type { Lifetime } from "../kit/lifetime";
import { type CallContact, filterCallContacts } from "./call-contacts";

/** A row and its place among those that were found. */
export interface ContactPlace {
  contact: CallContact;
  position: number;
  count: number;
}

export interface CallContactListOptions {
  root: HTMLElement;
  /** What scrolls the list: it has no scrolling of its own. */
  scroller: HTMLElement;
  row: (place: ContactPlace) => Markup;
  life: Lifetime;
}

const rowHeight = 80;
const nobody = "Контактов не найдено. Добавьте контакт или пригласите собеседника.";

/** How far the list has gone above the upper edge of what scrolls it. */
export const callListScrollTop = (viewport: Element, scroller: Element): number =>
  Math.max(0, scroller.getBoundingClientRect().top + scroller.clientTop - viewport.getBoundingClientRect().top);

/** The people to call, however many: only the rows near the view are in the page. */
export function mountCallContactList({ root, scroller, row, life }: CallContactListOptions) {
  const status = elementOf(html`<p role="status"></p>`);
  const list = elementOf(html`<div role="list" aria-label="Контакты для звонка" tabindex="0"></div>`);
  root.replaceChildren(status, list);
  let results: readonly CallContact[] = [];
  let query = "";
  let frame = 0;

  function draw(scrollTop = callListScrollTop(list, scroller)): void {
    if (life.ended) return;
    const shown = phonebookWindow(results, { scrollTop, height: scroller.clientHeight, rowHeight });
    const places = shown.rows.map((contact, index) => ({
      ...{ contact, position: shown.start + index + 1, count: shown.total },
    }));
    const focused = list.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
    patchList(list, places, "data-call-contact-id", ({ contact }) => contact.id, row);
    list.style.paddingBlock = `${shown.top}px ${shown.bottom}px`;
    // who went on with the keyboard goes on from here
    if (focused && document.activeElement !== focused)
      (focused.isConnected ? focused : list).focus({ preventScroll: true });
  }

  function schedule(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => draw());
  }

  life.listen(scroller, "scroll", schedule, { passive: true });
  const size = new ResizeObserver(schedule);
  size.observe(scroller);
  life.own(() => {
    size.disconnect();
    cancelAnimationFrame(frame);
  });

  /** Where the list has to stand so that the reader keeps his place. */
  function placeAfter(before: readonly CallContact[], position: number, isNewSearch: boolean): number {
    if (isNewSearch) return 0;
    const anchor = before[Math.floor(position / rowHeight)]?.id;
    const index = results.findIndex(({ id }) => id === anchor);
    if (index >= 0) return index * rowHeight + (position % rowHeight);
    return Math.min(position, Math.max(0, results.length * rowHeight - scroller.clientHeight));
  }

  return {
    set(contacts: readonly CallContact[], { search = "", loading = false, emptyText = nobody } = {}): void {
      if (life.ended) return;
      const before = results;
      const position = callListScrollTop(list, scroller);
      const isNewSearch = search !== query;
      query = search;
      results = filterCallContacts(contacts, search);
      const count = `Контактов: ${contacts.length} · найдено: ${results.length}`;
      const isWaiting = loading && contacts.length === 0;
      const text = isWaiting ? "Загружаем контакты…" : results.length || loading ? count : `${count} · ${emptyText}`;
      if (status.textContent !== text) status.textContent = text;
      list.hidden = results.length === 0;
      const wanted = position > 0 ? placeAfter(before, position, isNewSearch) : 0;
      draw(wanted);
      if (wanted !== position) scroller.scrollTop += wanted - position;
    },
  };
}

export type CallContactList = ReturnType<typeof mountCallContactList>;
