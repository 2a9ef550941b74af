import type { App } from "../app/app";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import type { ChatAddress } from "../model/chat-address";
import type { InboxRow } from "../model/chat-records";

/**
 * One opening of one conversation. What it started ends with it, and nothing of it reaches the next one. What a part of
 * the conversation has to remember of it is that part's own: see `byOpening`.
 */
export interface OpenThread {
  readonly owner: string;
  readonly address: ChatAddress;
  /** The other member of a personal chat. */
  readonly peer: string | null;
  /** As the chat list names it. */
  readonly chatName: string;
  /** Its row in the chat list as it was then. `ownRow` gives the row as it is now. */
  readonly atOpening: Readonly<InboxRow>;
  readonly life: Lifetime;
  /** The element that the conversation is drawn into. */
  readonly pane: HTMLElement;
  /** Still the conversation on the screen, for the same account. */
  isOpen(): boolean;
  /** An element of the screen by its id. */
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

/** What one part of the conversation remembers, made anew for each opening. */
export function byOpening<State extends object>(create: (thread: OpenThread) => State): (thread: OpenThread) => State {
  const states = new WeakMap<OpenThread, State>();
  return (thread) => {
    const state = states.get(thread) ?? create(thread);
    states.set(thread, state);
    return state;
  };
}
