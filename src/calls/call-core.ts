import type { CallContext, CallExtras, CallJob } from "./call-job";
import type { CallPeers } from "./call-peers";
import type { CallRing } from "./call-ring";
import type { CallScreen } from "./call-screen";

/** What the ways of a call share: out, in, and on. */
export interface CallCore extends CallContext, CallExtras {
  getJob: () => CallJob | null;
  /** It is the call of this page from now on: whoever records something stops. */
  hold: (job: CallJob) => void;
  /** The calls of the account; `activeCall` is the one that this page is in. */
  readSignal: (owner: string, activeCall?: string) => Promise<unknown>;
  /** Says why a call has failed, and helps with the microphone. */
  explain: (job: CallJob, error: unknown) => Promise<void>;
  ring: CallRing;
  screen: CallScreen;
  peers: CallPeers;
}
