import { isRecord } from "../kit/records";
import { joinRevisions, newWriter } from "../model/draft-revision";
import * as offlineStore from "./offline-store";

/**
 * The writers whose changes stand in the revisions of this device's drafts (`draft-revision` of `model/`). A revision has
 * room for few, so a window takes up one that an earlier window has left. No two windows have the same at a time: what
 * one of them writes doesn't contain what the other one does.
 */

/** How many windows have had each writer of this account. */
const path = "/local/draft-writers-v1";

/** Nobody makes so many changes in one window. */
const mostChanges = 1_000_000;

const readWriters = (value: unknown): Map<string, number> =>
  new Map(isRecord(value) ? Object.entries(value).map(([writer, windows]) => [writer, Number(windows) || 0]) : []);

/** Gives each change of one writer its revision. `seen` is what the text goes on from. */
function createWriter(name = newWriter(), number = 0): (seen: string | null) => string {
  let last = number;
  return (seen) => {
    last += 1;
    return joinRevisions(`${name}_${last}`, seen ?? "");
  };
}

export type WritersDevice = Pick<offlineStore.OfflineStore, "loadSnapshot" | "updateSnapshot">;

export interface DraftWritersOptions {
  store?: WritersDevice;
  locks?: Pick<LockManager, "request">;
}

export function createDraftWriters({ store = offlineStore, locks = navigator.locks }: DraftWritersOptions = {}) {
  /** Until there is another one, and where the device has no room to remember that. */
  const passing = createWriter();
  const writers = new Map<string, ReturnType<typeof createWriter>>();
  const taking = new Map<string, Promise<void>>();

  /** Notes one more window of this writer, and answers how many that are. */
  async function countWindow(owner: string, writer: string): Promise<number> {
    const add = (value: unknown) => {
      const all = readWriters(value);
      return Object.fromEntries(all.set(writer, (all.get(writer) ?? 0) + 1));
    };
    return readWriters(await store.updateSnapshot(owner, path, add)).get(writer) ?? 0;
  }

  /** Takes this writer until the page ends. Answers false when another window has it. */
  const take = (owner: string, writer: string): Promise<boolean> =>
    new Promise((resolve, reject) => {
      const keep = async (lock: Lock | null) => {
        const windows = lock && (await countWindow(owner, writer));
        if (windows) writers.set(owner, createWriter(writer, windows * mostChanges));
        resolve(lock !== null);
        return windows && new Promise(() => undefined);
      };
      locks.request(`quilba-draft-writer-${writer}`, { ifAvailable: true }, keep).catch(reject);
    });

  async function takeAny(owner: string): Promise<void> {
    const known = readWriters((await store.loadSnapshot(owner, path))?.value);
    for (const writer of [...known.keys(), newWriter()]) if (await take(owner, writer)) return;
  }

  return {
    /** Finds a writer for the changes of this account. To be called before the first one. */
    async prepare(owner: string): Promise<void> {
      if (writers.has(owner) || !locks) return;
      const finding = taking.get(owner) ?? takeAny(owner).finally(() => taking.delete(owner));
      taking.set(owner, finding);
      await finding;
    },

    /** The revision of a changed text that goes on from `seen`. */
    next: (owner: string, seen: string | null): string => (writers.get(owner) ?? passing)(seen),
  };
}
