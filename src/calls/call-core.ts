import type { CallEnds } from "./call-ends";
import type { CallContext, CallExtras, CallJob } from "./call-job";
import type { CallPeers } from "./call-peers";
import type { CallRing } from "./call-ring";
import type { CallScreen } from "./call-screen";

/** What outgoing, incoming and running calls share. */
export interface CallCore extends CallContext, CallExtras {
  getJob: () => CallJob | null;
  /** Makes this the call of the page, and stops everything else that records sound. */
  hold: (job: CallJob) => void;
  ends: CallEnds;
  /**
   * Reads the calls of the account; `activeCall` is the one that this page takes part in, "" while it doesn't know its
   * id. Without one, the service may hold back its answer until there is a call.
   */
  readSignal: (owner: string, activeCall?: string) => Promise<unknown>;
  /** Tells the user why the call failed, and how to allow the microphone. */
  explain: (job: CallJob, error: unknown) => Promise<void>;
  ring: CallRing;
  screen: CallScreen;
  peers: CallPeers;
}
