import type { Markup } from "../kit/html";
import type { Ticket } from "../kit/ticket";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import type { MessageQueue } from "../outbox/message-queue";

/** The own profile as GET /api/me gives it: lists are JSON text. */
export interface OwnProfile {
  name: string;
  role: string;
  roles: string;
  territories: string;
  country: string;
  city: string;
  district: string;
  lat: number | null;
  lng: number | null;
  radius: number;
  invite_policy: string;
  invite_allow: string;
  allow_messages: 0 | 1 | boolean;
  allow_calls: 0 | 1 | boolean;
  courier: string;
  bio: string;
}

export interface CurrentAccount {
  id: string;
  profile: OwnProfile | null;
}

/** What the whole page knows of itself. A variable that belongs to one section is a field of that section. */
export interface State {
  me: CurrentAccount | null;
  route: string;
  /** Id of the open conversation, a row of `chats`. */
  chat: string | null;
  /** Id of the forum that stands on the screen, on the route "groups". */
  group: string | null;
  chats: InboxRow[];
  messages: ChatMessage[];
  /** One inbox poll at a time. */
  busy: boolean;
}

/**
 * Reads /api/ plus path without a body, else posts the body as JSON. Who asks again gets the very same object while the
 * answer is the same: compare it, and never change it in place. What `outlivesPage` arrives although the page goes away now.
 */
export type Api = (
  path: string,
  body?: unknown,
  expectedAccount?: string | null,
  options?: ApiCallOptions,
) => Promise<unknown>;

export interface ApiCallOptions {
  outlivesPage?: boolean;
  /** A read waits for the server also on a slow line, where the device's copy comes first otherwise. */
  serverFirst?: boolean;
  /** For what takes longer than others. */
  timeoutMs?: number;
  /** Hears that the answer is a copy of this device: the server may think otherwise by now. */
  onCopy?: () => void;
}

export interface RouteOptions {
  /** Shows the plain list of chats, whatever conversation was open. */
  openList?: boolean;
  /** With the list of chats this conversation opens, with the communities this forum. */
  chat?: string;
}

/** What every screen gets. `live` fills it in the order of its controllers. */
export interface App {
  state: State;
  api: Api;
  route(name: string, options?: RouteOptions): Promise<void>;
  notice(text: string, visibleMs?: number): void;
  /** The one dialog of the page, which it answers: its content is replaced when it is open already. */
  modal(title: string, body: Markup): HTMLDialogElement;
  getOwner(): string | null;
  /** Holds while the screen and the account stay: take it before waiting, look at it after. */
  takeTicket(): Ticket;
  /** Each is asked before a screen is left, and keeps the user there by answering false: a section adds its own. */
  departures: (() => Promise<boolean>)[];
  /** Where the screens are drawn. */
  main: HTMLElement;
  hasScreen(route: string): boolean;
  /** For messages that are not written in their conversation. */
  queue: Pick<MessageQueue, "enqueue"> & {
    /** What waits goes out at once; a failure is told. */
    sendNow(): void;
  };
  /** Does what a button with these data attributes does. So one section opens another without knowing it. */
  press(data: Record<string, string>): Promise<void>;
}

/** What a page of its own has too: code that also runs there asks for no more. */
export type PageApp = Pick<App, "api" | "getOwner" | "notice" | "modal">;
