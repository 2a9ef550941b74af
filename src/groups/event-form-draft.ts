import { type FormDraft, openFormDraft } from "../forms/form-draft";
import { isId, uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import type { ChatAddress } from "../store/chat-address";

/** An event as somebody is typing it: the times are what their fields hold. */
export interface EventDraft {
  id: string;
  title: string;
  startsAt: string;
  endsAt: string;
  location: string;
  description: string;
}

const isText = (value: unknown): value is string => typeof value === "string" && value.length <= 2000;

export function readEventDraft(value: unknown): EventDraft {
  const { id, title, startsAt, endsAt, location, description } = isRecord(value) ? value : {};
  const isValid =
    isId(id) && isText(title) && isText(startsAt) && isText(endsAt) && isText(location) && isText(description);
  if (!isValid) throw new Error("Некорректный черновик мероприятия");
  return { id, title, startsAt, endsAt, location, description };
}

/** The event that is being typed for one conversation. */
export async function openEventDraft({
  owner,
  scope,
  target,
  isCurrent,
}: ChatAddress & { owner: string; isCurrent: () => boolean }): Promise<FormDraft<EventDraft>> {
  return openFormDraft({
    owner,
    scope: "chat",
    target: `event-form-${await textDigest(JSON.stringify([scope, target]))}`,
    maxLength: 8000,
    read: readEventDraft,
    renew: (draft) => ({ ...draft, id: uuid() }),
    isCurrent,
  });
}
