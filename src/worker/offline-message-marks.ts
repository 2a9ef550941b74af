import { isRecord } from "../kit/records";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineStore } from "../store/offline-store";

/** What the user has hidden or deleted, noted on the device: a copy saved earlier must not bring it back. */

export interface MessageMark {
  hide?: boolean;
  delete?: true;
}

export interface MarkedConversation {
  owner: string;
  epoch: number;
  scope: string;
  target: string;
}

type MarkStore = Pick<OfflineStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshot">;

function marksPath({ scope, target }: MarkedConversation): string {
  if ((scope !== "chat" && scope !== "group") || typeof target !== "string" || !target || target.length > 200)
    throw new Error("Неверная переписка");
  return `message-local-marks/${scope}/${target}`;
}

function readMarks(value: unknown): Map<string, MessageMark> {
  const marks = isRecord(value) && isRecord(value.marks) ? value.marks : {};
  const read = (mark: unknown): MessageMark => {
    if (!isRecord(mark)) return {};
    return {
      hide: typeof mark.hide === "boolean" ? mark.hide : undefined,
      delete: mark.delete === true ? true : undefined,
    };
  };
  return new Map(Object.entries(marks).map(([id, mark]) => [id, read(mark)]));
}

/** Notes a message action that the server has carried out. False when it could not be stored. */
export async function rememberMessageAction(
  store: MarkStore,
  {
    message,
    action,
    active = true,
    ...conversation
  }: MarkedConversation & { message: string; action: string; active?: boolean },
): Promise<boolean> {
  if (action !== "hide" && action !== "delete") return true;
  if (typeof message !== "string" || !message || message.length > 100) throw new Error("Неверное сообщение");
  const path = marksPath(conversation);
  if (!(await isCurrentIdentity(store, conversation))) return false;
  const change = (stored: unknown) => {
    const marks = readMarks(stored);
    const mark: MessageMark = action === "hide" ? { hide: active } : { delete: true };
    return { marks: Object.fromEntries(marks.set(message, { ...marks.get(message), ...mark })) };
  };
  return (await store.updateSnapshot(conversation.owner, path, change, conversation.epoch)) !== null;
}

/** The messages as the user left them; null when the account has changed. */
export async function applyOfflineMessageMarks<Message extends object>(
  store: MarkStore,
  { messages, ...conversation }: MarkedConversation & { messages: readonly Message[] },
): Promise<Message[] | null> {
  const path = marksPath(conversation);
  if (!(await isCurrentIdentity(store, conversation))) return null;
  const marks = readMarks((await store.loadSnapshot(conversation.owner, path))?.value);
  if (!(await isCurrentIdentity(store, conversation))) return null;
  const markOf = (message: Message) => marks.get(String(Reflect.get(message, "id")));
  return messages
    .filter((message) => !markOf(message)?.hide)
    .map((message) => (markOf(message)?.delete ? { ...message, body: "", media: null, deleted: 1 } : message));
}
