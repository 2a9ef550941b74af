/** The calls as the service tells of them. */

export type CallMode = "audio" | "video";

/** A complete description: every network address is in it already. */
export interface CallDescription {
  type: "offer" | "answer";
  sdp: string;
}

export interface CallVideoUpgrade {
  id: string;
  status: "pending" | "answered" | "committed" | "rejected" | "cancelled" | "aborted" | "expired" | "audio_fallback";
  /** The account that asks for the picture. */
  from: string;
  offer?: CallDescription;
  answer?: CallDescription;
  /** After this time (ms) the question lapses. */
  expires: number;
}

export interface CallRecord {
  id: string;
  caller: string;
  callee: string;
  /** "active" once any device of the callee has accepted; the last three are over. */
  status: "ringing" | "active" | "rejected" | "missed" | "ended";
  mode?: CallMode;
  /** The other party. */
  name: string;
  offer?: CallDescription;
  answer?: CallDescription;
  /** Whose melody rings. */
  notification_section?: string;
  /** The personal chat that the call was started from. */
  notification_chat?: string;
  videoUpgrade?: CallVideoUpgrade;
}

export interface CallRelay {
  urls: string | string[];
  username: string;
  credential: string;
  credentialType?: string;
}

/** Read before every call. */
export interface CallConfig {
  enabled: boolean;
  iceServers: CallRelay[];
  /** Nobody learns the address of the other: all goes over relays. */
  iceTransportPolicy: "relay";
  presenceProtocol?: number;
  videoUpgradeProtocol?: number;
  iceRestartProtocol?: number;
}

/** How the two sides agree on a new way for their connection, as one of them reads it. */
export interface RestartState {
  /** Both sides can. */
  supported: boolean;
  /** The callee has lost the connection, and nothing was offered since. */
  requested: boolean;
  /** That of the last accepted offer. */
  revision: number;
  /** The callee sees the offer, the caller the answer to it. */
  restart: {
    revision: number;
    expiresAt: number;
    offer?: CallDescription;
    answer?: CallDescription | null;
  } | null;
}
