import { isRecord } from "../kit/records";

/**
 * What an incoming call needs on a closed screen, as the shell reports it for one section. Any field may be missing in an
 * older shell; one of another type than is named here tells nothing either.
 */
export interface IncomingCallDisplayStatus {
  /** Boolean, as all down to `devicePushConfigured`. */
  notificationsAllowed?: unknown;
  fullScreenAllowed?: unknown;
  callChannelConfigured?: unknown;
  callChannelAllowed?: unknown;
  callChannelHighPriority?: unknown;
  microphoneGranted?: unknown;
  cameraGranted?: unknown;
  /** The shell was built with its push service. */
  devicePushConfigured?: unknown;
  /** Android's own number, see below. */
  googlePlayServicesStatus?: unknown;
  /** Boolean. */
  backgroundRestricted?: unknown;
  /** Boolean. */
  batteryOptimizationExempt?: unknown;
  /** Android's own number. */
  appStandbyBucket?: unknown;
  /** How far the shell has come in getting the phone's address for notifications. */
  pushTokenStage?: unknown;
  pushTokenStageAt?: unknown;
  lastPushReceivedAt?: unknown;
  /** What has become of that notification. */
  lastPushResult?: unknown;
}

/** Fails when the answer can't be read; an empty one tells nothing. */
export function readDisplayStatus(device: QuilbaDevice, section = "chats"): IncomingCallDisplayStatus {
  const answer = device.incomingCallDisplayStatus?.(section);
  const status: unknown = answer ? JSON.parse(String(answer)) : null;
  return isRecord(status) ? status : {};
}

/** Android's numbers for Google's services on the phone: 0 is well. */
export const googleIsUpdating = new Set<unknown>([2, 18]);
export const googleIsMissing = new Set<unknown>([1, 3, 9]);
