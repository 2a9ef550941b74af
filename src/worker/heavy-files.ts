import { precacheReleaseShell, type ReleasePrecacheOptions } from "./release-shell-precache";

/**
 * Files that are big and that few people need, such as a map. No installation waits for them: each one is kept at its
 * first use, under its digest, and stays for as long as the newest release has it too.
 */
const cacheName = "quilba-heavy";

export function createHeavyFiles({
  hashes,
  origin,
  storage = caches,
  fetcher,
}: Pick<ReleasePrecacheOptions, "hashes" | "origin" | "fetcher"> & { storage?: CacheStorage }) {
  const keyOf = (path: string) => `${path}?${hashes[path]}`;

  return {
    has: (path: string): boolean => path in hashes,

    /** The file as it was released; fails when neither the device nor the server has it. */
    async read(path: string): Promise<Response> {
      const cache = await storage.open(cacheName);
      const key = keyOf(path);
      const kept = await cache.match(key);
      if (kept) return kept;
      const put = (_: RequestInfo | URL, file: Response) => cache.put(key, file);
      await precacheReleaseShell({ paths: [path], hashes, cache: { put }, origin, fetcher, timeoutMs: 120_000 });
      const fresh = await cache.match(key);
      if (!fresh) throw new Error("The file was not kept");
      return fresh;
    },

    /** Deletes the files that this release doesn't have. */
    async clean(): Promise<void> {
      if (!(await storage.has(cacheName))) return;
      const cache = await storage.open(cacheName);
      const used = new Set(Object.keys(hashes).map((path) => origin + keyOf(path)));
      for (const { url } of await cache.keys()) if (!used.has(url)) await cache.delete(url);
    },
  };
}
