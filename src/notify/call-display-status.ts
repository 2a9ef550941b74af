import { isRecord } from "../kit/records";

/**
 * What an incoming call needs on a locked screen, as the shell reports it for one section. Older shells leave fields
 * out, so every field is checked before it is used.
 */
export interface IncomingCallDisplayStatus {
  /** A boolean, like all fields down to `devicePushConfigured`. */
  notificationsAllowed?: unknown;
  fullScreenAllowed?: unknown;
  callChannelConfigured?: unknown;
  callChannelAllowed?: unknown;
  callChannelHighPriority?: unknown;
  microphoneGranted?: unknown;
  cameraGranted?: unknown;
  /** Whether the shell was built with its push service. */
  devicePushConfigured?: unknown;
  /** A status number of Android; `googleIsUpdating` and others below explain it. */
  googlePlayServicesStatus?: unknown;
  /** A boolean. */
  backgroundRestricted?: unknown;
  /** A boolean. */
  batteryOptimizationExempt?: unknown;
  /** A number of Android. */
  appStandbyBucket?: unknown;
  /** How far the shell has come in getting the phone's push token. */
  pushTokenStage?: unknown;
  pushTokenStageAt?: unknown;
  lastPushReceivedAt?: unknown;
  /** What has become of the last push notification. */
  lastPushResult?: unknown;
}

/** Fails when the answer can't be read. An empty answer means that nothing is known. */
export function readDisplayStatus(device: QuilbaDevice, section = "chats"): IncomingCallDisplayStatus {
  const answer = device.incomingCallDisplayStatus?.(section);
  const status: unknown = answer ? JSON.parse(String(answer)) : null;
  return isRecord(status) ? status : {};
}

/** Status numbers of Google's services on the phone; 0 means that they work. */
export const googleIsUpdating = new Set<unknown>([2, 18]);
export const googleIsMissing = new Set<unknown>([1, 3, 9]);
