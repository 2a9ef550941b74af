import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { orElse, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { ChatMessage, InboxRow, ThreadPage } from "../model/chat-records";
import type { ReceiptContext } from "./demo-receipt-client";
import { isElsewhere } from "./shown-history";
import type { CardsFollowing } from "./thread-cards";
import { showStatus } from "./thread-status";
import { visibleThreadReadAt } from "./thread-visible-receipts";

export interface PageFollowUpOptions {
  app: App;
  receipts: { observe(page: ThreadPage, at: ReceiptContext): void };
  /** The queue forgets a sent message when it finds it in the page that the device keeps there. */
  reconcile: (owner: string, historyPath?: string) => Promise<unknown>;
  reconcilePendingSend: (thread: OpenThread, page: ThreadPage) => Promise<void>;
  refreshQueued: (thread: OpenThread) => Promise<void>;
  /** What was written here in another window may have gone out with this page. */
  followDraft: (thread: OpenThread) => Promise<void>;
  cards: Pick<CardsFollowing, "pageCame">;
  getRow: (thread: OpenThread) => InboxRow | undefined;
  renderChatList: () => void;
}

const dayMs = 86_400_000;

/** What a fresh page of the open conversation means for everything round it. */
export function createPageFollowUp(options: PageFollowUpOptions) {
  const { app, receipts, reconcile, reconcilePendingSend, refreshQueued, getRow, renderChatList } = options;

  /** The messages that the last refresh has left, and how many refreshes have found them so. */
  const followed = byOpening((): { messages: readonly ChatMessage[] | null; quietly: number } => ({
    messages: null,
    quietly: 0,
  }));

  /** The queue tells by itself what it does here. Another window's is looked at less often while the page stays as it is. */
  function mayHaveMoved(thread: OpenThread): boolean {
    const { messages } = app.state;
    const last = followed(thread);
    last.quietly = last.messages === messages ? last.quietly + 1 : 0;
    last.messages = messages;
    return last.quietly < 3 || last.quietly % 10 === 0;
  }

  function showTtl(thread: OpenThread, ttl = 0): void {
    const row = getRow(thread);
    if (row) row.ttl = ttl;
    const text = ttl
      ? `◷ Новые сообщения исчезают через ${ttl / dayMs} дн. Копии в блокноте и пересылках сохраняются.`
      : "";
    const banner = thread.part("ttlBanner");
    if (banner.textContent !== text) banner.textContent = text;
  }

  /** Tells the server how far somebody has really read. */
  async function acknowledgePlace(thread: OpenThread, page: ThreadPage, isCurrent: () => boolean): Promise<void> {
    const { owner, address } = thread;
    const { messages } = app.state;
    const known = getRow(thread)?.read_at ?? 0;
    // nothing newer is on the page: no need to measure what is in view
    if (!messages.some((message) => message.created > known)) return;
    const seen = visibleThreadReadAt({ element: thread.part("messages"), messages, searching: isElsewhere(thread) });
    if (seen <= known) return;
    const body = { ...address, action: "read_at", value: seen };
    const reply = await app.api("chat-options", body, owner).catch(orElse(null));
    const row = getRow(thread);
    if (!isCurrent() || !row || !isRecord(reply) || reply.ok !== true) return;
    const readAt = Number.isSafeInteger(reply.readAt) ? Number(reply.readAt) : seen;
    row.read_at = Math.max(row.read_at ?? 0, readAt);
    if (row.read_at >= (page.messages.at(-1)?.created ?? 0) && row.read_at >= (row.updated ?? 0)) row.unread = 0;
    renderChatList();
  }

  return async (thread: OpenThread, page: ThreadPage, isCurrent: () => boolean): Promise<void> => {
    const { owner, address } = thread;
    showTtl(thread, page.ttl);
    showStatus(thread, page, app.state.messages.length);
    options.cards.pageCame(thread, page.cards);
    const isWorthIt = mayHaveMoved(thread);
    await reconcilePendingSend(thread, page).catch(() => {
      if (isCurrent()) app.notice("Подтверждение отправки пока не сохранено на устройстве");
    });
    if (isWorthIt) {
      // tried again with the next page
      await reconcile(owner, page.localHistoryPath).catch(unheard);
      if (!isCurrent()) return;
      await refreshQueued(thread);
      await options.followDraft(thread);
      if (!isCurrent()) return;
      // looks at what is in view, which costs little once the page is painted; scrolling and focus look again
      receipts.observe(page, { owner, ...address });
    }
    await acknowledgePlace(thread, page, isCurrent);
  };
}
