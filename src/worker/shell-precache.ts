import { withDeadline } from "../kit/deadline";
import { allOrNothing, isPublicPath, type ReleasePrecacheOptions } from "./release-shell-precache";
import { hasUsableType } from "./shell-copy";

/**
 * Fills a cache with public files as the server has them now, without comparing them with a release. The app doesn't
 * use it: its worker does compare them, with `release-shell-precache`.
 */
export async function precacheRequired({
  paths,
  cache,
  origin,
  fetcher = (request) => fetch(request),
  timeoutMs = 12_000,
  concurrency = 6,
}: Omit<ReleasePrecacheOptions, "hashes" | "kept">): Promise<void> {
  const files = [...new Set(paths)];
  if (!files.every((path) => isPublicPath(path, origin))) throw new Error("Unsafe shell path");

  async function keep(path: string, signal: AbortSignal): Promise<void> {
    const response = await fetcher(new Request(origin + path, { cache: "no-store", credentials: "omit", signal }));
    // no browser opens a page from a redirected copy
    if (!response.ok || response.status === 206 || response.redirected) throw new Error(`Missing shell asset ${path}`);
    if (!hasUsableType(path, response)) throw new Error(`Invalid shell MIME ${path}`);
    await cache.put(path, response);
  }

  await allOrNothing(files, concurrency, (path) =>
    withDeadline(
      timeoutMs,
      (signal) => keep(path, signal),
      () => new Error(`Shell timeout ${path}`),
    ),
  );
}
