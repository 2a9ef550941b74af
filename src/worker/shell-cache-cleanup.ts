import { reportFault } from "../kit/faults";
import { openShell } from "./packed-shell";
import { isPublicPath } from "./release-shell-precache";
import { hasUsableType } from "./shell-copy";

export interface CacheCleanupOptions {
  storage: CacheStorage;
  /** The name of the running release's cache. */
  current: string;
  /** The files that must be in it before an older cache may be deleted. */
  required: readonly string[];
  origin: string;
}

export interface CacheCleanup {
  deleted: number;
  /** How many older caches were left because they hold something else than public files. */
  skipped: number;
  failed: number;
  /** Whether the current cache has every required file. */
  complete: boolean;
}

/** Date and serial of a shell cache's name; null for a name of another kind. */
function readRevision(name: string): [date: number, serial: number] | null {
  const [, date, serial] = /^quilba-shell-(\d{8})(?:-(\d+))?(?:-[a-z0-9-]+)?$/.exec(name) ?? [];
  return date ? [Number(date), Number(serial ?? 0)] : null;
}

/** The caches with the shells of this and other releases, the last one first; `except` leaves out one. */
export async function openShellCaches(storage: CacheStorage, except?: string): Promise<Cache[]> {
  const names = (await storage.keys()).filter((name) => name !== except && readRevision(name));
  return Promise.all(names.reverse().map((name) => storage.open(name)));
}

/**
 * Deletes the caches of older releases once the current cache is complete. The cache of another build of the same
 * release counts as older, too.
 */
export async function cleanOldShellCaches({
  storage,
  current,
  required,
  origin,
}: CacheCleanupOptions): Promise<CacheCleanup> {
  const result: CacheCleanup = { deleted: 0, skipped: 0, failed: 0, complete: false };
  const revision = readRevision(current);
  const files = new Set(required);
  const names = await storage.keys();
  if (!revision || files.size === 0 || !names.includes(current)) return result;

  const shell = openShell(await storage.open(current));
  for (const path of files) {
    const entry = await shell.match(path);
    if (!entry?.ok || !hasUsableType(path, entry)) return result;
  }
  result.complete = true;

  const isOlder = (name: string) => {
    const [date, serial] = readRevision(name) ?? [Number.POSITIVE_INFINITY, 0];
    return name !== current && (date < revision[0] || (date === revision[0] && serial <= revision[1]));
  };
  const isPublic = ({ method, url }: Request) => {
    const { origin: from, pathname } = new URL(url);
    return method === "GET" && from === origin && isPublicPath(pathname, origin);
  };
  for (const name of names.filter(isOlder)) {
    try {
      const requests = await (await storage.open(name)).keys();
      if (requests.every(isPublic) && (await storage.delete(name))) result.deleted += 1;
      else result.skipped += 1;
    } catch (error) {
      reportFault(error);
      result.failed += 1;
    }
  }
  return result;
}
