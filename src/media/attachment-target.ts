import type { ChatAddress } from "../model/chat-address";

/** The message field of the open conversation, as the dialog over it sees it. */

const mostTextLength = 4000;

/** Null when there is no conversation to write into. */
export function findAttachmentTarget(page = document) {
  const text = page.querySelector<HTMLTextAreaElement>("#messageInput");
  const files = page.querySelector<HTMLInputElement>("#chatUpload");
  const form = files?.form;
  if (!text || !files || !form) return null;
  const { owner = "", scope = "", target = "" } = form.dataset;

  return {
    /** Whose conversation it is, and which one. */
    place: { owner, scope: scope as ChatAddress["scope"], target },

    /** A conversation that is opened anew has another field. */
    isCurrent: () => form.isConnected,

    /** Opens the system's own choice. */
    choose(accept: string): void {
      files.removeAttribute("capture");
      files.accept = accept;
      files.click();
    },

    openStickers(): void {
      form.querySelector<HTMLElement>("#chatEmoji")?.click();
    },

    /** Answers whether the file stands in the composer, safe on the device. */
    attach: async (file: File): Promise<boolean> => (await files.quilbaAttachFile?.(file)) ?? false,

    /** False: the message would be too long. */
    addText(added: string): boolean {
      if (text.value.length + added.length + 1 > mostTextLength) return false;
      text.value += text.value ? `\n${added}` : added;
      text.dispatchEvent(new Event("input", { bubbles: true }));
      return true;
    },
  };
}

export type AttachmentTarget = NonNullable<ReturnType<typeof findAttachmentTarget>>;
