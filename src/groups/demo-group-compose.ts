import { type FormDraftOptions, openFormDraft } from "../forms/form-draft";
import { isId, uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import { longestMessage } from "../model/longest-texts";

/**
 * Drafts of messages outside a group's conversation: in a topic, about a material, or in a demo group. While a message
 * is being sent, its draft can't change until the server has answered for its id.
 */

export interface ComposedMessage {
  /** The message keeps this id at every attempt. */
  id: string;
  body: string;
  pending?: boolean;
}

export interface ComposeOptions extends Pick<FormDraftOptions<ComposedMessage>, "owner" | "store" | "isCurrent"> {
  group: string;
  topic?: string | null;
  /** The material that a question is about. Each material has a draft of its own. */
  sourceMessage?: string | null;
}

export const versionsHint = "Сохранённые версии сообщения. Выбор сохраняет обе копии.";

function readMessage(value: unknown): ComposedMessage {
  const { id, body, pending } = isRecord(value) ? value : {};
  const isSound = isId(id) && typeof body === "string" && body.length <= longestMessage && typeof pending === "boolean";
  if (!isSound) throw new Error("Черновик группы повреждён");
  return { id, body, pending };
}

async function targetOf({ group, topic = null, sourceMessage = null }: ComposeOptions): Promise<string> {
  if (topic === null ? !/^demo-group-[-A-Za-z0-9_]{1,100}$/.test(group) : !isId(group))
    throw new Error("Неверная демо-группа");
  if (topic !== null && !isId(topic)) throw new Error("Invalid topic");
  if (sourceMessage !== null && (topic === null || !isId(sourceMessage))) throw new Error("Invalid source message");
  if (topic === null) return `demo-compose:${group}`;
  return `demo-topic-compose:${await textDigest(JSON.stringify([group, topic, sourceMessage]))}`;
}

/** Opens such a draft. Fails when the account has changed, or the stored draft can't be read. */
export async function openDemoGroupCompose(options: ComposeOptions) {
  const { owner, store, isCurrent } = options;
  const draft = await openFormDraft<ComposedMessage>({
    owner,
    store,
    isCurrent,
    scope: "group",
    target: await targetOf(options),
    maxLength: 8000,
    read: readMessage,
    renew: (message) => ({ ...message, id: uuid() }),
    freezes: true,
  });
  const start = (): ComposedMessage => ({ id: uuid(), body: "", pending: false });
  let fresh = start();
  const current = () => draft.value ?? fresh;
  const { hasVersions, versions, restore, remove, flush } = draft;

  function changed(body: string): ComposedMessage {
    if (body.length > longestMessage) throw new Error("Слишком длинное сообщение");
    return { ...current(), body };
  }

  return {
    hasVersions,
    versions,
    restore,
    remove,
    flush,

    get value(): ComposedMessage {
      return current();
    },

    save: async (body: string): Promise<ComposedMessage> => draft.save(changed(body)),

    /**
     * Sends this text, or checks on the one that is being sent already. The draft is cleared once `send` has succeeded.
     */
    async submit<Reply>(body: string, send: (message: ComposedMessage) => Promise<Reply>): Promise<Reply> {
      if (!body.trim()) throw new Error("Введите сообщение");
      await draft.takeOver(changed(body));
      const reply = await draft.submit(changed(body), send);
      fresh = start();
      return reply;
    },
  };
}

export type GroupCompose = Awaited<ReturnType<typeof openDemoGroupCompose>>;
