import { openFormDraft } from "../forms/form-draft";
import { isId, uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import type { DraftDevice } from "../store/draft-store";
import type { OfflineStore } from "../store/offline-store";

/** A message to a demo group, to a topic, or about one material of a topic: each is a draft of its own. */
export interface GroupMessage {
  /** Of the message, also on the server. */
  id: string;
  body: string;
  /** It may be on the server already: it is sent again as it is. */
  pending: boolean;
}

export interface GroupComposeOptions {
  owner: string;
  group: string;
  topic?: string | null;
  /** The material that the message is about. */
  sourceMessage?: string | null;
  store?: DraftDevice & Pick<OfflineStore, "offlineIdentity">;
}

const mostCharacters = 4000;

function readMessage(value: unknown): GroupMessage {
  const { id, body, pending } = isRecord(value) ? value : {};
  if (typeof body === "string" && body.length > mostCharacters) throw new Error("Слишком длинное сообщение");
  if (!isId(id) || typeof body !== "string" || typeof pending !== "boolean")
    throw new Error("Черновик группы повреждён");
  return { id, body, pending };
}

const fresh = (body = ""): GroupMessage => ({ id: uuid(), body, pending: false });

async function targetOf({ group, topic = null, sourceMessage = null }: GroupComposeOptions): Promise<string> {
  if (!isId(group)) throw new Error("Неверная демо-группа");
  if (topic === null && sourceMessage === null) return `demo-compose:${group}`;
  if (!isId(topic)) throw new Error("Неверная тема");
  if (sourceMessage !== null && !isId(sourceMessage)) throw new Error("Исходный материал недоступен");
  return `demo-topic-compose:${await textDigest(JSON.stringify([group, topic, sourceMessage]))}`;
}

export async function openDemoGroupCompose(options: GroupComposeOptions) {
  const { owner, store } = options;
  const draft = await openFormDraft<GroupMessage>({
    ...{ owner, store, scope: "group", target: await targetOf(options), maxLength: 8000 },
    read: readMessage,
    renew: ({ body }) => fresh(body),
    freezes: true,
  });
  let next = fresh();

  return {
    get value(): GroupMessage {
      return draft.value ?? next;
    },
    hasVersions: draft.hasVersions,
    versions: draft.versions,
    restore: (revision: string) => draft.restore(revision),
    flush: draft.flush,
    save: (body: string): Promise<GroupMessage> => draft.save({ ...(draft.value ?? next), body }),

    /** Sends what is kept, under the same id until the server has answered for it. The next message gets another. */
    async submit<Reply>(body: string, send: (message: GroupMessage) => Promise<Reply>): Promise<Reply> {
      if (!body.trim()) throw new Error("Введите сообщение");
      const reply = await draft.submit({ ...(draft.value ?? next), body }, send);
      next = fresh();
      return reply;
    },
  };
}

export type GroupCompose = Awaited<ReturnType<typeof openDemoGroupCompose>>;
