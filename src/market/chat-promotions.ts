import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { recordsOf, textOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import type { Listing } from "../model/listing";

/** The card above the chats: it shows the newest offers one after the other. */

const sources = ["beauty", "market", "services"] as const;
type Source = (typeof sources)[number];

export interface ChatPromotionRow {
  id: string;
  source: Source;
  status: "active";
  title: string;
  /** ms; 0 when it is unknown. */
  created: number;
  expires: number | null;
}

const titleLength = 160;
const turnMs = 5000;
const refreshMs = 60_000;

const isCalm = () => matchMedia("(prefers-reduced-motion: reduce)").matches;

const sourceOf = ({ category, kind }: Listing): Source => {
  if (category === "Бьюти") return "beauty";
  return kind === "Услуга" ? "services" : "market";
};

/** The part of a listing that the card shows. */
export const promotionOf = (listing: Listing) => ({
  id: listing.id,
  title: listing.title,
  status: listing.status,
  created: listing.created,
  expires: listing.published_until,
  source: sourceOf(listing),
});

/** The rows that may be shown at this moment, each once, the newest first. */
export function chatPromotionRows(rows: unknown, now = serverNow()): readonly ChatPromotionRow[] {
  const found = new Map<string, ChatPromotionRow>();
  for (const { id, source, status, title, created, expires } of recordsOf(rows)) {
    const from = sources.find((name) => name === source);
    if (!from || status !== "active" || typeof id !== "string" || !textOf(title).trim()) continue;
    if (expires && !(Number(expires) > now)) continue;
    const key = `${from} ${id}`;
    if (found.has(key)) continue;
    found.set(key, {
      id,
      source: from,
      status,
      title: textOf(title).slice(0, titleLength),
      created: Number(created) || 0,
      expires: Number(expires) || null,
    });
  }
  return [...found.values()].sort((one, other) => other.created - one.created);
}

export interface ChatPromotionsOptions {
  element: HTMLElement;
  rows?: unknown;
  open?: (source: Source, id: string) => void;
  /** False once the screen of the card or its account is gone. */
  current?: () => boolean;
  /** Reads the newest offers. */
  load?: () => Promise<unknown>;
  document?: Pick<Document, "hidden">;
  repeat?: (run: () => void, ms: number) => unknown;
  cancel?: (timer: never) => void;
  clock?: () => number;
}

export function mountChatPromotions({
  element,
  rows,
  open,
  current = () => true,
  load,
  document = element.ownerDocument,
  repeat = setInterval,
  cancel = clearInterval,
  clock = serverNow,
}: ChatPromotionsOptions) {
  let shown = chatPromotionRows(rows, clock());
  let position = 0;
  let refreshedAt = clock();
  let isRefreshing = false;
  let isDisposed = false;
  let timer: unknown;
  const card = elementOf(
    html`<button class="chat-promotion" type="button"><small>Новые объявления · бесплатно</small><b></b></button>`,
  ) as HTMLButtonElement;
  const title = card.querySelector("b") as HTMLElement;

  function dispose(): void {
    isDisposed = true;
    cancel(timer as never);
  }

  function isThere(): boolean {
    if (!isDisposed && !(current() && element.isConnected)) dispose();
    return !isDisposed;
  }

  /** Only the text of the button changes, so it keeps the focus of the keyboard. */
  function drawCard(): void {
    if (!isThere()) return;
    const row = shown[position % shown.length];
    element.hidden = !row;
    if (row && title.textContent !== row.title) title.textContent = row.title;
    if (row && !card.isConnected) element.replaceChildren(card);
    if (!row) card.remove();
  }

  function takeRows(next: unknown): void {
    const id = shown[position]?.id;
    shown = chatPromotionRows(next, clock());
    position = Math.max(
      0,
      shown.findIndex((row) => row.id === id),
    );
    drawCard();
  }

  async function refreshRows(): Promise<void> {
    if (isRefreshing || !load) return;
    isRefreshing = true;
    try {
      const next = await load();
      if (isThere()) takeRows(next);
    } catch (error) {
      reportFault(error);
    } finally {
      isRefreshing = false;
    }
  }

  function showNext(): void {
    // on a phone a conversation covers the list, and nobody sees the card
    if (!isThere() || document.hidden || !element.parentElement?.checkVisibility()) return;
    const now = clock();
    if (now - refreshedAt >= refreshMs) {
      refreshedAt = now;
      void refreshRows();
    }
    const valid = shown.filter(({ expires }) => !expires || expires > now);
    if (valid.length < shown.length) {
      [shown, position] = [valid, 0];
      drawCard();
    }
    // whoever is at the card, with a finger or the keyboard, opens the offer that he has seen
    if (shown.length < 2 || card.matches(":active, :focus") || isCalm()) return;
    position = (position + 1) % shown.length;
    drawCard();
  }

  card.onclick = () => {
    const row = shown[position];
    if (row && isThere()) open?.(row.source, row.id);
  };
  drawCard();
  if (!isDisposed) timer = repeat(showNext, turnMs);

  return {
    dispose,
    update(next: unknown): void {
      if (isThere()) takeRows(next);
    },
  };
}
