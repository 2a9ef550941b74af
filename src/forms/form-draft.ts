import { createChain } from "../kit/chain";
import { reportFault, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isOutOfRoom } from "../kit/records";
import { ApiError, type Fetcher } from "../kit/request-json";
import { sameData } from "../kit/same-data";
import type { ChatScope } from "../model/chat-address";
import { type ClaimedDevice, claimDeviceOfForm } from "../store/device-claim";
import { accountChanged, isCurrentIdentity } from "../store/device-record";
import {
  createTextDraftStore,
  DraftConflictError,
  type DraftDevice,
  type TextDraft,
  type TextDraftView,
} from "../store/draft-store";
import * as offlineStore from "../store/offline-store";

/**
 * A form that makes something on the server. The device keeps what it holds from the first letter on, together with the id
 * under which it is sent. That id stays until the server has answered for it: nothing is made twice, whatever breaks.
 */

/** The content has not left the device. */
export class NotSentError extends Error {}

/** Tells from a failure what the server has done with the id of the request. */
export function sendingFailure(error: unknown): "unknown" | "refused" | "taken" {
  if (error instanceof NotSentError) return "refused";
  if (!(error instanceof ApiError)) return "unknown";
  const { status, code } = error;
  // the calls of the sending queues say so with a 403
  if (code === "request-taken") return "taken";
  return status >= 400 && status < 500 && ![401, 408, 409, 429].includes(status) ? "refused" : "unknown";
}

export interface FormDraftOptions<Value extends object> {
  owner: string;
  scope: ChatScope;
  /** Names the form apart from every conversation: no message is ever sent from it. */
  target: string;
  /** The longest text that may be stored, in characters. */
  maxLength: number;
  /** Checks what is stored and what is to be stored. Fails with a sentence. */
  read: (value: unknown) => Value;
  /** The same content under a new id. */
  renew: (value: Value) => Value;
  /**
   * Once sent, the form must not change until the server has answered for it, also after a reload: its value then carries
   * `pending`.
   */
  freezes?: boolean;
  /** Whether the kept content has been sent already: the page was killed before it could forget the text. */
  isSent?: (value: Value) => Promise<boolean>;
  /** The form is still on the screen. */
  isCurrent?: () => boolean;
  /** The form has got another id, and follows. */
  onRenewed?: (value: Value) => void;
  store?: DraftDevice & ClaimedDevice;
  fetcher?: Fetcher;
}

export interface FormVersion<Value> {
  revision: string;
  value: Value;
  /** The form opens with this version; the others are copies that other windows have left. */
  isCurrent: boolean;
}

/** Gives undefined for a damaged text: `read` then fails with a sentence for the user. */
function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const isPending = (value: object | null): boolean => value !== null && "pending" in value && value.pending === true;

const checkFirst = "Сначала проверьте прежнюю отправку";

/** Fails when the account has changed, or when what is stored can't be read. */
export async function openFormDraft<Value extends object>({
  owner,
  scope,
  target,
  maxLength,
  read,
  renew,
  freezes = false,
  isSent = async () => false,
  isCurrent = () => true,
  onRenewed = () => undefined,
  store = offlineStore,
  fetcher,
}: FormDraftOptions<Value>) {
  let drafts = createTextDraftStore(store, { maxLength });
  const queue = createChain();
  const claimed = isCurrent() ? await claimDeviceOfForm(store, owner, isCurrent, fetcher) : null;
  if (claimed === null) throw accountChanged();
  const epoch = claimed;

  async function needDevice(): Promise<void> {
    if (!(await isCurrentIdentity(store, { owner, epoch }))) throw accountChanged();
  }
  async function needAccount(): Promise<void> {
    if (!isCurrent()) throw accountChanged();
    await needDevice();
  }

  const parsed = ({ body }: TextDraft): Value | null => (body ? read(jsonOf(body)) : null);
  function readable(draft: TextDraft): Value | null {
    try {
      return parsed(draft);
    } catch (error) {
      reportFault(error);
      return null;
    }
  }

  async function readUnsent(): Promise<TextDraftView | null> {
    const draft = await drafts.read(owner, scope, target);
    const value = draft && readable(draft);
    return value && (await isSent(value)) ? drafts.sent(owner, scope, target, draft.revision, epoch) : draft;
  }
  const stored = await readUnsent();
  await needAccount();
  /** The content that this form has last stored or read. */
  let kept = { body: stored?.body ?? "", revision: stored?.revision ?? "", value: stored && parsed(stored) };
  /** The text that was kept as a version beside another window's. */
  let conflict: { body: string; revision: string } | undefined;
  /** How the newest change has ended. */
  let newest: Promise<unknown> = Promise.resolve();

  function change<Result>(work: () => Promise<Result>): Promise<Result> {
    const changing = queue(async () => {
      // a closed form is no reason to stop: its text was typed before it closed
      await needDevice();
      return work();
    });
    newest = changing;
    changing.catch(unheard);
    return changing;
  }

  /** `isLeaving`: a device without room doesn't hold up what is being sent. Until the answer comes, the form alone has it. */
  async function write(next: Value, isLeaving = false): Promise<Value> {
    const body = JSON.stringify(next);
    if (body === kept.body) return next;
    // a text that is a version already keeps its revision: somebody may just be choosing it
    const revision = body === conflict?.body ? conflict.revision : uuid();
    try {
      await drafts.save(owner, scope, target, body, revision, epoch);
      kept = { body, revision, value: next };
      conflict = undefined;
    } catch (error) {
      if (error instanceof DraftConflictError) conflict = { body, revision };
      if (!isLeaving || !isOutOfRoom(error)) throw error;
      kept = { ...kept, body: "", value: next };
    }
    return next;
  }

  const frozen = (value: Value, pending: boolean): Value => (freezes ? { ...value, pending } : value);

  /** While a frozen form waits for its answer, only the very same content can be sent again. */
  async function writeAs(pending: boolean, next: Value, isLeaving = pending): Promise<Value> {
    const isWaiting = isPending(kept.value);
    const value = frozen(read(next), isWaiting || pending);
    if (isWaiting && !sameData(value, kept.value)) throw new Error(checkFirst);
    return isWaiting ? value : write(value, isLeaving);
  }

  /** Lets the form be changed again, even where the device can't store that. */
  async function thaw(value: Value): Promise<Value> {
    const next = frozen(value, false);
    await change(() => write(next, true)).catch(unheard);
    return next;
  }

  /** Fails with `DraftConflictError` when another window has a newer text: this one is kept as a version beside it. */
  const save = (next: Value, isLeaving = false): Promise<Value> => change(() => writeAs(false, next, isLeaving));

  /** The current one first. What can't be read is left out. */
  const versions = (): Promise<FormVersion<Value>[]> =>
    queue(async () => {
      await needAccount();
      const current = await drafts.inspect(owner, scope, target);
      await needAccount();
      return [current, ...(current?.conflicts ?? [])].flatMap((draft) => {
        const value = draft && readable(draft);
        return value ? [{ revision: draft.revision, value, isCurrent: draft === current }] : [];
      });
    });

  /**
   * Makes a version the current one, with its own id: it may be on the server already. What it displaces is kept beside
   * it. `expected`: the current one as somebody has seen it when he chose.
   */
  const restore = (revision: string, expected?: string): Promise<Value> =>
    change(async () => {
      const current = await drafts.inspect(owner, scope, target);
      const chosen = [current, ...(current?.conflicts ?? [])].find((draft) => draft?.revision === revision);
      const value = chosen && parsed(chosen);
      if (!current || !value) throw new Error("Версия недоступна");
      if (isPending(value) || isPending(readable(current))) throw new Error(checkFirst);
      const view = await drafts.restore(owner, scope, target, revision, expected ?? current.revision, epoch);
      kept = { body: view.body, revision: view.revision, value };
      conflict = undefined;
      return value;
    });

  /** Who presses "send" means the text in this form: the newer one of another window stays as a version. */
  async function takeOver(next: Value, isLeaving = true): Promise<void> {
    try {
      await save(next, isLeaving);
    } catch (error) {
      const own = error instanceof DraftConflictError && (await versions()).find(({ value }) => sameData(value, next));
      if (!own) throw error;
      await restore(own.revision);
    }
  }

  /** What another window has written since stays. */
  const forget = (): Promise<void> =>
    queue(async () => {
      const revisions = [kept.revision, conflict?.revision];
      kept = { body: "", revision: "", value: null };
      conflict = undefined;
      for (const revision of revisions) if (revision) await drafts.sent(owner, scope, target, revision, epoch);
    });

  /** Throws away a version that stands beside the current one. */
  const remove = (revision: string): Promise<unknown> =>
    change(() => drafts.sent(owner, scope, target, revision, epoch));

  return {
    /** The kept content; null when there is none. */
    get value(): Value | null {
      return kept.value;
    },
    /** Other windows had left versions of their own when the form was opened. */
    hasVersions: (stored?.conflicts.length ?? 0) > 0,

    save: (next: Value): Promise<Value> => save(next),

    /** Done when what was last typed is safe; fails as its saving did. */
    async flush(): Promise<void> {
      await newest;
    },

    versions,
    restore,
    remove,

    takeOver: (next: Value): Promise<void> => takeOver(next),
    forget,

    /** For a text that was begun before the kept one was read: the kept one stays as a version. */
    displace(next: Value): Promise<void> {
      // a new store hasn't read the kept text, so it writes beside it
      drafts = createTextDraftStore(store, { maxLength });
      return takeOver(next, false);
    },

    /**
     * Sends what the form holds. A success clears the draft; what was typed meanwhile stays, for the next thing to make. A
     * refusal gives the form back with its id. When the server has an earlier version under this id, the form gets another.
     */
    async submit<Reply>(next: Value, send: (value: Value) => Promise<Reply>): Promise<Reply> {
      const sent = await change(async () => {
        // fails when another window has a newer text: the version that is kept then must not be marked as sent
        if (freezes) await writeAs(false, next, true);
        return writeAs(true, next);
      });
      let reply: Reply;
      try {
        reply = await send(sent);
      } catch (error) {
        const failure = sendingFailure(error);
        if (failure === "taken") onRenewed(await thaw(renew(kept.value ?? sent)));
        if (failure === "refused") await thaw(kept.value ?? sent);
        throw error;
      }
      await newest.catch(unheard);
      if (kept.value && JSON.stringify(kept.value) !== JSON.stringify(sent)) onRenewed(await thaw(renew(kept.value)));
      // a draft that can't be deleted has the id of what has arrived
      else await forget().catch(unheard);
      return reply;
    },
  };
}

export type FormDraft<Value extends object> = Awaited<ReturnType<typeof openFormDraft<Value>>>;
