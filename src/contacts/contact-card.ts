import type { App } from "../app/app";
import { orElse, reportFault } from "../kit/faults";
import { shortDateTime } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { signsOf } from "../kit/signs";
import * as offlineStore from "../store/offline-store";
import {
  type ContactLoad,
  loadContactSnapshot,
  type PeerContactProfile,
  publicContactSnapshot,
} from "./contact-snapshot";

/** The card «О контакте»: who the other person of a chat is, and what the user can do. */

type CardInput = Omit<PeerContactProfile, "id"> & { peer: string };

interface CardState {
  isLoading?: boolean;
  /** A remark about the data; missing when they are fresh. */
  status?: string;
  /** Set when the server no longer shows this person to the user. */
  isUnavailable?: boolean;
}

/** Actions of the chat's menu that the card offers as well. */
const entries = [
  ["media", "photo", "Медиа, ссылки и документы"],
  ["starred", "star", "Избранные сообщения"],
  ["mute", "bell", "Уведомления"],
  ["theme", "theme", "Тема чата"],
  ["back", "back", "Назад к меню"],
] as const;

export function contactCardHtml(card: CardInput, { isLoading, status = "", isUnavailable }: CardState = {}): Markup {
  const { peer, nickname, phone, bio, city, allow_calls: takesCalls = true } = card;
  const name = card.name?.trim() ?? "";
  const off = (isUnavailable || !takesCalls) && html` disabled`;
  const number = isLoading ? "Проверяем данные контакта…" : phone || "Номер не указан или скрыт владельцем";
  return html`<section id="peerContactCard">
    <span class="avatar" data-peer-avatar="${peer}" aria-hidden="true">${signsOf(name)[0]?.toLocaleUpperCase("ru") ?? "?"}</span>
    <h3 dir="auto">${name || "Контакт"}</h3>
    ${nickname && html`<p>@${nickname}</p>`}
    <p>${number}</p>
    <p role="status">${status}</p>
    ${[bio, city].map((text) => text && html`<p class="about" dir="auto">${text}</p>`)}
    <div class="plates"><button type="button" data-icon="call" data-audio-call="${peer}" data-call-name="${name}"${off}>Аудиозвонок</button><button type="button" data-icon="video" data-video-call="${peer}" data-call-name="${name}"${off}>Видеозвонок</button><button type="button" data-icon="search" data-close data-contact-action="search">Поиск</button></div>
    ${entries.map(([action, icon, label]) => html`<button class="choice" type="button" data-icon="${icon}" data-contact-action="${action}">${label}</button>`)}
  </section>`;
}

export interface ContactCardOptions extends Pick<App, "api" | "modal"> {
  /** The other person, as the chat list shows them. */
  chat: { peer: string; name: string; city: string };
  owner: string;
  /** Whether the same account still looks at the same conversation. */
  isCurrent: () => boolean;
  store?: ContactLoad["store"];
}

const unconfirmed = "Нет подтверждённого соединения. Данные могут быть устаревшими.";

/** Settles when the card has its final content. */
export async function openContactCard({
  chat,
  owner,
  api,
  modal,
  isCurrent: isThere,
  store = offlineStore,
}: ContactCardOptions): Promise<void> {
  const { peer } = chat;
  const dialog = modal("О контакте", html`<div>${contactCardHtml(chat, { isLoading: true })}</div>`);
  const card = dialog.querySelector("#peerContactCard") as HTMLElement;
  const place = card.parentElement as HTMLElement;
  const isCurrent = () => dialog.open && card.isConnected && isThere();

  // a card that stayed open after a change of the conversation must not call anybody
  card.addEventListener("click", (event) => {
    if (isCurrent()) return;
    event.preventDefault();
    event.stopPropagation();
  });

  /** Updates the card without replacing its element, so that a loaded photo and the focus stay. */
  function drawCard(profile: PeerContactProfile | null, state: CardState = {}): void {
    if (!isCurrent()) return;
    const shown = { ...chat, ...profile, name: chat.name || profile?.name };
    patchList(
      place,
      [shown],
      "id",
      () => card.id,
      (input) => contactCardHtml(input, state),
    );
  }

  const request = () => api(`peer-contact?${new URLSearchParams({ peer })}`, undefined, owner);
  let copy: { profile: PeerContactProfile | null; label: string } | undefined;
  try {
    const result = await loadContactSnapshot({
      owner,
      peer,
      store,
      request,
      isCurrent,
      onValue(profile, detail) {
        if (detail.kind === "denied")
          drawCard(null, { status: "Данные контакта больше недоступны", isUnavailable: true });
        else if (detail.kind === "fresh") drawCard(profile);
        else {
          const when = detail.saved === null ? "" : ` от ${shortDateTime(detail.saved)}`;
          copy = { profile, label: `Сохранённая копия${when}.` };
          drawCard(profile, { status: `${copy.label} Проверяем соединение…` });
        }
      },
    });
    if (result === "cached" && copy) drawCard(copy.profile, { status: `${copy.label} ${unconfirmed}` });
    if (result === "unavailable")
      drawCard(null, { status: "Не удалось загрузить данные. Сохранённой карточки пока нет." });
  } catch (error) {
    reportFault(error);
    // the device store failed, so the card shows only the server's answer
    const reply = await request().catch(orElse(null));
    const profile = publicContactSnapshot(reply, peer);
    drawCard(profile, profile ? {} : { status: "Не удалось обновить данные. Попробуйте открыть карточку снова." });
  }
}

export function openSection({ api, modal, state, getOwner, takeTicket }: App) {
  return {
    actions: {
      async contactCard(peer: string, { dataset }: HTMLElement): Promise<void> {
        const owner = getOwner();
        if (!owner) return;
        const { chat: opened } = state;
        const ticket = takeTicket();
        const chat = { peer, name: dataset.contactName ?? "", city: dataset.contactCity ?? "" };
        await openContactCard({
          chat,
          owner,
          api,
          modal,
          isCurrent: () => ticket.isCurrent() && state.chat === opened,
        });
      },
    },
  };
}
