/*
 * Counts how many files of a shell manifest have a successful response in one named cache. The
 * manifest is checked first, and a bad one rejects before the cache storage is touched. The count
 * then runs under a deadline, so a storage that stays silent ends in an error with its own code.
 */
import { withDeadline } from "../kit/deadline";

export interface ShellCoverage {
  /** Whether every file is there. */
  complete: boolean;
  available: number;
  expected: number;
}

export interface ShellCacheCheckOptions {
  cacheStorage: Pick<CacheStorage, "keys" | "open">;
  cacheName: string;
  paths: readonly string[];
  timeoutMs?: number;
}

const batch = 16;

/**
 * The barred word must end at a slash, a dot or the end: "/login.html" fails, "/apiary.js" passes.
 */
const isShellPath = (path: unknown): boolean =>
  typeof path === "string" && /^\/(?!(api|auth|login)([/.]|$))/.test(path) && !/\?|\.\./.test(path);

function lateError(): Error {
  return Object.assign(new Error("Shell cache check timed out"), { code: "CACHE_TIMEOUT" });
}

/** Counts the files of the review build's shell on this device. It never creates a cache. */
export async function inspectDemoShellCache({
  cacheStorage,
  cacheName,
  paths,
  timeoutMs = 8000,
}: ShellCacheCheckOptions): Promise<ShellCoverage> {
  const isNamed = /^quilba-demo-shell-[0-9a-f]{16}$/.test(cacheName);
  if (!isNamed || !Array.isArray(paths) || paths.length === 0 || !paths.every(isShellPath)) {
    throw new Error("Invalid public shell manifest");
  }
  const expected = paths.length;

  async function count(): Promise<ShellCoverage> {
    // `open` would create a missing cache, so the names are read first.
    if (!(await cacheStorage.keys()).includes(cacheName)) return { complete: false, available: 0, expected };
    const cache = await cacheStorage.open(cacheName);
    let available = 0;
    // Twenty paths take two rounds, 16 and then 4.
    for (let start = 0; start < expected; start += batch) {
      const found = await Promise.all(paths.slice(start, start + batch).map((path) => cache.match(path)));
      available += found.filter((entry) => entry?.ok).length;
    }
    return { complete: available === expected, available, expected };
  }

  return withDeadline(timeoutMs, count, lateError);
}
