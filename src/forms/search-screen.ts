import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import type { App } from "../shell/app";
import { mountNearCards } from "./near-cards";
import { readFilter, type SearchFilter, saveFilter } from "./search-filter";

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

export function searchForm(filter: SearchFilter, choices?: Markup): Markup {
  const field = (name: string, label: string, placeholder: string) =>
    html`<input name="${name}" maxlength="100" enterkeyhint="search" autocomplete="off" value="${filter[name]}" aria-label="${label}" placeholder="${placeholder}">`;
  return html`<form id="searchForm" role="search">
    ${field("q", "Что ищем", "Что ищем? Имя, @ник или предложение")}
    ${field("country", "Страна поиска", "Весь мир / страна")}
    ${field("city", "Город поиска", "Город / везде")}
    ${field("district", "Район поиска", "Район / любой")}
    ${choices}
    <button id="demoFindPerson" type="submit">Найти</button></form>`;
}

/** What is looked for now is what the form is drawn with: only what was typed since waits for a press. */
export function settle(form: HTMLFormElement): SearchFilter {
  for (const field of form.elements) {
    if (field instanceof HTMLInputElement) field.defaultValue = field.value;
    if (field instanceof HTMLSelectElement)
      for (const option of field.options) option.defaultSelected = option.selected;
  }
  return Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value).trim()]));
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
  show(items: readonly Item[]): void;
}

interface Found<Item> {
  query: string;
  /** The first page. */
  reply: unknown;
  items: readonly Item[];
  isWhole: boolean;
}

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
    const fields = Object.entries(filter).filter(([, value]) => value !== "");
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

  function open(owner: string, filter: SearchFilter): Page<Item> {
    close();
    const life = createLifetime();
    fill(
      main,
      html`${options.head()}${searchForm(filter, options.choices?.(filter))}
        <div class="${options.className}"></div><div hidden>${options.nothing}</div>`,
    );
    const root = main.querySelector(`.${options.className}`) as HTMLElement;
    const list = mountNearCards<Item>({
      ...{ root, scroller: main, life, attribute: options.attribute },
      key: ({ id }) => id,
      card: (item) => options.card(item, owner),
      onEnd: readOn,
    });
    const form = main.querySelector("#searchForm") as HTMLFormElement;
    const page: Page<Item> = {
      ...{ owner, filter, life, form, parts: [...main.children], place: 0 },
      show(items) {
        list.set(items);
        (root.nextElementSibling as HTMLElement).hidden = items.length > 0;
      },
    };
    form.onsubmit = async (event) => {
      event.preventDefault();
      page.filter = settle(form);
      saveFilter(owner, route, page.filter);
      try {
        const found = await find(page.filter, life);
        if (found) page.show(found);
      } catch (error) {
        if (!life.ended) notice(messageOf(error));
      }
    };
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
      const filter = before?.filter ?? readFilter(owner, route);
      const items = await find(filter, life);
      if (!items) return;
      const page = stand(owner) ?? open(owner, filter);
      page.show(items);
    },

    /** Something else takes the screen for this visit; `draw` brings the list back to where it was. */
    leave(life: Lifetime): void {
      closeAfter(life);
      if (standing?.form.isConnected) standing.place = main.scrollTop;
    },
  };
}
