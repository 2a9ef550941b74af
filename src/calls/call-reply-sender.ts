import type { Api } from "../app/app";
import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import { longestMessage } from "../model/longest-texts";
import type { MessageQueue } from "../outbox/message-queue";
import { type IdentityDevice, isCurrentIdentity } from "../store/device-record";
import type { CallRecord } from "./call-records";

export interface CallReplySenderOptions {
  owner: string;
  /** The call that rings. */
  call: CallRecord;
  api: Api;
  queue: Pick<MessageQueue, "enqueue">;
  store: IdentityDevice;
  isCurrent: () => boolean;
}

/** The message is stored on this device and will be delivered, whatever happens to the call. */
export interface CallReplyReceipt {
  queued: true;
  id: string;
  status: "pending" | "sent";
  /** The conversation that the message goes to. */
  target: string;
}

const isAccount = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{1,200}$/.test(value);

/** The message's id. It is always the same for one call, so that nobody gets two answers to one call. */
const replyRevision = async (owner: string, call: string): Promise<string> =>
  `call-reply-${await textDigest(JSON.stringify([owner, call]))}`;

/**
 * Answers a ringing call with an ordinary message to the caller. Fails at once for a call that can't be answered
 * like this.
 */
export function createCallReplySender({ owner, call, api, queue, store, isCurrent }: CallReplySenderOptions) {
  const { id, caller, callee, notification_section, notification_chat } = call;
  if (!isAccount(owner) || !isId(id) || !isAccount(caller) || callee !== owner || caller === owner)
    throw new Error("Входящий звонок недоступен");
  if (notification_section === "dating") throw new Error("Для ответа откройте защищённый раздел знакомств");
  if (notification_chat !== undefined && !isId(notification_chat)) throw new Error("Переписка звонка недоступна");
  let saving: Promise<CallReplyReceipt> | undefined;

  async function findChat(): Promise<unknown> {
    if (notification_chat) return notification_chat;
    const chat = await api("chats", { peer: caller }, owner);
    return isRecord(chat) && chat.id;
  }

  async function keepReply(text: string): Promise<CallReplyReceipt> {
    if (text.trim() === "" || text.length > longestMessage)
      throw new Error(`Введите ответ до ${longestMessage} символов`);
    const { epoch } = await store.offlineIdentity();
    const needCurrent = async () => {
      if (!isCurrent() || !(await isCurrentIdentity(store, { owner, epoch })))
        throw new Error("Аккаунт или звонок изменился");
    };
    await needCurrent();
    const target = await findChat();
    await needCurrent();
    if (!isId(target)) throw new Error("Сервер не подтвердил переписку");
    const revision = await replyRevision(owner, id);
    await needCurrent();
    const entry = await queue.enqueue({ owner, epoch, scope: "chat", target, body: text.trim(), revision });
    const { status } = entry;
    if (status !== "pending" && status !== "sent") throw new Error("Ответ не сохранён или был отменён");
    return { queued: true, id: entry.id, status, target };
  }

  return {
    /** Stores one message at a time: a second call gets the result of the first. */
    async save(text: string): Promise<CallReplyReceipt> {
      saving ??= keepReply(text).finally(() => {
        saving = undefined;
      });
      return saving;
    },
  };
}

export type CallReplySender = ReturnType<typeof createCallReplySender>;
