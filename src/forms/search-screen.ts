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
  /** Of the list as a whole. */
  className: string;
  /** Carries the id of a card. */
  attribute: string;
  card: (item: Item, owner: string) => Markup;
  nothing: Markup;
  /** What is found now: all of it, also what is far from the view. */
  onFound?: (items: readonly Item[]) => void;
}

function searchForm(filter: SearchFilter, choices: Markup | undefined): Markup {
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
function settle(form: HTMLFormElement): SearchFilter {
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

export function createSearchScreen<Item extends { id: string }>(
  { main, state, api, getOwner, notice }: Pick<App, "main" | "state" | "api" | "getOwner" | "notice">,
  options: SearchScreenOptions<Item>,
) {
  const { route, path } = options;
  const searches = createTickets();
  let standing: Page<Item> | null = null;
  let known: { reply: unknown; items: readonly Item[] } = { reply: null, items: [] };

  /** Null: somebody has gone on, or looks for something else by now. */
  async function find(filter: SearchFilter, life: Lifetime): Promise<readonly Item[] | null> {
    const ticket = searches.take();
    const fields = Object.entries(filter).filter(([, value]) => value !== "");
    const query = new URLSearchParams([...fields, ...Object.entries(options.always ?? {})]);
    const reply = await api(query.size > 0 ? `${path}?${query}` : path);
    if (life.ended || !ticket.isCurrent()) return null;
    // the same answer comes as the same object, and gives the same list
    if (reply !== known.reply) known = { reply, items: options.read(reply) };
    options.onFound?.(known.items);
    return known.items;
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
    });
    standing = {
      ...{ owner, filter, life, form: main.querySelector("#searchForm") as HTMLFormElement },
      ...{ parts: [...main.children], place: 0 },
      show(items) {
        list.set(items);
        (root.nextElementSibling as HTMLElement).hidden = items.length > 0;
      },
    };
    return standing;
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

  return {
    async draw(life: Lifetime): Promise<void> {
      const owner = getOwner() ?? "";
      // the router names the next screen right after it has ended this one
      life.own(() => queueMicrotask(() => state.route !== route && close()));
      const filter = stand(owner)?.filter ?? readFilter(owner, route);
      const items = await find(filter, life);
      if (!items) return;
      const page = stand(owner) ?? open(owner, filter);
      const { form, show } = page;
      show(items);
      form.onsubmit = async (event) => {
        event.preventDefault();
        if (life.ended) return;
        page.filter = settle(form);
        saveFilter(owner, route, page.filter);
        try {
          const found = await find(page.filter, life);
          if (found) show(found);
        } catch (error) {
          if (!life.ended) notice(messageOf(error));
        }
      };
    },

    /** Something else takes the screen; `draw` brings the list back to where it was. */
    leave(): void {
      if (standing?.form.isConnected) standing.place = main.scrollTop;
    },
  };
}
