import type { RestartState } from "./call-records";
import type { RecoveryStatus } from "./demo-call-recovery";
import type { RestartOperation } from "./demo-restart-lifecycle";
import { RestartExpiredError, type RestartPeer } from "./demo-restart-peer";

/** What both sides of a call work with while they find each other anew. */
export interface RecoveryTools {
  pc: RTCPeerConnection;
  peer: RestartPeer;
  clock: () => number;
  /** Since when the connection is being found anew. */
  lost: { since: number | null };
  canRenegotiate: () => boolean;
  /** One step at the connection. Answers whether there was anything to do. */
  operate: (name: RestartOperation) => Promise<boolean>;
  /** Asks the caller for an offer. */
  request: () => Promise<unknown>;
}

/** One look at the connection, with what the service knows. `wasDown`: it was broken when the look began. */
type Look = (wasDown: boolean, state: RestartState) => Promise<RecoveryStatus>;

export interface RecoverySide {
  /** A restart of this side is under way. */
  readonly isPending: boolean;
  look: Look;
  /** The look has failed, and the next one goes on. */
  retry(): void;
}

/** A new way gets this long to carry sound. */
const settleMs = 2000;

export const isDown = ({ connectionState }: RTCPeerConnection): boolean =>
  connectionState === "disconnected" || connectionState === "failed";

/** The caller: it alone makes offers, so that two never cross. */
export function createOfferingSide({ pc, peer, clock, lost, canRenegotiate, operate }: RecoveryTools): RecoverySide {
  /** An offer is on its way. */
  let started = false;
  /** Since when its answer is in place. */
  let appliedAt: number | null = null;
  /** It was taken back, and the service doesn't know yet. */
  let rollbackAck = false;

  function rest(): void {
    started = false;
    appliedAt = null;
  }

  async function confirmRollback(): Promise<RecoveryStatus> {
    await operate("confirmStableRestart");
    rollbackAck = false;
    rest();
    return "retrying";
  }

  async function followOffer(): Promise<RecoveryStatus> {
    try {
      if (await operate("applyRestartAnswer")) appliedAt = clock();
    } catch (error) {
      if (!(error instanceof RestartExpiredError) || !error.retryable) throw error;
      rollbackAck = true;
      return confirmRollback();
    }
    if (appliedAt === null) return "recovering";
    await operate("confirmStableRestart");
    if (pc.connectionState === "connected") {
      lost.since = null;
      rest();
      return "ready";
    }
    const isInVain = isDown(pc) && clock() - appliedAt >= settleMs;
    if (!isInVain || !canRenegotiate() || !peer.canRetryOfferCreation) return "recovering";
    rest();
    return "retrying";
  }

  return {
    get isPending(): boolean {
      return started || rollbackAck;
    },

    async look(wasDown, { requested }) {
      if (rollbackAck) return confirmRollback();
      if (started) return followOffer();
      if (!wasDown && !requested) {
        lost.since = null;
        return "ready";
      }
      lost.since ??= clock();
      if (pc.signalingState !== "stable" || !canRenegotiate()) return "waiting-media";
      started = true;
      await operate("offerRestart");
      return "recovering";
    },

    retry(): void {
      // nothing has left this device: the next offer is a fresh one
      if (appliedAt === null && !rollbackAck && peer.canRetryOfferCreation) started = false;
    },
  };
}

/** The callee: it answers, and asks for an offer when it has lost the caller. */
export function createAnsweringSide({
  pc,
  clock,
  lost,
  canRenegotiate,
  operate,
  request,
}: RecoveryTools): RecoverySide {
  let hasAsked = false;
  let answered: { at: number; revision: number } | null = null;

  return {
    isPending: false,

    async look(wasDown, { revision, restart }) {
      if (restart?.offer) {
        if (!canRenegotiate()) return "waiting-media";
        if (await operate("answerRestart")) {
          answered = { at: clock(), revision };
          hasAsked = true;
        }
      }
      if (pc.connectionState === "connected") {
        lost.since = null;
        hasAsked = false;
        answered = null;
      } else if (wasDown) {
        const wasInVain = answered?.revision === revision && clock() - answered.at >= settleMs;
        if (!hasAsked || wasInVain) {
          await request();
          hasAsked = true;
          answered = null;
        }
      }
      return wasDown ? "recovering" : "ready";
    },

    retry: () => {},
  };
}
