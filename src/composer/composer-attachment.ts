import type { OpenThread } from "../chats/open-thread";
import { onFileChosen } from "../kit/chosen-file";
import { unheard } from "../kit/faults";
import { loadStyle } from "../kit/load-style";
import { onDemand } from "../kit/on-demand";
import { isRecord, messageOf } from "../kit/records";
import { attachmentDraftPath, largeDraftsPath, readAttachmentDraft } from "../store/attachment-records";
import { claimDeviceOfPage } from "../store/device-claim";
import type { FileRecord } from "../store/kept-file";
import type { AttachmentParts, AttachmentPartsOptions } from "./attachment-parts";

/**
 * The file that is sent with the next message. Most of its code is loaded after the conversation is open; this module
 * has only the buttons that lead there, and the functions that sending needs.
 */

/** Whether a chosen file is saved on the device. */
export type FileStorage =
  | { state: "saving"; bytes: number; stop: () => void }
  | { state: "saved" }
  /** `reason` is set if the user can do something about the failure. */
  | { state: "failed"; reason?: string }
  /**
   * The file was changed after it was chosen, so the browser can't read it. The text must not be sent without it
   * unnoticed.
   */
  | { state: "changed" }
  /** There are too many large files, or they take too much room. */
  | { state: "refused"; text: string; needsRoom: boolean };

/** An attached file. Each choice is a new object, so after waiting it can be compared with the current one. */
export interface ComposerAttachment {
  /** Only a description if the page doesn't have the bytes. */
  readonly file: File | FileRecord;
  /** Whether the file is uploaded in pieces. */
  readonly isLarge: boolean;
  /** The address for the preview; null if the device has the file only in encrypted parts. */
  readonly url: string | null;
  /** The id of the file on the server, once it is uploaded. */
  readonly uploaded: string | null;
  /** The id in the archive, if an earlier attachment was chosen again. */
  readonly archiveId?: string;
  /** The id of the recording that it comes from. */
  readonly recording?: string;
  /** The revision under which the device has saved the file. */
  draftRevision?: string;
  storage: FileStorage;
  /** Whether the file could be saved. Never fails. */
  saved: Promise<boolean>;
}

/** The fields with which a message names its file. The bytes of a large one stay where they are. */
export const fieldsOf = ({ file, isLarge, uploaded, draftRevision }: ComposerAttachment) => ({
  media: uploaded,
  file: !isLarge && file instanceof Blob ? file : null,
  attachmentRevision: draftRevision,
});

export function createComposerAttachments(options: AttachmentPartsOptions) {
  let parts: AttachmentParts | null = null;
  /** Settles when the saved file is back in the composer, by opening. */
  const returning = new WeakMap<OpenThread, Promise<unknown>>();
  /** Whether a file that was just chosen gets into the composer, by opening. */
  const coming = new WeakMap<OpenThread, Promise<boolean>>();

  async function load(): Promise<AttachmentParts> {
    // without its style a photo would fill the screen
    const style = loadStyle("parts").catch(unheard);
    const { createAttachmentParts } = await onDemand(import("./attachment-parts"));
    await style;
    parts ??= createAttachmentParts(options);
    return parts;
  }

  async function keepsFile({ owner, address }: OpenThread): Promise<boolean> {
    const readSnapshot = async (path: string) => (await options.device.loadSnapshot(owner, path))?.value;
    const large = await readSnapshot(largeDraftsPath(address));
    return (
      (isRecord(large) && Boolean(large.selected)) ||
      readAttachmentDraft(await readSnapshot(attachmentDraftPath(address))) !== null
    );
  }

  async function bringBack(thread: OpenThread): Promise<void> {
    // fails only if the code can't be loaded
    const restored = load().then((loaded) => loaded.restore(thread).catch(unheard));
    const file = keepsFile(thread).then((isThere) => (isThere ? restored : undefined), unheard);
    returning.set(thread, file);
    file.then(() => returning.delete(thread)).catch(unheard);
    await restored;
  }

  async function chooseFile(thread: OpenThread, file: File, recording?: string): Promise<boolean> {
    let resolve: (isThere: boolean) => void = () => undefined;
    const choice = new Promise<boolean>((take) => {
      resolve = take;
    });
    const end = (isThere: boolean) => {
      if (coming.get(thread) === choice) coming.delete(thread);
      resolve(isThere);
    };
    coming.set(thread, choice);
    try {
      return await (await load()).choose(thread, file, () => end(true), recording);
    } finally {
      end(false);
    }
  }

  const showError = (error: unknown) => options.app.notice(messageOf(error));

  function bindRecorder(thread: OpenThread): void {
    const button = thread.part<HTMLButtonElement>("recordVoice");
    button.onclick = async (press) => {
      if (button.ariaDisabled) return;
      button.ariaDisabled = "true";
      const loaded = await load().catch(showError);
      button.ariaDisabled = null;
      if (!loaded || !thread.isOpen()) return;
      // the recorder now handles the button, beginning with this press
      loaded.bindRecorder(thread);
      button.dispatchEvent(new MouseEvent("click", press));
    };
  }

  function bindStickers(thread: OpenThread, choose: (file: File) => Promise<boolean>): void {
    const button = thread.part<HTMLButtonElement>("chatEmoji");
    button.onclick = async () => {
      // not `disabled`: the button must keep the focus, which returns to it when the dialog closes
      if (button.ariaDisabled) return;
      button.ariaDisabled = "true";
      try {
        const { openComposerStickers } = await onDemand(import("./composer-stickers"));
        const epoch = await claimDeviceOfPage(options.device, options.app, thread.owner);
        openComposerStickers(thread, { epoch, choose });
      } catch (error) {
        if (thread.isOpen()) showError(error);
      } finally {
        button.ariaDisabled = null;
      }
    };
  }

  return {
    load,

    /** The loaded code; null before, when no file can have been chosen yet. */
    get parts(): AttachmentParts | null {
      return parts;
    },

    bind(thread: OpenThread): void {
      const upload = thread.part<HTMLInputElement>("chatUpload");
      const camera = thread.part<HTMLInputElement>("chatCamera");
      const choose = (file: File, recording?: string) => chooseFile(thread, file, recording);
      for (const input of [upload, camera]) onFileChosen(input, (file) => choose(file).catch(showError));
      upload.quilbaAttachFile = choose;
      thread.part("cameraCapture").onclick = () => camera.click();
      bindRecorder(thread);
      bindStickers(thread, choose);
    },

    /** Restores the files that the device has saved for this conversation. */
    async restore(thread: OpenThread): Promise<void> {
      await bringBack(thread).catch(unheard);
    },

    /**
     * Settles when the saved file is back in the composer. The text appears earlier and must not be sent without its
     * file. If the code for files could not be loaded, this tries again, and fails with a text for the user.
     */
    returning: (thread: OpenThread): Promise<unknown> | undefined =>
      returning.get(thread)?.catch(() => bringBack(thread)),

    /**
     * Waits for a file that was just chosen, which belongs to the text as well. False if it was refused; the user
     * knows.
     */
    coming: (thread: OpenThread): Promise<boolean> | undefined => coming.get(thread),
  };
}

export type ComposerAttachments = ReturnType<typeof createComposerAttachments>;
