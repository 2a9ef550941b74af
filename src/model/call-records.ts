/** Call records as the service sends them. */

export const callModes = ["audio", "video"] as const;
export type CallMode = (typeof callModes)[number];

/** "active" once any device of the callee has accepted; the last three are over. */
export const callStatuses = ["ringing", "active", "rejected", "missed", "ended"] as const;
export type CallStatus = (typeof callStatuses)[number];

/** A complete description: it already lists every network address. */
export interface CallDescription {
  type: "offer" | "answer";
  sdp: string;
}

export interface CallVideoUpgrade {
  id: string;
  status: "pending" | "answered" | "committed" | "rejected" | "cancelled" | "aborted" | "expired" | "audio_fallback";
  /** The account that asks for video. */
  from: string;
  offer?: CallDescription;
  answer?: CallDescription;
  /** When the invitation lapses, in ms. */
  expires: number;
}

export interface CallRecord {
  id: string;
  caller: string;
  callee: string;
  status: CallStatus;
  mode?: CallMode;
  /** The name of the other person. */
  name: string;
  offer?: CallDescription;
  answer?: CallDescription;
  /** The section whose melody rings. */
  notification_section?: string;
  /** The personal chat in which the call was started. */
  notification_chat?: string;
  videoUpgrade?: CallVideoUpgrade;
}

export interface CallRelay {
  urls: string | string[];
  username: string;
  credential: string;
  credentialType?: string;
}

/** Call settings of the service, read before every call. */
export interface CallConfig {
  enabled: boolean;
  iceServers: CallRelay[];
  /** Calls go only through relays, so that neither side learns the other's network address. */
  iceTransportPolicy: "relay";
  presenceProtocol?: number;
  videoUpgradeProtocol?: number;
  iceRestartProtocol?: number;
}

/** How far the two sides have come in renegotiating their connection, as one of them sees it. */
export interface RestartState {
  /** Both sides support it. */
  supported: boolean;
  /** The callee has lost the connection, and nothing was offered since. */
  requested: boolean;
  /** The number of the last accepted offer. */
  revision: number;
  /** The callee reads the offer here, and the caller the answer to it. */
  restart: {
    revision: number;
    expiresAt: number;
    offer?: CallDescription;
    answer?: CallDescription | null;
  } | null;
}
