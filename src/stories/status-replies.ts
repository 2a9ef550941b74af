import type { App } from "../app/app";
import { findMemberChat } from "../contacts/member-chat";
import type { Lifetime } from "../kit/lifetime";
import { longestStatusLifeMs } from "../model/status-life";
import * as offlineStore from "../store/offline-store";
import type { FeedPost } from "./feed-post";
import { createStatusReplyAttachments, photoFolder } from "./status-reply-attachment";
import { createStatusReplyDrafts, textFolder } from "./status-reply-draft";
import { createStatusReplyForm } from "./status-reply-form";
import { createStatusReplySender } from "./status-reply-sender";

/** Replies to other people's statuses, sent as messages to the authors. */
export function createStatusReplies({ api, state, queue, notice, getOwner }: App, owner: string) {
  const drafts = createStatusReplyDrafts();
  const attachments = createStatusReplyAttachments();

  async function resolveChat(peer: string): Promise<string> {
    const known = state.chats.find((row) => row.scope === "chat" && row.peer === peer);
    return known?.id ?? findMemberChat({ api, owner }, peer);
  }

  // a reply is sent even when its sender has left the screen, as long as the account is the same
  const isCurrent = () => getOwner() === owner;
  const sender = createStatusReplySender({ owner, drafts, attachments, queue, resolveChat, isCurrent });

  return (post: FeedPost, life: Lifetime): HTMLFormElement | null =>
    post.author !== owner && post.allow_messages
      ? createStatusReplyForm({ owner, post, drafts, attachments, sender, life, notice, onQueued: queue.sendNow })
      : null;
}

/** Deletes unsent replies to statuses that have expired. */
export async function removeOldReplies(
  owner: string,
  store: Pick<
    offlineStore.OfflineStore,
    "offlineEpoch" | "listSnapshots" | "loadSnapshot" | "removeSnapshot"
  > = offlineStore,
  now = Date.now(),
): Promise<void> {
  const epoch = await store.offlineEpoch();
  const folders = [textFolder, photoFolder].map((folder) => store.listSnapshots(owner, folder));
  const paths = (await Promise.all(folders)).flat().sort();
  const recordOf = (path: string) => path.split("/blob/")[0];
  for (const record of new Set(paths.map(recordOf))) {
    // a record sorts before its photos; its date saves opening them
    const own = paths.filter((path) => recordOf(path) === record);
    const saved = (await store.loadSnapshot(owner, own[0] ?? ""))?.saved;
    if (saved === undefined || saved > now - longestStatusLifeMs) continue;
    for (const path of own) await store.removeSnapshot(owner, path, epoch);
  }
}
