import { isRecord, textOf } from "../kit/records";
import type { TopicKind } from "../model/communities";
import type { TopicCall } from "./topic-access-transport";

/** A group's topics as the server gives them to one member. */

export interface TopicAccess {
  /** The topic can only be read with the owner's permission. */
  restricted: boolean;
  canRead: boolean;
  /** The member may write even where otherwise only the owner can. */
  canPublish: boolean;
  /** Set when access to the topic ends soon. */
  reminder?: { kind: "3days" | "1day"; expiresAt: number };
}

export interface GroupTopic {
  id: string;
  title: string;
  kind: TopicKind;
  /** Members can only read the topic. */
  closed: boolean;
  /** The topic for questions about these materials. */
  comments_topic: string | null;
  access: TopicAccess;
}

export interface TopicMessage {
  id: string;
  sender: string;
  sender_name: string;
  body: string;
  /** The material that the message asks about, and its topic. */
  source_message: string | null;
  source_topic: string | null;
}

export interface TopicGroup {
  id: string;
  title: string;
  owner: string;
  format: string;
}

/** A place in the topics panel. Without a topic it is the list. */
export interface TopicPlace {
  topic?: string;
  /** The topic whose materials are discussed here. */
  parent?: string;
  /** The material whose questions are shown. */
  source?: string;
  /** The material to scroll to and to mark. */
  highlighted?: string;
}

/** What a page of the panel can use while it is shown. */
export interface TopicsPage {
  group: TopicGroup;
  owner: string;
  isManager: boolean;
  api: TopicCall;
  /** Runs a change of the settings. It goes on when the panel is closed meanwhile. */
  change<Result>(work: () => Promise<Result>): Promise<Result>;
  isCurrent(): boolean;
  /** False from the press on that leads to another page, though this one stands there until that has loaded. */
  isRead(): boolean;
  tell(text: string): void;
  notice(text: string, visibleMs?: number): void;
  /** Runs one action at a time, then opens `next`. A failure is shown in the status line. */
  send(work: () => Promise<unknown>, next: TopicPlace): Promise<void>;
}

function readReminder(value: unknown): TopicAccess["reminder"] {
  const { kind, expiresAt } = isRecord(value) ? value : {};
  const isKnown = kind === "3days" || kind === "1day";
  return isKnown && Number.isSafeInteger(expiresAt) ? { kind, expiresAt: Number(expiresAt) } : undefined;
}

function readTopic(value: unknown): GroupTopic[] {
  if (!isRecord(value) || !textOf(value.id)) return [];
  const access = isRecord(value.access) ? value.access : {};
  return [
    {
      id: textOf(value.id),
      title: textOf(value.title),
      kind: value.kind === "discussion" ? "discussion" : "materials",
      closed: Boolean(value.closed),
      comments_topic: textOf(value.comments_topic) || null,
      access: {
        restricted: access.restricted === true,
        canRead: access.canRead === true,
        canPublish: access.canPublish === true,
        reminder: readReminder(access.reminder),
      },
    },
  ];
}

function readMessage(value: unknown): TopicMessage[] {
  if (!isRecord(value) || !textOf(value.id)) return [];
  const { id, sender, sender_name, body, source_message, source_topic } = value;
  return [
    {
      id: textOf(id),
      sender: textOf(sender),
      sender_name: textOf(sender_name),
      body: textOf(body),
      source_message: textOf(source_message) || null,
      source_topic: textOf(source_topic) || null,
    },
  ];
}

function listOf(reply: unknown, name: string): unknown[] {
  const list = isRecord(reply) ? reply[name] : null;
  if (!Array.isArray(list)) throw new Error("Не удалось загрузить данные");
  return list;
}

export const readTopics = async (api: TopicCall, group: string): Promise<GroupTopic[]> =>
  listOf(await api(`/topics?${new URLSearchParams({ group })}`), "topics").flatMap(readTopic);

export const readTopicMessages = async (api: TopicCall, group: string, topic: string): Promise<TopicMessage[]> =>
  listOf(await api(`/topics/messages?${new URLSearchParams({ group, topic })}`), "messages").flatMap(readMessage);
