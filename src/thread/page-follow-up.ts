import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { orElse, unheard } from "../kit/faults";
import { counted } from "../kit/formats";
import { isRecord } from "../kit/records";
import type { ChatMessage, InboxRow, ThreadPage } from "../model/chat-records";
import type { ReceiptContext } from "./demo-receipt-client";
import { historyOf, isElsewhere } from "./shown-history";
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
  changeRow: (id: string, fields: Partial<InboxRow>) => void;
}

const dayMs = 86_400_000;

/** Updates everything around the messages after a page has been loaded: status, cards, queue, draft and receipts. */
export function createPageFollowUp(options: PageFollowUpOptions) {
  const { app, receipts, reconcile, reconcilePendingSend, refreshQueued, getRow, changeRow } = options;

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

  /** The place up to which the user sees something new; 0 if there is nothing. */
  function newPlaceInView(thread: OpenThread): number {
    const { messages } = app.state;
    const known = getRow(thread)?.read_at ?? 0;
    // without newer messages, the slow measuring of rows isn't needed
    if (!messages.some((message) => message.created > known)) return 0;
    return visibleThreadReadAt({ element: thread.part("messages"), messages, searching: isElsewhere(thread) });
  }

  /** Shows up to when the server counts the conversation as read, also in the list to which the user has gone back. */
  function showRead(thread: OpenThread, page: ThreadPage, readAt: number): void {
    const row = app.getOwner() === thread.owner ? getRow(thread) : undefined;
    if (!row || readAt <= (row.read_at ?? 0)) return;
    const isAllRead = readAt >= (page.messages.at(-1)?.created ?? 0) && readAt >= (row.updated ?? 0);
    changeRow(row.id, { read_at: readAt, ...(isAllRead && { unread: 0 }) });
  }

  /**
   * Tells the server what the user sees now; by the time of an answer he may have left. With `isWorthIt` false it tells
   * only of a new place: what got lost isn't repeated with each refresh.
   */
  async function acknowledge(thread: OpenThread, page: ThreadPage, isWorthIt: boolean): Promise<void> {
    const { owner, address } = thread;
    const seen = newPlaceInView(thread);
    if (isWorthIt) showRead(thread, page, await receipts.observe(page, { owner, ...address }));
    const last = followed(thread);
    if (app.getOwner() !== owner || seen <= (getRow(thread)?.read_at ?? 0)) return;
    if (seen === last.told && !isWorthIt) return;
    last.told = seen;
    const body = { ...address, action: "read_at", value: seen };
    const reply = await app.api("chat-options", body, owner, { outlivesPage: true }).catch(orElse(null));
    if (!isRecord(reply) || reply.ok !== true) return;
    showRead(thread, page, Number.isSafeInteger(reply.readAt) ? Number(reply.readAt) : seen);
  }

  async function follow(thread: OpenThread, page: ThreadPage, isCurrent: () => boolean): Promise<void> {
    const { owner } = thread;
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
    }
    // last, because it measures the rows in view, which is cheap only after the page is painted
    if (isCurrent()) await acknowledge(thread, page, isWorthIt);
  }

  return {
    follow,

    /** To be called before the user goes: whoever looks only for a moment has read, too, before `follow` could tell it. */
    async tellSeen(thread: OpenThread): Promise<void> {
      const { session } = historyOf(thread);
      const page = session?.canAcknowledge() ? session.page() : null;
      if (page) await acknowledge(thread, page, true);
    },
  };
}
