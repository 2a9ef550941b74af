import type { ChatScope } from "../model/chat-address";
import type { UploadProgress } from "../outbox/large-attachment-progress";
import type { ExternalFileMetadata } from "../outbox/large-file-binding";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import type { QueuedMessage } from "../outbox/queued-message";
import type { ChunkedUploadSource } from "../outbox/upload-source";
import type { SnapshotGuard } from "../store/offline-store";

/** The types by which the modules of large files know each other. */

export type JobState = "prepared" | "uploading" | "complete" | "cancel_requested" | "cancelled" | "discard_requested";

/** The upload of one file. After a clean-up only a reduced form stays, without the description of the file. */
export interface UploadJob {
  owner: string;
  requestId: string | null;
  state: JobState;
  filename?: string;
  mime?: string;
  size?: number;
  sha256?: string;
  offset?: number;
  serverId?: string;
  fileId?: string;
  previousRequestId?: string;
  previousFileId?: string;
  serverConfirmedPublished?: boolean;
  serverRetainedForReferences?: boolean;
  serverConfirmedRemoved?: boolean;
  localFileRemoved?: boolean;
  cacheCleanup?: "deleting";
  cacheEvicted?: boolean;
}

/** A file in the space for large files. The repository knows its digest once it is complete. */
export interface FileSlot {
  generation: string;
  size: number;
  references: string[];
  state?: "discarding" | "ready" | "deleting";
  /** When it was last stored or referenced, in ms. */
  changed: number;
}

export interface ResumableFileIndex {
  version: 1;
  files: Record<string, FileSlot>;
}

export interface Confirmed {
  confirm: true;
}

export interface LocalCleanup {
  releasedReservedBytes: number;
  alreadyRemoved?: boolean;
}

export interface StoringOptions {
  /** Called with the number of bytes that are stored on the device. */
  onProgress?: (bytes: number) => void;
  /** Stops the storing between two parts. The written parts stay for the next try. */
  signal?: AbortSignal;
}

/** The sealed parts of large files, who needs them, and what the server has of them. */
export interface EncryptedUploadRepository {
  saveFile: (id: string, file: Blob, options?: StoringOptions) => Promise<ChunkedUploadSource>;
  file: (id: string) => Promise<ChunkedUploadSource>;
  /** The digest from when the file was stored. It still holds, since sealed parts can't change unnoticed. */
  digest: (id: string) => Promise<string>;
  /** All slots with their references, for the search for unneeded files. */
  slots: () => Promise<ResumableFileIndex["files"]>;
  queueCommitGuards: (id: string, reference?: string) => Promise<[SnapshotGuard, SnapshotGuard]>;
  retainFile: (id: string, reference: string) => Promise<ResumableFileIndex>;
  releaseFile: (id: string, reference: string) => Promise<ResumableFileIndex>;
  releaseFileGuarded: (id: string, reference: string, guards: readonly SnapshotGuard[]) => Promise<ResumableFileIndex>;
  cleanupCancelled: (id: string, options: Confirmed) => Promise<LocalCleanup>;
  cleanupPublishedCache: (id: string, options: Confirmed) => Promise<LocalCleanup>;
  renewExpiredPartial: (owner: string, id: string, expected: string, requestId: string) => Promise<UploadJob>;
  renewExpiredPublished: (owner: string, id: string, fileId: string, requestId: string) => Promise<UploadJob>;
  requestDiscard: (owner: string, id: string) => Promise<UploadJob>;
  confirmRetainedDiscard: (owner: string, id: string, fileId: string) => Promise<UploadJob>;
  confirmDiscard: (owner: string, id: string, fileId: string) => Promise<UploadJob>;
  requestCancellation: (owner: string, id: string) => Promise<UploadJob>;
  load: (owner: string, id: string) => Promise<UploadJob | null>;
  save: (owner: string, id: string, job: UploadJob) => Promise<UploadJob>;
}

export type LargeUploadProgress = Omit<UploadProgress, "owner">;

export type UploadCancelled = { cancelled: true } | { alreadyPublished: true; fileId: string };
export type UploadDiscarded =
  { cancelled: true; serverRemoved?: true } | { retainedPublished: true; localCacheCleanupAllowed: true };

export interface ResumableUploader {
  upload: (
    id: string,
    source: ChunkedUploadSource | File | null,
    options?: { signal?: AbortSignal; verifyPublished?: boolean },
  ) => Promise<string>;
  cancel: (id: string, options: Confirmed & { signal?: AbortSignal }) => Promise<UploadCancelled>;
  discard: (id: string, options: Confirmed & { signal?: AbortSignal }) => Promise<UploadDiscarded>;
}

export interface LargeAttachment {
  revision: string;
  file: ExternalFileMetadata;
}

export interface DraftRemoval {
  archiveRemoved: true;
  cacheRemoved: boolean;
  alreadyRemoved?: boolean;
  releasedReservedBytes?: number;
  retainedForReferences?: true;
  serverFileRetained?: true;
}

/** The large files that the user has chosen in a conversation and not sent yet. */
export interface LargeAttachmentDraft {
  save: (
    scope: ChatScope,
    target: string,
    file: File,
    revision: string,
    options?: StoringOptions,
  ) => Promise<LargeAttachment>;
  list: (scope: ChatScope, target: string) => Promise<(LargeAttachment & { selected: boolean })[]>;
  select: (scope: ChatScope, target: string, revision: string) => Promise<LargeAttachment>;
  pendingRemovals: (scope: ChatScope, target: string) => Promise<string[]>;
  remove: (scope: ChatScope, target: string, revision: string, options: Confirmed) => Promise<DraftRemoval>;
}

export interface LocalEviction extends Partial<LocalCleanup> {
  removed: 0 | 1;
  retainedForReferences?: boolean;
  serverFileUnchanged?: true;
}

/** The copies of sent large files for reading without a network: their sealed parts. */
export interface LargeAttachmentHistory {
  /** Makes the file readable through its sent message. Answers false when that isn't possible yet, or no longer. */
  remember: (entry: QueuedMessage) => Promise<boolean>;
  source: (scope: ChatScope, target: string, message: string) => Promise<ChunkedUploadSource | null>;
  response: (url: URL, options?: { range?: string | null }) => Promise<Response | null>;
  evictLocal: (
    scope: ChatScope,
    target: string,
    message: string,
    etag: string | null,
    options: Confirmed,
  ) => Promise<LocalEviction>;
  /** Deletes the files whose messages are gone, and finishes interrupted removals. */
  removeUnseen: () => Promise<void>;
  /** Releases the queue's reference if the proof at this path is valid. A file that nothing else needs is deleted. */
  releaseQueueReference: (entry: QueuedMessage, proofPath: string) => Promise<boolean>;
}

export interface MessageCancelled {
  cancelled: true;
  cacheRemoved: boolean;
  retainedForReferences?: true;
  publishedFileRetained?: true;
  fileId?: string;
}

/** All functions for the large files of one account, as long as it is signed in. */
export interface LargeAttachmentService {
  owner: string;
  epoch: number;
  repository: EncryptedUploadRepository;
  uploader: ResumableUploader;
  draft: LargeAttachmentDraft;
  history: LargeAttachmentHistory;
  /** Queues a message whose file is among the drafts. `attachmentRevision` names the file. */
  enqueueCached: (message: OutgoingMessage) => Promise<unknown>;
  uploadExternal: (file: ExternalFileMetadata, signal?: AbortSignal) => Promise<string>;
  cancelMessage: (entry: QueuedMessage, options: Confirmed) => Promise<MessageCancelled>;
  /** Releases the file of a message whose cancellation is confirmed. */
  letGo: (entry: QueuedMessage) => Promise<MessageCancelled>;
}
