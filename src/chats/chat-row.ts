import { initials } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { unreadBadge } from "../kit/screen-parts";
import { serverNow } from "../kit/server-time";
import { type InboxRow, unreadIn } from "../model/chat-records";
import { displayChatName } from "./display-name";
import { inboxWhen } from "./inbox-when";

/** The content of a row of the chat list. A row is drawn again only when this changes. */
export interface ChatRowView {
  id: string;
  name: string;
  isGroup: boolean;
  isChannel: boolean;
  peer: string;
  draft: string;
  preview: string;
  updated: number;
  isThisWeek: boolean;
  unread: number;
  isPinned: boolean;
  isFavorite: boolean;
  isMuted: boolean;
  isSelected: boolean;
}

export interface ListMoment {
  now: number;
  weekStart: number;
  /** The open conversation. */
  selected: string | null;
}

/** Whether the chat's messages make no sound: for good (-1), or until a certain time. */
export const isMuted = ({ mute_until: until = 0 }: InboxRow, now = serverNow()): boolean => until === -1 || until > now;

/** The data for the avatar of a conversation. */
export type ChatFace = Pick<ChatRowView, "name" | "isGroup" | "isChannel" | "peer">;

export function chatFace(row: InboxRow): ChatFace {
  const isGroup = row.scope === "group";
  return {
    name: displayChatName(row),
    isGroup,
    isChannel: row.format === "Канал",
    peer: isGroup ? "" : (row.peer ?? ""),
  };
}

export function chatRowView(row: InboxRow, { now, weekStart, selected }: ListMoment): ChatRowView {
  return {
    ...chatFace(row),
    id: row.id,
    draft: row.draft ?? "",
    preview: row.preview || row.context || "Начните разговор",
    updated: row.updated,
    isThisWeek: row.updated >= weekStart && row.updated <= now,
    unread: Math.max(0, Math.floor(Number(unreadIn(row)) || 0)),
    isPinned: Boolean(row.pinned),
    isFavorite: Boolean(row.favorite),
    isMuted: isMuted(row, now),
    isSelected: row.id === selected,
  };
}

/** Compares field by field, which is fastest: every poll compares each row of a long list. */
export const isSameChatRow = (one: ChatRowView, other: ChatRowView): boolean =>
  one.id === other.id &&
  one.updated === other.updated &&
  one.unread === other.unread &&
  one.preview === other.preview &&
  one.draft === other.draft &&
  one.name === other.name &&
  one.isSelected === other.isSelected &&
  one.isThisWeek === other.isThisWeek &&
  one.isPinned === other.isPinned &&
  one.isFavorite === other.isFavorite &&
  one.isMuted === other.isMuted &&
  one.isGroup === other.isGroup &&
  one.isChannel === other.isChannel &&
  one.peer === other.peer;

export function chatAvatar({ name, peer, isGroup, isChannel }: ChatFace): Markup {
  const kind = `avatar${isGroup ? " group-avatar" : ""}${isChannel ? " channel-avatar" : ""}`;
  const photo = peer ? html` data-peer-avatar="${peer}"` : "";
  return html`<span class="${kind}"${photo} aria-hidden="true">${isChannel ? "◧" : initials(name)}</span>`;
}

const mark = (glyph: string, name: string): Markup => html`<span role="img" aria-label="${name}">${glyph}</span>`;

/** By ear, a row is called by its name and its marks. The last message and its time follow as the description. */
export function renderInboxRow(view: ChatRowView): Markup {
  const { id, name, draft, preview, unread } = view;
  const kind = `chat-row${view.isSelected ? " selected" : ""}${unread > 0 ? " chat-unread" : ""}`;
  return html`<button class="${kind}" type="button" data-chat="${id}" aria-describedby="last-${id} time-${id}">${chatAvatar(view)}<strong dir="auto">${name}</strong><small id="last-${id}" dir="auto" aria-hidden="true">${
    draft ? html`<em>Черновик:</em> ${draft}` : preview
  }</small><span class="row-meta">${inboxWhen(`time-${id}`, view.updated, view.isThisWeek)}${
    view.isPinned && mark("⚑", "Закреплено")
  }${view.isFavorite && mark("☆", "Избранное")}${view.isMuted && mark("🔕", "Звук отключён")}${unreadBadge(unread)}</span></button>`;
}
