/*
 * Opens the dialog for the stored versions of a draft, but only once the current draft is saved.
 * What the user does there goes back through the shared drafts, and after a restored version the
 * reply is drawn again.
 */
import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import type { ThreadDrafts } from "./thread-drafts";

/** Lets the user choose between the versions of a draft that several windows have written. */
export function createDraftVersionsChoice(app: App, drafts: ThreadDrafts, drawReply: (thread: OpenThread) => void) {
  return async (thread: OpenThread): Promise<void> => {
    const { owner, address } = thread;
    const draft = drafts.get(thread);
    const { revision } = draft;
    if (!(await draft.saved)) {
      app.notice("Сначала сохраните текущий черновик");
      return;
    }
    try {
      const { openDraftVersions } = await onDemand(import("../store/draft-versions-dialog"));
      // Saving and loading take time. If the user has left or the draft has another revision by
      // now, nothing opens.
      if (!thread.isOpen() || draft.revision !== revision) return;
      await openDraftVersions({
        owner,
        ...address,
        isCurrent: thread.isOpen,
        // Read at each call, because the constant above stays at the revision from before the
        // dialog.
        getRevision: () => draft.revision,
        notice: app.notice,
        onCopiesChanged: (count) => drafts.keepCopies(thread, count),
        onRestore(version) {
          drafts.showVersion(thread, version);
          drawReply(thread);
        },
      });
    } catch (error) {
      if (thread.isOpen()) app.notice(messageOf(error, "Не удалось открыть версии черновика."));
    }
  };
}
