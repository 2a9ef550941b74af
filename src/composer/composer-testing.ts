import { createVideoCaptureRecovery } from "../media/video-capture-recovery";
import { createVoiceRecoveryStore } from "../media/voice-recovery";
import { createAttachmentArchive } from "../store/attachment-archive";
import { createAttachmentDraftStore } from "../store/attachment-draft";
import type { OfflineStore } from "../store/offline-store";

/** Keeps the files that are not sent yet on the device of a test. */
export const attachmentStoresOf = (device: OfflineStore) => ({
  files: createAttachmentDraftStore(device),
  archive: createAttachmentArchive(device),
  voice: createVoiceRecoveryStore(device),
  video: createVideoCaptureRecovery(device),
});
