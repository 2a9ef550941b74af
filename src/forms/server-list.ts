import type { Api } from "../shell/app";

/**
 * Something of the service that its reader also changes, as it stands on his screen. What he does is seen at once, and taken
 * back when the server refuses it. On a slow line the device answers first, with its copy: the server's answer takes the
 * place of the copy, never the other way round, or a like would be gone again and a deleted post back.
 */

export interface ServerListOptions<Data> {
  api: Api;
  owner: string;
  /** What is asked for now, below /api/. */
  path: () => string;
  read: (reply: unknown) => Data;
  show: (data: Data) => void;
  /** The screen is still there, for the same account. */
  isCurrent: () => boolean;
}

interface Change<Data> {
  apply: (data: Data) => Data;
  /** How many reads had begun when the server had it: what they bring may still be without it. */
  doneAfter?: number;
}

export function createServerList<Data>({ api, owner, path, read, show, isCurrent }: ServerListOptions<Data>) {
  let known: { path: string; data: Data; isCopy: boolean } | undefined;
  let changes: Change<Data>[] = [];
  let reads = 0;

  function draw(): void {
    if (known && isCurrent()) show(changes.reduce((data, { apply }) => apply(data), known.data));
  }

  /** Answers whether a copy had to do. */
  async function ask(serverFirst: boolean): Promise<boolean> {
    const wanted = path();
    const own = ++reads;
    let isCopy = false;
    const reply = await api(wanted, undefined, owner, {
      serverFirst,
      onCopy() {
        isCopy = true;
      },
    });
    if (own !== reads || !isCurrent()) return false;
    if (isCopy && known?.path === wanted && !known.isCopy) return false;
    known = { path: wanted, data: read(reply), isCopy };
    if (!isCopy) changes = changes.filter(({ doneAfter = own }) => doneAfter >= own);
    draw();
    return isCopy;
  }

  return {
    /** Shows what the server has now. */
    async refresh(): Promise<void> {
      const isCopy = await ask(known?.path === path() && !known.isCopy);
      if (isCopy) ask(true).catch(() => undefined);
    },

    /** `apply` gives the data with the change in it, also when it is in there already. */
    async change<Reply>(apply: (data: Data) => Data, write: () => Promise<Reply>): Promise<Reply> {
      const change: Change<Data> = { apply };
      changes.push(change);
      draw();
      try {
        const reply = await write();
        change.doneAfter = reads;
        return reply;
      } catch (error) {
        changes = changes.filter((other) => other !== change);
        draw();
        throw error;
      }
    },
  };
}

export type ServerList<Data> = ReturnType<typeof createServerList<Data>>;
