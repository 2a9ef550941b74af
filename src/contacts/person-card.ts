/*
 * Turns one person's record into the markup of a card, with no state and no requests. Each field
 * is checked or converted to text first, so incomplete records still give a card with fewer lines.
 * Buttons only carry the person's id in data attributes for code elsewhere to act on.
 */
import { initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import type { PublicPerson } from "../model/person";

const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf).filter(Boolean) : []);

/** "Казань: Вахитовский, Советский" */
function territory(place: unknown): string[] {
  // Without a city there is nothing to name, so the empty list vanishes in `flatMap`.
  if (!isRecord(place) || !textOf(place.city)) return [];
  return [`${textOf(place.city)}: ${texts(place.districts).join(", ") || "весь город"}`];
}

export function personCard(person: PublicPerson, isMe: boolean): Markup {
  const { id, distance, radius } = person;
  const [name, nickname] = [textOf(person.name), textOf(person.nickname)];
  // An array in `roles` takes precedence, even an empty one; the single `role` is the fallback.
  const roles = Array.isArray(person.roles) ? texts(person.roles) : [textOf(person.role)].filter(Boolean);
  // `trim` matters when one half is empty: "Мастер" without a courier's way would keep a trailing
  // space, and with neither the tag would be a lone space, which counts as true and would draw an
  // empty paragraph.
  const tag = `${roles.join(" · ")} ${textOf(person.courier)}`.trim();
  const territories = Array.isArray(person.territories) ? person.territories.flatMap(territory) : [];
  // Testing the type keeps a distance of 0.
  const way = typeof distance === "number" ? `${distance.toLocaleString("ru")} км` : "";
  const place = [textOf(person.city), textOf(person.district), way].filter(Boolean).join(" · ");
  return html`<article class="card person" data-person="${id}">
    <span class="avatar" data-peer-avatar="${id}">${initials(name)}</span>
    <div><h3 dir="auto">${name}</h3>
      <p>${[nickname && `@${nickname}`, textOf(person.phone)].filter(Boolean).join(" · ")}</p>
      ${tag && html`<p class="tag">${tag}</p>`}
      ${textOf(person.bio) && html`<p class="about" dir="auto">${textOf(person.bio)}</p>`}
      ${territories.length > 0 && html`<p>${territories.join(" / ")}</p>`}
      ${place && html`<p>${place}</p>`}
      ${roles.includes("Курьер") && typeof radius === "number" && html`<p>Заявленный радиус работы: ${radius} км</p>`}</div>
    <div class="card-actions">${
      isMe
        ? html`<button class="secondary" type="button" data-edit-profile>Мой профиль</button>`
        : html`<button class="secondary" type="button" data-peer="${id}">Написать</button>
          <button class="icon-only" type="button" data-icon="person" data-public-profile="${id}" title="Профиль">Профиль</button>
          <button class="icon-only" type="button" data-icon="contact" data-contact="${id}" title="Добавить в мои контакты">Добавить в мои контакты</button>
          <button class="icon-only" type="button" data-icon="block" data-block="${id}" title="Заблокировать">Заблокировать</button>`
    }</div></article>`;
}
