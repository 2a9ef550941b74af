import type { OpenThread } from "../chats/open-thread";
import { onFileChosen } from "../kit/chosen-file";
import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { isRecord, messageOf } from "../kit/records";
import { attachmentDraftPath, largeDraftsPath, readAttachmentDraft } from "../store/attachment-records";
import { claimDeviceOfPage } from "../store/device-claim";
import type { FileRecord } from "../store/kept-file";
import type { AttachmentParts, AttachmentPartsOptions } from "./attachment-parts";

/**
 * The file that goes with the next message of a conversation. Its code comes behind the open conversation: here are only
 * the buttons that lead to it, and what the sending needs.
 */

/** How far a chosen file has come on its way to the device. */
export type FileStorage =
  | { state: "saving"; bytes: number; stop: () => void }
  | { state: "saved" }
  /** `reason`: what the person can do something about. */
  | { state: "failed"; reason?: string }
  /** It was written again after its choice, and can't be read any more. No text may go without it unnoticed. */
  | { state: "changed" }
  /** There are too many large files, or they take too much room, until somebody clears up. */
  | { state: "refused"; text: string; needsRoom: boolean };

/** Each choice is an object of its own: whoever has waited compares it with the one that stands there now. */
export interface ComposerAttachment {
  /** Without bytes when the page doesn't have them. */
  readonly file: File | FileRecord;
  /** Goes to the server piece by piece. */
  readonly isLarge: boolean;
  /** What the preview shows. Null: the device has it in sealed parts. */
  readonly url: string | null;
  /** What the server calls the file, once it has it. */
  readonly uploaded: string | null;
  /** The earlier attachment that was chosen again. */
  readonly archiveId?: string;
  /** What the device keeps it under. */
  draftRevision?: string;
  storage: FileStorage;
  /** How the saving ends. Never fails. */
  saved: Promise<boolean>;
}

export function createComposerAttachments(options: AttachmentPartsOptions) {
  let parts: AttachmentParts | null = null;
  /** Openings whose file the device still has to bring. */
  const returning = new WeakMap<OpenThread, Promise<unknown>>();
  /** Openings for which a file has just been chosen: whether it gets into the composer. */
  const coming = new WeakMap<OpenThread, Promise<boolean>>();

  async function load(): Promise<AttachmentParts> {
    const { createAttachmentParts } = await onDemand(import("./attachment-parts"));
    parts ??= createAttachmentParts(options);
    return parts;
  }

  async function keepsFile({ owner, address }: OpenThread): Promise<boolean> {
    const read = async (path: string) => (await options.device.loadSnapshot(owner, path))?.value;
    const large = await read(largeDraftsPath(address));
    return (
      (isRecord(large) && Boolean(large.selected)) ||
      readAttachmentDraft(await read(attachmentDraftPath(address))) !== null
    );
  }

  async function bringBack(thread: OpenThread): Promise<void> {
    // fails only when the code doesn't come
    const restored = load().then((loaded) => loaded.restore(thread).catch(unheard));
    const file = keepsFile(thread).then((isThere) => (isThere ? restored : undefined), unheard);
    returning.set(thread, file);
    file.then(() => returning.delete(thread)).catch(unheard);
    await restored;
  }

  async function chooseFile(thread: OpenThread, file: File): Promise<boolean> {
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
      return await (await load()).choose(thread, file, () => end(true));
    } finally {
      end(false);
    }
  }

  const tell = (error: unknown) => options.app.notice(messageOf(error));

  function bindRecorder(thread: OpenThread): void {
    const button = thread.part<HTMLButtonElement>("recordVoice");
    button.onclick = async (press) => {
      if (button.ariaDisabled) return;
      button.ariaDisabled = "true";
      const loaded = await load().catch(tell);
      button.ariaDisabled = null;
      if (!loaded || !thread.isOpen()) return;
      // from now on the button is the recorder's, with this press
      loaded.bindRecorder(thread);
      button.dispatchEvent(new MouseEvent("click", press));
    };
  }

  function bindStickers(thread: OpenThread, choose: (file: File) => Promise<boolean>): void {
    const button = thread.part<HTMLButtonElement>("chatEmoji");
    button.onclick = async () => {
      // a disabled button would lose the focus, which comes back here from the dialog
      if (button.ariaDisabled) return;
      button.ariaDisabled = "true";
      try {
        const { openComposerStickers } = await onDemand(import("./composer-stickers"));
        const epoch = await claimDeviceOfPage(options.device, options.app, thread.owner);
        openComposerStickers(thread, { epoch, choose });
      } catch (error) {
        if (thread.isOpen()) tell(error);
      } finally {
        button.ariaDisabled = null;
      }
    };
  }

  return {
    load,

    /** Null until its code is there: no file can have been chosen before. */
    get parts(): AttachmentParts | null {
      return parts;
    },

    bind(thread: OpenThread): void {
      const upload = thread.part<HTMLInputElement>("chatUpload");
      const camera = thread.part<HTMLInputElement>("chatCamera");
      const choose = (file: File) => chooseFile(thread, file);
      for (const input of [upload, camera]) onFileChosen(input, (file) => choose(file).catch(tell));
      upload.quilbaAttachFile = choose;
      thread.part("cameraCapture").onclick = () => camera.click();
      bindRecorder(thread);
      bindStickers(thread, choose);
    },

    /** Brings back what the device keeps of this conversation's files. */
    async restore(thread: OpenThread): Promise<void> {
      await bringBack(thread).catch(unheard);
    },

    /**
     * The text is there before its file: whoever presses at once must not send the one without the other. Where the code
     * for files has not come, this asks for it once more, and fails with a sentence.
     */
    returning: (thread: OpenThread): Promise<unknown> | undefined =>
      returning.get(thread)?.catch(() => bringBack(thread)),

    /** A file that was chosen a moment ago goes with the text, too. False: it was refused, which its chooser has been told. */
    coming: (thread: OpenThread): Promise<boolean> | undefined => coming.get(thread),
  };
}

export type ComposerAttachments = ReturnType<typeof createComposerAttachments>;
