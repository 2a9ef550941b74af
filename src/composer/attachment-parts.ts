/*
 * Connects the parts that choose, keep, recover and draw the unsent files of a conversation.
 * Selection is the centre: choices, recovered recordings and the list of drafts all work through
 * it, and it reaches the device through the composer files. Parts that change something call back
 * into one draw function, which shows the conversation on the screen and no other. A conversation
 * has to go through restore first, since that makes it the shown one and brings its buttons to
 * life.
 */
import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { messageOf } from "../kit/records";
import { videoCaptureRecovery } from "../media/video-capture-recovery";
import { bindVoice, stopVoice } from "../media/voice";
import type { OnVoiceReady } from "../media/voice-attempt";
import { voiceRecovery } from "../media/voice-recovery";
import { rememberShape } from "../outbox/photo-shape";
import { attachmentArchive } from "../store/attachment-archive";
import { attachmentDraft } from "../store/attachment-draft";
import type { ClaimedDevice } from "../store/device-claim";
import type { OfflineStore } from "../store/offline-store";
import { createAttachmentChoice } from "./attachment-choice";
import { createAttachmentDrafts } from "./attachment-drafts";
import { drawAttachment, showUnseen } from "./attachment-preview";
import { type AttachmentSelectionOptions, createAttachmentSelection } from "./attachment-selection";
import { createComposerFiles, type GetLargeFiles } from "./composer-files";
import { createRecoveredRecordings } from "./recovered-recordings";
import type { ThreadDrafts } from "./thread-drafts";

/** The places on the device for files that are not sent yet. */
const deviceStores = {
  files: attachmentDraft,
  archive: attachmentArchive,
  voice: voiceRecovery,
  video: videoCaptureRecovery,
};

export interface AttachmentPartsOptions {
  app: App;
  drafts: Pick<ThreadDrafts, "change">;
  device: ClaimedDevice & Pick<OfflineStore, "offlineEpoch" | "loadSnapshot">;
  getLargeFiles: GetLargeFiles;
  getPendingSend: AttachmentSelectionOptions["getPendingSend"];
  /**
   * Falls back to the shared device stores; the tests pass stores that are bound to a database of
   * their own.
   */
  stores?: typeof deviceStores;
}

/** Puts together the parts of the composer that handle files. Loaded after the first conversation is open. */
export function createAttachmentParts({
  app,
  drafts,
  device,
  getLargeFiles,
  getPendingSend,
  stores = deviceStores,
}: AttachmentPartsOptions) {
  /**
   * The conversation on the screen. The device may still be saving a file of another one, which must not be drawn here.
   */
  let shown: OpenThread | null = null;

  function draw(): void {
    // Selection and recordings are created further down. Until restore sets a conversation, the
    // check stops before touching them, so a draw during the setup does no harm.
    if (shown?.isOpen()) drawAttachment(shown, selection.get(shown), recordings.copies(shown));
  }

  const files = createComposerFiles({ device, files: stores.files, archive: stores.archive, getLargeFiles });
  const selection = createAttachmentSelection({
    app,
    drafts,
    device,
    files,
    archive: stores.archive,
    getPendingSend,
    draw,
  });
  // Needs the finished selection, while the selection reaches the recordings only later, through
  // draw.
  const recordings = createRecoveredRecordings({ selection, device, ...stores, draw });
  const choice = createAttachmentChoice({ app, selection, recordings });
  const openDrafts = createAttachmentDrafts({ app, selection, archive: stores.archive, getLargeFiles });

  // Keyed by the data-act of a button. The recordings add their own keys last, so on an equal name
  // theirs would win.
  const actions: Partial<Record<string, (thread: OpenThread) => Promise<unknown>>> = {
    remove: selection.remove,
    retry: selection.retry,
    drafts: openDrafts,
    ...recordings.actions,
  };

  /** Makes the buttons above the message field work, one press at a time. */
  function bind(thread: OpenThread): void {
    // The events below do not bubble from the image, player or dialog they happen on, so the
    // listeners have to capture them.
    const box = thread.part("attachmentPreview");
    thread.life.listen(box, "error", showUnseen, { capture: true });
    thread.life.listen(box, "load", rememberShape, { capture: true });
    // the user may have freed space in a dialog that closes
    thread.life.listen(document, "close", () => selection.retryRefused(thread), { capture: true });
    // One handler on the box also serves buttons that are drawn later, and assigning it replaces
    // the former one, so binding twice does not run an action twice.
    box.onclick = async ({ target }) => {
      const button = target instanceof Element ? target.closest("button") : null;
      const act = actions[button?.dataset.act ?? ""];
      if (!button || !act || !thread.isOpen()) return;
      // A disabled button gets no clicks, which holds back a second press until the action has
      // settled, whether it succeeded or failed.
      button.disabled = true;
      try {
        await act(thread);
      } catch (error) {
        // An error that arrives after the conversation was left is dropped, as its notice would
        // appear over another one.
        if (thread.isOpen()) app.notice(messageOf(error));
      } finally {
        button.disabled = false;
      }
    };
  }

  return {
    selected: selection.get,
    outgoing: selection.outgoing,
    leave: selection.leave,
    arrived: selection.arrived,
    choose: choice.choose,
    selectRecordedVoice: choice.selectRecordedVoice,
    openDrafts,

    /** Takes over what other windows and the service worker have changed. */
    async follow(thread: OpenThread): Promise<void> {
      // One after the other: the recordings are compared with a selection that is already up to
      // date.
      await selection.follow(thread);
      await recordings.follow(thread);
    },

    /** Makes the microphone of the composer work. */
    bindRecorder(thread: OpenThread): void {
      const select: OnVoiceReady = (voice, recording) => choice.selectRecordedVoice(thread, voice, recording);
      const recovery = { start: () => recordings.startVoice(thread) };
      bindVoice(thread.part("recordVoice"), thread.part("voiceStatus"), select, app.notice, recovery);
      // Ties the recorder to the life of the conversation, so a recording does not outlast it.
      thread.life.own(stopVoice);
    },

    async restore(thread: OpenThread): Promise<void> {
      if (!thread.isOpen()) return;
      // Has to come before draw, which does nothing without a shown conversation. That first draw
      // presents what is still in memory before the device has answered.
      shown = thread;
      bind(thread);
      draw();
      const failed = () => {
        if (thread.isOpen()) app.notice("Локальное сохранение временно недоступно");
      };
      // Both searches run side by side. A failed restore of the selection ends in a notice and
      // does not keep recordings from being found; a failure of the latter reaches the caller.
      await Promise.all([selection.restore(thread).catch(failed), recordings.find(thread)]);
    },
  };
}

export type AttachmentParts = ReturnType<typeof createAttachmentParts>;
