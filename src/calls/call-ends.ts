import type { Api } from "../app/app";
import { withDeadline } from "../kit/deadline";
import { reportFault } from "../kit/faults";
import { heldNames, holdName } from "../kit/held-names";
import { uuid } from "../kit/ids";
import { heldCall } from "../kit/media-in-use";
import { pause } from "../kit/pause";
import { statusOf } from "../kit/records";
import { forgottenMs } from "../model/call-times";

/** What the service has to hear of a call that is over for this user. */
export interface CallEnd {
  id: string;
  owner: string;
  /** "reject" lets the caller know that he was declined. */
  action: "end" | "reject";
  /** Ends the call only while it rings: another window of this browser may have answered. */
  ringing?: boolean;
}

export interface CallEndsOptions {
  api: Api;
  /** Called when the service knows that this call is over. */
  onHeard: (id: string) => void;
}

const answerMs = 5000;
const longestPauseMs = 5000;

const nameOf = (owner: string) => `${heldCall}${owner}-`;

/**
 * Tells the service that calls are over, until it has heard it: without that the other phone rings on, and this account
 * can't call anybody. The service takes a repeat for what it is.
 */
export function createCallEnds({ api, onHeard }: CallEndsOptions) {
  const untold = new Map<string, CallEnd>();
  const over = new Set<string>();
  const thisWindow = uuid();

  /** Says it once; answers whether the service knows now. A refusal means that there is nothing left to end. */
  async function say(end: CallEnd): Promise<boolean> {
    const { owner, ...form } = end;
    const late = () => new Error("Завершение не подтверждено");
    try {
      await withDeadline(answerMs, () => api("calls", form, owner, { outlivesPage: true }), late);
    } catch (error) {
      reportFault(error);
      const status = statusOf(error);
      if (status === 0 || status >= 500) return false;
    }
    // it may have been taken back meanwhile
    if (untold.delete(end.id)) onHeard(end.id);
    return true;
  }

  return {
    /**
     * Lets the other windows know that this one has a call, until the returned function is called or the page dies. The
     * service hears with the call that it is `held`: what a page of an earlier release has isn't, and may go on unseen.
     */
    hold: (owner: string): (() => void) => holdName(nameOf(owner) + thisWindow),

    async tell(end: CallEnd): Promise<void> {
      const { id } = end;
      const isBeingTold = untold.has(id);
      over.add(id);
      untold.set(id, end);
      if (isBeingTold) return;
      const begun = performance.now();
      // after that the service has ended the call by itself
      for (let tries = 1; performance.now() - begun < forgottenMs; tries += 1) {
        const next = untold.get(id);
        if (!next || (await say(next))) return;
        await pause(Math.min(tries * 1000, longestPauseMs));
      }
      untold.delete(id);
    },

    /** Says everything once more without a pause: the page is going, or the user wants to call somebody else. */
    async tellNow(): Promise<void> {
      await Promise.all([...untold.values()].map(say));
    },

    /** The user answers a call that he had declined. */
    takeBack(id: string): void {
      untold.delete(id);
      over.delete(id);
    },

    /** Whether the user has ended this call here. It may still ring for the service. */
    isOver: (id: string): boolean => over.has(id),

    /**
     * Whether no other window of this browser has a call. Then the service may take for over what this browser has
     * held there: its page has died.
     */
    async isAlone(owner: string): Promise<boolean> {
      const held = await heldNames();
      return !held.some((name) => name.startsWith(nameOf(owner)) && !name.endsWith(thisWindow));
    },
  };
}

export type CallEnds = ReturnType<typeof createCallEnds>;
