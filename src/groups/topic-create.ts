import { isRecord } from "../kit/records";
import type { TopicKind } from "../model/communities";
import { type ComposeOptions, openDemoGroupCompose } from "./demo-group-compose";

/** The draft of a new topic. It is stored like the draft of a message, whose id becomes that of the request. */

export interface TopicInput {
  title: string;
  kind: TopicKind;
  /** Only the owner can write in the topic. */
  closed: boolean;
  /** Also creates a topic for the questions about these materials. */
  withDiscussion: boolean;
}

export type TopicSender = (path: string, body: Record<string, unknown>) => Promise<unknown>;

function readInput(value: unknown, isTitleNeeded = false): TopicInput {
  const { title, kind, closed, withDiscussion = false } = isRecord(value) ? value : {};
  const isSound =
    typeof title === "string" &&
    title.length <= 120 &&
    (title.trim() !== "" || !isTitleNeeded) &&
    (kind === "materials" || (kind === "discussion" && withDiscussion === false)) &&
    typeof closed === "boolean" &&
    typeof withDiscussion === "boolean";
  if (!isSound) throw new Error("Проверьте название и вид темы");
  return { title: title.trim(), kind, closed, withDiscussion };
}

export async function openTopicCreation({ group, ...device }: Omit<ComposeOptions, "topic" | "sourceMessage">) {
  const draft = await openDemoGroupCompose({ ...device, group, topic: "reserved-create-topic-v1" });

  function isConfirmed(reply: unknown, requestId: string, { title, kind, closed, withDiscussion }: TopicInput) {
    const wanted = { requestId, group_id: group, title, kind, closed: closed ? 1 : 0 };
    const isText = (value: unknown) => typeof value === "string" && value !== "";
    return (
      isRecord(reply) &&
      Object.entries(wanted).every(([name, value]) => reply[name] === value) &&
      isText(reply.id) &&
      (!withDiscussion || isText(reply.comments_topic))
    );
  }

  return {
    flush: draft.flush,

    get value(): TopicInput | null {
      const { body } = draft.value;
      return body ? readInput(JSON.parse(body)) : null;
    },

    /** The request was sent, and may have reached the server. */
    get pending(): boolean {
      return draft.value.pending === true;
    },

    async save(input: TopicInput): Promise<void> {
      await draft.save(JSON.stringify(readInput(input)));
    },

    /** Creates the topic, or checks on a request that was sent before. */
    async submit(input: TopicInput, api: TopicSender): Promise<unknown> {
      const topic = readInput(input, true);
      return draft.submit(JSON.stringify(topic), async ({ id: requestId }) => {
        const reply = await api("/topics/create", { group, ...topic, requestId });
        if (!isConfirmed(reply, requestId, topic)) throw new Error("Сервер не подтвердил создание темы");
        return reply;
      });
    },
  };
}
