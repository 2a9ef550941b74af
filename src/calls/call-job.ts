import type { Api } from "../app/app";
import type { CallConfig, CallMode, CallRecord } from "./call-records";
import type { CallReplyReceipt, CallReplySender, CallReplySenderOptions } from "./call-reply-sender";
import type { TurnRoutePlan } from "./turn-route-plan";

/**
 * The one call that a page holds. The parts of a call share it by reference, and each writes only its own fields. It never
 * says in which phase the call is: that follows from the fields.
 */
export interface CallJob extends CallSignals, CallMedia, CallSound, CallWays {
  /** None while an outgoing call is being prepared. */
  id?: string;
  /** Whose call it is: every step asks whether this account is still signed in. */
  readonly owner: string;
  mode: CallMode;
  /** The other party. */
  readonly name: string;
  /** The service knows of this call that was started here. */
  outgoing?: boolean;
  /** The answer of the other side was applied, or the own one confirmed. */
  answer: boolean;
  readonly notificationChat?: string;
  readonly notification_section?: string;
  accepting?: boolean;
  rejecting?: boolean;
  replying?: boolean;
}

/** What the poll writes. */
interface CallSignals {
  applyingAnswer?: boolean;
  /** Since when the service hasn't answered. */
  signalFailure?: { since: number };
  /** The ring or the ringback goes on as soon as it may. */
  resumeRingback?: boolean;
  recoveryNegotiated?: boolean;
  recoveryState?: { status: string; negotiated: boolean };
  presencePending?: boolean;
  presencePromoted?: boolean;
  presenceRetryAt?: number;
}

/** What is heard and seen. */
interface CallMedia {
  /** The own microphone and camera. */
  stream?: MediaStream;
  facingMode?: "user" | "environment";
  /** Ends a request for the microphone or the camera that is still open. */
  mediaAbort?: AbortController;
  localPreview?: HTMLVideoElement;
  remoteStream?: MediaStream;
  remotePlaybackRevision?: number;
  playbackBlocked?: boolean;
  playbackPending?: boolean;
  playbackButton?: HTMLButtonElement;
  cameraSwitch?: { readonly pending: boolean; switch(): Promise<boolean>; close(): void };
  /** Lets go of the buttons for microphone and camera. */
  trackControlCleanup?: () => void;
}

interface CallSound {
  /** True: the loudspeaker; false: the ear; not set: the phone hasn't said. */
  speaker?: boolean;
}

/** How it reaches the other side. */
interface CallWays {
  pc?: RTCPeerConnection;
  /** Ends the call that doesn't connect. */
  timer?: ReturnType<typeof setTimeout>;
  /** When the media were lost, by `performance.now`. */
  disconnectedAt?: number;
  presenceProtocol?: boolean;
  videoUpgradeProtocol?: number;
  /** 2: a lost connection is negotiated anew. */
  iceRestartProtocol?: number;
  turnConfiguration?: CallConfig;
  /** Relays that have failed in this call stay out of it. */
  turnRoutes?: TurnRoutePlan;
  preparingTurn?: boolean;
  videoUpgrade?: {
    readonly pending: boolean;
    request(): Promise<boolean>;
    update(record: CallRecord): Promise<void>;
    cancel(): Promise<boolean>;
    close(): void;
  };
  /** Takes an open invitation back: it counts as declined. */
  videoPromptCancel?: () => void;
  recovery?: {
    readonly busy: boolean;
    tick(): Promise<{ status: string; negotiated: boolean }>;
    close(): void;
  };
}

/** What the engine lends to the parts of a call. */
export interface CallContext {
  api: Api;
  getOwner: () => string | null;
  notice: (text: string) => void;
  /** The call is still the one of this page, and its account still signed in. Ask after every wait. */
  active: (job: CallJob) => boolean;
  /** Writes the status line of the screen. */
  phase: (job: CallJob, text: string) => void;
  /** Ends the call; `send` tells the service. */
  finish: (send?: boolean) => Promise<void>;
  /** How calls go now; fails when they aren't available. */
  settings: (owner: string) => Promise<CallConfig>;
}

/** The call in the hands of Android: it runs on behind other apps, and its sound and camera go where Android lets them. */
export interface CallLease {
  /** False: the phone refuses. */
  begin(job: CallJob): Promise<boolean>;
  end(job: CallJob): void;
  speakerSupported(): boolean;
  /** Sends the sound to the loudspeaker or to the ear, and answers where it goes now. */
  speaker(job: CallJob, isLoud: boolean): Promise<CallRoute>;
  videoSupported(): boolean;
  /** Gets the phone's camera ready for the picture that this upgrade adds, or lets go of it. */
  video(job: CallJob, upgrade: string, phase: CallVideoPhase): Promise<void>;
}

export type CallRoute = "speaker" | "private";
export type CallVideoPhase = "prepare" | "commit" | "abort" | "fallback";

/** Parts that not every page has. */
export interface CallExtras {
  /** What finds a lost connection anew; null when this call can't. */
  recoveryFor?: (job: CallJob) => CallJob["recovery"] | null;
  /** What adds the picture to a call that goes on. */
  videoController?: (job: CallJob) => NonNullable<CallJob["videoUpgrade"]>;
  /** This device can take a picture in this call. */
  videoSupported?: (job: CallJob) => boolean;
  /** The phone keeps the call running; absent in a browser. */
  lease?: CallLease;
  /** Tells the service that the phone itself keeps the call. */
  announcePresence?: (job: CallJob) => Promise<void>;
  /** What was pressed on the phone's own notification of a call. */
  nativeActions?: {
    read: (options: { isCurrent: () => boolean }) => Promise<{ action: "answer" | "reject"; call: CallRecord } | null>;
  };
  /** Ends the ring of the phone itself. */
  silenceNativeIncoming?: (job: CallJob) => void;
  /** What declines this call with a message; fails for a call that can't be answered so. */
  createReplySender?: (options: Pick<CallReplySenderOptions, "owner" | "call" | "isCurrent">) => CallReplySender;
  /** Such a message is on the device: it may go out. */
  onReplyQueued?: (receipt: CallReplyReceipt) => unknown;
}
