import { isRecord, textOf } from "../kit/records";
import type { ChannelPostActions } from "../model/chat-records";
import type { OfflineIdentity } from "../store/offline-store";
import type { PostAddress } from "./channel-comment-draft";

/** What stands in the panel of a post at one time: a lane, the poll, the choice of buttons. */
export interface PostView {
  /** Draw into it. */
  readonly root: HTMLElement;
  readonly address: PostAddress;
  readonly identity: OfflineIdentity;
  /** Look after each wait: something else may stand there. */
  isCurrent(): boolean;
  /** Says how things are, in the one line for that. A fault stands in the error line of the form, if there is one. */
  say(text: string, isFault?: boolean): void;
  /** For this account, whoever is signed in by then. */
  api(path: string, body?: unknown): Promise<unknown>;
  /** Reads below /api/channel-posts/ what belongs to this post. */
  read(name: string, query?: Record<string, string>): Promise<unknown>;
  write(name: string, body: Record<string, unknown>): Promise<unknown>;
  /** What is typed is on its way to the device: nothing else opens before it is there, and the page asks before it closes. */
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
