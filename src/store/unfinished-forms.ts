import { reportFault } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { isRecord, recordsOf, statusOf, textOf } from "../kit/records";
import { goesOnFrom } from "../model/draft-revision";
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
 * Whether what somebody has typed stands there already: only the answer to it was lost. A row that doesn't say whose it is
 * may be somebody else's with the same words.
 */
function standsIn(reply: unknown, owner: string, { requestId: _, ...typed }: Record<string, unknown>): boolean {
  const rows = (isRecord(reply) ? Object.values(reply) : [reply]).flatMap(recordsOf);
  const isSame = (stored: unknown, text: unknown) =>
    typeof stored === "number" ? stored === Number(text) : stored === textOf(text).trim();
  return rows.some(
    ({ author, guest = author, ...row }) =>
      guest === owner && Object.entries(typed).every(([name, text]) => isSame(row[name], text)),
  );
}

/**
 * Texts about something that others can take away, by the beginning of their names, and where the service then says 404:
 * nobody finds back to such a text.
 */
const answered: Record<string, string> = {
  "listing-reply": "listing-activity?listing=",
  "listing-comment": "listing-activity?listing=",
  "listing-review": "listing-activity?listing=",
  rental: "rental-bookings?listing=",
  "post-comment": "posts/comments?post=",
};

/**
 * Counts the texts that an account hasn't sent and only this device has. Forms with a store of their own aren't
 * included.
 */
export function createUnfinishedForms(
  store: Pick<offlineStore.OfflineStore, "listSnapshots" | "loadSnapshot"> = offlineStore,
  read: (path: string, owner: string) => Promise<unknown> = readFresh,
) {
  /** The chat list as the server has just answered it. */
  let inbox: unknown;
  /** The texts that have arrived, and those that nobody can find any more. */
  const settled = new Set<string>();

  async function findSettled(owner: string): Promise<void> {
    const paths = await store.listSnapshots(owner, "draft/chat/");
    const lookFor = async (path: string) => {
      const [name = "", id = ""] = path.slice("draft/chat/".length).split(":");
      if (!answered[name]) return;
      const draft = (await store.loadSnapshot(owner, path))?.value;
      const isSettled = await read(`${answered[name]}${encodeURIComponent(id)}`, owner).then(
        (reply) => isRecord(draft) && standsIn(reply, owner, contentOf(draft)),
        (error: unknown) => statusOf(error) === 404,
      );
      if (isSettled) settled.add(path);
    };
    await Promise.all(paths.map(lookFor));
  }

  return {
    /**
     * Asks which drafts the server has. They were sent while they were typed, and the saved chat list is mostly older. And
     * asks whether what they answer is still there, or has that answer already.
     */
    async send(owner: string): Promise<void> {
      await Promise.all([read("inbox", owner).then((reply) => (inbox = reply)), findSettled(owner)]);
    },

    async count(owner: string): Promise<number> {
      const isCurrent = (path: string) => !path.includes("versions") && !settled.has(path);
      const families = ["chat/", "group/", "status-reply/", "suggestion"].map((family) => `draft/${family}`);
      const paths = (await Promise.all(families.map((family) => store.listSnapshots(owner, family)))).flat();
      const chats = recordsOf(inbox ?? (await store.loadSnapshot(owner, "/api/inbox"))?.value);
      const copies = new Set(chats.map(({ draft }) => draft));
      const isUnfinished = async (path: string): Promise<boolean> => {
        const draft = (await store.loadSnapshot(owner, path))?.value;
        if (!isRecord(draft) || copies.has(draft.body)) return false;
        const chat = chats.find(({ id }) => path.endsWith(`/${id}`));
        const revision = textOf(draft.revision);
        // it was sent or changed on another device
        if (revision && goesOnFrom(textOf(chat?.draft_revision), revision)) return false;
        const content = contentOf(draft);
        // a publication that was sent already waits in its queue
        return hasText(content) && !(content.pending && content.actions);
      };
      const found = await Promise.all(paths.filter(isCurrent).map(isUnfinished));
      return found.filter(Boolean).length;
    },
  };
}
