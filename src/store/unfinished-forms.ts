import { reportFault } from "../kit/faults";
import { isRecord, recordsOf, textOf } from "../kit/records";
import { loadAll } from "./device-record";
import * as offlineStore from "./offline-store";

/** Whether the user has written anything. Fields that every draft has by itself, such as its id, don't count. */
const hasText = (value: unknown): boolean =>
  typeof value === "object" && value !== null
    ? Object.entries(value).some(([name, part]) => !/id$|^(revision|replyTo|token|kind)$/i.test(name) && hasText(part))
    : textOf(value).trim() !== "";

/** What was written in a draft. Its body is JSON for a form, and plain text for a message. */
function contentOf(draft: Record<string, unknown>): Record<string, unknown> {
  try {
    const form: unknown = JSON.parse(textOf(draft.body));
    return isRecord(form) ? form : draft;
  } catch (error) {
    reportFault(error);
    return draft;
  }
}

/**
 * Counts the texts that an account hasn't sent and only this device has. Forms with a store of their own aren't
 * included.
 */
export const createUnfinishedForms = (
  store: Pick<offlineStore.OfflineStore, "listSnapshots" | "loadSnapshot"> = offlineStore,
) => ({
  async count(owner: string): Promise<number> {
    const isCurrent = (path: string) => !path.includes("versions");
    const families = ["chat/", "group/", "status-reply/", "suggestion"].map((family) => `draft/${family}`);
    const drafts = await Promise.all(families.map((family) => loadAll(store, owner, family, isCurrent)));
    // the chat list names the drafts that the server has, too
    const copies = new Set(recordsOf((await store.loadSnapshot(owner, "/api/inbox"))?.value).map(({ draft }) => draft));
    return recordsOf(drafts.flat()).filter((draft) => {
      const content = contentOf(draft);
      // a publication that was sent already waits in its queue
      return hasText(content) && !copies.has(draft.body) && !(content.pending && content.actions);
    }).length;
  },
});
