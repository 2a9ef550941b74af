import { isRecord } from "../kit/records";
import type { ChatScope } from "./chat-address";

/** A row of the chat list as the server sends it. Flags come as 0 and 1 or as booleans. */
export type Flag = 0 | 1 | boolean;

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
  theme?: string;
  ttl?: number;
  /** -1 for good, 0 off, else the end in ms. */
  mute_until?: number;
  pinned?: Flag | number;
  favorite?: Flag;
  archived?: Flag;
  unread: number;
  updated: number;
  /** Grows with everything that the history shows. */
  revision?: number;
  read_at?: number;
  notification_section?: string;
  avatar_revision?: string;
}

export interface MessageReply {
  id: string;
  available: boolean;
  name: string;
  body: string;
  media: string | null;
  /** The end of the original, in ms. */
  expires?: number | null;
}

/** The buttons under a post of a channel, as its owner has chosen them. */
export interface ChannelPostActions {
  comments: boolean;
  discuss: boolean;
  question: boolean;
  direct: boolean;
  pollId: string | null;
}

/** What readers have written under a post. */
export type PostCounts = Record<"comments" | "discussion" | "questions", number>;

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
  filename?: string;
  reply_to: string | null;
  reply?: MessageReply | null;
  reactions?: { emoji: string; count: number; mine: Flag }[];
  receipt?: "sent" | "delivered" | "read";
  groupReceipts?: { delivered: number; read: number };
  /** Of a channel's post, for this reader. */
  channelPostActions?: ChannelPostActions & { canConfigure: boolean; counts?: PostCounts };
  /** It stands under another message. */
  parent?: string | null;
}

export interface ThreadWindow {
  beforeCursor: string | null;
  afterCursor: string | null;
  atOldest: boolean;
  atNewest: boolean;
  /** When the message before the first one here was written: what lies between the two belongs to this page. */
  previousCreated?: number;
  /** The saved newest page answered a request around a message. */
  cachedRequest?: "latest";
}

/** How often the cards of a conversation have changed, by their kind. A kind that has none is absent. */
export type CardRevisions = Partial<Record<"polls" | "events" | "places", number>>;

export interface ThreadPage {
  messages: ChatMessage[];
  /** What stands in some of the messages, and is read apart: polls, events, live places. */
  cards?: CardRevisions;
  window?: ThreadWindow;
  nextCursor?: string | null;
  ttl?: number;
  capabilities?: { windowedHistory?: 1; replies?: 1; demoReceipts?: 1; demoGroupReceipts?: 1 };
  /** A copy from the device, not the server's word. */
  offlineCache?: true;
  /** A search answered from the pages that the device keeps. */
  offlineSearch?: true;
  offlineSearchComplete?: boolean;
  /** The messages of one day: the server's whole history of it was read. */
  dateSearchComplete?: boolean;
  /** Some of them may be missing: a copy from the device was read. */
  dateSearchOffline?: boolean;
  dateSearchPages?: number;
  /** Where the device keeps this page; never copied with the record. */
  localHistoryPath?: string;
}

export const isInboxRow = (value: unknown): value is InboxRow =>
  isRecord(value) && typeof value.id === "string" && (value.scope === "chat" || value.scope === "group");

/** Its messages are still to be looked at. */
export const isThreadPage = (value: unknown): value is ThreadPage => isRecord(value) && Array.isArray(value.messages);
