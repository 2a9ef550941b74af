/*
 * Sorts a conversation's messages into the tabs of its archive and draws the rows.
 * `archiveEntries` builds the lists, `isArchiveMatch` filters an entry by the search text, and
 * `archiveRow` turns it into markup. Entries are either whole messages or links found in them,
 * told apart by `isLink`, and a link keeps the id of its message so that its row can lead back
 * there.
 */
import { reportFault } from "../kit/faults";
import { date } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { createTextSearch, foldText } from "../kit/search-text";
import { fileViewerPage } from "../media/message-download-route";
import { mediaUrl } from "../media/message-media";
import { archivedName } from "../model/attachment-names";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage } from "../model/chat-records";
import { archiveFileType } from "./archive-presentation";
import { type HistoryLink, indexHistory } from "./chat-history-index";

/** Something that a conversation holds: an attachment, a web address or a starred message. */
export type ArchiveEntry = ChatMessage | HistoryLink;

/**
 * The keys also form the type `ArchiveTab`, so a tab added here won't compile until
 * `archiveEntries` fills it.
 */
export const archiveTabs = {
  media: "Медиа",
  documents: "Документы",
  links: "Ссылки",
  audio: "Аудио",
  favorite: "Избранное",
};

export type ArchiveTab = keyof typeof archiveTabs;

/**
 * Rests on messages having no `url` property; one that had it would be drawn and searched as a
 * link.
 */
const isLink = (entry: ArchiveEntry): entry is HistoryLink => "url" in entry;
const isPicture = ({ media_mime = "" }: ChatMessage): boolean => /^image\//i.test(media_mime);
const isSound = ({ media_mime = "" }: ChatMessage): boolean => /^audio\//i.test(media_mime);

/** What stands under each tab, the newest first. */
export function archiveEntries(messages: readonly ChatMessage[]): Record<ArchiveTab, readonly ArchiveEntry[]> {
  // Sorts a copy, because sorting works in place and the list belongs to the caller. The index
  // gets the sorted copy too.
  const newestFirst = [...messages].sort((one, other) => other.created - one.created);
  const { media, documents, links } = indexHistory(newestFirst);
  return {
    media: media.filter((message) => !isSound(message)),
    documents,
    links,
    audio: media.filter(isSound),
    favorite: newestFirst.filter(({ favorite, deleted }) => favorite && !deleted),
  };
}

/** An address with letters in place of their codes, as people know it. */
function readable(url: string): string {
  try {
    // Turns `%D1%8F` into "я" but leaves codes such as `%2F`, which would change the address. A
    // broken code such as a lone `%` throws, and the address is then shown as it came.
    return decodeURI(url);
  } catch (error) {
    reportFault(error);
    return url;
  }
}

export function isArchiveMatch(entry: ArchiveEntry, text: string): boolean {
  // Links are searched in their readable form, so people can type the letters they see. Messages
  // are searched by file name and text.
  const words = isLink(entry) ? readable(entry.url) : `${entry.media_name ?? ""} ${entry.body}`;
  return createTextSearch(text)(foldText(words));
}

function fileLink(message: ChatMessage, address: ChatAddress): Markup {
  const url = mediaUrl(message, address);
  const type = archiveFileType(message);
  const hasPicture = isPicture(message);
  return html`<a href="${fileViewerPage(url)}" target="_blank" rel="noopener noreferrer">${
    hasPicture && html`<img src="${url}" loading="lazy" alt="">`
  }<span${hasPicture && html` class="caption"`} dir="auto">${type} · ${message.media_name || archivedName(message)}</span></a>`;
}

/** A photo that doesn't come, or of a kind that this browser can't show, is named like a video. */
export function nameUnseenPhoto({ target }: Event): void {
  if (!(target instanceof HTMLImageElement)) return;
  // The name is found as the picture's neighbour, so this has to happen before the picture is
  // removed. Without its class it looks like the name of any other file.
  target.nextElementSibling?.removeAttribute("class");
  target.remove();
}

export function archiveRow(entry: ArchiveEntry, address: ChatAddress): Markup {
  const content = isLink(entry)
    ? html`<a href="${entry.url}" target="_blank" rel="noopener noreferrer"><span dir="ltr">${readable(entry.url)}</span></a>`
    : html`${entry.media && fileLink(entry, address)}${entry.body && html`<p dir="auto">${entry.body}</p>`}`;
  // A time of zero or less gives no date. The button leads to the message itself or, for a link,
  // to the one that contained it.
  return html`<article>${content}<time>${entry.created > 0 && date(entry.created)}</time><button class="icon-only" data-icon="chats" type="button" data-close data-history-jump="${
    isLink(entry) ? entry.messageId : entry.id
  }">К сообщению</button></article>`;
}
