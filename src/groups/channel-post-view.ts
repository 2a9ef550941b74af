import { isRecord, textOf } from "../kit/records";
import type { ChannelPostActions } from "../model/chat-records";
import type { OfflineIdentity } from "../store/offline-store";
import type { PostAddress } from "./channel-comment-draft";

/** One view in the panel of a post: comments, the poll, or the settings of the buttons. */
export interface PostView {
  /** The element that the view draws into. */
  readonly root: HTMLElement;
  readonly address: PostAddress;
  readonly identity: OfflineIdentity;
  /** To be checked after each wait, when another view may be open. */
  isCurrent(): boolean;
  /** Shows a text in the status line. A fault goes to the error line of the form, if there is one. */
  say(text: string, isFault?: boolean): void;
  /** Sends a request for the panel's account, whoever is signed in by then. */
  api(path: string, body?: unknown): Promise<unknown>;
  /** Reads data of this post from a path below /api/channel-posts/. */
  read(name: string, query?: Record<string, string>): Promise<unknown>;
  write(name: string, body: Record<string, unknown>): Promise<unknown>;
  /** Takes a running save of typed text: until it is done, no other view opens, and the page asks before it closes. */
  keep(saving: Promise<unknown>): void;
}

/** The buttons of a post as the server has them. */
export function readActions(reply: unknown): ChannelPostActions {
  if (!isRecord(reply) || !isRecord(reply.actions)) throw new Error("Не удалось загрузить кнопки публикации");
  const { comments, discuss, question, direct, pollId } = reply.actions;
  return {
    comments: comments === true,
    discuss: discuss === true,
    question: question === true,
    direct: direct === true,
    pollId: textOf(pollId) || null,
  };
}
