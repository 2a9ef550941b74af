/*
 * Builds one review store at import, under two names of its own, and exports its methods for
 * direct use by importers.
 */
import { createReviewStore } from "./review-store";

export const {
  offlineEpoch,
  offlineOwner,
  loadSnapshot,
  saveSnapshot,
  saveBlobSnapshot,
  noteTyped,
  readTyped,
  updateSnapshot,
  removeSnapshot,
  loadSnapshotPair,
  updateSnapshotPair,
  activateOfflineOwner,
  parkOfflineOwner,
  suspendSnapshots,
  clearOfflineOwner,
  clearSnapshots,
} = createReviewStore("quilba-group-storage-review-v1", "quilba-group-storage-review-owner");
