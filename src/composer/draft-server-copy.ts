import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { reportFault } from "../kit/faults";
import { statusOf } from "../kit/records";
import type { ThreadDraft } from "./thread-drafts";

export interface DraftServerCopyOptions {
  app: App;
  getDraft: (thread: OpenThread) => Readonly<ThreadDraft>;
  pauseMs?: number;
}

/**
 * Copies the draft to the server for other devices, after a pause in typing. A text that was replaced is not sent. The
 * message itself removes the copies of its text, whichever of them the server has.
 */
export function createDraftServerCopy({ app, getDraft, pauseMs = 600 }: DraftServerCopyOptions) {
  const pauseOf = byOpening((): { timer?: ReturnType<typeof setTimeout> } => ({}));
  /** The conversations whose last change didn't get through. */
  const failed = new Set<OpenThread>();

  async function send(thread: OpenThread, isRepeated = false): Promise<void> {
    failed.delete(thread);
    const { owner, address } = thread;
    const draft = getDraft(thread);
    const { revision } = draft;
    const isCurrent = () => draft.revision === revision && app.getOwner() === owner;
    if (!revision || !(await draft.saved) || draft.conflict || !isCurrent()) return;
    const { text } = draft;
    try {
      await app.api("chat-options", { ...address, action: "draft", value: text, revision }, owner);
    } catch (error) {
      reportFault(error);
      // an older server refuses a text from which another device has gone on
      if (!isCurrent() || statusOf(error) === 409) return;
      failed.add(thread);
      if (text && !isRepeated) app.notice("Черновик сохранён на устройстве. Синхронизация после подключения.");
    }
  }

  const stop = (thread: OpenThread) => clearTimeout(pauseOf(thread).timer);

  return {
    stop,

    /** Sends the changed text after a pause. */
    renew(thread: OpenThread): void {
      stop(thread);
      pauseOf(thread).timer = setTimeout(send, pauseMs, thread);
    },

    /** Sends again what didn't get through, also from conversations that were left since. */
    repeat(): void {
      for (const thread of failed) void send(thread, true);
    },
  };
}
