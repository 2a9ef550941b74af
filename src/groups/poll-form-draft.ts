import { type FormDraft, type FormDraftOptions, openFormDraft } from "../forms/form-draft";
import { readFresh } from "../kit/fresh-read";
import { isId, uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { textDigest } from "../kit/text-digest";
import type { ChatAddress } from "../store/chat-address";
import * as offlineStore from "../store/offline-store";

/** A poll as somebody is typing it. The id is that of the poll it will become. */
export interface PollDraft {
  id: string;
  question: string;
  options: string[];
  multiple: boolean;
}

const isText = (value: unknown, most: number): value is string => typeof value === "string" && value.length <= most;

export function readPollDraft(value: unknown): PollDraft {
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

export interface PollDraftOptions extends ChatAddress {
  owner: string;
  isCurrent?: () => boolean;
  store?: NonNullable<FormDraftOptions<PollDraft>["store"]> & Pick<offlineStore.OfflineStore, "activateOfflineOwner">;
  fetcher?: Fetcher;
}

/** The first screen may come before the device knows whose it is. Only the server's own word gives it to somebody. */
async function claimEmptyDevice(
  owner: string,
  isCurrent: () => boolean,
  store: NonNullable<PollDraftOptions["store"]>,
  fetcher?: Fetcher,
): Promise<void> {
  const { owner: active, epoch } = await store.offlineIdentity();
  if (active !== null || !isCurrent()) return;
  const account = await readFresh("me", owner, { fetcher }).catch(() => null);
  const now = await store.offlineIdentity();
  if (now.owner !== null) return;
  if (!isRecord(account) || account.id !== owner || !isCurrent() || now.epoch !== epoch)
    throw new Error("Не удалось подтвердить аккаунт для черновика. Повторите после восстановления связи");
  if ((await store.activateOfflineOwner(owner, epoch)) !== epoch)
    throw new Error("Локальное хранилище закрыто. Подтвердите вход заново");
}

/** The poll that is being typed for one conversation. */
export async function openPollDraft({
  owner,
  scope,
  target,
  isCurrent = () => true,
  store = offlineStore,
  fetcher,
}: PollDraftOptions): Promise<FormDraft<PollDraft>> {
  if (!["chat", "group"].includes(scope) || !target || target.length > 200) throw new Error("Неверная переписка");
  await claimEmptyDevice(owner, isCurrent, store, fetcher);
  return openFormDraft({
    owner,
    // a name of its own, whatever the conversation is: the draft of its next message lies elsewhere
    scope: "chat",
    target: `poll-form-${await textDigest(JSON.stringify([scope, target]))}`,
    maxLength: 8000,
    read: readPollDraft,
    renew: (draft) => ({ ...draft, id: uuid() }),
    isCurrent,
    store,
  });
}
