import type { RestartState } from "../model/call-records";
import type { RecoveryStatus } from "./demo-call-recovery";
import type { RestartOperation } from "./demo-restart-lifecycle";
import { RestartExpiredError, type RestartPeer } from "./demo-restart-peer";

/** What both sides of a call need to repair their connection. */
export interface RecoveryTools {
  pc: RTCPeerConnection;
  peer: RestartPeer;
  clock: () => number;
  /** Since when the connection has been lost; null while it stands. */
  lost: { since: number | null };
  canRenegotiate: () => boolean;
  /** Runs one step on the connection. Answers whether there was anything to do. */
  operate: (name: RestartOperation) => Promise<boolean>;
  /** Asks the caller for an offer. */
  request: () => Promise<unknown>;
}

/** Checks the connection once against the state on the service. `wasDown`: it was broken when the check began. */
type Look = (wasDown: boolean, state: RestartState) => Promise<RecoveryStatus>;

export interface RecoverySide {
  /** This side is in the middle of a renegotiation. */
  readonly isPending: boolean;
  look: Look;
  /** Called when a check has failed, so that the next one can continue. */
  retry(): void;
}

/** How long a new connection may take until sound arrives. */
const settleMs = 2000;

export const isDown = ({ connectionState }: RTCPeerConnection): boolean =>
  connectionState === "disconnected" || connectionState === "failed";

/** The caller's side of a repair. Only the caller makes offers, so that two offers never cross. */
export function createOfferingSide({ pc, peer, clock, lost, canRenegotiate, operate }: RecoveryTools): RecoverySide {
  /** An offer is on its way. */
  let started = false;
  /** When the answer to the offer was applied. */
  let appliedAt: number | null = null;
  /** The offer was withdrawn, and the service doesn't know that yet. */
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
      // the offer was never sent, so the next step makes a new one
      if (appliedAt === null && !rollbackAck && peer.canRetryOfferCreation) started = false;
    },
  };
}

/** The callee's side of a repair: it answers offers, and asks for one when it has lost the caller. */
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
