import { createAttachmentDraftStore } from "../store/attachment-draft";
import { createTextDraftStore } from "../store/draft-store";
import { createOfflineStore } from "../store/offline-store";
import { createMessageOutbox } from "./message-outbox";
import { createMessageQueue } from "./message-queue";
import { createMessageQueueController, type MessageQueueChange } from "./message-queue-controller";
import type { OutgoingMessage } from "./outgoing-message";
import type { QueuedMessage } from "./queued-message";
import { createQueuedMessageTransport } from "./queued-message-transport";

/** A device and a server for tests, whose network fails on demand. The app never loads this file. */

export const queuedMessage = (more: Partial<QueuedMessage> = {}): QueuedMessage => ({
  id: "m1",
  scope: "chat",
  target: "boris",
  body: "Привет",
  revision: "draft-1",
  media: null,
  originalMedia: null,
  deliveredMedia: null,
  attachmentRevision: null,
  replyTo: null,
  file: null,
  blobPath: null,
  status: "pending",
  created: 1,
  ...more,
});

interface ServerMessage {
  id: string;
  sender: string;
  scope: string;
  target: string;
  body: string;
  media: string | null;
  reply_to: string | null;
  deleted: 0 | 1;
}

/** "lost": the server does it, but its answer is lost. "down": the call doesn't reach the server. */
type Trouble = "lost" | "down" | { status: number; code?: string } | (() => unknown);

const json = (data: unknown, status = 200, headers?: HeadersInit) => Response.json(data, { status, headers });

const abortOf = (signal: AbortSignal | null | undefined) =>
  new Promise<void>((resolve) => signal?.addEventListener("abort", () => resolve()));

/** A server that recognises a repeat by its id, as the real one does. */
export function createTestServer(owner: string) {
  const messages = new Map<string, ServerMessage>();
  const files = new Map<string, Blob>();
  const cancelled = new Set<string>();
  let troubles: { path: string; trouble: Trouble; isMeant: (body: string) => boolean; isLasting?: boolean }[] = [];
  const server = {
    account: owner,
    replies: true,
    messages,
    files,
    /** The calls as "METHOD path", in their order. */
    calls: [] as string[],
    headers: new Headers(),
    /** ms; each call takes 100 */
    clock: 0,
    bodies: () => [...messages.values()].filter(({ deleted }) => !deleted).map(({ body }) => body),

    /** The next call of this path that holds `text` goes wrong, or runs a function when the server has got it. */
    next(path: string, trouble: Trouble, text = ""): void {
      troubles.push({ path, trouble, isMeant: (body) => body.includes(text) });
    },

    /** Makes every such call fail until the returned function is called. */
    always(path: string, trouble: Trouble, text = ""): () => void {
      const lasting = { path, trouble, isMeant: (body: string) => body.includes(text), isLasting: true };
      troubles.push(lasting);
      return () => {
        troubles = troubles.filter((one) => one !== lasting);
      };
    },

    fetcher: async (url: string, { method = "GET", body, headers, signal }: RequestInit = {}): Promise<Response> => {
      const path = url.split("?")[0] ?? "";
      const text = typeof body === "string" ? body : "";
      server.calls.push(`${method} ${path}`);
      server.headers = new Headers(headers);
      server.clock += 100;
      const found = troubles.find((one) => one.path === `${method} ${path}` && one.isMeant(text));
      if (!found?.isLasting) troubles = troubles.filter((one) => one !== found);
      const trouble = found?.trouble;
      if (trouble === "down") throw new TypeError("Failed to fetch");
      if (typeof trouble === "object" && trouble)
        return json({ error: `Отказ ${trouble.status}`, code: trouble.code }, trouble.status);
      if (typeof trouble === "function") await Promise.race([trouble(), abortOf(signal)]);
      signal?.throwIfAborted();
      const reply = answer(`${method} ${path}`, text && JSON.parse(text), body);
      if (trouble === "lost") throw new TypeError("Failed to fetch");
      return reply;
    },
  };

  function answer(call: string, form: Record<string, string>, body: unknown): Response {
    switch (call) {
      case "GET /api/me":
        return json({ id: server.account });
      case "GET /api/thread":
        return json({ messages: [], capabilities: server.replies ? { replies: 1 } : {} });
      case "POST /api/upload": {
        const id = `file-${server.headers.get("x-quilba-upload-id")}`;
        if (body instanceof Blob) files.set(id, body);
        return json({ id });
      }
      case "POST /api/message-cancel": {
        const { id = "" } = form;
        cancelled.add(id);
        const message = messages.get(id);
        if (message) message.deleted = 1;
        return json({ ok: true, cancelled: true });
      }
      case "POST /api/thread": {
        const { id = "", scope = "", target = "", body: text = "", media = null, replyTo = null } = form;
        if (cancelled.has(id)) return json({ ok: true, cancelled: true });
        if ((messages.get(id)?.sender ?? owner) !== owner) return json({ error: "Занято", code: "id-taken" }, 403);
        const message: ServerMessage = {
          id,
          sender: owner,
          scope,
          target,
          // UTF-8 replaces half an emoji by another character
          body: new TextDecoder().decode(new TextEncoder().encode(text)),
          media,
          reply_to: replyTo,
          deleted: 0,
        };
        if (!messages.has(id)) messages.set(id, message);
        return json({ ok: true });
      }
      default:
        return json({ error: "Такого адреса нет." }, 404);
    }
  }
  return server;
}

/** One device of one account. Each window shares nothing with the others but the database. */
export async function createTestDevice() {
  const owner = `account-${crypto.randomUUID()}`;
  const name = `outbox-${crypto.randomUUID()}`;
  const server = createTestServer(owner);
  let revisions = 0;

  function openWindow(onChange?: (change: MessageQueueChange) => unknown) {
    const store = createOfflineStore({ name, ownerStorageKey: `${name}-owner` });
    const drafts = createTextDraftStore(store);
    const changes: MessageQueueChange[] = [];
    const controller = createMessageQueueController({
      store,
      queue: createMessageQueue({ store, now: () => server.clock }),
      drafts: { inspectDraftVersions: drafts.inspect, sentDraft: drafts.sent },
      transportFactory: (options) => createQueuedMessageTransport({ ...options, fetcher: server.fetcher }),
      onChange(change) {
        changes.push(change);
        return onChange?.(change);
      },
    });
    return {
      store,
      drafts,
      attachments: createAttachmentDraftStore(store),
      changes,
      controller,
      legacy: createMessageOutbox(store),
      sync: () => controller.sync(owner),
      entries: () => controller.queue.read(owner),

      /** Queues a text of a new draft in the chat "anna", unless `more` says otherwise. */
      async write(body: string, more: Partial<OutgoingMessage> = {}) {
        revisions += 1;
        const message = {
          owner,
          scope: "chat" as const,
          target: "anna",
          body,
          revision: `draft-${revisions}`,
          ...more,
        };
        return (await controller.enqueue(message)).entry;
      },

      /** The device gets the history of a conversation, as the service worker saves it. */
      async saveHistory(target = "anna", more: object = {}) {
        const messages = [...server.messages.values()].filter((message) => message.target === target);
        const page = { messages: messages.map((message) => ({ ...message, ...more })) };
        await store.saveSnapshot(owner, `/api/thread?scope=chat&target=${target}`, page);
      },
    };
  }

  const device = openWindow();
  await device.store.activateOfflineOwner(owner);
  return { owner, server, openWindow, ...device };
}
