import { isRecord, textOf } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import { attachmentDraftPath, largeDraftsPath, readAttachmentDraft, recordingPaths } from "./attachment-records";
import { dropOthers } from "./kept-file";
import type { OfflineIdentity, OfflineStore } from "./offline-store";

/**
 * A file goes from its recorder into the composer, and from there into the queue. It leaves its earlier places in the
 * transaction that writes the next one: a page that is killed leaves it in one place, never in two or in none.
 */
export interface FileDeparture {
  paths: readonly string[];
  /** The records without the file; undefined for those that don't name it. */
  change(records: readonly unknown[]): readonly unknown[];
  /** Deletes the bytes that the file had there. Called when the change is written. */
  drop(store: PlacesDevice, owner: string): Promise<void>;
}

type PlacesDevice = Pick<OfflineStore, "listSnapshots" | "removeSnapshot">;

/**
 * The id of a recording. The revisions of its copies begin with it, and so does the revision of the file that is
 * attached in the end.
 */
export const recordingOf = (revision: unknown): string => textOf(revision).split(":", 1)[0] ?? "";

/** The record without the file, and how the paths of its bytes begin. */
function takeOut(record: unknown, address: ChatAddress, revision: string): [object, string?] | undefined {
  if (!isRecord(record)) return undefined;
  const { saved } = record;
  if (isRecord(saved) && recordingOf(saved.revision) === recordingOf(revision)) {
    const bytes = textOf(saved.blobPath) || attachmentDraftPath({ ...address, target: textOf(saved.key) });
    return [{ ...record, activeUntil: 0, saved: null }, bytes];
  }
  // a large file stays in the list of its conversation
  if (record.selected === revision) return [{ ...record, selected: null }];
  const draft = readAttachmentDraft(record);
  return draft?.revision === revision ? [{ revision, cleared: true }, draft.blobPath] : undefined;
}

function leave(address: ChatAddress, revision: string, paths: readonly string[]): FileDeparture {
  let left: string[] = [];
  return {
    paths,
    change(records) {
      const taken = records.map((record) => takeOut(record, address, revision));
      left = taken.flatMap((one) => one?.[1] ?? []);
      return taken.map((one) => one?.[0]);
    },
    async drop(store, owner) {
      for (const beginning of left) await dropOthers(store, owner, beginning, () => false);
    },
  };
}

export const leaveRecorder = (address: ChatAddress, revision: string): FileDeparture =>
  leave(address, revision, recordingPaths(address));

export const leaveComposer = (address: ChatAddress, revision: string): FileDeparture =>
  leave(address, revision, [attachmentDraftPath(address), largeDraftsPath(address), ...recordingPaths(address)]);

/** Takes a file, large or small, out of the composer, because it was sent or given up. Answers whether it was there. */
export async function clearFile(
  store: PlacesDevice & Pick<OfflineStore, "updateSnapshots">,
  { owner, epoch }: OfflineIdentity,
  address: ChatAddress,
  revision: string,
): Promise<boolean> {
  const { paths, change, drop } = leaveComposer(address, revision);
  let isThere = false;
  const step = (records: readonly unknown[] | null) => {
    const cleared = change(records ?? []);
    isThere = cleared.some(Boolean);
    return isThere ? cleared : undefined;
  };
  const isCleared = (await store.updateSnapshots(owner, paths, step, { epoch })) !== null && isThere;
  if (isCleared) await drop(store, owner);
  return isCleared;
}
