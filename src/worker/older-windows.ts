import type { WindowClients } from "./worker-scope";

export interface OlderWindowsOptions {
  clients: Pick<WindowClients, "matchAll">;
  /** The shells of earlier releases, the last one first. */
  openOlder: () => Promise<readonly Pick<Cache, "match">[]>;
  /** Whether this release is just taking over. Requests arrive even before the worker's "activate" event. */
  isTakingOver: () => boolean;
}

/**
 * The windows that were open when this release took over. Until they reload they get the files of their own release,
 * since a part of this one doesn't fit what they have loaded. They stay in memory: their polls keep the worker running.
 */
export function createOlderWindows({ clients, openOlder, isTakingOver }: OlderWindowsOptions) {
  let ids = new Set<string>();
  let shells: readonly Pick<Cache, "match">[] = [];
  let remembered: Promise<void> | undefined;
  const list = async () => (await clients.matchAll({ type: "window", includeUncontrolled: true })).map(({ id }) => id);

  async function readOpenWindows(): Promise<void> {
    shells = await openOlder();
    // without an older shell this is a first installation: the page has its files from the network
    if (shells.length > 0) ids = new Set(await list());
  }
  function remember(): Promise<void> {
    remembered ??= readOpenWindows();
    return remembered;
  }

  return {
    remember,
    has: (id: string): boolean => isTakingOver() || ids.has(id),
    areOpen: (): boolean => ids.size > 0,

    /** Whether there were such windows, and all of them have closed or reloaded. */
    async haveLeft(): Promise<boolean> {
      if (ids.size === 0) return false;
      ids = new Set((await list()).filter((id) => ids.has(id)));
      return ids.size === 0;
    },

    async read(path: string): Promise<Response | undefined> {
      if (isTakingOver()) await remember();
      for (const shell of shells) {
        const file = await shell.match(path);
        if (file) return file;
      }
      return undefined;
    },
  };
}
