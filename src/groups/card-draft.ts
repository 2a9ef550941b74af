import { type FormDraft, type FormDraftOptions, openFormDraft } from "../forms/form-draft";
import { uuid } from "../kit/ids";
import { textDigest } from "../kit/text-digest";
import type { ChatAddress } from "../model/chat-address";

/** For which conversation, and whose it is. */
export type CardDraftPlace = ChatAddress & Pick<FormDraftOptions<object>, "owner" | "isCurrent" | "store" | "fetcher">;

/** What is being typed for one conversation: its id is that of the card it will become. */
export async function openCardDraft<Draft extends { id: string }>(
  form: string,
  read: (value: unknown) => Draft,
  { scope, target, ...device }: CardDraftPlace,
): Promise<FormDraft<Draft>> {
  if (!["chat", "group"].includes(scope) || !target || target.length > 200) throw new Error("Неверная переписка");
  return openFormDraft({
    ...device,
    // a name of its own, whatever the conversation is: the draft of its next message lies elsewhere
    scope: "chat",
    target: `${form}-${await textDigest(JSON.stringify([scope, target]))}`,
    maxLength: 8000,
    read,
    renew: (draft) => ({ ...draft, id: uuid() }),
  });
}
