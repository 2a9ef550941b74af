import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { bindWritingLine, hasKeys } from "../forms/writing-line";
import { messageOf } from "../kit/records";
import { bindComposerActions } from "./composer-actions";
import type { ComposerAttachments } from "./composer-attachment";
import { fitField, type ThreadDrafts } from "./thread-drafts";

export interface ComposerOptions {
  app: App;
  drafts: ThreadDrafts;
  attachments: Pick<ComposerAttachments, "parts">;
  send: (thread: OpenThread, body: string) => Promise<void>;
}

/**
 * Focuses the message field if the device has a real keyboard; one on the screen would cover the history. A field in
 * which the user is typing keeps the focus. Whoever may only read a channel begins at its name.
 */
export function focusMessage(thread: OpenThread): void {
  const focus = () => {
    if (!hasKeys() || document.activeElement?.matches("input, textarea")) return;
    const field = thread.part<HTMLTextAreaElement>("messageInput");
    (field.disabled ? thread.pane.querySelector("h1") : field)?.focus();
  };
  const dialog = document.querySelector("dialog[open]");
  // a closing dialog returns the focus to the button that opened it, so the field has to wait
  if (dialog) thread.life.listen(dialog, "close", focus, { once: true });
  else focus();
}

const doublePressMs = 1000;

/** Makes the message field and its buttons work. */
export function createComposer({ app, drafts, attachments, send }: ComposerOptions) {
  return (thread: OpenThread): void => {
    const form = thread.part<HTMLFormElement>("sendForm");
    const field = thread.part<HTMLTextAreaElement>("messageInput");
    const hasAttachment = () => Boolean(attachments.parts?.selected(thread));
    let sentAt = Number.NEGATIVE_INFINITY;

    field.oninput = () => {
      if (thread.isOpen()) drafts.type(thread, field.value);
    };
    form.onsubmit = async (event) => {
      event.preventDefault();
      // ignores the second press of a double click
      const isEmpty = !field.value && !hasAttachment();
      if (isEmpty && event.timeStamp - sentAt < doublePressMs) return;
      sentAt = event.timeStamp;
      try {
        await send(thread, field.value);
      } catch (error) {
        app.notice(messageOf(error));
      }
    };
    bindWritingLine(field, app.notice);
    thread.life.own(bindComposerActions({ form, hasAttachment }));
    if (field.value) fitField(field);
    focusMessage(thread);
  };
}
