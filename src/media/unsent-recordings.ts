/** The copies of interrupted recordings. They are exported here together, because a conversation needs both at once. */
export { videoCaptureRecovery } from "./video-capture-recovery";
export { voiceRecovery } from "./voice-recovery";
