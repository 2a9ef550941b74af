/*
 * Publishes one package, and only while its description and the file that it names are both there.
 * Both routes start from `findPackage`, which reads the description anew, checks its path, looks
 * the file up and gets the digest, so a release can be replaced on disk while the service runs.
 * The digest is the one thing remembered between requests.
 */
import { createHash } from "node:crypto";
import { createReadStream, type Stats } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Hono } from "hono";
import { isPackagePath } from "../../src/install/android-release-read";
import { isRecord } from "../../src/kit/records";
import { streamFile } from "../media/files";
import { answerLack, Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/**
 * The Android app. Its package is in the data folder, next to `mobile-release.json` with its path, version and code.
 * Size and digest are always calculated from the file itself.
 */

interface Package {
  path: string;
  size: number;
  sha256: string;
  /** The texts that the operator has written. */
  words: Record<string, unknown>;
}

const notPublished = "Android-приложение ещё не опубликовано.";

/**
 * Reads the file piece by piece, so that a large package never has to fit in memory as a whole.
 */
async function digestOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(path)) hash.update(piece as Buffer);
  return hash.digest("hex");
}

/** Null when the file doesn't exist. */
async function ifThere<Found>(found: Promise<Found>): Promise<Found | null> {
  return found.catch((error: NodeJS.ErrnoException) => {
    // Only a missing file becomes null. Other failures, such as denied access, are thrown on and
    // don't pass for an unpublished app.
    if (error.code === "ENOENT") return null;
    throw error;
  });
}

export function routes(app: Hono<Env>, { settings }: Service): void {
  /** The digest of the newest file, until the file changes. */
  let known = { stamp: "", sha256: "" };

  async function readDigest(path: string, { size, mtimeMs, ino }: Stats): Promise<string> {
    // Path, size, modification time and inode stand for the content: hashing is repeated only when
    // one of them differs. A replacement that kept all four would get the old digest.
    const stamp = [path, size, mtimeMs, ino].join();
    if (known.stamp !== stamp) known = { stamp, sha256: await digestOf(path) };
    return known.sha256;
  }

  async function findPackage(): Promise<Package | null> {
    const text = await ifThere(readFile(join(settings.data, "mobile-release.json"), "utf8"));
    // A missing or empty description skips the parsing and ends in null below; malformed JSON
    // throws.
    const words: unknown = text && JSON.parse(text);
    if (isRecord(words) && isPackagePath(words.url)) {
      // `join` keeps the path inside the folder although the url begins with a slash:
      // "/quilba-3.1.apk" becomes a file name under `settings.data`.
      const path = join(settings.data, words.url);
      const file = await ifThere(stat(path));
      if (file) return { path, size: file.size, sha256: await readDigest(path, file), words };
    }
    return null;
  }

  app.get("/mobile-release.json", async (context) => {
    const found = await findPackage();
    if (!found) return answerLack(context, notPublished);
    const { words, size, sha256 } = found;
    // The calculated values come after the spread, so they win over a size or digest in the
    // description.
    return context.json({ ...words, size, sha256 }, 200, { "cache-control": "no-store" });
  });

  app.get("/:name{quilba-.+\\.apk}", async (context) => {
    const found = await findPackage();
    if (!found) throw new Refusal(404, notPublished);
    const { path, size, sha256, words } = found;
    // The pattern lets other versions through to here; only the path that is published now is
    // served.
    if (context.req.path !== words.url) throw new Refusal(404, "Такой сборки больше нет.");
    // The digest as tag lets a client continue a download only of the same bytes, and `no-cache`
    // makes caches ask again before they reuse a copy.
    return streamFile(context, path, size, {
      "content-type": "application/vnd.android.package-archive",
      "content-disposition": "attachment",
      "cache-control": "no-cache",
      etag: `"${sha256}"`,
    });
  });
}
