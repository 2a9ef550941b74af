import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { orElse, unheard } from "../kit/faults";
import { counted } from "../kit/formats";
import { isRecord } from "../kit/records";
import type { ChatMessage, InboxRow, ThreadPage } from "../model/chat-records";
import type { ReceiptContext } from "./demo-receipt-client";
import { isElsewhere } from "./shown-history";
import type { CardsFollowing } from "./thread-cards";
import { showStatus } from "./thread-status";
import { visibleThreadReadAt } from "./thread-visible-receipts";

export interface PageFollowUpOptions {
  app: App;
  receipts: { observe(page: ThreadPage, at: ReceiptContext): Promise<number> };
  /** Lets the queue forget sent messages that are in the saved page at this path. */
  reconcile: (owner: string, historyPath?: string) => Promise<unknown>;
  reconcilePendingSend: (thread: OpenThread, page: ThreadPage) => Promise<void>;
  refreshQueued: (thread: OpenThread) => Promise<void>;
  /** Takes over the draft of another window, which may have been sent. */
  followDraft: (thread: OpenThread) => Promise<void>;
  cards: Pick<CardsFollowing, "pageCame">;
  getRow: (thread: OpenThread) => InboxRow | undefined;
  renderChatList: () => void;
}

const dayMs = 86_400_000;

/** Updates everything around the messages after a page has been loaded: status, cards, queue, draft and receipts. */
export function createPageFollowUp(options: PageFollowUpOptions) {
  const { app, receipts, reconcile, reconcilePendingSend, refreshQueued, getRow, renderChatList } = options;

  /**
   * The messages after the last refresh, the number of refreshes since they have changed, and the place that the server
   * was told last.
   */
  const followed = byOpening((): { messages: readonly ChatMessage[] | null; quietly: number; told: number } => ({
    messages: null,
    quietly: 0,
    told: 0,
  }));

  /**
   * Whether to look for changes by other windows. While the messages stay the same, every tenth refresh is enough,
   * because the queue itself reports the changes of this window.
   */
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
      ? `◷ Новые сообщения исчезают через ${counted(ttl / dayMs, ["день", "дня", "дней"])}. Копии в блокноте и пересылках сохраняются.`
      : "";
    const banner = thread.part("ttlBanner");
    if (banner.textContent !== text) banner.textContent = text;
  }

  /** Shows up to when the server counts the conversation as read. */
  function showRead(thread: OpenThread, page: ThreadPage, readAt: number): void {
    const row = getRow(thread);
    if (!row || readAt <= (row.read_at ?? 0)) return;
    row.read_at = readAt;
    if (readAt >= (page.messages.at(-1)?.created ?? 0) && readAt >= (row.updated ?? 0)) row.unread = 0;
    renderChatList();
  }

  /** Tells the server up to which message the user has read. What got lost isn't repeated with each refresh. */
  async function acknowledgePlace(
    thread: OpenThread,
    page: ThreadPage,
    { mayRepeat, isCurrent }: { mayRepeat: boolean; isCurrent: () => boolean },
  ): Promise<void> {
    const { owner, address } = thread;
    const { messages } = app.state;
    const known = getRow(thread)?.read_at ?? 0;
    // without newer messages, the slow measuring of rows isn't needed
    if (!messages.some((message) => message.created > known)) return;
    const seen = visibleThreadReadAt({ element: thread.part("messages"), messages, searching: isElsewhere(thread) });
    const last = followed(thread);
    if (seen <= known || (seen === last.told && !mayRepeat)) return;
    last.told = seen;
    const body = { ...address, action: "read_at", value: seen };
    const reply = await app.api("chat-options", body, owner).catch(orElse(null));
    if (!isCurrent() || !isRecord(reply) || reply.ok !== true) return;
    showRead(thread, page, Number.isSafeInteger(reply.readAt) ? Number(reply.readAt) : seen);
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
      // if this fails, the next page tries again
      await reconcile(owner, page.localHistoryPath).catch(unheard);
      if (!isCurrent()) return;
      await refreshQueued(thread);
      await options.followDraft(thread);
      if (!isCurrent()) return;
      // last, because it measures the rows in view, which is cheap only after the page is painted
      const readAt = await receipts.observe(page, { owner, ...address });
      if (!isCurrent()) return;
      showRead(thread, page, readAt);
    }
    await acknowledgePlace(thread, page, { mayRepeat: isWorthIt, isCurrent });
  };
}
