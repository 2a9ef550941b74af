import type { Api } from "../app/app";
import type { CallConfig, CallMode, CallRecord } from "../model/call-records";
import type { CallReplyReceipt, CallReplySender, CallReplySenderOptions } from "./call-reply-sender";
import type { TurnRoutePlan } from "./turn-route-plan";

/**
 * The one call that a page holds. All parts of a call share this object. Most fields are written by one part; where
 * several write, the field says which. The end of the call (`call-teardown`) drops what is heard and seen. There is no
 * field for the phase of the call: it follows from the others.
 */
export interface CallJob extends CallSignals, CallMedia, CallSound, CallWays {
  /** Missing while an outgoing call is being prepared. */
  id?: string;
  /** The account that takes part in the call. Every step checks that it is still signed in. */
  readonly owner: string;
  mode: CallMode;
  /** The name of the other person. */
  readonly name: string;
  /** Set when this device started the call and the service knows of it. */
  outgoing?: boolean;
  /**
   * Set when both sides have agreed: the caller has applied the answer (`call-poll`), or the service has confirmed the
   * one sent from here (`incoming-call`). Unset again for each new connection (`call-peers`).
   */
  answer: boolean;
  readonly notificationChat?: string;
  readonly notification_section?: string;
  accepting?: boolean;
  rejecting?: boolean;
  /** The user has declined, but the service may not know it yet. The call doesn't ring any more. */
  declined?: boolean;
  replying?: boolean;
  /** Keeps what was typed in answer to the call and not sent. */
  keepReply?: () => void;
}

/** An incoming call that the user here has neither accepted nor declined. */
export const isOnlyRinging = ({ id, outgoing, accepting, declined, replying }: CallJob): boolean =>
  Boolean(id) && !outgoing && !accepting && !declined && !replying;

/** Fields that the poll writes, and `phone-calls` those about presence. */
interface CallSignals {
  applyingAnswer?: boolean;
  /** Set while the service doesn't answer. */
  signalFailure?: { since: number };
  /** The ringing was interrupted and has to go on as soon as possible. */
  resumeRingback?: boolean;
  recoveryNegotiated?: boolean;
  recoveryState?: { status: string; negotiated: boolean };
  presencePending?: boolean;
  presencePromoted?: boolean;
  presenceRetryAt?: number;
}

/** Fields for sound and picture. */
interface CallMedia {
  /** The user's microphone and camera. */
  stream?: MediaStream;
  /**
   * The user chooses a camera before it opens (`call-camera-button`), the opened one says which it is (`call-peers`),
   * and it can be switched during the call (`call-camera-switch`).
   */
  facingMode?: "user" | "environment";
  /** Cancels a request for microphone or camera that hasn't been answered yet. */
  mediaAbort?: AbortController;
  localPreview?: HTMLVideoElement;
  remoteStream?: MediaStream;
  remotePlaybackRevision?: number;
  /** Set when the browser refuses to start the sound (`call-peers`), and by each try by hand (`call-playback`). */
  playbackBlocked?: boolean;
  playbackPending?: boolean;
  playbackButton?: HTMLButtonElement;
  /** Made at the first switch (`call-camera-button`), dropped when the call goes back to sound alone (`call-video`). */
  cameraSwitch?: { readonly pending: boolean; switch(): Promise<boolean>; close(): void };
  /** Disconnects the buttons for microphone and camera. */
  trackControlCleanup?: () => void;
}

interface CallSound {
  /** True for the loudspeaker, false for the earpiece, unset while the phone hasn't said. */
  speaker?: boolean;
}

/** Fields of the connection to the other side. */
interface CallWays {
  pc?: RTCPeerConnection;
  /** Ends the call when it doesn't connect in time. */
  timer?: ReturnType<typeof setTimeout>;
  /** When sound and picture were lost, by `performance.now`. */
  disconnectedAt?: number;
  presenceProtocol?: boolean;
  videoUpgradeProtocol?: number;
  /** 2 means that a lost connection can be renegotiated. */
  iceRestartProtocol?: number;
  turnConfiguration?: CallConfig;
  /** Remembers the relays that have failed, so that this call doesn't try them again. */
  turnRoutes?: TurnRoutePlan;
  preparingTurn?: boolean;
  videoUpgrade?: {
    readonly pending: boolean;
    request(): Promise<boolean>;
    update(record: CallRecord): Promise<void>;
    cancel(): Promise<boolean>;
    close(): void;
  };
  /** Closes an open invitation to video; it counts as declined. */
  videoPromptCancel?: () => void;
  recovery?: {
    readonly busy: boolean;
    tick(): Promise<{ status: string; negotiated: boolean }>;
    close(): void;
  };
}

/** Functions that the call engine gives to its parts. */
export interface CallContext {
  api: Api;
  getOwner: () => string | null;
  notice: (text: string) => void;
  /** Whether this is still the call of the page and its account still signed in. Check it after every wait. */
  active: (job: CallJob) => boolean;
  /** Writes the status line of the screen. */
  phase: (job: CallJob, text: string) => void;
  /** Ends the call; `send` tells the service. */
  finish: (send?: boolean) => Promise<void>;
  /** Reads the current call settings; fails when calls aren't available. */
  settings: (owner: string) => Promise<CallConfig>;
}

/** Keeps the call running while other apps are in front, and controls its loudspeaker and camera through Android. */
export interface CallLease {
  /** Answers false when the phone refuses. */
  begin(job: CallJob): Promise<boolean>;
  end(job: CallJob): void;
  speakerSupported(): boolean;
  /** Switches the sound to the loudspeaker or the earpiece, and answers which one is in use now. */
  speaker(job: CallJob, isLoud: boolean): Promise<CallRoute>;
  videoSupported(): boolean;
  /** Asks Android for the camera before a picture joins the call, and gives it back afterwards. */
  video(job: CallJob, upgrade: string, phase: CallVideoPhase): Promise<void>;
}

export type CallRoute = "speaker" | "private";
export type CallVideoPhase = "prepare" | "commit" | "abort" | "fallback";

/** Abilities that only some pages have. */
export interface CallExtras {
  /** Makes the part that repairs a lost connection; null when this call doesn't support that. */
  recoveryFor?: (job: CallJob) => CallJob["recovery"] | null;
  /** Makes the part that adds video to a running audio call. */
  videoController?: (job: CallJob) => NonNullable<CallJob["videoUpgrade"]>;
  /** Whether this device can add video to this call. */
  videoSupported?: (job: CallJob) => boolean;
  /** Android's foreground service for calls; missing in a browser. */
  lease?: CallLease;
  /** Tells the service that the phone itself reports that the user is still there. */
  announcePresence?: (job: CallJob) => Promise<void>;
  /** Presses on the phone's own notification of a call. */
  nativeActions?: {
    read: (options: { isCurrent: () => boolean }) => Promise<{ action: "answer" | "reject"; call: CallRecord } | null>;
  };
  /** Stops the ringing that the phone itself has started. */
  silenceNativeIncoming?: (job: CallJob) => void;
  /** Makes the sender of a message that declines this call; fails for a call that can't be answered by message. */
  createReplySender?: (options: Pick<CallReplySenderOptions, "owner" | "call" | "isCurrent">) => CallReplySender;
  /** Called when such a message is stored on the device and can be sent. */
  onReplyQueued?: (receipt: CallReplyReceipt) => unknown;
}
