import { withDeadline } from "../kit/deadline";
import { releasePrefix, typeOf } from "./file-types";

/** The file in which the build puts all files of the shell, one after another. */
const packPath = `${releasePrefix}/shell.pack`;

export interface PackedShellOptions {
  /** The paths of the files in their order. */
  paths: readonly string[];
  /** How many bytes each of them has. */
  sizes: readonly number[];
  origin: string;
  fetcher?: typeof fetch;
}

/**
 * Gives the whole shell from one reply, so that a first installation sends one request and not one for each file. The
 * precache reads it like the cache of an earlier release: it fetches one by one the files that are missing or damaged
 * here.
 */
export async function openPackedShell({
  paths,
  sizes,
  origin,
  fetcher = fetch,
}: PackedShellOptions): Promise<Pick<Cache, "match">> {
  const read = async (signal: AbortSignal) => {
    const reply = await fetcher(origin + packPath, { cache: "no-store", credentials: "omit", signal });
    if (!reply.ok || reply.status === 206 || reply.redirected) throw new Error("No packed shell");
    return { headers: reply.headers, bytes: await reply.arrayBuffer() };
  };
  const { headers, bytes } = await withDeadline(60_000, read, () => new Error("Packed shell timeout"));

  const ranges = new Map<string, [start: number, end: number]>();
  let start = 0;
  for (const [index, path] of paths.entries()) {
    const end = start + (sizes[index] ?? 0);
    ranges.set(path, [start, end]);
    start = end;
  }
  return {
    async match(path) {
      const range = ranges.get(String(path));
      if (!range) return undefined;
      const own = new Headers(headers);
      own.set("content-type", typeOf(String(path)) ?? "");
      // the tag belongs to the pack, not to this file
      own.delete("etag");
      return new Response(bytes.slice(...range), { headers: own });
    },
  };
}
