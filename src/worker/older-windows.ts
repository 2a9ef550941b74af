import type { WindowClients } from "./worker-scope";

export interface OlderWindowsOptions {
  clients: Pick<WindowClients, "matchAll">;
  /** The shells of earlier releases, the last one first. */
  openOlder: () => Promise<readonly Pick<Cache, "match">[]>;
  /** This release is just taking over. Requests come already, even before the worker hears of it. */
  isTakingOver: () => boolean;
}

/**
 * Windows that were open when this release took over. Until they load anew they go on with the files of their own one: a
 * part of this release doesn't fit what they have already. Their polls keep the worker running, so it remembers them.
 */
export function createOlderWindows({ clients, openOlder, isTakingOver }: OlderWindowsOptions) {
  let ids = new Set<string>();
  let shells: readonly Pick<Cache, "match">[] = [];
  let remembered: Promise<void> | undefined;
  const list = async () => (await clients.matchAll({ type: "window", includeUncontrolled: true })).map(({ id }) => id);

  async function look(): Promise<void> {
    shells = await openOlder();
    // at a first installation the page has come from the network
    if (shells.length > 0) ids = new Set(await list());
  }
  function remember(): Promise<void> {
    remembered ??= look();
    return remembered;
  }

  return {
    remember,
    has: (id: string): boolean => isTakingOver() || ids.has(id),
    areOpen: (): boolean => ids.size > 0,

    /** Whether they were there, and all have gone since. */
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
