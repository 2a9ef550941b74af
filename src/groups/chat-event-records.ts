/*
 * Describes an event card and a guard for values of unknown type. `Number.isFinite` turns away NaN
 * and numeric strings, so the times of a value that passes can be compared as numbers.
 */
import { isRecord } from "../kit/records";
import type { EventAnswer } from "../model/conversation-cards";
import type { ChatCard } from "./chat-card";

export interface ChatEvent extends ChatCard {
  title: string;
  startsAt: number;
  endsAt: number;
  location: string;
  description: string;
  cancelled: boolean;
  counts: Record<EventAnswer, number>;
  /** The reader's own answer. */
  response: EventAnswer | null;
}

export const isChatEvent = (value: unknown): value is ChatEvent =>
  isRecord(value) &&
  typeof value.id === "string" &&
  typeof value.title === "string" &&
  Number.isFinite(value.startsAt) &&
  Number.isFinite(value.endsAt) &&
  isRecord(value.counts);
