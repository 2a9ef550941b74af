import { isAbort, statusOf } from "../kit/records";
import type { CallDescription, RestartState } from "../model/call-records";

interface Step {
  signal?: AbortSignal;
}

export interface RestartTransport {
  read: () => Promise<RestartState>;
  offer: (revision: number, description: CallDescription) => Promise<unknown>;
  answer: (revision: number, description: CallDescription) => Promise<unknown>;
  settled?: (revision: number) => Promise<{ ok: boolean; revision: number }>;
}

export interface RestartPeerOptions {
  /** The connection of the call. Its tracks stay; only the network path changes. */
  pc: RTCPeerConnection;
  role: "caller" | "callee";
  isCurrent: () => boolean;
  /** Reads new relay credentials for this renegotiation. */
  refreshIceServers: (options: { signal?: AbortSignal; revision: number }) => Promise<RTCIceServer[]>;
  /** Waits until the local description is complete enough to be sent. */
  gather: (pc: RTCPeerConnection, options: { signal?: AbortSignal }) => Promise<void>;
  transport: RestartTransport;
  /** Whether nothing else is changing the connection. */
  canRenegotiate?: () => boolean;
}

/** A local description that the service hasn't accepted yet. It is sent again unchanged. */
interface Kept {
  revision: number;
  description: CallDescription;
}

type ExpiryAction = "new-offer" | "wait-offer" | "new-call";

/** The renegotiation wasn't answered in time. */
export class RestartExpiredError extends Error {
  override readonly name = "RestartExpiredError";
  readonly code = "restart-expired";
  readonly requiresNewCall: boolean;
  readonly retryable: boolean;

  constructor(readonly action: ExpiryAction) {
    super("Restart negotiation expired");
    this.requiresNewCall = action === "new-call";
    this.retryable = !this.requiresNewCall;
  }
}

const named = (name: string, text: string) => Object.assign(new Error(text), { name });

/**
 * The single steps that renegotiate a living connection. A description is kept until the service has accepted it, so
 * a lost reply costs nothing. An offer that stays unanswered is rolled back.
 */
export function createDemoRestartPeer({
  pc,
  role,
  isCurrent,
  refreshIceServers,
  gather,
  transport,
  canRenegotiate = () => true,
}: RestartPeerOptions) {
  let busy = false;
  /** The last offer and the last answer that the service has accepted. */
  let offered = 0;
  let answered = 0;
  let applied = 0;
  /** The last settled renegotiation, which `confirmStableRestart` reports; 0 means that there is none. */
  let stableRevision = 0;
  let pendingOffer: Kept | null = null;
  let pendingAnswer: Kept | null = null;
  /** Set when the connection can't be repaired and the people have to call again. */
  let restartFailure: RestartExpiredError | null = null;

  /** Awaits one step, and stops when the call has ended meanwhile. */
  type Wait = <Result>(work: Promise<Result>) => Promise<Result>;

  async function operate<Result>(
    { signal }: Step,
    side: RestartPeerOptions["role"],
    refusal: string,
    steps: (wait: Wait) => Promise<Result>,
  ): Promise<Result> {
    const needCurrent = () => {
      if (restartFailure) throw restartFailure;
      if (signal?.aborted || !isCurrent() || pc.connectionState === "closed")
        throw named("AbortError", "Restart cancelled");
    };
    needCurrent();
    if (busy) throw new Error("Restart already pending");
    if (role !== side) throw new Error(refusal);
    busy = true;
    try {
      return await steps(async (work) => {
        try {
          return await work;
        } finally {
          needCurrent();
        }
      });
    } finally {
      busy = false;
    }
  }

  function needFreeMedia(): void {
    if (!canRenegotiate()) throw named("MediaBusyError", "Media negotiation in progress");
  }

  async function refresh(wait: Wait, revision: number, signal?: AbortSignal): Promise<void> {
    needFreeMedia();
    const iceServers: unknown = await wait(refreshIceServers({ signal, revision }));
    if (!Array.isArray(iceServers)) throw new Error("Invalid ICE configuration");
    pc.setConfiguration({ ...pc.getConfiguration(), iceServers });
    needFreeMedia();
  }

  function described(): CallDescription {
    const { type, sdp } = pc.localDescription ?? {};
    return { type, sdp } as CallDescription;
  }

  async function rollBack(wait: Wait): Promise<void> {
    try {
      if (pc.signalingState === "have-local-offer") await wait(pc.setLocalDescription({ type: "rollback" }));
      if (pc.signalingState !== "stable") throw new Error("Rollback state unknown");
    } catch (error) {
      if (isAbort(error)) throw error;
      restartFailure = new RestartExpiredError("new-call");
      throw restartFailure;
    }
  }

  /** Whether a refusal means that the service no longer knows the renegotiation to which this description belongs. */
  async function isExpired(wait: Wait, error: unknown, { revision }: Kept): Promise<boolean> {
    if (statusOf(error) !== 409) return false;
    const state = await wait(transport.read());
    return state.revision === revision && !state.restart;
  }

  async function expire(wait: Wait, revision: number): Promise<never> {
    await rollBack(wait);
    stableRevision = revision;
    throw new RestartExpiredError("new-offer");
  }

  async function publishPending(wait: Wait): Promise<number> {
    if (!pendingOffer) return offered;
    const kept = pendingOffer;
    try {
      await wait(transport.offer(kept.revision, kept.description));
    } catch (error) {
      if (!(await isExpired(wait, error, kept))) throw error;
      pendingOffer = null;
      return expire(wait, kept.revision);
    }
    offered = kept.revision;
    pendingOffer = null;
    return offered;
  }

  async function publishPendingAnswer(wait: Wait): Promise<boolean> {
    if (!pendingAnswer) return false;
    const kept = pendingAnswer;
    try {
      await wait(transport.answer(kept.revision, kept.description));
    } catch (error) {
      if (!(await isExpired(wait, error, kept))) throw error;
      pendingAnswer = null;
      throw new RestartExpiredError("wait-offer");
    }
    answered = kept.revision;
    pendingAnswer = null;
    return true;
  }

  return {
    /** No offer is on its way, so a new one may be made. */
    get canRetryOfferCreation(): boolean {
      return role === "caller" && !busy && !pendingOffer && offered === applied && pc.signalingState === "stable";
    },

    /** Sends an offer; answers with the number that the service has accepted. */
    offerRestart: async (step: Step = {}): Promise<number> =>
      operate(step, "caller", "Only caller can offer", async (wait) => {
        if (pendingOffer) return publishPending(wait);
        const { supported, revision, restart } = await wait(transport.read());
        if (!supported) throw new Error("Restart unsupported");
        if (restart && !restart.answer) throw new Error("Restart already pending");
        if (restart?.answer && restart.revision === offered && offered > applied) {
          await wait(pc.setRemoteDescription(restart.answer));
          applied = restart.revision;
        }
        if (!restart && pc.signalingState === "have-local-offer") await rollBack(wait);
        await refresh(wait, revision + 1, step.signal);
        const offer = await wait(pc.createOffer({ iceRestart: true }));
        needFreeMedia();
        stableRevision = 0;
        await wait(pc.setLocalDescription(offer));
        try {
          await wait(gather(pc, step));
        } catch (error) {
          if (!isAbort(error)) await rollBack(wait);
          throw error;
        }
        pendingOffer = { revision: revision + 1, description: described() };
        return publishPending(wait);
      }),

    /** Answers the other side's offer; returns whether there was one. */
    answerRestart: async (step: Step = {}): Promise<boolean> =>
      operate(step, "callee", "Only callee can answer", async (wait) => {
        const { supported, revision, restart } = await wait(transport.read());
        // the caller has sent a newer offer since
        if (pendingAnswer && pendingAnswer.revision < revision) pendingAnswer = null;
        if (pendingAnswer) return publishPendingAnswer(wait);
        if (!supported || !restart?.offer || restart.revision <= answered) return false;
        await refresh(wait, restart.revision, step.signal);
        await wait(pc.setRemoteDescription(restart.offer));
        await wait(pc.setLocalDescription(await wait(pc.createAnswer())));
        await wait(gather(pc, step));
        pendingAnswer = { revision: restart.revision, description: described() };
        return publishPendingAnswer(wait);
      }),

    /** Applies the other side's answer; returns whether there was one. */
    applyRestartAnswer: async (step: Step = {}): Promise<boolean> =>
      operate(step, "caller", "Only caller applies answer", async (wait) => {
        await publishPending(wait);
        const { supported, revision, restart } = await wait(transport.read());
        if (!restart && offered > applied && revision === offered) return expire(wait, offered);
        const answer = restart?.revision === offered && offered > applied ? restart.answer : null;
        if (!supported || !answer) return false;
        await wait(pc.setRemoteDescription(answer));
        applied = offered;
        stableRevision = offered;
        return true;
      }),

    /** Tells the service that the last renegotiation is settled. It may be repeated. */
    confirmStableRestart: async (step: Step = {}): Promise<boolean> =>
      operate(step, "caller", "Only caller confirms stable restart", async (wait) => {
        if (stableRevision === 0 || pc.signalingState !== "stable") return false;
        if (!transport.settled) throw new Error("Stable restart acknowledgement unsupported");
        const reply = await wait(transport.settled(stableRevision));
        if (reply?.ok !== true || reply.revision !== stableRevision)
          throw new Error("Stable restart acknowledgement not confirmed");
        return true;
      }),
  };
}

export type RestartPeer = ReturnType<typeof createDemoRestartPeer>;
