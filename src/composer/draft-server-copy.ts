import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { reportFault } from "../kit/faults";

/** The server's copy of what is being written, for other devices: after a pause, and never of a text that was replaced. */
export function createDraftServerCopy(app: App, pauseMs = 600) {
  async function copy(thread: OpenThread): Promise<void> {
    const { owner, address, draft } = thread;
    const { revision } = draft;
    const isCurrent = () => draft.revision === revision && app.getOwner() === owner;
    if (!(await draft.saved) || draft.conflict || !isCurrent()) return;
    const { text } = draft;
    draft.copied = revision;
    try {
      await app.api("chat-options", { ...address, action: "draft", value: text, revision }, owner);
      if (!text && isCurrent()) draft.copied = null;
    } catch (error) {
      reportFault(error);
      if (text && isCurrent()) app.notice("Черновик сохранён на устройстве. Синхронизация после подключения.");
    }
  }

  const stop = ({ draft }: OpenThread) => clearTimeout(draft.serverCopy);

  return {
    stop,

    /** The text has changed. */
    renew(thread: OpenThread): void {
      stop(thread);
      thread.draft.serverCopy = setTimeout(copy, pauseMs, thread);
    },

    /** The text of this revision leaves as a message, which takes only itself off the server: an older copy would come back. */
    remove(thread: OpenThread, sent: string | null): void {
      stop(thread);
      const { copied } = thread.draft;
      if (copied !== null && copied !== sent) void copy(thread);
    },
  };
}
