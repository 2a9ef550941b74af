/** What interrupted recordings have left on this device. A door of their own: the conversation needs them at once. */
export { videoCaptureRecovery } from "./video-capture-recovery";
export { voiceRecovery } from "./voice-recovery";
