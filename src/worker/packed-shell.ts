import { withDeadline } from "../kit/deadline";
import { releasePrefix, typeOf } from "./file-types";

/** Here the build puts all files of the shell, one after another. */
const packPath = `${releasePrefix}/shell.pack`;

export interface PackedShellOptions {
  /** The files in their order. */
  paths: readonly string[];
  /** How many bytes each of them has. */
  sizes: readonly number[];
  origin: string;
  fetcher?: typeof fetch;
}

/**
 * The whole shell in one reply: on a device that has nothing yet, an installation asks once and not for each file. It is
 * read like the cache of an earlier release, so whatever is missing or damaged in it comes by itself.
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
      // it names the pack, not this file
      own.delete("etag");
      return new Response(bytes.slice(...range), { headers: own });
    },
  };
}
