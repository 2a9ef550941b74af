import type { Markup } from "../kit/html";
import type { Ticket } from "../kit/ticket";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import type { MessageQueue } from "../outbox/message-queue";

/** The user's own profile as GET /api/me returns it: lists are JSON text. */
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

/** The state that all sections share. A variable that only one section uses belongs to that section. */
export interface State {
  me: CurrentAccount | null;
  route: string;
  /** Id of the open conversation, a row of `chats`. */
  chat: string | null;
  /** Id of the open forum, on the route "groups". */
  group: string | null;
  chats: InboxRow[];
  messages: ChatMessage[];
  /** One inbox poll at a time. */
  busy: boolean;
}

/**
 * Reads /api/ plus `path`, or posts the body as JSON. While the server's answer stays the same, each read returns the
 * same object: compare it, and never change it. With `outlivesPage` the request continues when the page closes.
 */
export type Api = (
  path: string,
  body?: unknown,
  expectedAccount?: string | null,
  options?: ApiCallOptions,
) => Promise<unknown>;

export interface ApiCallOptions {
  outlivesPage?: boolean;
  /** Waits for the server on a slow connection too, where a read otherwise returns the copy on the device. */
  serverFirst?: boolean;
  /** Replaces the usual time limit, for requests that take longer. */
  timeoutMs?: number;
  /** Called when the answer is a copy from this device, which may be out of date. */
  onCopy?: () => void;
}

export interface RouteOptions {
  /** Closes the open conversation and shows the chat list. */
  openList?: boolean;
  /** The conversation to open with the chat list, or the forum to open with the communities. */
  chat?: string;
}

/** The services that every screen gets. `live` creates them. */
export interface App {
  state: State;
  api: Api;
  route(name: string, options?: RouteOptions): Promise<void>;
  notice(text: string, visibleMs?: number): void;
  /** Opens the page's shared dialog and returns it. An open dialog gets the new content. */
  modal(title: string, body: Markup): HTMLDialogElement;
  getOwner(): string | null;
  /** The ticket is current until the screen or the account changes. Take it before waiting, check it after. */
  takeTicket(): Ticket;
  /** Sections add questions here. They run before a screen closes, and one that returns false keeps it open. */
  departures: (() => Promise<boolean>)[];
  /** The element that the screens are drawn into. */
  main: HTMLElement;
  hasScreen(route: string): boolean;
  /** Sends messages that were written outside of their conversation, such as a reply to a status. */
  queue: Pick<MessageQueue, "enqueue"> & {
    /** Sends all waiting messages now, and shows a failure as a notice. */
    sendNow(): void;
  };
  /** Acts like a press on a button with these data attributes: a section opens another one without importing it. */
  press(data: Record<string, string>): Promise<void>;
}

/** The part of `App` that the pages outside the app have too. Code that runs in both places asks for this type. */
export type PageApp = Pick<App, "api" | "getOwner" | "notice" | "modal">;
