/*
 * Builds the card of a community: the format picks its sign, and membership and access pick the
 * words on its main button. The button for writing to the creator is left out when the reader is
 * the creator.
 */
import { html, type Markup } from "../kit/html";
import type { GroupFormat, GroupRecord } from "./group-record";

const signs: Record<GroupFormat, [icon: string, glyph: string]> = {
  Канал: ["channel", "◧"],
  Форум: ["forum", "▤"],
  Чат: ["chats", "◎"],
};

/**
 * The order matters: an accepted member can open the group whatever its access, and an open group
 * offers joining even to someone whose membership is pending.
 */
function wayIn({ membership, access }: GroupRecord): string {
  if (membership === "accepted") return "Открыть";
  if (access === "open") return "Посмотреть и вступить";
  return membership === "pending" ? "Заявка на рассмотрении" : "Посмотреть и постучаться";
}

export function communityCard(group: GroupRecord, owner: string): Markup {
  const [icon, glyph] = signs[group.format];
  return html`<article class="card community" data-community="${group.id}"><span class="avatar group-avatar" data-icon="${icon}" aria-hidden="true">${glyph}</span>
    <h3 dir="auto">${group.title}</h3><p>${group.topic} · ${group.format}</p>
    <p class="about" dir="auto">${group.description}</p>
    <p>${[group.city, group.district].filter(Boolean).join(" · ")}</p><p>Создатель: ${group.author}</p>
    ${group.owner !== owner && html`<button class="icon-only" type="button" data-icon="chats" data-peer="${group.owner}" title="Написать создателю">Написать создателю</button>`}
    <button class="secondary" type="button" data-group="${group.id}">${wayIn(group)}</button></article>`;
}
