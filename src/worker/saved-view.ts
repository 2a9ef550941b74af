import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { RecordStore } from "../store/offline-store";
import { isMessageGone } from "./gone-message";
import { keptReadAt } from "./kept-reads";
import { visibleListingRows } from "./listing-rows";
import { offlineLiveLocations } from "./offline-live-location";
import { applyOfflineMessageMarks } from "./offline-message-marks";
import { conversationOfRead, type SavedRead } from "./saved-read";

/** A saved value as it may be shown on this device, or the sentence that says why not. */
export type SavedView = { value: unknown } | { refusal: string };

type OwnedRead = SavedRead & { owner: string };

const accountChanged: SavedView = { refusal: "Аккаунт изменился" };

/** Whether the message is neither hidden nor deleted; null when the account has changed. */
async function isMessageLeft(
  store: RecordStore,
  { owner, epoch }: OwnedRead,
  { scope, target }: Record<string, unknown>,
  id: unknown,
): Promise<boolean | null> {
  const conversation = { owner, epoch, scope: String(scope), target: String(target) };
  const left = await applyOfflineMessageMarks(store, { ...conversation, messages: [{ id, deleted: 0 }] });
  return left?.some(({ deleted }) => !deleted) ?? null;
}

async function viewThread(store: RecordStore, read: OwnedRead, value: unknown): Promise<SavedView> {
  const page = isRecord(value) ? value : {};
  const saved = Array.isArray(page.messages) ? page.messages : [];
  const messages = await applyOfflineMessageMarks(store, { ...conversationOfRead(read), messages: saved });
  return messages ? { value: { ...page, messages } } : accountChanged;
}

/**
 * The items whose messages may be shown. `idField` names the message of an item; one without it belongs to no
 * conversation.
 */
async function viewItems(store: RecordStore, read: OwnedRead, value: unknown, idField: string): Promise<SavedView> {
  const left: unknown[] = [];
  for (const item of Array.isArray(value) ? value : [value]) {
    const isLeft = !isRecord(item) || !item[idField] || (await isMessageLeft(store, read, item, item[idField]));
    if (isLeft === null) return accountChanged;
    if (isLeft) left.push(item);
  }
  if (Array.isArray(value)) return { value: left };
  return left.length > 0 ? { value } : { refusal: "Сообщение недоступно" };
}

export async function viewSaved(store: RecordStore, read: OwnedRead, value: unknown): Promise<SavedView> {
  const { pathname, searchParams } = read.url;
  if (pathname === "/api/thread") return viewThread(store, read, value);
  if (pathname === "/api/chat-live-locations")
    return (await offlineLiveLocations(store, { ...read, value })) ?? { refusal: "Трансляция недоступна" };
  if (pathname === "/api/listings")
    return { value: visibleListingRows(value, { owner: read.owner, mine: searchParams.get("mine") }) };
  const idField = keptReadAt(pathname)?.message;
  return idField ? viewItems(store, read, value, idField) : { value };
}

/** Whether the message of this attachment is hidden, deleted or expired; also true when that cannot be found out. */
export async function isAttachmentGone(store: RecordStore, read: OwnedRead): Promise<boolean> {
  const { pathname, searchParams: fields } = read.url;
  const message = fields.get("message");
  if (pathname !== "/api/chat-file" || !message) return false;
  try {
    return await isMessageGone(store, conversationOfRead(read), message);
  } catch (error) {
    reportFault(error);
    return true;
  }
}
