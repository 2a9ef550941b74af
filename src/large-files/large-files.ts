import type { ChatScope } from "../model/chat-address";
import type { UploadProgress } from "../outbox/large-attachment-progress";
import type { ExternalFileMetadata } from "../outbox/large-file-binding";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import type { QueuedMessage } from "../outbox/queued-message";
import type { ChunkedUploadSource } from "../outbox/upload-source";
import type { SnapshotGuard } from "../store/offline-store";

/** What the modules of large files know of one another. */

export type JobState = "prepared" | "uploading" | "complete" | "cancel_requested" | "cancelled" | "discard_requested";

/** How far the upload of one file has come. The reduced forms that stay after a clean-up lack its description. */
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

/** A file that takes part of the room for large files. Its digest is known once it is whole: ask the repository. */
export interface FileSlot {
  generation: string;
  size: number;
  references: string[];
  state?: "discarding" | "ready" | "deleting";
  /** ms; when somebody last began to store it or to need it */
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
  /** Bytes that are safe on the device by now. */
  onProgress?: (bytes: number) => void;
  /** Called off between two parts: what is written stays for the next try. */
  signal?: AbortSignal;
}

/** The sealed parts of large files, who needs them, and what the server has of them. */
export interface EncryptedUploadRepository {
  saveFile: (id: string, file: Blob, options?: StoringOptions) => Promise<ChunkedUploadSource>;
  file: (id: string) => Promise<ChunkedUploadSource>;
  /** The digest that was taken when the file was stored: its sealed parts can't change unseen. */
  digest: (id: string) => Promise<string>;
  /** Every slot with its references, for those who look for files that nothing names. */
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

/** The large files that somebody has chosen in a conversation and not sent yet. */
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

/** The sealed parts of a file that was sent are its copy for reading without a network. */
export interface LargeAttachmentHistory {
  /** Makes the file readable through its message, which the server has. False: not yet, or not any more. */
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
  /** Files whose messages nobody can see any more, and those whose removal was interrupted. */
  removeUnseen: () => Promise<void>;
  /** Under the proof that lies there the queue lets go of the file. One that nobody else needs goes at once. */
  releaseQueueReference: (entry: QueuedMessage, proofPath: string) => Promise<boolean>;
}

export interface MessageCancelled {
  cancelled: true;
  cacheRemoved: boolean;
  retainedForReferences?: true;
  publishedFileRetained?: true;
  fileId?: string;
}

/** Everything about large files of one account, as long as it is signed in. */
export interface LargeAttachmentService {
  owner: string;
  epoch: number;
  repository: EncryptedUploadRepository;
  uploader: ResumableUploader;
  draft: LargeAttachmentDraft;
  history: LargeAttachmentHistory;
  /** Queues a message with a file that is a draft: `attachmentRevision` names it. */
  enqueueCached: (message: OutgoingMessage) => Promise<unknown>;
  uploadExternal: (file: ExternalFileMetadata, signal?: AbortSignal) => Promise<string>;
  cancelMessage: (entry: QueuedMessage, options: Confirmed) => Promise<MessageCancelled>;
  /** The message is taken back for certain: the queue needs its file no more. */
  letGo: (entry: QueuedMessage) => Promise<MessageCancelled>;
}
