import { createOfflineStore } from "./offline-store";

const outlasting = [
  "draft/",
  "pending-send/",
  "draft-attachment/",
  "attachment-archive/",
  "market-draft/",
  "demo-stories/",
  "thread-view/",
];

/** A device store apart from the app's, for trying things out. When its session ends, only what somebody made stays. */
export const createReviewStore = (name: string, ownerStorageKey: string) =>
  createOfflineStore({
    name,
    ownerStorageKey,
    outlivesSession: (path) => outlasting.some((family) => path.startsWith(family)),
  });
