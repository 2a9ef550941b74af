import { uuid } from "../kit/ids";
import { isOutOfRoom, isRecord } from "../kit/records";
import * as offlineStore from "../store/offline-store";

/**
 * Records every forward before it is sent, and deletes the record only when the outcome is known. After a lost answer
 * or a crash the record remains, so the message is not forwarded twice unless the user has checked the other
 * conversation.
 *
 * A record belongs to the conversation that a message is forwarded from, whatever the destination was.
 */

export interface ForwardAttempt {
  attempt: string;
  state: "pending";
  created: number;
}

export interface ForwardAttemptStoreOptions {
  store?: Pick<offlineStore.OfflineStore, "loadSnapshot" | "updateSnapshotPair">;
  /** The epoch of the device, which grows when the account changes. */
  epoch?: () => Promise<number>;
  /** Makes the id of an attempt. */
  token?: () => string;
  now?: () => number;
}

/** The forwarded message may have arrived already; the user has to check. */
export class UncertainForward extends Error {}

/** Reads a stored attempt; a finished one is stored as null. */
function readAttempt(value: unknown): ForwardAttempt | null {
  if (!isRecord(value) || typeof value.attempt !== "string") return null;
  return { attempt: value.attempt, state: "pending", created: Number(value.created) || 0 };
}

function pathsOf(conversation: string, message: string): offlineStore.SnapshotPair {
  const key = JSON.stringify([conversation, message]);
  return [`pending-send/forward-attempt/${key}`, `pending-send/forward-attempt-review/${key}`];
}

export function createForwardAttemptStore({
  store = offlineStore,
  epoch = offlineStore.offlineEpoch,
  token = uuid,
  now = Date.now,
}: ForwardAttemptStoreOptions = {}) {
  return {
    /**
     * Returns the id of the new attempt. Fails while an earlier one is open, also in another window. On a device without
     * room only the page remembers what it has sent.
     */
    async begin(owner: string, conversation: string, message: string): Promise<string> {
      if (!owner || !conversation || !message) throw new Error("Не указан аккаунт или сообщение");
      const attempt = token();
      let isOpen = false;
      const writing = store.updateSnapshotPair(
        owner,
        pathsOf(conversation, message),
        ([pending, review]) => {
          isOpen = readAttempt(pending) !== null;
          return isOpen ? undefined : [{ attempt, state: "pending", created: now() } satisfies ForwardAttempt, review];
        },
        await epoch(),
        // the record must survive a phone that switches off a moment later
        "strict",
      );
      const values = await writing.catch((error: unknown) => {
        if (isOutOfRoom(error)) return [];
        throw error;
      });
      if (!values) throw new Error("Хранилище или аккаунт изменились: пересылка не начата");
      if (isOpen) throw new UncertainForward("Проверьте переписку получателя: прошлая пересылка не подтверждена.");
      return attempt;
    },

    /** The attempt whose outcome is unknown; null without one. */
    async inspect(owner: string, conversation: string, message: string): Promise<ForwardAttempt | null> {
      const record = await store.loadSnapshot(owner, pathsOf(conversation, message)[0]);
      return readAttempt(record?.value);
    },

    /** Ends an attempt whose outcome is known, so that the message can be forwarded again. */
    async settle(owner: string, conversation: string, message: string, attempt: string): Promise<void> {
      const values = await store.updateSnapshotPair(
        owner,
        pathsOf(conversation, message),
        ([pending, review]) => (readAttempt(pending)?.attempt === attempt ? [null, review] : undefined),
        await epoch(),
      );
      if (!values) throw new Error("Результат пересылки не сохранён");
    },

    /** Ends an attempt after the user has checked the receiving conversation. */
    async reviewed(owner: string, conversation: string, message: string, attempt: string): Promise<void> {
      const values = await store.updateSnapshotPair(
        owner,
        pathsOf(conversation, message),
        ([pending]) => {
          if (readAttempt(pending)?.attempt !== attempt)
            throw new Error("Попытка изменилась. Проверьте получателя заново.");
          return [null, { attempt, reviewed: now() }];
        },
        await epoch(),
      );
      if (!values) throw new Error("Подтверждение проверки не сохранено");
    },
  };
}

export type ForwardAttemptStore = ReturnType<typeof createForwardAttemptStore>;
