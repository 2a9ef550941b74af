import { showListFailure } from "../forms/list-failure";
import { mountNearCards } from "../forms/near-cards";
import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import type { App } from "../shell/app";
import { bindSearch, filterForm } from "./search-form";
import { readFilter, type SearchFilter } from "./search-preferences";
import { query as queryOf } from "./search-query";

/** A screen that finds something by words and place: people, communities. */
export interface SearchScreenOptions<Item extends { id: string }> {
  route: string;
  /** What stands above the form. */
  head: () => Markup;
  /** More to choose from, beside the words and the place. */
  choices?: (filter: SearchFilter) => Markup;
  /** The list of the service that is searched, */
  path: string;
  /** and what is asked of it whatever the form says. */
  always?: Record<string, string>;
  read: (reply: unknown) => readonly Item[];
  /** It comes in pages of this many: the next one begins `after` an id. */
  pageSize?: number;
  /** Of the list as a whole. */
  className: string;
  /** Carries the id of a card. */
  attribute: string;
  card: (item: Item, owner: string) => Markup;
  nothing: Markup;
}

/** The screen as it stands there. Drawn anew, as when the connection is back, it keeps its place and what was typed. */
interface Page<Item> {
  owner: string;
  filter: SearchFilter;
  parts: Element[];
  form: HTMLFormElement;
  life: Lifetime;
  /** Where it was left when something else took the screen for a while. */
  place: number;
  /** Something has been found, or nobody: it stays until there is something newer. */
  hasList: boolean;
  show(items: readonly Item[]): void;
  fail(error: unknown): void;
}

interface Found<Item> {
  query: string;
  /** The first page. */
  reply: unknown;
  items: readonly Item[];
  isWhole: boolean;
}

const silence = html``;
const busy = html`<div aria-busy="true"><p role="status">Загружаем…</p></div>`;

export function createSearchScreen<Item extends { id: string }>(
  { main, state, api, getOwner, notice }: Pick<App, "main" | "state" | "api" | "getOwner" | "notice">,
  options: SearchScreenOptions<Item>,
) {
  const { route, path, pageSize = Number.POSITIVE_INFINITY } = options;
  const searches = createTickets();
  let standing: Page<Item> | null = null;
  const nothing: Found<Item> = { query: "", reply: null, items: [], isWhole: true };
  let found = nothing;
  /** The list that is just being continued. */
  let continued: readonly Item[] | null = null;

  const ask = (query: string) => api(query ? `${path}?${query}` : path);
  const without = (items: readonly Item[], known: readonly Item[]) => {
    const ids = new Set(known.map(({ id }) => id));
    return items.filter(({ id }) => !ids.has(id));
  };

  /** Null: somebody has gone on, or looks for something else by now. */
  async function find(filter: SearchFilter, life: Lifetime): Promise<readonly Item[] | null> {
    const ticket = searches.take();
    const fields = queryOf(route, filter, state.me?.profile ?? null);
    const query = String(new URLSearchParams([...fields, ...Object.entries(options.always ?? {})]));
    const reply = await ask(query);
    if (life.ended || !ticket.isCurrent()) return null;
    // the same answer comes as the same object, and gives the same list
    if (reply === found.reply && query === found.query) return found.items;
    const first = options.read(reply);
    // whoever comes back to the same search finds the place again that he had come to
    const rest = first.length >= pageSize && query === found.query ? without(found.items, first) : [];
    const isWhole = rest.length > 0 ? found.isWhole : first.length < pageSize;
    found = { query, reply, items: rest.length > 0 ? [...first, ...rest] : first, isWhole };
    return found.items;
  }

  /** The end of what was read is near. */
  async function readOn(): Promise<void> {
    const { query, items, isWhole } = found;
    const last = items.at(-1);
    if (continued === items || isWhole || !last) return;
    continued = items;
    try {
      const next = await ask(`${query}${query && "&"}after=${encodeURIComponent(last.id)}`);
      if (found.items !== items) return;
      const more = without(options.read(next), items);
      found = { ...found, items: [...items, ...more], isWhole: more.length < pageSize };
      standing?.show(found.items);
    } catch {
      // the next step down tries again
      continued = null;
    }
  }

  function close(): void {
    standing?.life.end();
    standing = null;
  }

  /** Its failure stands in the place of the list, as long as there is none. */
  async function refresh(page: Page<Item>, life: Lifetime): Promise<void> {
    try {
      const items = await find(page.filter, life);
      if (items) page.show(items);
    } catch (error) {
      if (life.ended) return;
      if (!page.hasList) page.fail(error);
      throw error;
    }
  }

  function open(owner: string, filter: SearchFilter): Page<Item> {
    close();
    const life = createLifetime();
    const form = filterForm({
      ...{ scope: route, filter, profile: state.me?.profile ?? null, choices: options.choices?.(filter) },
    });
    fill(main, html`${options.head()}${form}<div class="${options.className}"></div><div>${busy}</div>`);
    const root = main.querySelector(`.${options.className}`) as HTMLElement;
    const rest = root.nextElementSibling as HTMLElement;
    let told: Markup | undefined = busy;
    const tell = (markup: Markup) => {
      if (markup !== told) fill(rest, markup);
      told = markup;
    };
    const list = mountNearCards<Item>({
      ...{ root, scroller: main, life, attribute: options.attribute },
      key: ({ id }) => id,
      card: (item) => options.card(item, owner),
      onEnd: readOn,
    });
    const page: Page<Item> = {
      ...{ owner, filter, life, parts: [...main.children], place: 0, hasList: false },
      form: main.querySelector("#searchForm") as HTMLFormElement,
      show(items) {
        page.hasList = true;
        list.set(items);
        tell(items.length > 0 ? silence : options.nothing);
      },
      fail(error) {
        told = undefined;
        showListFailure(rest, error, () => {
          tell(busy);
          refresh(page, life).catch(() => undefined);
        });
      },
    };
    bindSearch(page.form, {
      ...{ app: { state, notice }, scope: route, owner, life },
      async redraw(wanted) {
        page.filter = wanted;
        await refresh(page, life);
      },
    });
    standing = page;
    return page;
  }

  /** The page that is there already, back on the screen if something else had taken it. */
  function stand(owner: string): Page<Item> | null {
    if (standing?.owner !== owner) return null;
    if (!standing.form.isConnected) {
      main.replaceChildren(...standing.parts);
      main.scrollTop = standing.place;
    }
    return standing;
  }

  /** The router names the next screen right after it has ended this one. */
  const closeAfter = (life: Lifetime) => life.own(() => queueMicrotask(() => state.route !== route && close()));

  return {
    find: (id: string): Item | undefined => found.items.find((item) => item.id === id),

    async draw(life: Lifetime): Promise<void> {
      const owner = getOwner() ?? "";
      closeAfter(life);
      const before = stand(owner);
      if (!before) found = nothing;
      const page = before ?? open(owner, readFilter(owner, route));
      // what stands there can still be read
      await refresh(page, life).catch((error: unknown) => page.hasList && notice(messageOf(error)));
    },

    /** Something else takes the screen for this visit; `draw` brings the list back to where it was. */
    leave(life: Lifetime): void {
      closeAfter(life);
      if (standing?.form.isConnected) standing.place = main.scrollTop;
    },
  };
}
