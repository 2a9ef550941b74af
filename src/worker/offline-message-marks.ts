import { isRecord } from "../kit/records";
import { sameData } from "../kit/same-data";
import { isCurrentIdentity } from "../store/device-record";
import type { RecordStore } from "../store/offline-store";

/** Notes which messages are hidden or deleted, so that a copy saved earlier doesn't bring them back. */

export interface MessageMark {
  hide?: boolean;
  delete?: true;
  /** Others have deleted the message while it was starred here: its text is gone, its file stays. */
  blank?: true;
}

export interface MarkedConversation {
  owner: string;
  epoch: number;
  scope: string;
  target: string;
}

export const marksFolder = "message-local-marks/";

export function marksPath({ scope, target }: MarkedConversation): string {
  if ((scope !== "chat" && scope !== "group") || typeof target !== "string" || !target || target.length > 200)
    throw new Error("Неверная переписка");
  return `${marksFolder}${scope}/${target}`;
}

function readMarks(value: unknown): Map<string, MessageMark> {
  const marks = isRecord(value) && isRecord(value.marks) ? value.marks : {};
  const readMark = (mark: unknown): MessageMark => {
    if (!isRecord(mark)) return {};
    return {
      hide: typeof mark.hide === "boolean" ? mark.hide : undefined,
      delete: mark.delete === true ? true : undefined,
      blank: mark.blank === true ? true : undefined,
    };
  };
  return new Map(Object.entries(marks).map(([id, mark]) => [id, readMark(mark)]));
}

async function addMark(
  store: RecordStore,
  conversation: MarkedConversation,
  messages: readonly string[],
  mark: MessageMark,
): Promise<boolean> {
  const path = marksPath(conversation);
  if (!(await isCurrentIdentity(store, conversation))) return false;
  const change = (stored: unknown) => {
    const marks = readMarks(stored);
    const news = messages.filter((id) => !sameData(marks.get(id), { ...marks.get(id), ...mark }));
    for (const id of news) marks.set(id, { ...marks.get(id), ...mark });
    return news.length > 0 ? { marks: Object.fromEntries(marks) } : undefined;
  };
  return (await store.updateSnapshot(conversation.owner, path, change, conversation.epoch)) !== null;
}

/** Notes a message action that the server has carried out. False when it could not be stored. */
export async function rememberMessageAction(
  store: RecordStore,
  {
    message,
    action,
    active = true,
    ...conversation
  }: MarkedConversation & { message: string; action: string; active?: boolean },
): Promise<boolean> {
  if (action !== "hide" && action !== "delete") return true;
  if (typeof message !== "string" || !message || message.length > 100) throw new Error("Неверное сообщение");
  return addMark(store, conversation, [message], action === "hide" ? { hide: active } : { delete: true });
}

/** Notes messages that others have deleted. Of a starred message the file stays. */
export const rememberDeletedMessages = async (
  store: RecordStore,
  {
    messages,
    starred = false,
    ...conversation
  }: MarkedConversation & { messages: readonly string[]; starred?: boolean },
): Promise<boolean> => addMark(store, conversation, messages, starred ? { blank: true } : { delete: true });

/** The marks of the messages by their ids; null when the account has changed. */
export async function loadMarks(
  store: RecordStore,
  conversation: MarkedConversation,
): Promise<ReadonlyMap<string, MessageMark> | null> {
  const path = marksPath(conversation);
  if (!(await isCurrentIdentity(store, conversation))) return null;
  const marks = readMarks((await store.loadSnapshot(conversation.owner, path))?.value);
  return (await isCurrentIdentity(store, conversation)) ? marks : null;
}

/** The quote of a message that is gone. */
export const blankQuote = (quote: object) => ({ ...quote, available: false, name: "", body: "", media: null });

/** The messages as the user left them; null when the account has changed. */
export async function applyOfflineMessageMarks<Message extends object>(
  store: RecordStore,
  { messages, ...conversation }: MarkedConversation & { messages: readonly Message[] },
): Promise<Message[] | null> {
  const marks = await loadMarks(store, conversation);
  if (!marks) return null;
  const markOf = (item: object) => marks.get(String(Reflect.get(item, "id")));
  const isBlank = (mark?: MessageMark) => mark?.delete || mark?.blank;
  const withMarks = (message: Message): Message => {
    if (isBlank(markOf(message))) return { ...message, body: "", media: null, deleted: 1 };
    const reply: unknown = Reflect.get(message, "reply");
    const mark = isRecord(reply) && markOf(reply);
    return mark && (mark.hide || isBlank(mark)) ? { ...message, reply: blankQuote(reply) } : message;
  };
  return messages.filter((message) => !markOf(message)?.hide).map(withMarks);
}
