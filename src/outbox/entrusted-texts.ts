import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import { pause } from "../kit/pause";
import { isRecord, textOf } from "../kit/records";
import type { ChatScope } from "../model/chat-address";
import * as draftStore from "../store/draft-store";
import * as offlineStore from "../store/offline-store";
import type { MessageQueueController } from "./message-queue-controller";
import type { OutgoingMessage } from "./outgoing-message";

/**
 * A page that ends takes along what it hasn't written to the device yet. So it gives each message to the service worker
 * at the press, and a draft when the page goes. The worker waits until the page has stored it, and stores it itself when
 * the page is gone first. Both may do so: the revision shows the repeat to the queue, the id to the server. An older
 * worker ignores all of this.
 */

const messageType = "quilba-entrusted-text";
/** Held by the page until it has stored the text. */
const lockOf = (revision: string) => `quilba-entrusted-${revision}`;

/** A message, or a draft that isn't sent yet. */
export interface EntrustedText extends Omit<OutgoingMessage, "epoch" | "externalFile" | "commitGuards"> {
  isDraft?: true;
  earlier: readonly string[];
}

/** The page's side. `stored` settles when the page has stored the text, or has given it back to the user. */
export function entrust(
  text: EntrustedText,
  stored: Promise<unknown>,
  {
    serviceWorker = navigator.serviceWorker,
    locks = navigator.locks,
  }: { serviceWorker?: Pick<ServiceWorkerContainer, "controller">; locks?: Pick<LockManager, "request"> } = {},
): void {
  const worker = serviceWorker?.controller;
  if (!worker || !locks) return;
  const { revision } = text;
  const hold = async () => {
    await stored.catch(unheard);
    worker.postMessage({ type: messageType, stored: revision });
    // the worker must hear of it before it gets the lock
    await pause(1000);
  };
  locks.request(lockOf(revision), hold).catch(unheard);
  worker.postMessage({ type: messageType, text });
}

function readText(value: unknown): EntrustedText | null {
  if (!isRecord(value) || !textOf(value.owner) || !textOf(value.revision) || !Array.isArray(value.earlier)) return null;
  const { owner, scope, target, chatName, body, revision, id, media, file, attachmentRevision, replyTo } = value;
  // the queue and the drafts check everything else
  return {
    owner: textOf(owner),
    scope: scope as ChatScope,
    target: textOf(target),
    chatName: textOf(chatName) || undefined,
    body: textOf(body),
    revision: textOf(revision),
    id: textOf(id) || undefined,
    media: textOf(media) || null,
    file: file instanceof Blob ? file : null,
    attachmentRevision: textOf(attachmentRevision) || null,
    replyTo: textOf(replyTo) || null,
    earlier: value.earlier.map(textOf),
    ...(value.isDraft === true && { isDraft: true }),
  };
}

export interface EntrustedTextsOptions {
  controller: Pick<MessageQueueController, "enqueue" | "clearQueuedDrafts">;
  store?: Pick<typeof offlineStore, "offlineIdentity">;
  drafts?: Pick<typeof draftStore, "inspectDraftVersions" | "readDraft" | "saveDraft">;
  locks?: Pick<LockManager, "request">;
}

/** The worker's side. */
export function createEntrustedTexts({
  controller,
  store = offlineStore,
  drafts = draftStore,
  locks = navigator.locks,
}: EntrustedTextsOptions) {
  const waiting = new Map<string, AbortController>();
  // several messages of one page keep their order
  const inTurn = createChain();

  /** Answers false when the page has stored the text itself. */
  async function outlivesPage(
    revision: string,
    { signal }: AbortController,
    headStart: Promise<unknown>,
  ): Promise<boolean> {
    await headStart;
    return locks.request(lockOf(revision), { signal }, async () => true).catch(() => false);
  }

  async function keepMessage({ isDraft, ...message }: EntrustedText, epoch: number): Promise<void> {
    await controller.enqueue({ ...message, epoch });
    await controller.clearQueuedDrafts(message.owner, message);
  }

  async function keepDraft(text: EntrustedText, epoch: number): Promise<void> {
    const { owner, scope, target, body, revision, id, replyTo, earlier } = text;
    const current = await drafts.inspectDraftVersions(owner, scope, target);
    // only then it replaces the draft; else it becomes a version beside that
    if (current && earlier.includes(current.revision)) await drafts.readDraft(owner, scope, target);
    await drafts.saveDraft(owner, scope, target, body, revision, epoch, replyTo, undefined, id);
  }

  async function keep(text: EntrustedText): Promise<void> {
    const { owner, epoch } = await store.offlineIdentity();
    if (owner === text.owner) await (text.isDraft ? keepDraft(text, epoch) : keepMessage(text, epoch));
  }

  return {
    /**
     * Takes what a page has posted. Answers null when that is something else, and otherwise whether there is a message
     * to send now.
     */
    take(data: unknown): Promise<boolean> | null {
      if (!isRecord(data) || data.type !== messageType) return null;
      waiting.get(textOf(data.stored))?.abort();
      const text = readText(data.text);
      if (!text) return Promise.resolve(false);
      const { revision } = text;
      const stop = new AbortController();
      waiting.set(revision, stop);
      // on a slow phone the text may be here before the page's lock is
      const headStart = pause(300);
      const outlive = async () => {
        if (!(await outlivesPage(revision, stop, headStart))) return false;
        await keep(text);
        return !text.isDraft;
      };
      return inTurn(outlive).finally(() => {
        if (waiting.get(revision) === stop) waiting.delete(revision);
      });
    },
  };
}
