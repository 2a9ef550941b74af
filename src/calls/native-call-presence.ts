import { isId, uuid } from "../kit/ids";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import type { CallJob } from "./call-job";

export interface PhoneOptions {
  /** The bridge of the shell. */
  device: QuilbaDevice | undefined;
  /** Sends the answers of the bridge as events. */
  events: Pick<Window, keyof EventTarget>;
  /** Whether this is still the call of the page. */
  current: (job: CallJob) => boolean;
}

export interface NativeCallPresenceOptions extends PhoneOptions {
  /** Called when the phone can't report for the call any more. */
  onLost: () => void;
  /** Called when the phone has learned that the call is over. */
  onEnded: (job: CallJob) => void;
  now?: () => number;
}

/** The phone's promise to report for one call. */
interface Presence {
  readonly job: CallJob;
  readonly lease: string;
  readonly call: string;
  readonly owner: string;
  readonly nonce: string;
  state: "asked" | "confirmed" | "failed";
  /** The phone isn't asked again before this time. */
  retryAt: number;
  timer?: ReturnType<typeof setTimeout>;
  readonly bound: Promise<boolean>;
  readonly settle: (isBound: boolean) => void;
}

const answerMs = 35_000;
const retryMs = 10_000;

/**
 * Lets the phone itself report to the service that the user is still in the call, because Android may suspend the
 * page.
 */
export function createNativeCallPresence({
  device,
  events,
  current,
  onLost,
  onEnded,
  now = Date.now,
}: NativeCallPresenceOptions) {
  let presence: Presence | null = null;

  const supported = () =>
    typeof device?.bindCallPresence === "function" && askDevice(device, "callPresenceVersion") === 1;

  const isAbout = (own: Presence, { id, owner }: CallJob) => own.call === id && own.owner === owner;
  const isActive = (own: Presence) => presence === own && current(own.job) && isAbout(own, own.job);

  function drop(): void {
    clearTimeout(presence?.timer);
    presence?.settle(false);
    presence = null;
  }

  function fail(own: Presence, retryAt = now() + retryMs): void {
    clearTimeout(own.timer);
    Object.assign(own, { state: "failed", retryAt });
    own.settle(false);
  }

  function hearPhone({ detail }: CustomEvent<unknown>): void {
    const own = presence;
    if (!own || !isRecord(detail) || detail.id !== own.nonce) return;
    if (!isActive(own)) drop();
    if (presence !== own || own.state === "failed") return;
    const wasConfirmed = own.state === "confirmed";
    if (detail.phase === "confirmed") {
      clearTimeout(own.timer);
      own.state = "confirmed";
      own.settle(true);
    } else if (detail.phase === "ended") {
      fail(own, Number.POSITIVE_INFINITY);
      onEnded(own.job);
    } else if (detail.phase === "lost") {
      fail(own);
      if (wasConfirmed) onLost();
    } else if (detail.phase === "failed" && !wasConfirmed) fail(own);
  }
  events.addEventListener("quilba-call-presence", hearPhone);

  return {
    supported,

    /** Answers whether the phone now reports for this call. */
    async bind(job: CallJob, lease: string): Promise<boolean> {
      const { id: call, owner } = job;
      if (!current(job) || !call || !isId(call) || !supported()) return false;
      if (presence?.job === job && presence.lease === lease && isAbout(presence, job)) {
        if (presence.state !== "failed") return presence.bound;
        if (now() < presence.retryAt) return false;
      }
      drop();
      let settle: Presence["settle"] = () => undefined;
      const bound = new Promise<boolean>((resolve) => {
        settle = resolve;
      });
      const own: Presence = { job, lease, call, owner, nonce: uuid(), state: "asked", retryAt: 0, bound, settle };
      presence = own;
      own.timer = setTimeout(() => (isActive(own) ? fail(own) : drop()), answerMs);
      try {
        device?.bindCallPresence?.(lease, call, owner, own.nonce);
      } catch {
        fail(own);
      }
      return bound;
    },

    confirmed: (job: CallJob): boolean => presence?.job === job && presence.state === "confirmed" && isActive(presence),

    end(job: CallJob): void {
      if (presence?.job === job) drop();
    },
  };
}
