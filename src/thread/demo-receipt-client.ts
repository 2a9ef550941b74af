import { seenRows, type ThreadSight } from "../chats/thread-read-visibility";
import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import { createRounds } from "../kit/rounds";
import type { ChatScope } from "../model/chat-address";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import { isPageOffline } from "../offline/connectivity";

/** Tells the server which messages of others have arrived here, and which were read. */

export interface ReceiptContext {
  owner: string;
  target: string;
  scope: ChatScope;
}

export interface ReceiptAck {
  action: "ack";
  scope: ChatScope;
  target: string;
  /** 1 to 100 ids. */
  messages: string[];
  state: "read" | "delivered";
}

export interface ReceiptClientOptions {
  /** The conversation on the screen; null when there is none. */
  getContext: () => ReceiptContext | null;
  getVisibleIds: () => string[];
  send: (body: ReceiptAck, owner: string) => Promise<unknown>;
  isOffline?: () => boolean;
  now?: () => number;
}

const sliceSize = 100;
/** The pause after a failure. Without it, scrolling would cause many failing requests a second. */
const pauseAfterFailureMs = 2500;

const isIncoming = (message: ChatMessage & { queued?: unknown }, owner: string) =>
  typeof message.id === "string" && !!message.sender && message.sender !== owner && !message.deleted && !message.queued;

export function visibleReceiptIds({
  messages,
  owner,
  ...sight
}: ThreadSight & { messages: readonly ChatMessage[]; owner: string }): string[] {
  const incoming = new Set(messages.filter((message) => isIncoming(message, owner)).map((message) => message.id));
  return seenRows(
    sight,
    (id) => incoming.has(id),
    (part, row) => part.height >= Math.min(40, row.height / 2) && part.width >= Math.min(24, row.width / 2),
  );
}

const isSame = (one: ReceiptContext, other: ReceiptContext | null) =>
  other !== null && one.owner === other.owner && one.target === other.target && one.scope === other.scope;

function accepts({ capabilities }: ThreadPage, scope: ChatScope): boolean {
  return (scope === "group" ? capabilities?.demoGroupReceipts : capabilities?.demoReceipts) === 1;
}

export function createDemoReceiptClient({
  getContext,
  getVisibleIds,
  send,
  isOffline = isPageOffline,
  now = () => performance.now(),
}: ReceiptClientOptions) {
  /** The conversation whose receipts are collected. A new object after each change, so that old runs notice it. */
  let context: ReceiptContext | null = null;
  const incoming = new Set<string>();
  const delivered = new Set<string>();
  const read = new Set<string>();
  let pausedUntil = Number.NEGATIVE_INFINITY;
  /** Up to when the server counts the messages as read, if it says so. */
  let readAt = 0;

  const isCurrent = (at: ReceiptContext) => context === at && isSame(at, getContext());

  async function acknowledge(at: ReceiptContext, state: ReceiptAck["state"], ids: string[]): Promise<boolean> {
    for (let start = 0; start < ids.length; start += sliceSize) {
      if (!isCurrent(at)) return false;
      const slice = ids.slice(start, start + sliceSize);
      // messages that were scrolled out of view meanwhile don't count as read
      const visible = state === "read" ? new Set(getVisibleIds()) : null;
      const messages = visible ? slice.filter((id) => visible.has(id)) : slice;
      if (messages.length === 0) continue;
      const reply = await send({ action: "ack", scope: at.scope, target: at.target, messages, state }, at.owner);
      if (context !== at) return false;
      if (!isRecord(reply) || reply.ok !== true) throw new Error("not confirmed");
      if (Number.isSafeInteger(reply.readAt)) readAt = Math.max(readAt, Number(reply.readAt));
      for (const id of messages) {
        delivered.add(id);
        if (state === "read") read.add(id);
      }
    }
    return true;
  }

  async function acknowledgeAll(): Promise<void> {
    const at = context;
    if (!at || !isCurrent(at) || now() < pausedUntil) return;
    try {
      // if all messages are acknowledged, the slow measuring of rows isn't needed
      const isAllRead = [...incoming].every((id) => read.has(id));
      const seen = isAllRead ? [] : getVisibleIds().filter((id) => incoming.has(id) && !read.has(id));
      if (!(await acknowledge(at, "read", seen))) return;
      const arrived = [...incoming].filter((id) => !delivered.has(id));
      await acknowledge(at, "delivered", arrived);
    } catch (error) {
      reportFault(error);
      // the messages remain unconfirmed, and are sent again after the pause
      pausedUntil = now() + pauseAfterFailureMs;
    }
  }

  const flush = createRounds(acknowledgeAll);

  return {
    /**
     * Collects the messages of a page that was just loaded. Answers up to when the server then counts the conversation
     * as read; 0 when it hasn't said.
     */
    async observe(page: ThreadPage, at: ReceiptContext): Promise<number> {
      // a saved page counts as long as the device is online, because on a slow line every page is shown from the device
      // first
      if (page.offlineCache && isOffline()) return 0;
      if (!accepts(page, at.scope) || !at.owner || !at.target || !isSame(at, getContext())) return 0;
      if (!context || !isSame(context, at)) {
        context = { ...at };
        for (const ids of [incoming, delivered, read]) ids.clear();
        pausedUntil = Number.NEGATIVE_INFINITY;
        readAt = 0;
      }
      for (const message of page.messages) if (isIncoming(message, at.owner)) incoming.add(message.id);
      await flush();
      return isSame(at, context) ? readAt : 0;
    },
    flush,
  };
}
