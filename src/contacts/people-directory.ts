import { initials } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { head, showEmpty } from "../kit/screen-parts";
import type { App } from "../shell/app";

/** The members that the signed-in account may see: write to one, add him to the contacts, block him. */

interface PublicPerson {
  id: string;
  name: string;
  nickname: string;
  phone: string;
  bio: string;
  roles: string[];
  place: string;
  courierRadius: number | null;
}

const text = (value: unknown): string => (typeof value === "string" ? value : "");

function readPerson(row: unknown): PublicPerson | null {
  if (!isRecord(row) || !text(row.id)) return null;
  const roles = Array.isArray(row.roles) ? row.roles.map(text) : [text(row.role)];
  const distance = typeof row.distance === "number" ? `${row.distance} км` : "";
  return {
    id: text(row.id),
    name: text(row.name),
    nickname: text(row.nickname),
    phone: text(row.phone),
    bio: text(row.bio),
    roles: [...roles, text(row.courier)].filter(Boolean),
    place: [text(row.city), text(row.district), distance].filter(Boolean).join(" · "),
    courierRadius: roles.includes("Курьер") && typeof row.radius === "number" ? row.radius : null,
  };
}

const card = (person: PublicPerson, isMe: boolean): Markup => html`<article class="card person">
  <span class="avatar" data-peer-avatar="${person.id}">${initials(person.name)}</span>
  <div><h3>${person.name}</h3>
    <p>${[person.nickname && `@${person.nickname}`, person.phone].filter(Boolean).join(" · ")}</p>
    ${person.roles.length > 0 && html`<p class="tag">${person.roles.join(" · ")}</p>`}
    ${person.bio && html`<p class="about" dir="auto">${person.bio}</p>`}
    ${person.place && html`<p>${person.place}</p>`}
    ${person.courierRadius !== null && html`<p>Заявленный радиус работы: ${person.courierRadius} км</p>`}</div>
  <div class="card-actions">${
    isMe
      ? html`<button class="secondary" type="button" data-edit-profile>Мой профиль</button>`
      : html`<button class="secondary" type="button" data-peer="${person.id}">Написать</button>
        <button class="icon-only" type="button" data-icon="person" data-public-profile="${person.id}" title="Профиль">Профиль</button>
        <button class="icon-only" type="button" data-icon="contact" data-contact="${person.id}" title="Добавить в мои контакты">Добавить в мои контакты</button>
        <button class="icon-only" type="button" data-icon="block" data-block="${person.id}" title="Заблокировать">Заблокировать</button>`
  }</div></article>`;

const results = (people: PublicPerson[], owner: string | null): Markup =>
  people.length > 0
    ? html`${people.map((person) => card(person, person.id === owner))}`
    : showEmpty("Пока никого не нашли", "Попробуйте другое имя, @ник, телефон или почту.");

export function openSection(app: App) {
  const { main } = app;
  let query = "";

  async function people(life: Lifetime): Promise<void> {
    const reply = await app.api(query ? `people?${new URLSearchParams({ q: query })}` : "people");
    if (life.ended) return;
    const found = Array.isArray(reply) ? reply.flatMap((row) => readPerson(row) ?? []) : [];
    fill(
      main,
      html`${head("Найти человека")}
        <form id="searchForm" class="inbox-search" role="search"><input name="q" type="search" autocomplete="off" value="${query}" maxlength="200" placeholder="Имя, @ник, телефон или почта" aria-label="Найти человека">
          <button id="demoFindPerson" type="submit">Найти</button></form>
        <div class="cards">${results(found, app.getOwner())}</div>`,
    );
    const form = main.querySelector<HTMLFormElement>("#searchForm");
    if (!form) return;
    form.onsubmit = (event) => {
      event.preventDefault();
      query = String(new FormData(form).get("q") ?? "").trim();
      void app.route("people");
    };
  }

  return { screens: { people } };
}
