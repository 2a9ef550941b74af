/**
 * Under this prefix the server gives every file as it was released. Installed workers know it, so it stays. The plain
 * path may be answered by the older package of the Android shell.
 */
export const releasePrefix = "/release-assets/301";

/** The kinds of files that the site consists of. Nothing of another kind is served: a new one needs its line here. */
const types: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".txt": "text/plain; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".webmanifest": "application/manifest+json; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
  ".pack": "application/octet-stream",
};

/** The content type of the file at this path; undefined for what the site doesn't have. */
export const typeOf = (path: string): string | undefined => types[/\.[a-z0-9]+$/.exec(path)?.[0] ?? ""];
