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

/** A separate device store for the review pages. When its session ends, only drafts, queues and other own work stay. */
export const createReviewStore = (name: string, ownerStorageKey: string) =>
  createOfflineStore({
    name,
    ownerStorageKey,
    outlivesSession: (path) => outlasting.some((family) => path.startsWith(family)),
  });
