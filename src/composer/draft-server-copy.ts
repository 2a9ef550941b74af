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
  /** The revision that the server has; "" if it has an unknown one, null if it has none of this text. */
  revision: string | null;
  pause?: ReturnType<typeof setTimeout>;
}

/** Copies the draft to the server for other devices, after a pause in typing. A text that was replaced is not sent. */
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

    /** Notes whether the server has a copy of a text that was written in another window. */
    assume(thread: OpenThread, isThere: boolean): void {
      copyOf(thread).revision = isThere ? "" : null;
    },

    /** Sends the changed text after a pause. */
    renew(thread: OpenThread): void {
      stop(thread);
      copyOf(thread).pause = setTimeout(send, pauseMs, thread);
    },

    /**
     * Removes the copy of a text that is being sent. The server itself forgets only a draft with the revision of the
     * message; an older copy would reappear on other devices.
     */
    remove(thread: OpenThread, sent: string | null): void {
      stop(thread);
      const { revision } = copyOf(thread);
      if (revision !== null && revision !== sent) void send(thread);
    },
  };
}
