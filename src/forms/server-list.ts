import type { Api } from "../app/app";
import { unheard } from "../kit/faults";

/**
 * Something of the service that its reader also changes, as it stands on his screen. What he does is seen at once, and taken
 * back when the server refuses it. On a slow line the device answers first, with its copy: the server's answer takes the
 * place of the copy, never the other way round, or a like would be gone again and a deleted post back.
 */

export interface ServerListOptions<Data> {
  api: Api;
  owner: string;
  /** The path that is to be read now, below /api/. */
  path: () => string;
  read: (reply: unknown) => Data;
  show: (data: Data) => void;
  /** The screen is still there, for the same account. */
  isCurrent: () => boolean;
  /** Shared by screens that show the same things: a change on one holds on the next. */
  own?: OwnChanges<Data>;
}

interface Change<Data> {
  apply: (data: Data) => Data;
  /** How many reads had begun when the server had the change: their replies may be without it. */
  doneAfter?: number;
  /** The request, while the server has not answered it. */
  writing?: Promise<unknown>;
}

/** The changes of the user that the last answer of the server may not contain. */
export interface OwnChanges<Data> {
  changes: Change<Data>[];
  /** How many reads have begun. */
  reads: number;
}

export const createOwnChanges = <Data>(): OwnChanges<Data> => ({ changes: [], reads: 0 });

export function createServerList<Data>({
  api,
  owner,
  path,
  read,
  show,
  isCurrent,
  own = createOwnChanges(),
}: ServerListOptions<Data>) {
  let known: { path: string; data: Data; isCopy: boolean } | undefined;
  let newest = 0;

  function showData(): void {
    if (known && isCurrent()) show(own.changes.reduce((data, { apply }) => apply(data), known.data));
  }

  /** Gives true when the reply was the device's copy. */
  async function readNewest(serverFirst: boolean): Promise<boolean> {
    const wanted = path();
    const number = ++own.reads;
    newest = number;
    let isCopy = false;
    const reply = await api(wanted, undefined, owner, {
      serverFirst,
      onCopy() {
        isCopy = true;
      },
    });
    if (number !== newest || !isCurrent()) return false;
    if (isCopy && known?.path === wanted && !known.isCopy) return false;
    known = { path: wanted, data: read(reply), isCopy };
    if (!isCopy) own.changes = own.changes.filter(({ doneAfter = number }) => doneAfter >= number);
    showData();
    return isCopy;
  }

  return {
    /** Shows what the server has now. */
    async refresh(): Promise<void> {
      const isKnown = known?.path === path();
      const underWay = isKnown ? [] : own.changes.flatMap(({ writing = [] }) => writing);
      const isCopy = await readNewest(isKnown && !known?.isCopy);
      const askAgain = () => readNewest(true).catch(unheard);
      if (isCopy) void askAgain();
      // a change that was begun on another screen may belong into this list
      if (underWay.length > 0) void Promise.allSettled(underWay).then(() => isCurrent() && askAgain());
    },

    /** `apply` gives the data with the change in it, also when it is in there already. */
    async change<Reply>(apply: (data: Data) => Data, write: () => Promise<Reply>): Promise<Reply> {
      const change: Change<Data> = { apply };
      own.changes.push(change);
      showData();
      try {
        const writing = write();
        change.writing = writing;
        const reply = await writing;
        change.doneAfter = own.reads;
        return reply;
      } catch (error) {
        own.changes = own.changes.filter((other) => other !== change);
        showData();
        throw error;
      } finally {
        delete change.writing;
      }
    },
  };
}

export type ServerList<Data> = ReturnType<typeof createServerList<Data>>;
