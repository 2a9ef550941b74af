/*
 * Reads and writes a versioned record for an owner and a conversation. `read` hands out an epoch
 * and a token, which the caller gives back to `save`: the epoch ties the write to the account, the
 * token to the record it replaces. Both methods check the identity before and after they use the
 * record, so a change of account meanwhile ends in an error.
 */
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ChatScope } from "../model/chat-address";
import { accountChanged, isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { isPlainId, readPosition, type ThreadReadingPosition } from "./reading-position";

/**
 * Stores the reading place of each conversation on the device. Each write names the version that it replaces, so a
 * window with an old place can't overwrite a newer one.
 */

export interface ThreadTarget {
  scope: ChatScope;
  id: string;
}

export interface ThreadViewState {
  epoch: number;
  /** The version of the stored record; null without one. */
  token: string | null;
  /**
   * Null without a record, and also for one marked as cleared, which still has a token that the
   * next save must name.
   */
  value: ThreadReadingPosition | null;
}

export interface ThreadViewStore {
  read(owner: string, target: ThreadTarget): Promise<ThreadViewState>;
  save(
    owner: string,
    target: ThreadTarget,
    position: ThreadReadingPosition,
    expectedToken: string | null,
    epoch: number,
  ): Promise<ThreadViewState>;
}

const conflict = () => Object.assign(new Error("Позиция изменена в другом окне"), { code: "THREAD_VIEW_CONFLICT" });

/**
 * Encoding the pair as JSON keeps keys distinct whatever the id contains: chat "c" becomes
 * thread-view/["chat","c"].
 */
function pathOf({ scope, id }: ThreadTarget): string {
  if ((scope !== "chat" && scope !== "group") || !isPlainId(id)) throw new Error("Не определена переписка");
  return `thread-view/${JSON.stringify([scope, id])}`;
}

/**
 * Accepts 1 to 200 characters without control characters, of which the first isn't a dollar sign.
 */
const isOwner = (owner: string) =>
  owner.length <= 200 && /^[^$\u0000-\u001f\u007f][^\u0000-\u001f\u007f]*$/.test(owner);

/**
 * A missing record gives null, but a damaged one throws, so that it isn't taken for a conversation
 * without a saved place.
 */
function tokenOf(record: unknown): string | null {
  if (record === null || record === undefined) return null;
  if (!isRecord(record) || record.version !== 1 || !isPlainId(record.token))
    throw new Error("Сохранённая позиция повреждена");
  return record.token;
}

export function createThreadViewStore(
  store: offlineStore.RecordStore = offlineStore,
  makeToken = uuid,
): ThreadViewStore {
  const isCurrent = async (owner: string, epoch: number) =>
    isOwner(owner) && (await isCurrentIdentity(store, { owner, epoch }));

  return {
    async read(owner, target) {
      const path = pathOf(target);
      const { epoch } = await store.offlineIdentity();
      if (!(await isCurrent(owner, epoch))) throw accountChanged();
      const record: unknown = (await store.loadSnapshot(owner, path))?.value;
      // The account may have changed while the record was loading; its place must not be returned
      // then.
      if (!(await isCurrent(owner, epoch))) throw accountChanged();
      const token = tokenOf(record);
      const value = isRecord(record) && !record.cleared ? readPosition(record.value) : null;
      return { epoch, token, value };
    },

    async save(owner, target, position, expectedToken, epoch) {
      const path = pathOf(target);
      const value = readPosition(position);
      const token = makeToken();
      if (!isPlainId(token)) throw new Error("Не создана версия позиции");
      if (!(await isCurrent(owner, epoch))) throw accountChanged();
      // The comparison runs inside the update, on the record as it is then. If "b" is stored and
      // the caller expects "a", the throw prevents the replacement.
      const change = (old: unknown) => {
        const stored = isRecord(old) && typeof old.token === "string" ? old.token : null;
        if (stored !== expectedToken) throw conflict();
        return { version: 1, token, value, updated: Date.now() };
      };
      const written: unknown = await store.updateSnapshot(owner, path, change, epoch);
      // Counts as saved only if the returned record carries the new token and the account is still
      // the same.
      if (!isRecord(written) || written.token !== token || !(await isCurrent(owner, epoch)))
        throw new Error("Позиция не сохранена");
      return { epoch, token, value };
    },
  };
}
