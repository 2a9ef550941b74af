import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { head, showEmpty } from "../kit/screen-parts";
import { createTickets } from "../kit/ticket";
import type { App } from "../shell/app";
import { mountNearCards } from "./near-cards";
import { readFilter, type SearchFilter, saveFilter } from "./people-filter";
import { type PublicPerson, personCard, readPeople } from "./person-card";

/** The members that the signed-in account may see, on three routes: everybody, the couriers, the masters. */

interface Directory {
  title: string;
  /** Whatever the filter says. */
  role?: string;
  /** A choice beside the words and the place. */
  choice?: { name: string; label: string; options: string[] };
}

const directories = {
  people: {
    title: "Найти человека",
    choice: { name: "role", label: "Роль", options: ["Клиент", "Мастер", "Компания", "Поставщик", "Курьер"] },
  },
  couriers: {
    title: "Курьеры рядом",
    role: "Курьер",
    choice: { name: "courier", label: "Способ доставки", options: ["Пеший", "Авто", "Вело"] },
  },
  beauty: { title: "Lumessa", role: "Мастер" },
} satisfies Record<string, Directory>;

type Route = keyof typeof directories;

const ways = [
  ["couriers", "Пешие и автокурьеры"],
  ["jobs", "Найти работу"],
  ["stories", "Сторис и предложения"],
  ["clinics", "Для врачей и клиник"],
] as const;

function filterForm({ choice }: Directory, filter: SearchFilter): Markup {
  const field = (name: string, label: string, placeholder: string) =>
    html`<input name="${name}" maxlength="100" enterkeyhint="search" autocomplete="off" value="${filter[name]}" aria-label="${label}" placeholder="${placeholder}">`;
  const option = (value: string) =>
    html`<option${value === filter[choice?.name ?? ""] && html` selected`}>${value}</option>`;
  return html`<form id="searchForm" role="search">
    ${field("q", "Что ищем", "Что ищем? Имя, @ник или предложение")}
    ${field("country", "Страна поиска", "Весь мир / страна")}
    ${field("city", "Город поиска", "Город / везде")}
    ${field("district", "Район поиска", "Район / любой")}
    ${choice && html`<label>${choice.label}<select name="${choice.name}"><option value="">Все</option>${choice.options.map(option)}</select></label>`}
    <button id="demoFindPerson" type="submit">Найти</button></form>`;
}

const nobody = showEmpty(
  "Пока никого не нашли",
  "Попробуйте другой район или пригласите тестировщиков через настройки доступа к сайту.",
);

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
interface Page {
  route: Route;
  owner: string;
  filter: SearchFilter;
  form: HTMLFormElement;
  life: Lifetime;
  show(people: PublicPerson[]): void;
}

export function openSection({ main, state, api, getOwner, notice, hasScreen }: App) {
  const searches = createTickets();
  let standing: Page | null = null;
  let known: { reply: unknown; people: PublicPerson[] } = { reply: null, people: [] };

  /** Null: somebody has gone on, or looks for something else by now. */
  async function find(route: Route, filter: SearchFilter, life: Lifetime): Promise<PublicPerson[] | null> {
    const ticket = searches.take();
    const { role }: Directory = directories[route];
    const query = new URLSearchParams(Object.entries(filter).filter(([, value]) => value !== ""));
    if (role) query.append("role", role);
    const reply = await api(query.size > 0 ? `people?${query}` : "people");
    if (life.ended || !ticket.isCurrent()) return null;
    // the same answer comes as the same object, and gives the same list
    if (reply !== known.reply) known = { reply, people: readPeople(reply) };
    return known.people;
  }

  function close(): void {
    standing?.life.end();
    standing = null;
  }

  function open(route: Route, owner: string, filter: SearchFilter): Page {
    close();
    const life = createLifetime();
    const directory: Directory = directories[route];
    const others = ways.filter(([name]) => name !== route && hasScreen(name));
    fill(
      main,
      html`${head(directory.title)}
        ${others.length > 0 && html`<div class="chat-filters">${others.map(([name, label]) => html`<button type="button" data-route="${name}">${label}</button>`)}</div>`}
        ${filterForm(directory, filter)}
        <div class="people"></div><div hidden>${nobody}</div>`,
    );
    const root = main.querySelector(".people") as HTMLElement;
    const list = mountNearCards<PublicPerson>({
      ...{ root, scroller: main, life, attribute: "data-person" },
      key: ({ id }) => id,
      card: (person) => personCard(person, person.id === owner),
    });
    standing = {
      ...{ route, owner, filter, life, form: main.querySelector("#searchForm") as HTMLFormElement },
      show(people) {
        list.set(people);
        (root.nextElementSibling as HTMLElement).hidden = people.length > 0;
      },
    };
    return standing;
  }

  const draw =
    (route: Route) =>
    async (life: Lifetime): Promise<void> => {
      const owner = getOwner() ?? "";
      const getPage = () =>
        standing?.form.isConnected && standing.route === route && standing.owner === owner ? standing : null;
      // the router names the next screen right after it has ended this one
      life.own(() => queueMicrotask(() => state.route !== route && close()));
      const filter = getPage()?.filter ?? readFilter(owner, route);
      const people = await find(route, filter, life);
      if (!people) return;
      const page = getPage() ?? open(route, owner, filter);
      const { form, show } = page;
      show(people);
      form.onsubmit = async (event) => {
        event.preventDefault();
        if (life.ended) return;
        page.filter = settle(form);
        saveFilter(owner, route, page.filter);
        try {
          const found = await find(route, page.filter, life);
          if (found) show(found);
        } catch (error) {
          if (!life.ended) notice(messageOf(error));
        }
      };
    };

  return { screens: { people: draw("people"), couriers: draw("couriers"), beauty: draw("beauty") } };
}
