import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import * as offlineStore from "../store/offline-store";

/**
 * Every forward is written down before it is sent, and forgotten only when its outcome is known. A lost answer or a
 * killed page so leaves a record behind, and no message goes out a second time unless somebody has looked.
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
  /** Of the device: a change of the account raises it. */
  epoch?: () => Promise<number>;
  /** Makes the id of an attempt. */
  token?: () => string;
  now?: () => number;
}

/** The message may have arrived already: only a person can find out. */
export class UncertainForward extends Error {}

/** A settled record holds null. */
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
    /** Answers the id of the new attempt. Fails while an earlier one is open, also one of another window. */
    async begin(owner: string, conversation: string, message: string): Promise<string> {
      if (!owner || !conversation || !message) throw new Error("Не указан аккаунт или сообщение");
      const attempt = token();
      let isOpen = false;
      const values = await store.updateSnapshotPair(
        owner,
        pathsOf(conversation, message),
        ([pending, review]) => {
          isOpen = readAttempt(pending) !== null;
          return isOpen ? undefined : [{ attempt, state: "pending", created: now() } satisfies ForwardAttempt, review];
        },
        await epoch(),
        // a phone that goes off a moment later must find it
        "strict",
      );
      if (!values) throw new Error("Хранилище или аккаунт изменились: пересылка не начата");
      if (isOpen) throw new UncertainForward("Проверьте переписку получателя: прошлая пересылка не подтверждена.");
      return attempt;
    },

    /** The attempt whose outcome nobody knows. */
    async inspect(owner: string, conversation: string, message: string): Promise<ForwardAttempt | null> {
      const record = await store.loadSnapshot(owner, pathsOf(conversation, message)[0]);
      return readAttempt(record?.value);
    },

    /** The outcome is known: the message is free again. */
    async settle(owner: string, conversation: string, message: string, attempt: string): Promise<void> {
      const values = await store.updateSnapshotPair(
        owner,
        pathsOf(conversation, message),
        ([pending, review]) => (readAttempt(pending)?.attempt === attempt ? [null, review] : undefined),
        await epoch(),
      );
      if (!values) throw new Error("Результат пересылки не сохранён");
    },

    /** Somebody has looked at the receiving conversation after this attempt. */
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
