/*
 * Answers a request for history around one message without the network, or gives null when the
 * saved copy can't serve it. The address is checked first, then the newest window is loaded from
 * the store, this device's marks are applied, and what may no longer be shown is dropped. Only
 * then is the wanted message looked for.
 */
import { isRecord } from "../kit/records";
import type { LoadedSnapshot, RecordStore } from "../store/offline-store";
import { applyOfflineMessageMarks } from "./offline-message-marks";
import { offlineCacheKey, offlineVisible } from "./offline-policy";
import type { SavedRead } from "./saved-read";

const mostMessages = 101;

/**
 * A history window around a message, taken from the saved newest window when the message lies in it. Its cursors stay
 * those of the saved window: no history is made up.
 */
export async function cachedAroundWindow(
  store: RecordStore,
  { owner, epoch, url }: Pick<SavedRead, "owner" | "epoch" | "url">,
): Promise<LoadedSnapshot | null> {
  const fields = url.searchParams;
  const around = fields.get("around") ?? "";
  const scope = fields.get("scope");
  const target = fields.get("target");
  if (!owner || url.pathname !== "/api/thread" || fields.get("window") !== "1") return null;
  if (fields.get("before") || fields.get("after") || fields.get("q")) return null;
  if (!around || around.length > 100 || (scope !== "chat" && scope !== "group") || !target) return null;

  const newest = new URL(url);
  // The saved window lies under the same address without this field, so the key is built from a
  // copy and the caller's URL stays as it is.
  newest.searchParams.delete("around");
  const page = await store.loadSnapshot(owner, offlineCacheKey(newest));
  if (!page || !isRecord(page.value)) return null;
  const { window, capabilities, messages } = page.value;
  if (!isRecord(window) || !isRecord(capabilities) || capabilities.windowedHistory !== 1) return null;
  if (!Array.isArray(messages) || messages.length > mostMessages) return null;
  const marked = await applyOfflineMessageMarks(store, { owner, epoch, scope, target, messages });
  // When no marks come back, the list ends up empty, the message isn't found below and the answer
  // is null.
  const left = marked?.filter((message) => !message.deleted);
  const visible = offlineVisible("/api/thread", { ...page.value, messages: left ?? [] });
  if (!isRecord(visible) || !Array.isArray(visible.messages)) return null;
  // Looked up after the filters: a message deleted on this device gets no window, even if the
  // saved page still has it.
  if (!visible.messages.some((message) => isRecord(message) && message.id === around)) return null;
  return { ...page, value: { ...visible, window: { ...window, anchor: around, cachedRequest: "latest" } } };
}
