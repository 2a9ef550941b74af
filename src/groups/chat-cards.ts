import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { tellWhenLeft } from "../forms/left-form";
import { isEditedField } from "../kit/edited-forms";
import { orElse } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { RecentMap } from "../kit/recent-map";
import { isRecord, messageOf, statusOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import { serverNow } from "../kit/server-time";
import type { CardRevisions } from "../model/chat-records";
import { seemsOnline } from "../offline/connectivity";
import { captureChatViewport, restoreChatViewport } from "../thread/chat-viewport";
import type { ThreadCards } from "../thread/thread-cards";
import { type CardKinds, cardKinds } from "./card-kinds";
import type { CardFrame, CardKind, ChatCard } from "./chat-card";

/**
 * Cards inside messages: polls, events and live locations. A message announces its card, which stands in the message's
 * row; drawing the history again leaves it alone. Cards are read again only when the history reports a new revision.
 * What time alone changes is drawn from the known data.
 */

interface Known {
  /** The revision that was read from the server; null while only copies on the device are known. */
  read: number | null;
  cards: Map<string, ChatCard>;
  /** The messages whose cards were requested, so that a missing card isn't requested again. */
  asked: Set<string>;
  /** Cards that were answered here during the running read, which may return older ones. */
  changed: Set<string>;
  /** Failed presses by the id of the card: the card as it was then, and the text of the failure. */
  failed: Map<string, { card: ChatCard; text: string }>;
}

interface Shown {
  card: ChatCard;
  isOnline: boolean;
  /** The time at which the card has to be drawn again. */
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

/** Whether a card must not be replaced now: it is sending, somebody presses or chooses in it, or has chosen. */
function isHeld(card: Element, next: Element): boolean {
  if (card.ariaBusy === "true" || card.matches(":active, :has(:is(input, select, textarea):focus)")) return true;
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
  { kinds = {}, readServer = readFresh, now = serverNow }: ChatCardsOptions,
) {
  const { owner, address } = thread;
  const shown = new WeakMap<Element, Shown>();
  /** The revisions that the newest page of the conversation has reported. */
  let revisions: CardRevisions | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  thread.life.own(() => clearTimeout(timer));

  /** The kinds of cards that this conversation has. */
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

  /** Null for a card that is gone. The device's copy may lack an answer just given here, so it only serves offline. */
  async function ask(path: string, online: boolean): Promise<unknown> {
    try {
      return await (online ? readServer(path, owner) : app.api(path, undefined, owner));
    } catch (error) {
      if (!online || [403, 404, 410].includes(statusOf(error))) return null;
      throw error;
    }
  }

  /** Reads the cards of new messages, and all cards of a kind when the server reports a new revision. */
  const refresh = createRounds(async () => {
    for (const { kind, revision, its } of present()) {
      const online = seemsOnline();
      // the device's copy of the history may come after the server's page, and has an older revision
      const isNews = online && (its.read === null || revision > its.read);
      const announced = app.state.messages.filter((message) => !message.deleted && kind.announces(message));
      const ids = announced.map(({ id }) => id).filter((id) => isNews || !its.asked.has(id));
      if (ids.length === 0) continue;
      its.changed.clear();
      const cards = await kind.read((path) => ask(path, online), address, ids).catch(orElse(null));
      if (!thread.isOpen()) return;
      // a failed read is repeated with the next page
      if (!cards) continue;
      const kept = [...its.cards].filter(([id]) => !isNews || its.changed.has(id));
      if (isNews) {
        its.read = revision;
        its.asked.clear();
      }
      // a card belongs to its own conversation, even when a message here has the same id
      const own = cards.filter(({ scope, target }) => scope === address.scope && target === address.target);
      const fresh = own.filter(({ id }) => !its.changed.has(id)).map((card) => [card.id, card] as const);
      its.cards = new Map([...kept, ...fresh]);
      for (const id of [...ids, ...its.cards.keys()]) its.asked.add(id);
      drawCards();
    }
  });

  function drawCard(kind: Kind, card: ChatCard): HTMLElement {
    const frame = frameOf(kind, card);
    const element = kind.draw(card, frame);
    const failed = knownOf(kind).failed.get(card.id);
    // when the card has changed since, the press did arrive, and its failure is no longer true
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
        const text = `Нет подтверждения изменения в переписке «${thread.chatName}».`;
        const changed = await tellWhenLeft(press, { isCurrent: thread.isOpen, notice: app.notice, text });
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
        // the list must not jump when the changed card is higher
        const list = thread.part("messages");
        const place = captureChatViewport(list, 1);
        queueMicrotask(() => restoreChatViewport(list, place));
        return drawCard(kind, changed);
      },
    };
  }

  const guestOf = (row: Element) => row.querySelector(":scope > [data-guest]");

  /** Adds, replaces or removes the card of a row; null when nothing has to change. */
  function changeOf(row: HTMLElement, all: ReturnType<typeof present>): (() => void) | null {
    const old = guestOf(row);
    const id = row.dataset.messageId ?? "";
    const { kind, its } = all.find(({ its }) => its.cards.has(id)) ?? {};
    const card = its?.cards.get(id);
    if (!kind || !card || row.classList.contains("deleted")) return old && (() => old.remove());
    const drawn = old && shown.get(old);
    if (drawn && sameData(drawn.card, card) && drawn.isOnline === seemsOnline() && now() < drawn.until) return null;
    const next = drawCard(kind, card);
    // by ear, the name of the sender comes first
    if (!old) return () => row.querySelector(":scope > :is(.sender-name, .unseen)")?.after(next);
    if (isHeld(old, next)) return null;
    return () => old.replaceWith(next);
  }

  function drawCards(): void {
    const list = thread.part("messages");
    const all = present();
    // most conversations have no cards
    if (all.length === 0 && !list.querySelector("[data-guest]")) return;
    const rows = [...list.querySelectorAll<HTMLElement>("[data-message-id]")];
    const changes = rows.flatMap((row) => changeOf(row, all) ?? []);
    if (changes.length > 0) {
      // the list must not jump under its reader
      const place = captureChatViewport(list, 1);
      for (const change of changes) change();
      restoreChatViewport(list, place);
    }
    const times = rows.map((row) => shown.get(guestOf(row) ?? row)?.until ?? Number.POSITIVE_INFINITY);
    wakeAt(Math.min(...times.filter((time) => time > now())));
  }

  function wakeAt(time: number): void {
    clearTimeout(timer);
    // a timer can't wait longer than 24 days
    if (Number.isFinite(time))
      timer = setTimeout(() => thread.isOpen() && drawCards(), Math.min(time - now(), 2 ** 31 - 1));
  }

  return {
    follow(newest: CardRevisions | null): void {
      revisions = newest;
      if (!thread.isOpen()) return;
      drawCards();
      refresh().catch((error: unknown) => app.notice(messageOf(error)));
    },
  };
}

export function openChatCards(app: App, { kinds = cardKinds, ...options }: ChatCardsOptions = {}): ThreadCards {
  const cards = new WeakMap<OpenThread, ReturnType<typeof createCards>>();
  /** Remembers the cards of recent conversations: a reopened one shows them at once, not first their announcements. */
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
