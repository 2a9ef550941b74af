/*
 * Checks a stored event draft before the form gets it, and ties that check to the "event-form"
 * kind of card draft.
 */
import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { type CardDraftPlace, openCardDraft } from "./card-draft";

/** An event that is still being typed. The times are the texts of their fields. */
export interface EventDraft {
  id: string;
  title: string;
  startsAt: string;
  endsAt: string;
  location: string;
  description: string;
}

/**
 * One limit for all the texts, that of the longest field, the description. Empty texts pass, since
 * a draft may be half filled.
 */
const isText = (value: unknown): value is string => typeof value === "string" && value.length <= 2000;

function readEventDraft(value: unknown): EventDraft {
  // What is no record gives undefined for each part and fails at the id. One wrong part refuses
  // the whole draft.
  const { id, title, startsAt, endsAt, location, description } = isRecord(value) ? value : {};
  const isValid =
    isId(id) && isText(title) && isText(startsAt) && isText(endsAt) && isText(location) && isText(description);
  if (!isValid) throw new Error("Некорректный черновик мероприятия");
  return { id, title, startsAt, endsAt, location, description };
}

export const openEventDraft = (place: CardDraftPlace) => openCardDraft("event-form", readEventDraft, place);
