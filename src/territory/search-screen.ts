import type { App } from "../app/app";
import { createListRest } from "../forms/list-rest";
import { mountNearCards } from "../forms/near-cards";
import { createServerList } from "../forms/server-list";
import { createStandingScreens, whenLeft } from "../forms/standing-screens";
import { reportFault } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { sayFound } from "../kit/say";
import { loading } from "../kit/screen-parts";
import { bindSearch, filterForm } from "./search-form";
import { readFilter, type SearchFilter } from "./search-preferences";
import { query as queryOf } from "./search-query";

/** A screen that searches by words and place, such as people and communities. */
export interface SearchScreenOptions<Item extends { id: string }> {
  route: string;
  /** Drawn above the form. */
  head: () => Markup;
  /** Further fields beside the words and the place. */
  choices?: (filter: SearchFilter) => Markup;
  /** The API path of the list. */
  path: string;
  /** Parameters that every request contains. */
  always?: Record<string, string>;
  read: (reply: unknown) => readonly Item[];
  /**
   * The number of items for each request; the next request continues `after` the last id. Without it, all items come
   * at once.
   */
  pageSize?: number;
  /** The class of the list. */
  className: string;
  /** The attribute with the id of a card. */
  attribute: string;
  card: (item: Item, owner: string) => Markup;
  /** The item with what the app has learned of it since the answer; the same object, if that is nothing. */
  upToDate?: (item: Item) => Item;
  nothing: Markup;
}

interface Found<Item> {
  query: string;
  /** The reply with the first items. */
  reply: unknown;
  items: readonly Item[];
  isWhole: boolean;
}

export function createSearchScreen<Item extends { id: string }>(
  app: Pick<App, "main" | "state" | "api" | "getOwner" | "notice">,
  options: SearchScreenOptions<Item>,
) {
  const { main, state, api, getOwner } = app;
  const { route, path, pageSize = Number.POSITIVE_INFINITY, upToDate = (item: Item) => item } = options;
  const nothing: Found<Item> = { query: "", reply: null, items: [], isWhole: true };
  let found = nothing;
  /** The list for which further items are being read. */
  let continued: readonly Item[] | null = null;

  const pathOf = (query: string) => (query ? `${path}?${query}` : path);
  const without = (items: readonly Item[], known: readonly Item[]) => {
    const ids = new Set(known.map(({ id }) => id));
    return items.filter(({ id }) => !ids.has(id));
  };

  const queryFor = (filter: SearchFilter) =>
    String(
      new URLSearchParams([
        ...queryOf(route, filter, state.me?.profile ?? null),
        ...Object.entries(options.always ?? {}),
      ]),
    );

  /** What is found with this reply. */
  function withReply(query: string, reply: unknown): Found<Item> {
    // an unchanged reply is the same object, so the list stays the same, too
    if (reply === found.reply && query === found.query) return found;
    const first = options.read(reply);
    // for the same search, the items that were read further down stay in the list
    const rest = first.length >= pageSize && query === found.query ? without(found.items, first) : [];
    const isWhole = rest.length > 0 ? found.isWhole : first.length < pageSize;
    return { query, reply, items: rest.length > 0 ? [...first, ...rest] : first, isWhole };
  }

  /** Reads the next items when the end of the list is near. */
  async function readOn(): Promise<void> {
    const { query, items, isWhole } = found;
    const last = items.at(-1);
    if (continued === items || isWhole || !last) return;
    continued = items;
    try {
      const next = await api(pathOf(`${query}${query && "&"}after=${encodeURIComponent(last.id)}`));
      if (found.items !== items) return;
      const more = without(options.read(next), items);
      found = { ...found, items: [...items, ...more], isWhole: more.length < pageSize };
      pages.current()?.show(found.items);
    } catch (error) {
      reportFault(error);
      // scrolling further down tries again
      continued = null;
    }
  }

  function open(before?: { found: Found<Item>; top: number }) {
    const owner = getOwner() ?? "";
    const life = createLifetime();
    let filter = readFilter(owner, route);
    const { profile = null } = state.me ?? {};
    const fields = filterForm({ scope: route, filter, profile, choices: options.choices?.(filter) });
    fill(
      main,
      html`${options.head()}${fields}<h2 class="unseen">Найдено</h2><div class="${options.className}"></div><div></div>`,
    );
    const form = main.querySelector("#searchForm") as HTMLFormElement;
    const root = main.querySelector(".place-search ~ div") as HTMLElement;
    const isCurrent = () => !life.ended && form.isConnected && getOwner() === owner;
    const list = mountNearCards<Item>({
      root,
      scroller: main,
      life,
      attribute: options.attribute,
      key: ({ id }) => id,
      card: (item) => options.card(item, owner),
      onEnd: readOn,
    });
    let query = "";
    const answers = createServerList<Found<Item>>({
      api,
      owner,
      isCurrent,
      path() {
        query = queryFor(filter);
        return pathOf(query);
      },
      read: (reply) => withReply(query, reply),
      show(next) {
        found = next;
        show(found.items);
      },
    });
    const rest = createListRest({
      place: root.nextElementSibling as HTMLElement,
      loading: loading(),
      isCurrent,
      read: answers.refresh,
    });

    function show(items: readonly Item[]): void {
      list.set(items.map(upToDate));
      rest.show(items.length === 0 && options.nothing);
    }

    bindSearch(form, {
      app,
      scope: route,
      owner,
      life,
      async redraw(wanted) {
        filter = wanted;
        return rest.refresh();
      },
      sayResult: () => sayFound(found.items.length, found.isWhole),
    });
    found = before?.found ?? nothing;
    if (found !== nothing) show(found.items);
    main.scrollTop = before?.top ?? 0;
    return { life, isCurrent, refresh: rest.refresh, show, parts: [...main.children] };
  }

  const pages = createStandingScreens(app, { open, placeOf: () => ({ found, top: main.scrollTop }) });
  /** The list while another view uses its route. */
  let aside: { page: ReturnType<typeof open>; top: number } | null = null;

  return {
    find: (id: string): Item | undefined => found.items.filter((item) => item.id === id).map(upToDate)[0],

    /** Draws the cards again that `upToDate` changes. */
    redraw(): void {
      if (found !== nothing) pages.current()?.show(found.items);
    },

    async draw(life: Lifetime, isReturn?: boolean): Promise<void> {
      if (aside && !aside.page.life.ended) {
        main.replaceChildren(...aside.page.parts);
        main.scrollTop = aside.top;
      }
      aside = null;
      await pages.screen(route)(life, isReturn);
    },

    /** Lets another view use the screen during this visit. `draw` then restores the list and its scroll position. */
    leave(life: Lifetime): void {
      const page = pages.current();
      if (page) aside = { page, top: main.scrollTop };
      whenLeft(app, route, life, () => aside?.page.life.end());
    },
  };
}
