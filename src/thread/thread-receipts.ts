import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { createDemoReceiptClient, visibleReceiptIds } from "./demo-receipt-client";
import { isElsewhere } from "./shown-history";

/** Receipts for the open conversation, also for what its reader sees after he has scrolled or come back to it. */
export function createThreadReceipts({ api, state }: App, getOpened: () => OpenThread | null) {
  const getThread = () => {
    const thread = getOpened();
    return thread?.isOpen() ? thread : null;
  };
  const receipts = createDemoReceiptClient({
    getContext() {
      const thread = getThread();
      return thread && { owner: thread.owner, ...thread.address };
    },
    getVisibleIds() {
      const thread = getThread();
      if (!thread) return [];
      const { messages } = state;
      const sight = { element: thread.part("messages"), searching: isElsewhere(thread) };
      return visibleReceiptIds({ ...sight, messages, owner: thread.owner });
    },
    send: (body, owner) => api("demo-receipts", body, owner, { outlivesPage: true }),
  });
  const flush = () => void receipts.flush();
  document.addEventListener("visibilitychange", () => document.hidden || flush());
  for (const event of ["focus", "pageshow"]) window.addEventListener(event, flush);
  // messages behind a dialog don't count as read until it closes
  for (const event of ["close", "scroll"]) document.addEventListener(event, flush, { capture: true, passive: true });
  return receipts;
}
