import type { CardRevisions } from "../chats/chat-records";
import { captureChatViewport, restoreChatViewport } from "../chats/chat-viewport";
import type { OpenThread } from "../chats/open-thread";
import type { ThreadCards } from "../chats/thread-cards";
import { isEditedField } from "../kit/edited-forms";
import { readFresh } from "../kit/fresh-read";
import { isRecord, messageOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import type { App } from "../shell/app";
import { type CardKinds, cardKinds } from "./card-kinds";
import type { CardFrame, CardKind, ChatCard } from "./chat-card";

/**
 * What lives inside a message: a poll, an event, a live place. The message announces it, and the card stands in its row, as
 * a guest that the drawing of the history leaves alone. Cards are read again only when the page of the history says that
 * they have changed; what time alone changes is drawn from what is known.
 */

interface Known {
  /** The revision that was read, and whether from the server. */
  read: string | null;
  cards: Map<string, ChatCard>;
  /** Messages that were asked about: a card that isn't there is not asked for again. */
  asked: Set<string>;
}

interface Shown {
  card: ChatCard;
  isOnline: boolean;
  /** Time will have changed it by then. */
  until: number;
}

export interface ChatCardsOptions {
  kinds?: CardKinds;
  readServer?: (path: string, owner: string) => Promise<unknown>;
  now?: () => number;
}

const isOnline = () => navigator.onLine && !document.documentElement.classList.contains("quilba-offline");

/** Somebody is choosing in it, is standing on one of its buttons, or waits for its answer. */
const isHeld = (card: Element): boolean =>
  card.ariaBusy === "true" ||
  card.contains(document.activeElement) ||
  [...card.querySelectorAll("input, select, textarea")].some(isEditedField);

function createCards(
  app: App,
  thread: OpenThread,
  { kinds = {}, readServer = readFresh, now = Date.now }: ChatCardsOptions,
) {
  const { owner, address } = thread;
  const known = new Map<CardKind<ChatCard>, Known>();
  const shown = new WeakMap<Element, Shown>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  thread.life.own(() => clearTimeout(timer));

  const present = () =>
    Object.entries(kinds).flatMap(([name, kind]) => {
      const revision = thread.cards?.[name as keyof CardRevisions];
      return revision === undefined ? [] : [{ kind, revision }];
    });

  function knownOf(kind: CardKind<ChatCard>): Known {
    const found = known.get(kind) ?? { read: null, cards: new Map(), asked: new Set() };
    known.set(kind, found);
    return found;
  }

  /** The page has a card's message that was never asked about, or the server has news of cards. */
  const refresh = createRounds(async () => {
    for (const { kind, revision } of present()) {
      const its = knownOf(kind);
      const online = isOnline();
      const state = JSON.stringify([revision, online]);
      const isNews = its.read !== state;
      const announced = app.state.messages.filter((message) => !message.deleted && kind.announces(message));
      const ids = announced.map(({ id }) => id).filter((id) => isNews || !its.asked.has(id));
      if (ids.length === 0) continue;
      // a copy of the device would take back what was just answered here
      const ask = (path: string) => (online ? readServer(path, owner) : app.api(path, undefined, owner));
      const cards = await kind.read(ask, address, ids).catch(() => null);
      if (!thread.isOpen()) return;
      // asked again with the next page
      if (!cards) continue;
      if (isNews) {
        its.asked.clear();
        its.cards.clear();
        its.read = state;
      }
      for (const id of ids) its.asked.add(id);
      // one of another conversation is none of this one's, whatever message has its id
      for (const card of cards)
        if (card.scope === address.scope && card.target === address.target) its.cards.set(card.id, card);
      draw();
    }
  });

  function frameOf(kind: CardKind<ChatCard>, card: ChatCard): CardFrame<ChatCard> {
    const row = app.state.chats.find(({ id }) => id === address.target);
    return {
      owner,
      isManager: card.owner === owner || (address.scope === "group" && row?.owner === owner),
      isOnline: isOnline(),
      now: now(),
      isCurrent: thread.isOpen,
      async change(body) {
        const reply = await app.api(kind.path, body, owner);
        if (!isRecord(reply) || reply.id !== card.id) throw new Error("Сервер не подтвердил изменение");
        const changed = reply as unknown as ChatCard;
        knownOf(kind).cards.set(card.id, changed);
        return changed;
      },
    };
  }

  /** What takes the place of the card in this row; null when it stays as it is. */
  function changeOf(row: HTMLElement, old: Element | null): (() => void) | null {
    const id = row.dataset.messageId ?? "";
    const found = row.classList.contains("deleted") ? [] : present().filter(({ kind }) => knownOf(kind).cards.has(id));
    const [{ kind } = { kind: null }] = found;
    const card = kind && knownOf(kind).cards.get(id);
    if (!kind || !card) return old && (() => old.remove());
    const drawn = old && shown.get(old);
    const isSame = drawn && sameData(drawn.card, card) && drawn.isOnline === isOnline() && now() < drawn.until;
    if (old && (isSame || isHeld(old))) return null;
    return () => {
      const frame = frameOf(kind, card);
      const element = kind.draw(card, frame);
      const until = kind.changesAt?.(card, frame.now) ?? Number.POSITIVE_INFINITY;
      shown.set(element, { card, isOnline: frame.isOnline, until });
      if (old) old.replaceWith(element);
      else row.prepend(element);
    };
  }

  function draw(): void {
    const list = thread.part("messages");
    const rows = [...list.querySelectorAll<HTMLElement>("[data-message-id]")];
    const changes = rows.flatMap((row) => changeOf(row, row.querySelector(":scope > [data-guest]")) ?? []);
    if (changes.length > 0) {
      // who reads stays where he is
      const place = captureChatViewport(list, 1);
      for (const change of changes) change();
      restoreChatViewport(list, place);
    }
    const next = rows.map((row) => shown.get(row.querySelector(":scope > [data-guest]") ?? row)?.until ?? Number.NaN);
    wakeAt(Math.min(...next.filter((time) => Number.isFinite(time) && time > now())));
  }

  function wakeAt(time: number): void {
    clearTimeout(timer);
    // a timer holds no more than 24 days
    if (Number.isFinite(time)) timer = setTimeout(() => thread.isOpen() && draw(), Math.min(time - now(), 2 ** 31 - 1));
  }

  return {
    follow(): void {
      if (!thread.isOpen()) return;
      draw();
      refresh().catch((error: unknown) => app.notice(messageOf(error)));
    },
  };
}

export function openChatCards(app: App, { kinds = cardKinds, ...options }: ChatCardsOptions = {}): ThreadCards {
  const cards = new WeakMap<OpenThread, ReturnType<typeof createCards>>();
  return {
    follow(thread: OpenThread): void {
      const its = cards.get(thread) ?? createCards(app, thread, { kinds, ...options });
      cards.set(thread, its);
      its.follow();
    },
  };
}
