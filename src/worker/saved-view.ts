import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { applyOfflineMessageMarks } from "./offline-message-marks";
import type { SavedRead } from "./saved-read";

/** A saved value as it may be shown on this device, or the sentence that says why not. */
export type SavedView = { value: unknown } | { refusal: string };

type ViewStore = Pick<OfflineStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshot">;
type OwnedRead = SavedRead & { owner: string };

const accountChanged: SavedView = { refusal: "Аккаунт изменился" };

/** Whether the user has left this message in its conversation; null when the account has changed. */
async function isMessageLeft(
  store: ViewStore,
  { owner, epoch }: OwnedRead,
  { scope, target }: Record<string, unknown>,
  id: unknown,
): Promise<boolean | null> {
  const conversation = { owner, epoch, scope: String(scope), target: String(target) };
  const left = await applyOfflineMessageMarks(store, { ...conversation, messages: [{ id, deleted: 0 }] });
  return left?.some(({ deleted }) => !deleted) ?? null;
}

async function viewThread(store: ViewStore, { owner, epoch, url }: OwnedRead, value: unknown): Promise<SavedView> {
  const page = isRecord(value) ? value : {};
  const messages = await applyOfflineMessageMarks(store, {
    owner,
    epoch,
    scope: url.searchParams.get("scope") ?? "",
    target: url.searchParams.get("target") ?? "",
    messages: Array.isArray(page.messages) ? page.messages : [],
  });
  return messages ? { value: { ...page, messages } } : accountChanged;
}

/** Polls and events belong to a message: `idField` names it. An item without one belongs to no conversation. */
const viewCards =
  (idField: string) =>
  async (store: ViewStore, read: OwnedRead, value: unknown): Promise<SavedView> => {
    const left: unknown[] = [];
    for (const item of Array.isArray(value) ? value : [value]) {
      const isLeft = !isRecord(item) || !item[idField] || (await isMessageLeft(store, read, item, item[idField]));
      if (isLeft === null) return accountChanged;
      if (isLeft) left.push(item);
    }
    if (Array.isArray(value)) return { value: left };
    return left.length > 0 ? { value } : { refusal: "Сообщение недоступно" };
  };

const views: Record<string, (store: ViewStore, read: OwnedRead, value: unknown) => Promise<SavedView>> = {
  "/api/thread": viewThread,
  "/api/chat-polls": viewCards("id"),
  "/api/chat-events": viewCards("id"),
  "/api/events": viewCards("chat_event_id"),
};

export async function viewSaved(store: ViewStore, read: OwnedRead, value: unknown): Promise<SavedView> {
  return (await views[read.url.pathname]?.(store, read, value)) ?? { value };
}

/** Whether the message of this attachment was hidden or deleted; also true when that cannot be found out. */
export async function isAttachmentGone(store: ViewStore, read: OwnedRead): Promise<boolean> {
  const { pathname, searchParams: fields } = read.url;
  const message = fields.get("message");
  if (pathname !== "/api/chat-file" || !message) return false;
  try {
    return !(await isMessageLeft(store, read, Object.fromEntries(fields), message));
  } catch {
    return true;
  }
}
