import type { Api } from "../app/app";
import { findMemberChat } from "../contacts/member-chat";
import { announce } from "../kit/announce";
import { unheard } from "../kit/faults";
import { isId } from "../kit/ids";
import { textDigest } from "../kit/text-digest";
import type { CallRecord } from "../model/call-records";
import { joinRevisions, newWriter } from "../model/draft-revision";
import { longestMessage } from "../model/longest-texts";
import type { MessageQueue } from "../outbox/message-queue";
import { type IdentityDevice, isCurrentIdentity } from "../store/device-record";
import { createTextDraftStore, type DraftDevice } from "../store/draft-store";

export interface CallReplySenderOptions {
  owner: string;
  /** The call that rings. */
  call: CallRecord;
  api: Api;
  queue: Pick<MessageQueue, "enqueue">;
  store: IdentityDevice & DraftDevice;
  /** Whether the account is still signed in. The call itself may be over. */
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

/** Room for a draft and the answer behind it, even if they are too long for one message. */
const longestDraft = 2 * longestMessage + 1;

const isAccount = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{1,200}$/.test(value);

/** It is always the same for one call, so that the queue takes no second answer to it. */
const replyRevision = async (owner: string, call: string): Promise<string> =>
  `call-reply-${await textDigest(JSON.stringify([owner, call]))}`;

/** The id of the message, the same on every device that rings: the answer may go out from one after the other. */
const replyId = (owner: string, call: string, text: string): Promise<string> =>
  textDigest(JSON.stringify([owner, call, text]));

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

  async function findChat(): Promise<string> {
    const target = notification_chat ?? (await findMemberChat({ api: (path, body) => api(path, body, owner) }, caller));
    if (!isId(target)) throw new Error("Сервер не подтвердил переписку");
    return target;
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
    const revision = await replyRevision(owner, id);
    const body = text.trim();
    const message = await replyId(owner, id, body);
    await needCurrent();
    const entry = await queue.enqueue({ owner, epoch, scope: "chat", target, body, revision, id: message });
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

    /** Puts a text that wasn't sent into the draft of the conversation, behind what stands there. */
    async keep(text: string): Promise<void> {
      const target = await findChat();
      // a writer of its own: the open conversation takes its text over like that of another window
      const drafts = createTextDraftStore(store, { maxLength: longestDraft });
      const draft = await drafts.read(owner, "chat", target);
      const body = draft?.body ? `${draft.body}\n${text}` : text;
      const revision = joinRevisions(newWriter(), draft?.revision ?? "");
      await drafts.save(owner, "chat", target, body, revision, undefined, draft?.replyTo);
      announce(window, "quilba-draft-kept");
      await api("chat-options", { scope: "chat", target, action: "draft", value: body, revision }, owner).catch(
        unheard,
      );
    },
  };
}

export type CallReplySender = ReturnType<typeof createCallReplySender>;
