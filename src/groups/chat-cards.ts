import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { isEditedField } from "../kit/edited-forms";
import { orElse } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { RecentMap } from "../kit/recent-map";
import { isRecord, messageOf, statusOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import type { CardRevisions } from "../model/chat-records";
import { seemsOnline } from "../offline/connectivity";
import { captureChatViewport, restoreChatViewport } from "../thread/chat-viewport";
import type { ThreadCards } from "../thread/thread-cards";
import { type CardKinds, cardKinds } from "./card-kinds";
import type { CardFrame, CardKind, ChatCard } from "./chat-card";

/**
 * What lives inside a message: a poll, an event, a live place. The message announces it, and the card stands in its row, as
 * a guest that the drawing of the history leaves alone. Cards are read again only when the page of the history says that
 * they have changed; what time alone changes is drawn from what is known.
 */

interface Known {
  /** The revision that was read; null while only copies of the device are known. */
  read: number | null;
  cards: Map<string, ChatCard>;
  /** Messages that were asked about: a card that isn't there is not asked for again. */
  asked: Set<string>;
  /** Answered here since the read under way began: it may have older ones of them. */
  changed: Set<string>;
  /** Presses that failed, by their card: as it was then, and what it said. */
  failed: Map<string, { card: ChatCard; text: string }>;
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

type Kind = CardKind<ChatCard>;
type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const fieldsOf = (card: Element) => [...card.querySelectorAll<Field>("input, select, textarea")];
const choiceIn = (field?: Field) => (field instanceof HTMLInputElement && field.checked ? true : field?.value);

/** Somebody waits for its answer, stands in it, or has chosen something that is not saved and still can be. */
function isHeld(card: Element, next: Element): boolean {
  const focused = document.activeElement;
  if (card.ariaBusy === "true" || (focused !== card && card.contains(focused))) return true;
  const fields = fieldsOf(next);
  return fieldsOf(card).some((field, index) => {
    const its = fields[index];
    return isEditedField(field) && its?.disabled === false && choiceIn(its) !== choiceIn(field);
  });
}

function createCards(
  app: App,
  thread: OpenThread,
  known: Map<Kind, Known>,
  { kinds = {}, readServer = readFresh, now = Date.now }: ChatCardsOptions,
) {
  const { owner, address } = thread;
  const shown = new WeakMap<Element, Shown>();
  /** As the newest page of the conversation tells them. */
  let revisions: CardRevisions | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  thread.life.own(() => clearTimeout(timer));

  /** The kinds that the conversation has cards of. */
  const present = () =>
    Object.entries(kinds).flatMap(([name, kind]) => {
      const revision = revisions?.[name as keyof CardRevisions];
      return revision === undefined ? [] : [{ kind, revision, its: knownOf(kind) }];
    });

  function knownOf(kind: Kind): Known {
    const found = known.get(kind) ?? {
      read: null,
      cards: new Map(),
      asked: new Set(),
      changed: new Set(),
      failed: new Map(),
    };
    known.set(kind, found);
    return found;
  }

  /** Null for what is gone. A copy of the device would take back what was just answered here: it is for want of better. */
  async function ask(path: string, online: boolean): Promise<unknown> {
    try {
      return await (online ? readServer(path, owner) : app.api(path, undefined, owner));
    } catch (error) {
      if (!online || [403, 404, 410].includes(statusOf(error))) return null;
      throw error;
    }
  }

  /** The page has a card's message that was never asked about, or the server has news of cards. */
  const refresh = createRounds(async () => {
    for (const { kind, revision, its } of present()) {
      const online = seemsOnline();
      // a copy of the page may come after the page itself
      const isNews = online && (its.read === null || revision > its.read);
      const announced = app.state.messages.filter((message) => !message.deleted && kind.announces(message));
      const ids = announced.map(({ id }) => id).filter((id) => isNews || !its.asked.has(id));
      if (ids.length === 0) continue;
      its.changed.clear();
      const cards = await kind.read((path) => ask(path, online), address, ids).catch(orElse(null));
      if (!thread.isOpen()) return;
      // asked again with the next page
      if (!cards) continue;
      const kept = [...its.cards].filter(([id]) => !isNews || its.changed.has(id));
      if (isNews) {
        its.read = revision;
        its.asked.clear();
      }
      // one of another conversation is none of this one's, whatever message has its id
      const own = cards.filter(({ scope, target }) => scope === address.scope && target === address.target);
      const fresh = own.filter(({ id }) => !its.changed.has(id)).map((card) => [card.id, card] as const);
      its.cards = new Map([...kept, ...fresh]);
      for (const id of [...ids, ...its.cards.keys()]) its.asked.add(id);
      draw();
    }
  });

  function drawCard(kind: Kind, card: ChatCard): HTMLElement {
    const frame = frameOf(kind, card);
    const element = kind.draw(card, frame);
    const failed = knownOf(kind).failed.get(card.id);
    // it may have arrived all the same, and then the card shows that
    if (failed && sameData(kind.own(failed.card), kind.own(card)))
      element.querySelector("[role=status]")?.replaceChildren(failed.text);
    const until = kind.changesAt?.(card, frame.now) ?? Number.POSITIVE_INFINITY;
    shown.set(element, { card, isOnline: frame.isOnline, until });
    return element;
  }

  function frameOf(kind: Kind, card: ChatCard): CardFrame<ChatCard> {
    const isGroupOwner =
      address.scope === "group" && app.state.chats.find(({ id }) => id === address.target)?.owner === owner;
    async function act(press: () => Promise<ChatCard>): Promise<ChatCard> {
      const its = knownOf(kind);
      its.failed.delete(card.id);
      try {
        const changed = await press();
        its.cards.set(card.id, changed);
        its.changed.add(card.id);
        return changed;
      } catch (error) {
        its.failed.set(card.id, { card, text: failureText(error) });
        throw error;
      }
    }
    return {
      app,
      owner,
      isManager: card.owner === owner || isGroupOwner,
      isOnline: seemsOnline(),
      now: now(),
      isCurrent: thread.isOpen,
      change: (body) =>
        act(async () => {
          const reply = await app.api(kind.path, body, owner);
          if (!isRecord(reply) || reply.id !== card.id) throw new Error("Сервер не подтвердил изменение");
          return reply as unknown as ChatCard;
        }),
      act,
      draw(changed) {
        // whoever pressed stays where he is, also when the card takes more room now
        const list = thread.part("messages");
        const place = captureChatViewport(list, 1);
        queueMicrotask(() => restoreChatViewport(list, place));
        return drawCard(kind, changed);
      },
    };
  }

  const guestOf = (row: Element) => row.querySelector(":scope > [data-guest]");

  /** What brings the row its card, or another one; null when it stays as it is. */
  function changeOf(row: HTMLElement, all: ReturnType<typeof present>): (() => void) | null {
    const old = guestOf(row);
    const id = row.dataset.messageId ?? "";
    const { kind, its } = all.find(({ its }) => its.cards.has(id)) ?? {};
    const card = its?.cards.get(id);
    if (!kind || !card || row.classList.contains("deleted")) return old && (() => old.remove());
    const drawn = old && shown.get(old);
    if (drawn && sameData(drawn.card, card) && drawn.isOnline === seemsOnline() && now() < drawn.until) return null;
    const next = drawCard(kind, card);
    if (!old) return () => row.prepend(next);
    if (isHeld(old, next)) return null;
    return () => {
      const hadFocus = old === document.activeElement;
      old.replaceWith(next);
      if (hadFocus) next.focus({ preventScroll: true });
    };
  }

  function draw(): void {
    const list = thread.part("messages");
    const all = present();
    // most conversations have none
    if (all.length === 0 && !list.querySelector("[data-guest]")) return;
    const rows = [...list.querySelectorAll<HTMLElement>("[data-message-id]")];
    const changes = rows.flatMap((row) => changeOf(row, all) ?? []);
    if (changes.length > 0) {
      // who reads stays where he is
      const place = captureChatViewport(list, 1);
      for (const change of changes) change();
      restoreChatViewport(list, place);
    }
    const times = rows.map((row) => shown.get(guestOf(row) ?? row)?.until ?? Number.POSITIVE_INFINITY);
    wakeAt(Math.min(...times.filter((time) => time > now())));
  }

  function wakeAt(time: number): void {
    clearTimeout(timer);
    // a timer holds no more than 24 days
    if (Number.isFinite(time)) timer = setTimeout(() => thread.isOpen() && draw(), Math.min(time - now(), 2 ** 31 - 1));
  }

  return {
    follow(newest: CardRevisions | null): void {
      revisions = newest;
      if (!thread.isOpen()) return;
      draw();
      refresh().catch((error: unknown) => app.notice(messageOf(error)));
    },
  };
}

export function openChatCards(app: App, { kinds = cardKinds, ...options }: ChatCardsOptions = {}): ThreadCards {
  const cards = new WeakMap<OpenThread, ReturnType<typeof createCards>>();
  /** Whoever comes back finds the cards where they were, and not first the words that announce them. */
  const known = new RecentMap<Map<Kind, Known>>(20);
  function open(thread: OpenThread) {
    const place = JSON.stringify([thread.owner, thread.address.target]);
    const its = known.get(place) ?? new Map<Kind, Known>();
    known.set(place, its);
    return createCards(app, thread, its, { kinds, ...options });
  }

  return {
    follow(thread: OpenThread, revisions: CardRevisions | null): void {
      const its = cards.get(thread) ?? open(thread);
      cards.set(thread, its);
      its.follow(revisions);
    },
  };
}
