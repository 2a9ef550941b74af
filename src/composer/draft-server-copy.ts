import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { reportFault } from "../kit/faults";
import type { ThreadDraft } from "./thread-drafts";

export interface DraftServerCopyOptions {
  app: App;
  getDraft: (thread: OpenThread) => Readonly<ThreadDraft>;
  pauseMs?: number;
}

interface ServerCopy {
  /** The revision of this text that the server has; "" when that is not known, null when it has none of it. */
  revision: string | null;
  pause?: ReturnType<typeof setTimeout>;
}

/** The server's copy of what is being written, for other devices: after a pause, and never of a text that was replaced. */
export function createDraftServerCopy({ app, getDraft, pauseMs = 600 }: DraftServerCopyOptions) {
  const copyOf = byOpening(({ atOpening }): ServerCopy => ({ revision: atOpening.draft ? "" : null }));

  async function send(thread: OpenThread): Promise<void> {
    const { owner, address } = thread;
    const draft = getDraft(thread);
    const { revision } = draft;
    const isCurrent = () => draft.revision === revision && app.getOwner() === owner;
    if (!(await draft.saved) || draft.conflict || !isCurrent()) return;
    const { text } = draft;
    const copy = copyOf(thread);
    copy.revision = revision;
    try {
      await app.api("chat-options", { ...address, action: "draft", value: text, revision }, owner);
      if (!text && isCurrent()) copy.revision = null;
    } catch (error) {
      reportFault(error);
      if (text && isCurrent()) app.notice("Черновик сохранён на устройстве. Синхронизация после подключения.");
    }
  }

  const stop = (thread: OpenThread) => clearTimeout(copyOf(thread).pause);

  return {
    stop,

    /** The text on the screen was written elsewhere, and the server has it from there, or has nothing of it. */
    assume(thread: OpenThread, isThere: boolean): void {
      copyOf(thread).revision = isThere ? "" : null;
    },

    /** The text has changed. */
    renew(thread: OpenThread): void {
      stop(thread);
      copyOf(thread).pause = setTimeout(send, pauseMs, thread);
    },

    /** The text of this revision leaves as a message, which takes only itself off the server: an older copy would come back. */
    remove(thread: OpenThread, sent: string | null): void {
      stop(thread);
      const { revision } = copyOf(thread);
      if (revision !== null && revision !== sent) void send(thread);
    },
  };
}
