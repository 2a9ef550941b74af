/*
 * Describes a poll card and a guard for values of unknown type, which also looks into each option.
 * An empty list of options passes, because `every` is true for it, while one unsound option
 * refuses the whole poll.
 */
import { isRecord } from "../kit/records";
import type { ChatCard } from "./chat-card";

export interface PollOption {
  /** The number of the option, which a vote names. */
  index: number;
  text: string;
  count: number;
  /** The reader has chosen this option. */
  selected: boolean;
}

export interface ChatPoll extends ChatCard {
  question: string;
  multiple: boolean;
  voters: number;
  closed: boolean;
  options: PollOption[];
}

const isOption = (value: unknown): value is PollOption =>
  isRecord(value) && Number.isInteger(value.index) && typeof value.text === "string" && Number.isInteger(value.count);

export const isChatPoll = (value: unknown): value is ChatPoll =>
  isRecord(value) &&
  typeof value.id === "string" &&
  typeof value.question === "string" &&
  Array.isArray(value.options) &&
  value.options.every(isOption);
