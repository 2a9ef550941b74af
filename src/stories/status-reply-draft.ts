import { isId, uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { changeRecord, holdIdentity, isCurrentIdentity, needIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";

/** Keeps the text of a reply to a status on the device, until the reply is in the queue. */

export interface StatusReplyText {
  body: string;
  /** New with every change: the queue sends each revision once. */
  revision: string;
}

export interface StatusReplyDraftView {
  /** The epoch of the device store when this was read. */
  epoch: number;
  /** The next `save` has to name it, so that two windows can't overwrite each other. Null before the first one. */
  token: string | null;
  value: StatusReplyText | null;
  /** The device had no room for this text. */
  isLoose?: true;
}

interface StoredText {
  token: string;
  value?: StatusReplyText;
  /** The text was sent. */
  cleared?: true;
}

export const longestReply = 3500;
const longestRevision = 80;

export const textFolder = "draft/status-reply/";

export function needStatus(post: string): void {
  if (!isId(post)) throw new Error("Статус не найден");
}

function readText(stored: unknown): StoredText | null {
  if (!isRecord(stored) || typeof stored.token !== "string") return null;
  const { token, value } = stored;
  if (!isRecord(value)) return { token, cleared: true };
  return { token, value: { body: textOf(value.body), revision: textOf(value.revision) } };
}

export function createStatusReplyDrafts({
  store = offlineStore,
  makeToken = uuid,
}: {
  store?: offlineStore.RecordStore;
  makeToken?: () => string;
} = {}) {
  function pathOf(post: string): string {
    needStatus(post);
    return textFolder + post;
  }

  return {
    async read(owner: string, post: string): Promise<StatusReplyDraftView> {
      const path = pathOf(post);
      const identity = await holdIdentity(store, owner);
      const stored = readText((await store.loadSnapshot(owner, path))?.value);
      await needIdentity(store, identity);
      return { epoch: identity.epoch, token: stored?.token ?? null, value: stored?.value ?? null };
    },

    async save(
      owner: string,
      post: string,
      { body, revision }: StatusReplyText,
      expectedToken: string | null,
      epoch: number,
    ): Promise<StatusReplyDraftView> {
      const path = pathOf(post);
      if (body.length > longestReply || !revision || revision.length > longestRevision)
        throw new Error("Ответ слишком длинный");
      const identity = { owner, epoch };
      await needIdentity(store, identity);
      const next = { token: makeToken(), value: { body, revision } };
      const change = await changeRecord(store, identity, path, readText, (old) => {
        if ((old?.token ?? null) !== expectedToken) throw new Error("Черновик ответа изменён в другом окне");
        return next;
      });
      if (!change || !(await isCurrentIdentity(store, identity))) throw new Error("Ответ пока не сохранён");
      return { epoch, ...next };
    },

    /** Clears the text of this revision, but no newer one. True when there was one. */
    async clearRevision(owner: string, post: string, revision: string, epoch: number): Promise<boolean> {
      const path = pathOf(post);
      const identity = { owner, epoch };
      if (!(await isCurrentIdentity(store, identity))) return false;
      const change = await changeRecord<StoredText>(store, identity, path, readText, (old) =>
        old?.value?.revision === revision ? { token: makeToken(), cleared: true } : undefined,
      );
      return change?.isOwn ?? false;
    },
  };
}

export type StatusReplyDrafts = ReturnType<typeof createStatusReplyDrafts>;
