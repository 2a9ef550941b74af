import { isRecord } from "../kit/records";
import type { ChatScope } from "./chat-address";
import type { PostLane } from "./communities";
import type { CardName } from "./conversation-cards";

/** The server sends yes and no as numbers or as booleans. */
export type Flag = 0 | 1 | boolean;

/** A row of the chat list. */
export interface InboxRow {
  id: string;
  scope: ChatScope;
  /** The other member of a personal chat. */
  peer?: string;
  name: string;
  title?: string;
  nickname?: string;
  phone?: string;
  format?: string;
  owner?: string;
  context?: string;
  city?: string;
  preview?: string;
  preview_expires?: number | null;
  draft?: string;
  /** Says whose changes are in the server's draft (`draft-revision`), or in the text that was sent last. */
  draft_revision?: string;
  /** The server's draft, once `draft` is what stands in the field of this device. */
  server_draft?: string;
  theme?: string;
  ttl?: number;
  /** When the chat makes sounds again, in ms; -1 for never, 0 when it isn't muted. */
  mute_until?: number;
  pinned?: Flag | number;
  favorite?: Flag;
  archived?: Flag;
  /** The new messages. */
  unread: number;
  /** Only for a forum: what is new on its page. */
  unread_entries?: number;
  updated: number;
  /** Grows with every visible change in the history. */
  revision?: number;
  read_at?: number;
  /** Up to when the page of a forum was read. */
  entries_read_at?: number;
  notification_section?: string;
  /** How many people ask to be let into this community, which is the user's own. */
  requests?: number;
  avatar_revision?: string;
}

export interface MessageReply {
  id: string;
  available: boolean;
  name: string;
  body: string;
  media: string | null;
  /** When the original message disappears, in ms. */
  expires?: number | null;
}

/** The buttons that the owner of a channel has chosen for a post. */
export interface ChannelPostActions {
  comments: boolean;
  discuss: boolean;
  question: boolean;
  direct: boolean;
  pollId: string | null;
}

/** How many texts readers have written under a post. */
export type PostCounts = Record<PostLane, number>;

export interface ChatMessage {
  id: string;
  sender: string;
  name: string;
  body: string;
  created: number;
  edited?: Flag;
  deleted?: Flag;
  favorite: Flag;
  pinned?: Flag;
  forwarded?: Flag;
  expires?: number | null;
  media: string | null;
  media_mime?: string;
  media_name?: string;
  /** The size of a photo in pixels, if the server knows it. */
  media_width?: number;
  media_height?: number;
  filename?: string;
  reply_to: string | null;
  reply?: MessageReply | null;
  reactions?: { emoji: string; count: number; mine: Flag }[];
  receipt?: "sent" | "delivered" | "read";
  groupReceipts?: { delivered: number; read: number };
  /** Only for posts of a channel: the buttons that this reader sees. */
  channelPostActions?: ChannelPostActions & { canConfigure: boolean; counts?: PostCounts };
  /** The id of the message that this one is a comment on. */
  parent?: string | null;
}

export interface ThreadWindow {
  beforeCursor: string | null;
  afterCursor: string | null;
  atOldest: boolean;
  atNewest: boolean;
  /** When the last message before this page was written. Calls since then are shown on this page. */
  previousCreated?: number;
  /** Set when the device has no saved page for the wanted message, and returned its newest page instead. */
  cachedRequest?: "latest";
}

/** How often the cards of a conversation have changed, by kind. Kinds without cards are missing. */
export type CardRevisions = Partial<Record<CardName, number>>;

export interface ThreadPage {
  messages: ChatMessage[];
  /** The cards in these messages: polls, events, live places. Their content is loaded separately. */
  cards?: CardRevisions;
  window?: ThreadWindow;
  nextCursor?: string | null;
  ttl?: number;
  capabilities?: { windowedHistory?: 1; replies?: 1; demoReceipts?: 1; demoGroupReceipts?: 1 };
  /** Set when this is a saved copy from the device. */
  offlineCache?: true;
  /** Set when a search covered only the pages that are saved on the device. */
  offlineSearch?: true;
  offlineSearchComplete?: boolean;
  /** In a search by date: whether the complete history of that day was read from the server. */
  dateSearchComplete?: boolean;
  /** In a search by date: whether saved copies were read, which may lack some messages. */
  dateSearchOffline?: boolean;
  dateSearchPages?: number;
  /** The path of the saved copy. The property is hidden, so that copies of the record don't have it. */
  localHistoryPath?: string;
}

/** What the row of a conversation counts: everything new behind it, wherever it was written. */
export const unreadIn = ({ unread, unread_entries = 0 }: Pick<InboxRow, "unread" | "unread_entries">): number =>
  unread + unread_entries;

/** The header of the chat list that changes with the invitations to groups. Without any it is missing. */
export const invitationsHeader = "x-quilba-invitations";

export const isInboxRow = (value: unknown): value is InboxRow =>
  isRecord(value) && typeof value.id === "string" && (value.scope === "chat" || value.scope === "group");

/** Checks only the page itself, not its messages. */
export const isThreadPage = (value: unknown): value is ThreadPage => isRecord(value) && Array.isArray(value.messages);
