import type { FormVersion } from "../forms/form-draft";
import { isId, uuid } from "../kit/ids";
import { isOutOfRoom, isRecord, textOf } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import { type PostLane, postLanes } from "../model/communities";
import { longestMessage } from "../model/longest-texts";
import { createTextDraftStore, DraftConflictError, type DraftDevice } from "../store/draft-store";
import type { OfflineIdentity } from "../store/offline-store";
import * as offlineStore from "../store/offline-store";

/**
 * The draft of a comment under a channel's post, saved on the device from the first letter on. After a lost answer the
 * same text is sent again under the same id; a changed text gets a new one.
 */

export interface PostAddress {
  group: string;
  post: string;
}

interface ChannelCommentAttempt {
  id: string;
  body: string;
  revision: string;
  /** The server has confirmed the comment. */
  acknowledged?: true;
}

const isName = (value: unknown): value is string =>
  typeof value === "string" && /^[^\u0000-\u001f\u007f]{1,100}$/.test(value);

function readAttempt(value: unknown): ChannelCommentAttempt | null {
  if (!isRecord(value) || !value.id || !value.revision) return null;
  const { acknowledged } = value;
  const attempt = { id: textOf(value.id), body: textOf(value.body), revision: textOf(value.revision) };
  return acknowledged === true ? { ...attempt, acknowledged } : attempt;
}

export function createChannelCommentDrafts(
  store: DraftDevice & Pick<offlineStore.OfflineStore, "loadSnapshot" | "updateSnapshot"> = offlineStore,
) {
  return {
    async open({ owner, epoch }: OfflineIdentity, { group, post }: PostAddress, lane: PostLane = "comments") {
      if (!postLanes.includes(lane)) throw new Error("Неверное обсуждение");
      if (!isName(group) || !isName(post)) throw new Error("Неверная публикация");
      const names = lane === "comments" ? [group, post] : [group, post, lane];
      const target = `channel-comment:${await textDigest(JSON.stringify(names))}`;
      const path = `attempt/${target}`;
      const drafts = createTextDraftStore(store, { maxLength: longestMessage });

      const read = () => drafts.read(owner, "group", target);
      const save = (body: string, revision: string) => drafts.save(owner, "group", target, body, revision, epoch);

      /** Older releases kept the draft of a comment in another place. */
      async function readOlder() {
        const record = await store.loadSnapshot(owner, `draft/channel-comment/${JSON.stringify([group, post])}`);
        const body = isRecord(record?.value) ? textOf(record.value.body) : "";
        if (!body) return null;
        return save(body, uuid()).catch((error) => {
          if (error instanceof DraftConflictError) return read();
          throw error;
        });
      }

      const changeAttempt = async (next: (old: ChannelCommentAttempt | null) => ChannelCommentAttempt | undefined) =>
        readAttempt(await store.updateSnapshot(owner, path, (stored) => next(readAttempt(stored)), epoch));

      return {
        initial: (await read()) ?? (lane === "comments" ? await readOlder() : null),
        read,
        save,

        /** The texts that several windows have left, the current one first. */
        async versions(): Promise<FormVersion<string>[]> {
          const current = await drafts.inspect(owner, "group", target);
          return [current, ...(current?.conflicts ?? [])].flatMap((draft) =>
            draft?.body.trim() ? [{ revision: draft.revision, value: draft.body, isCurrent: draft === current }] : [],
          );
        },
        /** Makes a version the current one. What it displaces is kept beside it. */
        async restore(revision: string, expected?: string) {
          const known = expected ?? (await drafts.inspect(owner, "group", target))?.revision ?? "";
          return drafts.restore(owner, "group", target, revision, known, epoch);
        },
        sent: (revision: string) => drafts.sent(owner, "group", target, revision, epoch),

        /** Returns the id under which this text is sent. */
        async prepare(body: string, revision: string) {
          if (!body.trim() || body.length > longestMessage || !revision)
            throw new Error("Сначала сохраните комментарий");
          // a second press repeats the id, also where nothing could be stored of the first one
          const fresh: ChannelCommentAttempt = { id: isId(revision) ? revision : uuid(), body, revision };
          const attempt = await changeAttempt((old) =>
            old?.body === body && old.revision === revision ? undefined : fresh,
          ).catch((error: unknown) => {
            if (isOutOfRoom(error)) return fresh;
            throw error;
          });
          if (attempt?.body !== body || attempt.revision !== revision) throw new Error("Попытка отправки не сохранена");
          return { id: attempt.id, body, acknowledged: attempt.acknowledged === true };
        },

        /** Notes that the server has the comment. True when the note is stored. */
        async acknowledged(id: string): Promise<boolean> {
          const attempt = await changeAttempt((old) =>
            old?.id === id && !old.acknowledged ? { ...old, acknowledged: true } : undefined,
          );
          return attempt?.id === id && attempt.acknowledged === true;
        },
      };
    },
  };
}

export type ChannelCommentDrafts = ReturnType<typeof createChannelCommentDrafts>;
export type ChannelCommentDraft = Awaited<ReturnType<ChannelCommentDrafts["open"]>>;
