import { withDeadline } from "../kit/deadline";
import { orElse } from "../kit/faults";
import { sideBySide } from "../kit/side-by-side";
import { bytesDigest } from "../kit/text-digest";
import { releasePrefix } from "./file-types";
import { copyReply, hasUsableType } from "./shell-copy";

export interface ReleasePrecacheOptions {
  paths: readonly string[];
  /** SHA-256 of each file, as 64 lowercase hex digits. */
  hashes: Readonly<Record<string, string>>;
  cache: Pick<Cache, "put">;
  /** Caches in which a file may lie already, from an earlier release or a failed try. */
  kept?: readonly Pick<Cache, "match">[];
  origin: string;
  fetcher?: (request: Request) => Promise<Response>;
  timeoutMs?: number;
  concurrency?: number;
}

/** Whether a file of the shell may have this path: nothing of an account is ever kept with it. */
export function isPublicPath(path: string, origin: string): boolean {
  if (!path.startsWith("/") || path.startsWith("//") || /^\/(api|auth)(\/|$)/.test(path)) return false;
  const address = new URL(path, origin);
  return address.origin === origin && address.pathname === path;
}

/** Handles the items, a few at a time. The first failure fails the whole, and no further item is begun after it. */
export async function allOrNothing(
  paths: readonly string[],
  concurrency: number,
  keep: (path: string) => Promise<void>,
): Promise<void> {
  const failures: unknown[] = [];
  await sideBySide(paths, concurrency, async (path) => {
    if (failures.length > 0) return;
    try {
      await keep(path);
    } catch (error) {
      failures.push(error);
    }
  });
  if (failures.length > 0) throw failures[0];
}

/** Fills the cache with the files of a release: every one as it was built, or the whole precache fails. */
export async function precacheReleaseShell({
  paths,
  hashes,
  cache,
  kept = [],
  origin,
  fetcher = (request) => fetch(request),
  timeoutMs = 12_000,
  concurrency = 6,
}: ReleasePrecacheOptions): Promise<void> {
  const files = [...new Set(paths)];
  const isReviewed = (path: string) => isPublicPath(path, origin) && /^[0-9a-f]{64}$/.test(hashes[path] ?? "");
  if (!files.every(isReviewed)) throw new Error("Unreviewed public shell path");

  async function findKept(path: string): Promise<Response | null> {
    for (const older of kept) {
      const entry = await older.match(path);
      if (!entry?.ok || !hasUsableType(path, entry)) continue;
      const body = await entry.arrayBuffer();
      if ((await bytesDigest(body)) === hashes[path]) return copyReply(entry, body);
    }
    return null;
  }

  async function readFile(path: string, signal: AbortSignal): Promise<Response> {
    const address = origin + releasePrefix + path;
    const response = await fetcher(new Request(address, { cache: "no-store", credentials: "omit", signal }));
    if (!response.ok || response.status === 206 || response.redirected || response.url !== address)
      throw new Error("Public shell source mismatch");
    if (!hasUsableType(path, response)) throw new Error("Invalid public shell MIME");
    const body = await response.arrayBuffer();
    if ((await bytesDigest(body)) !== hashes[path]) throw new Error("Public shell hash mismatch");
    return copyReply(response, body);
  }

  const late = () => new Error("Public shell timeout");
  await allOrNothing(files, concurrency, async (path) => {
    const file = await findKept(path).catch(orElse(null));
    await cache.put(path, file ?? (await withDeadline(timeoutMs, (signal) => readFile(path, signal), late)));
  });
}
