import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { bytesDigest } from "../kit/text-digest";
import { releasePrefix, typeOf } from "./file-types";
import { copyReply } from "./shell-copy";

/**
 * A first installation keeps the whole shell as one entry of its cache: one request and one write instead of hundreds,
 * each of which would cost a cheap phone as much as the file itself. Whatever is used later gets an entry of its own.
 */

/** The file in which the build puts all files of the shell, one after another. */
const packPath = "/shell.pack";
/** Says in the kept pack how many bytes each file has. Later releases read it, too. */
const sizesHeader = "x-quilba-sizes";

export type Shell = Pick<Cache, "match" | "put">;

export interface PackedShellOptions {
  cache: Pick<Cache, "put">;
  /** The paths of the files in their order. */
  paths: readonly string[];
  /** How many bytes each of them has. */
  sizes: readonly number[];
  /** The SHA-256 of the pack. */
  digest: string;
  origin: string;
  fetcher?: typeof fetch;
}

/** Puts the pack into the cache of the shell; fails when the server doesn't have the one of this release. */
export async function keepPackedShell({
  cache,
  paths,
  sizes,
  digest,
  origin,
  fetcher = fetch,
}: PackedShellOptions): Promise<void> {
  const read = async (signal: AbortSignal) => {
    const address = origin + releasePrefix + packPath;
    const reply = await fetcher(address, { cache: "no-store", credentials: "omit", signal });
    if (!reply.ok || reply.status === 206 || reply.redirected) throw new Error("No packed shell");
    const bytes = await reply.arrayBuffer();
    if ((await bytesDigest(bytes)) !== digest) throw new Error("Packed shell of another release");
    return copyReply(reply, bytes);
  };
  const pack = await withDeadline(60_000, read, () => new Error("Packed shell timeout"));
  pack.headers.set(sizesHeader, JSON.stringify(paths.map((path, index) => [path, sizes[index]])));
  await cache.put(packPath, pack);
}

async function openPack(cache: Pick<Cache, "match">): Promise<(path: string) => Response | undefined> {
  const pack = await cache.match(packPath);
  if (!pack) return () => undefined;
  const headers = new Headers(pack.headers);
  const ranges = new Map<string, [start: number, end: number]>();
  let start = 0;
  for (const [path, size] of JSON.parse(headers.get(sizesHeader) ?? "[]")) {
    ranges.set(path, [start, start + size]);
    start += size;
  }
  headers.delete(sizesHeader);
  // the tag belongs to the pack, not to a file
  headers.delete("etag");
  const bytes = await pack.blob();
  return (path) => {
    const range = ranges.get(path);
    if (!range) return undefined;
    headers.set("content-type", typeOf(path) ?? "");
    return new Response(bytes.slice(...range), { headers });
  };
}

/**
 * The files of a shell: those with an entry of their own, and those that are still in its pack. With `isUsed` each file
 * that is read gets its own entry, because the browser keeps a compiled script only beside such one.
 */
export function openShell(cache: Shell, isUsed = false): Shell {
  let opening: ReturnType<typeof openPack> | undefined;
  function open(): ReturnType<typeof openPack> {
    opening ??= openPack(cache).catch((error) => {
      opening = undefined;
      throw error;
    });
    return opening;
  }
  return {
    put: (path, file) => cache.put(path, file),
    async match(path) {
      const own = await cache.match(path);
      if (own) return own;
      const file = (await open())(String(path));
      if (file && isUsed) cache.put(path, file.clone()).catch(unheard);
      return file;
    },
  };
}
