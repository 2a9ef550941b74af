/*
 * Describes a poll that is still being typed and opens its draft through `openCardDraft`, with
 * `readPollDraft` as the check on what comes back.
 */
import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { type CardDraftPlace, openCardDraft } from "./card-draft";

/** A poll that is still being typed. */
export interface PollDraft {
  id: string;
  question: string;
  options: string[];
  multiple: boolean;
}

const isText = (value: unknown, most: number): value is string => typeof value === "string" && value.length <= most;

/**
 * Anything but a record is read as an empty one and fails at the id. Two empty options pass, as in
 * a new form, but a single option throws.
 */
function readPollDraft(value: unknown): PollDraft {
  const { id, question, options, multiple } = isRecord(value) ? value : {};
  const isValid =
    isId(id) &&
    isText(question, 300) &&
    Array.isArray(options) &&
    options.length >= 2 &&
    options.length <= 12 &&
    options.every((option) => isText(option, 100)) &&
    typeof multiple === "boolean";
  if (!isValid) throw new Error("Некорректный черновик опроса");
  return { id, question, options, multiple };
}

export const openPollDraft = (place: CardDraftPlace) => openCardDraft("poll-form", readPollDraft, place);
