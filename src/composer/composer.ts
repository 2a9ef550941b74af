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

/** Real keys write on at once; drawn ones would cover the history. Somebody who writes elsewhere stays there. */
export function focusMessage(thread: OpenThread): void {
  const focus = () => {
    if (hasKeys() && !document.activeElement?.matches("input, textarea")) thread.part("messageInput").focus();
  };
  const dialog = document.querySelector("dialog[open]");
  // when it closes, it leads back to the button that opened it
  if (dialog) thread.life.listen(dialog, "close", focus, { once: true });
  else focus();
}

const doublePressMs = 1000;

/** The message field and its button, as a hand uses them. */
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
      // the second press of a quick hand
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
