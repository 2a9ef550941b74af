/*
 * Keeps the strip above the composer in step with the reply stored in the draft. Beginning or
 * cancelling an answer changes the draft first and then draws from it, so the draft is the only
 * source of what is shown. The quoted title and text are looked up among the loaded messages at
 * each drawing.
 */
import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { elementOf, html } from "../kit/html";
import { serverNow } from "../kit/server-time";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChatMessage } from "../model/chat-records";
import type { ThreadDrafts } from "./thread-drafts";

export interface MessageRepliesOptions {
  app: App;
  drafts: ThreadDrafts;
  /** Called when the user begins to answer. */
  onBegin: (thread: OpenThread) => void;
}

/**
 * Shows the message that is being answered above the composer. Only its id is sent; its text is read from the history.
 */
export function createMessageReplies({ app, drafts, onBegin }: MessageRepliesOptions) {
  function setReply(thread: OpenThread, reply: { id: string } | null): void {
    drafts.answer(thread, reply);
    draw(thread);
  }

  // Gives a neutral text for a message that isn't loaded, was deleted or has expired, so its
  // content is not quoted. Without an expiry time a message doesn't expire; one that expires at
  // exactly the current server time is already hidden.
  function describe(message: ChatMessage | undefined): { title: string; text: string } {
    const isVisible = message && !message.deleted && !(message.expires && message.expires <= serverNow());
    if (!isVisible) return { title: "Сообщение", text: "Исходное сообщение не загружено или недоступно" };
    return {
      title: message.name || "Сообщение",
      text: message.body || (message.media ? unnamedAttachment : "Сообщение"),
    };
  }

  function draw(thread: OpenThread): void {
    const { reply } = drafts.get(thread);
    const strip = thread.part("replyComposer");
    if (!reply) {
      strip.replaceChildren();
      return;
    }
    const { title, text } = describe(app.state.messages.find((message) => message.id === reply.id));
    const block = elementOf(
      html`<div><b dir="auto">Ответ: ${title}</b><span dir="auto">${text}</span><button type="button" aria-label="Отменить ответ">×</button></div>`,
    );
    // a screen reader repeats a live region whenever it is written
    if (strip.firstElementChild?.isEqualNode(block)) return;
    strip.replaceChildren(block);
    const cancel = block.querySelector("button");
    if (cancel)
      cancel.onclick = () => {
        if (!thread.isOpen() || drafts.get(thread).reply?.id !== reply.id) return;
        setReply(thread, null);
        thread.part("messageInput").focus();
      };
  }

  return {
    draw,
    begin(thread: OpenThread, message: ChatMessage | undefined): void {
      // The list is searched for this very object, so a message that is no longer in the loaded
      // history can't be answered, even if another object has its id.
      if (!thread.isOpen() || !message || message.deleted || !app.state.messages.includes(message)) return;
      onBegin(thread);
      setReply(thread, { id: message.id });
      thread.part("messageInput").focus();
    },
  };
}
