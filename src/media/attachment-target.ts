import type { ChatAddress } from "../model/chat-address";
import { longestMessage } from "../model/longest-texts";

/** The message field of the open conversation, for the dialog that attaches something to it. */

/** Null when no conversation is open. */
export function findAttachmentTarget(page = document) {
  const text = page.querySelector<HTMLTextAreaElement>("#messageInput");
  const files = page.querySelector<HTMLInputElement>("#chatUpload");
  const form = files?.form;
  if (!text || !files || !form) return null;
  const { owner = "", scope = "", target = "" } = form.dataset;

  return {
    /** The account and the conversation. */
    place: { owner, scope: scope as ChatAddress["scope"], target },

    /** Opening the conversation again creates another field. */
    isCurrent: () => form.isConnected,

    /** Opens the system's file chooser. */
    choose(accept: string): void {
      files.removeAttribute("capture");
      files.accept = accept;
      files.click();
    },

    openStickers(): void {
      form.querySelector<HTMLElement>("#chatEmoji")?.click();
    },

    /**
     * Answers whether the file is in the message field and stored on the device. `recording` is the id of a film that
     * was just recorded.
     */
    attach: async (file: File, recording?: string): Promise<boolean> =>
      (await files.quilbaAttachFile?.(file, recording)) ?? false,

    /** Answers false when the message would become too long. */
    addText(added: string): boolean {
      if (text.value.length + added.length + 1 > longestMessage) return false;
      text.value += text.value ? `\n${added}` : added;
      text.dispatchEvent(new Event("input", { bubbles: true }));
      return true;
    },
  };
}

export type AttachmentTarget = NonNullable<ReturnType<typeof findAttachmentTarget>>;
