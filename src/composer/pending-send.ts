import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { orElse, unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import type { LegacyOutboxSend, MessageOutbox } from "../outbox/message-outbox";
import type { ClaimedDevice } from "../store/device-claim";
import { captureIdentity } from "../store/device-record";
import type { ComposerAttachments } from "./composer-attachment";
import type { ThreadDraftStore, ThreadDrafts } from "./thread-drafts";

export interface PendingSendsOptions {
  app: App;
  device: ClaimedDevice;
  drafts: ThreadDrafts;
  attachments: Pick<ComposerAttachments, "parts">;
  sentDraft: ThreadDraftStore["sentDraft"];
  outbox: MessageOutbox;
}

/**
 * Handles messages that aren't known to have arrived: one that left a full device without an answer, and the last one
 * that an earlier version of the app has sent from here.
 */
export function createPendingSends({ app, device, drafts, attachments, sentDraft, outbox }: PendingSendsOptions) {
  const known = byOpening((): { send: LegacyOutboxSend | null } => ({ send: null }));

  async function read(thread: OpenThread): Promise<LegacyOutboxSend | null> {
    const send = await outbox.read(thread.owner, thread.address.scope, thread.address.target);
    known(thread).send = send;
    return send;
  }

  const isProof = (message: ChatMessage, { id, body, media }: LegacyOutboxSend, owner: string): boolean =>
    message.id === id &&
    message.sender === owner &&
    Boolean(
      message.deleted || message.edited || (message.body === body && (message.media ?? null) === (media ?? null)),
    );

  return {
    read,

    /** The unconfirmed message, if its text is still in the composer. */
    inComposer(thread: OpenThread): LegacyOutboxSend | null {
      const { send } = known(thread);
      return send?.status === "pending" && send.revision === drafts.get(thread).revision ? send : null;
    },

    /** Shows a button with which the user can check the message. */
    async show(thread: OpenThread): Promise<void> {
      const pending = await read(thread).catch(orElse(null));
      if (!thread.isOpen() || pending?.status !== "pending") return;
      fill(
        thread.part("legacyPendingNotice"),
        html`<p>Есть прежняя неподтверждённая отправка.</p><button type="button" data-legacy-send-review>Проверить прежнюю отправку</button>`,
      );
    },

    /** Forgets the message, and its text in the composer, when it appears in the history. */
    async reconcile(thread: OpenThread, { messages }: ThreadPage): Promise<void> {
      const { owner, address } = thread;
      const { scope, target } = address;
      const { revision, text, id: sent } = drafts.get(thread);
      const file = attachments.parts?.selected(thread);
      // a file that the device has kept may be newer than the draft that a killed page has left there
      const isWhole = file ? file.storage.state !== "saved" : text !== "";
      if (isWhole && messages.some(({ id, sender, deleted }) => id === sent && sender === owner && !deleted)) {
        // it was sent from a full device, and its answer was lost
        drafts.clear(thread);
        if (file) await attachments.parts?.arrived(thread, file.uploaded);
        if (revision) await sentDraft(owner, scope, target, revision).catch(unheard);
      }
      if (known(thread).send?.status !== "pending") return;
      const identity = await captureIdentity(device, owner);
      if (!identity) return;
      const pending = await read(thread);
      if (pending?.status !== "pending" || !messages.some((message) => isProof(message, pending, owner))) return;
      await outbox.acknowledge(owner, scope, target, pending.id, identity.epoch);
      await sentDraft(owner, scope, target, pending.revision, identity.epoch);
      if (pending.media) await attachments.parts?.arrived(thread, pending.media);
      if (!thread.isOpen()) return;
      thread.part("legacyPendingNotice").replaceChildren();
      if (drafts.get(thread).revision !== pending.revision) return;
      drafts.clear(thread);
      await app.api("chat-options", { ...address, action: "draft", value: "" }, owner).catch(unheard);
    },
  };
}
