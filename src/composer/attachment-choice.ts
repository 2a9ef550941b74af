import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import type { AttachmentSelection } from "./attachment-selection";
import type { RecoveredRecordings } from "./recovered-recordings";

/** What the recorder tells about a finished voice message. */
export interface FinishedRecording {
  /** The id of the recording. */
  recording?: string;
  /** Settles when the recorder has stored its own copy. */
  saved: Promise<unknown>;
  isCurrent?: () => boolean;
}

export interface AttachmentChoiceOptions {
  app: App;
  selection: AttachmentSelection;
  recordings: Pick<RecoveredRecordings, "findVoice">;
}

/** Puts chosen files and finished recordings into the composer. */
export function createAttachmentChoice({ app, selection, recordings }: AttachmentChoiceOptions) {
  const choices = createTickets();

  return {
    /**
     * Returns whether the file is in the composer and saved on the device. `onSelected` is called earlier, as soon as
     * the file is in the composer. If the user chooses several files, the last one counts. `recording` is the id of a
     * film that was recorded for this conversation.
     */
    async choose(thread: OpenThread, file: File, onSelected?: () => void, recording?: string): Promise<boolean> {
      if (!thread.isOpen()) return false;
      const ticket = choices.take();
      const isCurrent = () => thread.isOpen() && ticket.isCurrent();
      try {
        // the code that prepares videos is loaded with the first choice
        const { prepareForMessage } = await onDemand(import("../media/prepare-for-message"));
        const prepared = await prepareForMessage(file, thread.isOpen);
        const attachment = await selection.select(thread, { ...prepared, recording }, isCurrent);
        if (attachment) onSelected?.();
        return attachment !== null && (await attachment.saved) && selection.get(thread) === attachment;
      } catch (error) {
        if (isCurrent()) app.notice(messageOf(error));
        return false;
      }
    },

    /** Returns whether the recording is in the composer and saved on the device. */
    async selectRecordedVoice(
      thread: OpenThread,
      file: File,
      { recording, saved, isCurrent = () => true }: FinishedRecording,
    ): Promise<boolean> {
      const isWanted = () => thread.isOpen() && isCurrent();
      if (!isWanted()) return false;
      try {
        const attachment = await selection.select(thread, { file, recording, after: saved }, isWanted);
        const isSaved = attachment !== null && (await attachment.saved);
        if (attachment && isWanted() && selection.get(thread) === attachment)
          app.notice(
            isSaved
              ? "Запись готова. Нажмите стрелку для отправки."
              : "Не удалось сохранить запись. Не закрывайте приложение; повторите сохранение.",
          );
        return isSaved;
      } catch (error) {
        await saved.catch(unheard);
        const hasCopy = await recordings.findVoice(thread, { isOver: true });
        const hint = hasCopy ? "Запись доступна в восстановлении." : "Не закрывайте приложение до проверки записи.";
        if (isWanted()) app.notice(`${messageOf(error)} ${hint}`);
        return false;
      }
    },
  };
}
