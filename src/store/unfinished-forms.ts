import { reportFault } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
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
export function createUnfinishedForms(
  store: Pick<offlineStore.OfflineStore, "listSnapshots" | "loadSnapshot"> = offlineStore,
  readInbox = (owner: string): Promise<unknown> => readFresh("inbox", owner),
) {
  /** The chat list as the server has just answered it. */
  let inbox: unknown;

  return {
    /**
     * Asks which drafts the server has. They were sent while they were typed, and the saved chat list is mostly older.
     */
    async send(owner: string): Promise<void> {
      inbox = await readInbox(owner);
    },

    async count(owner: string): Promise<number> {
      const isCurrent = (path: string) => !path.includes("versions");
      const families = ["chat/", "group/", "status-reply/", "suggestion"].map((family) => `draft/${family}`);
      const drafts = await Promise.all(families.map((family) => loadAll(store, owner, family, isCurrent)));
      const chats = recordsOf(inbox ?? (await store.loadSnapshot(owner, "/api/inbox"))?.value);
      const copies = new Set(chats.map(({ draft }) => draft));
      return recordsOf(drafts.flat()).filter((draft) => {
        const content = contentOf(draft);
        // a publication that was sent already waits in its queue
        return hasText(content) && !copies.has(draft.body) && !(content.pending && content.actions);
      }).length;
    },
  };
}
