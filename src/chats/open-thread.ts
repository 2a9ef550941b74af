import type { App } from "../app/app";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import type { ChatAddress } from "../model/chat-address";
import type { InboxRow } from "../model/chat-records";

/**
 * One opening of a conversation. Everything that was started for it ends with `life`, and `isOpen` keeps late results
 * away from the next conversation. The parts of the conversation keep their own state for each opening, with `byOpening`.
 */
export interface OpenThread {
  readonly owner: string;
  readonly address: ChatAddress;
  /** The other member of a personal chat. */
  readonly peer: string | null;
  /** The name of the conversation in the chat list. */
  readonly chatName: string;
  /** The row of the chat list as it was when the conversation was opened. `ownRow` returns the current one. */
  readonly atOpening: Readonly<InboxRow>;
  readonly life: Lifetime;
  /** The element that the conversation is drawn into. */
  readonly pane: HTMLElement;
  /** Whether this conversation is still on the screen, for the same account. */
  isOpen(): boolean;
  /** Returns an element of the screen by its id. */
  part<Kind extends HTMLElement = HTMLElement>(id: string): Kind;
}

export function createOpenThread(app: App, owner: string, row: InboxRow, pane: HTMLElement): OpenThread {
  const address = { scope: row.scope, target: row.id };
  const life = createLifetime();
  return {
    owner,
    address,
    peer: (row.scope === "chat" && row.peer) || null,
    chatName: row.name,
    atOpening: { ...row },
    life,
    pane,
    isOpen: () =>
      !life.ended &&
      pane.isConnected &&
      app.getOwner() === owner &&
      app.state.route === "chats" &&
      app.state.chat === address.target,
    part<Kind extends HTMLElement>(id: string) {
      const element = pane.querySelector<Kind>(`#${id}`);
      if (!element) throw new Error(`no ${id} in the conversation`);
      return element;
    },
  };
}

/** Keeps the state of one part of the conversation. `create` makes a new state for each opening. */
export function byOpening<State extends object>(create: (thread: OpenThread) => State): (thread: OpenThread) => State {
  const states = new WeakMap<OpenThread, State>();
  return (thread) => {
    const state = states.get(thread) ?? create(thread);
    states.set(thread, state);
    return state;
  };
}
