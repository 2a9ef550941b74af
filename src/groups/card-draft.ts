import { type FormDraft, type FormDraftOptions, openFormDraft } from "../forms/form-draft";
import { uuid } from "../kit/ids";
import { textDigest } from "../kit/text-digest";
import type { ChatAddress } from "../model/chat-address";

/** The conversation and the account of a draft. */
export type CardDraftPlace = ChatAddress & Pick<FormDraftOptions<object>, "owner" | "isCurrent" | "store" | "fetcher">;

/** The draft of a new card in one conversation. Its id becomes that of the card. */
export async function openCardDraft<Draft extends { id: string }>(
  form: string,
  read: (value: unknown) => Draft,
  { scope, target, ...device }: CardDraftPlace,
): Promise<FormDraft<Draft>> {
  if (!["chat", "group"].includes(scope) || !target || target.length > 200) throw new Error("Неверная переписка");
  return openFormDraft({
    ...device,
    // the same scope for every conversation; the target keeps this apart from drafts of messages
    scope: "chat",
    target: `${form}-${await textDigest(JSON.stringify([scope, target]))}`,
    maxLength: 8000,
    read,
    renew: (draft) => ({ ...draft, id: uuid() }),
  });
}
