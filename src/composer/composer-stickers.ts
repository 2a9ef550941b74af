import type { OpenThread } from "../chats/open-thread";
import { createStickerLibrary } from "../media/sticker-library";
import { openStickerPicker } from "../media/sticker-picker";

/** Inserts text at the caret, unless the message would become too long. */
function insertText(field: HTMLTextAreaElement, text: string): void {
  const { selectionStart, selectionEnd, textLength, maxLength } = field;
  if (textLength - (selectionEnd - selectionStart) + text.length > maxLength) return;
  field.setRangeText(text, selectionStart, selectionEnd, "end");
  field.dispatchEvent(new Event("input", { bubbles: true }));
  field.focus();
}

export interface ComposerStickersOptions {
  /** The epoch of the device in which the collection is read and written. */
  epoch: number;
  /** Returns whether the sticker is in the composer. */
  choose: (sticker: File) => Promise<boolean>;
}

/** Opens the picker for emoji and stickers. */
export function openComposerStickers(thread: OpenThread, { epoch, choose }: ComposerStickersOptions): void {
  const { owner } = thread;
  const button = thread.part("chatEmoji");
  const stickers = createStickerLibrary();
  const dialog = openStickerPicker({
    isCurrent: thread.isOpen,
    onFile: choose,
    onEmoji: (emoji) => insertText(thread.part<HTMLTextAreaElement>("messageInput"), emoji),
    onClose: () => {
      button.ariaExpanded = "false";
    },
    library: {
      save: (file) => stickers.save(owner, file, epoch),
      entries: () => stickers.entries(owner, epoch),
      read: (id) => stickers.read(owner, id, epoch),
      remove: (id) => stickers.remove(owner, id, epoch),
    },
  });
  if (!dialog) return;
  button.ariaExpanded = "true";
  thread.life.own(() => dialog.close());
}
