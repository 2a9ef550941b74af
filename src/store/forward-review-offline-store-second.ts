/*
 * Calls `createReviewStore` once, at import, and hands out its methods as plain exports, so
 * importers work with one shared instance.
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
} = createReviewStore("quilba-forward-isolated-review-v1", "quilba-forward-review-owner");
